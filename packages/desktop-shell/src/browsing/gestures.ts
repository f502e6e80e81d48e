// A site gets one new window and one download for each click or key, not as many as it likes.

/** As long as the engine itself counts a click. */
const WINDOW_WITHIN_MS = 5000;

export class Gestures {
  /** The last that was not the user's. */
  lastOfApp = 0;
  private readonly until = { window: 0, download: 0 };

  note(): void {
    this.until.window = Date.now() + WINDOW_WITHIN_MS;
    this.allowDownload();
  }

  noteApp(): void {
    this.lastOfApp = Date.now();
    this.note();
  }

  /** A file may take its server any time to make. */
  allowDownload(): void {
    this.until.download = Number.POSITIVE_INFINITY;
  }

  take(what: "window" | "download"): boolean {
    const allowed = Date.now() < this.until[what];
    this.until[what] = 0;
    return allowed;
  }
}
