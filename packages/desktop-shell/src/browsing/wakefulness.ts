// A tab that nobody sees or works with sleeps, so that its animations cost no processor time.

/** A menu that the app has opened in a page must not close over the pause between two of its steps. */
const AFTER_WORK_MS = 60_000;
/** Many pages draw their first content only in an animation frame. */
const AFTER_LOAD_MS = 3000;

/** "shown": its frames are streamed to a window; "awake": it runs unseen. */
export type TabState = "shown" | "awake" | "asleep";

export class Wakefulness {
  private shown = false;
  private until = 0;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly setState: (state: TabState) => void) {}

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
    const unseen = rest > 0 ? "awake" : "asleep";
    this.setState(this.shown ? "shown" : unseen);
    clearTimeout(this.timer);
    if (!this.shown && rest > 0) this.timer = setTimeout(() => this.stayFor(0), rest).unref();
  }
}
