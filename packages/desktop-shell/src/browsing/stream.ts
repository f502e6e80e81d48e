// The frames of a tab, for as long as somebody looks at them.
import type { Session } from "../engine";
import { GoneError, logAs } from "../failures";

/** `sendLastFrame`: else the frame that ends a movement may be among those that a slow window loses. */
const SCREENCAST = { format: "jpeg", quality: 90, everyNthFrame: 1, sendLastFrame: true };
const RETRY_MS = 50;
/** Longer than between two blinks of a caret. */
const RENEW_MS = 1000;

export class FrameStream {
  private wanted = false;
  private running = false;
  /** When the newest frame so far was made. */
  private newest = 0;
  private renewal: NodeJS.Timeout | undefined;
  private last = "";

  constructor(
    private readonly session: Session,
    draw: (jpeg: string) => Promise<void>,
  ) {
    session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
      const drawn = this.admit(metadata.timestamp) ? draw(data) : Promise.resolve();
      // Only once it is drawn: a slow window slows the stream, and nothing piles up.
      drawn.catch(logAs("Failed to draw a page")).finally(() => {
        session.tell("Page.screencastFrameAck", { sessionId });
        this.renewOnceStill(data);
      });
    });
    session.on("Inspector.targetReloadedAfterCrash", () => this.renew());
  }

  want(wanted: boolean): void {
    this.wanted = wanted;
    if (this.running === wanted || this.session.ended) return;
    this.running = wanted;
    if (wanted) this.start();
    else this.session.tell("Page.stopScreencast");
  }

  /** The engine encodes frames side by side, so one can overtake another, and the older would stay on the screen. */
  private admit(time = this.newest): boolean {
    if (time < this.newest) return false;
    this.newest = time;
    return true;
  }

  /**
   * On a busy machine the engine may lose the frame that ends a movement, and where the clock is set back the right one
   * is refused. So once no more frames follow a change, a new one is asked for.
   */
  private renewOnceStill(frame: string): void {
    if (frame === this.last && !this.renewal) return;
    this.last = frame;
    clearTimeout(this.renewal);
    this.renewal = setTimeout(() => this.renew(), RENEW_MS).unref();
  }

  /** A stream begins with a frame of the page as it is. */
  private renew(): void {
    const { wanted } = this;
    clearTimeout(this.renewal);
    this.renewal = undefined;
    this.want(false);
    this.want(wanted);
  }

  private start(): void {
    this.newest = 0;
    this.session.send("Page.startScreencast", SCREENCAST).catch((error: unknown) => {
      logAs("Failed to show a page")(error);
      if (!(error instanceof GoneError)) return;
      // It is refused while a navigation swaps processes.
      this.running = false;
      setTimeout(() => this.want(this.wanted), RETRY_MS).unref();
    });
  }
}
