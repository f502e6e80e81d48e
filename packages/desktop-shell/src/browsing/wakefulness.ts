// A tab that nobody sees or works with sleeps, so that its animations cost no processor time.

/** A menu that the app has opened in a page must not close over the pause between two of its steps. */
const AFTER_WORK_MS = 60_000;
/** Many pages draw their first content only in an animation frame. */
const AFTER_LOAD_MS = 3000;

export class Wakefulness {
  private shown = false;
  private until = 0;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly setAwake: (awake: boolean) => void) {}

  isShown(): boolean {
    return this.shown;
  }

  setShown(shown: boolean): void {
    this.shown = shown;
    this.stayFor(0);
  }

  noteWork(): void {
    this.stayFor(AFTER_WORK_MS);
  }

  noteLoad(): void {
    this.stayFor(AFTER_LOAD_MS);
  }

  end(): void {
    clearTimeout(this.timer);
  }

  private stayFor(ms: number): void {
    this.until = Math.max(this.until, Date.now() + ms);
    const rest = this.until - Date.now();
    this.setAwake(this.shown || rest > 0);
    clearTimeout(this.timer);
    if (!this.shown && rest > 0) this.timer = setTimeout(() => this.stayFor(0), rest).unref();
  }
}
