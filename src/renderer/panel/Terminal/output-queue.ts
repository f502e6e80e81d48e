import { keepEnd, TERMINAL_OUTPUT_LIMIT, WRITE_CHARS } from "../../../shared/terminals";

const MAX_BACKLOG_CHARS = 2 * TERMINAL_OUTPUT_LIMIT;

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
    const slice = this.backlog.slice(0, WRITE_CHARS);
    this.backlog = this.backlog.slice(WRITE_CHARS);
    this.parsing = slice !== "";
    // Given the next slice at once, the emulator would parse on, and keys and answers would wait behind it.
    if (this.parsing) this.emulator.write(slice, () => setTimeout(() => this.feed()));
  }
}
