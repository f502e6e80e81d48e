// The frames of a tab, for as long as somebody looks at them.
import type { Session } from "../engine";
import { GoneError, logAs } from "../failures";

/** `sendLastFrame`: else the frame that ends a movement may be among those that a slow window loses. */
const SCREENCAST = { format: "jpeg", quality: 90, everyNthFrame: 1, sendLastFrame: true };
const RETRY_MS = 50;
const RENEW_MS = 250;

export class FrameStream {
  private wanted = false;
  private running = false;
  /** When the newest frame so far was made. */
  private newest = 0;
  private renewal: NodeJS.Timeout | undefined;

  constructor(
    private readonly session: Session,
    draw: (jpeg: string) => Promise<void>,
  ) {
    session.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
      const drawn = this.admit(metadata.timestamp) ? draw(data) : Promise.resolve();
      // Only once it is drawn: a slow window slows the stream, and nothing piles up.
      drawn.catch(logAs("Failed to draw a page")).finally(() => session.tell("Page.screencastFrameAck", { sessionId }));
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

  /**
   * The engine encodes frames side by side, so one can overtake another, and the older would stay on the screen.
   * Their times are no proof, as the clock may be set back: where no frame follows a refused one, a new one is asked for.
   */
  private admit(time = this.newest): boolean {
    if (time < this.newest) {
      this.renewal ??= setTimeout(() => this.renew(), RENEW_MS).unref();
      return false;
    }
    this.newest = time;
    this.cancelRenewal();
    return true;
  }

  /** A stream begins with a frame of the page as it is. */
  private renew(): void {
    const { wanted } = this;
    this.want(false);
    this.want(wanted);
  }

  private cancelRenewal(): void {
    clearTimeout(this.renewal);
    this.renewal = undefined;
  }

  private start(): void {
    this.newest = 0;
    this.cancelRenewal();
    this.session.send("Page.startScreencast", SCREENCAST).catch((error: unknown) => {
      logAs("Failed to show a page")(error);
      if (!(error instanceof GoneError)) return;
      // It is refused while a navigation swaps processes.
      this.running = false;
      setTimeout(() => this.want(this.wanted), RETRY_MS).unref();
    });
  }
}
