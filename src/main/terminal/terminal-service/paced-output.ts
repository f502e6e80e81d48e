// Hands output to the windows no faster than they take it in: their answers travel the same way, and would queue behind it.

export const CHARS_PER_MS = 1_000;
const PIECE_CHARS = 16_384;
/** Enough for a full screen, which thus arrives at once. */
const BURST_CHARS = 2 * PIECE_CHARS;

export class PacedOutput {
  /** `answers`: what a terminal says to the questions in that text. */
  private waiting: { readonly text: string; readonly answers: string }[] = [];
  private chars = 0;
  private allowance = BURST_CHARS;
  private allowedAt = performance.now();
  private pause: NodeJS.Timeout | undefined;

  constructor(private readonly send: (text: string) => void) {}

  get waitingChars(): number {
    return this.chars;
  }

  add(text: string, answers = ""): void {
    for (let start = 0; start < text.length; start += PIECE_CHARS) {
      const end = start + PIECE_CHARS;
      this.waiting.push({ text: text.slice(start, end), answers: end < text.length ? "" : answers });
    }
    this.chars += text.length;
    if (!this.pause) this.sendDue();
  }

  /** Forgets what waits, and gives the answers that no window will now give. */
  drop(): string {
    const answers = this.waiting.map((piece) => piece.answers).join("");
    clearTimeout(this.pause);
    this.pause = undefined;
    this.waiting = [];
    this.chars = 0;
    return answers;
  }

  private sendDue(): void {
    const now = performance.now();
    this.allowance = Math.min(BURST_CHARS, this.allowance + (now - this.allowedAt) * CHARS_PER_MS);
    this.allowedAt = now;
    this.pause = undefined;
    for (let next = this.waiting[0]; next; next = this.waiting[0]) {
      const { length } = next.text;
      if (length > this.allowance) {
        this.pause = setTimeout(() => this.sendDue(), (length - this.allowance) / CHARS_PER_MS);
        return;
      }
      this.waiting.shift();
      this.allowance -= length;
      this.chars -= length;
      this.send(next.text);
    }
  }
}
