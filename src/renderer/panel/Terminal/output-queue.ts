import { firstPiece } from "../../../shared/terminal-emulator";
import { keepEnd, TERMINAL_OUTPUT_LIMIT } from "../../../shared/terminals";

const MAX_BACKLOG_CHARS = 2 * TERMINAL_OUTPUT_LIMIT;
/** Pieces follow each other for a part of a frame, whatever the machine's speed. */
const PIECE_CHARS = 2_048;
const TURN_MS = 4;

interface Emulator {
  write(text: string, parsed: () => void): void;
}

/**
 * Feeds an emulator no faster than it parses. When a flood outruns it, what would only scroll past and out of the
 * scrollback is left out: the screen stays close to the present, and memory does not grow with the flood.
 */
export class OutputQueue {
  private backlog = "";
  private parsing = false;

  constructor(private readonly emulator: Emulator) {}

  write(text: string): void {
    this.backlog += text;
    if (this.backlog.length > MAX_BACKLOG_CHARS) this.backlog = keepEnd(this.backlog);
    if (!this.parsing) this.feed();
  }

  /** Forgets what waits, and calls back once the emulator is done with what it was given. */
  drop(then: () => void): void {
    this.backlog = "";
    this.emulator.write("", then);
  }

  private feed(turnEnd?: number): void {
    const piece = firstPiece(this.backlog, PIECE_CHARS);
    this.backlog = this.backlog.slice(piece.length);
    this.parsing = piece !== "";
    if (!this.parsing) return;
    this.emulator.write(piece, () => {
      const now = performance.now();
      // Given the next piece at once, the emulator parses on, and keys and answers wait behind it.
      if (turnEnd === undefined || now < turnEnd) this.feed(turnEnd ?? now + TURN_MS);
      else setTimeout(() => this.feed());
    });
  }
}
