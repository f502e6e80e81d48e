import { keepEnd, TERMINAL_OUTPUT_LIMIT } from "../../../shared/terminals";

/** The emulator parses one write without a pause, so a write has to fit well into a frame. */
const SLICE_CHARS = 32_768;
const MAX_BACKLOG_CHARS = 8 * TERMINAL_OUTPUT_LIMIT;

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

  private feed(): void {
    const slice = this.backlog.slice(0, SLICE_CHARS);
    this.backlog = this.backlog.slice(SLICE_CHARS);
    this.parsing = slice !== "";
    if (this.parsing) this.emulator.write(slice, () => this.feed());
  }
}
