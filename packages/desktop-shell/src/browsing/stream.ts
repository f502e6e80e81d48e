// The frames of a tab, for as long as somebody looks at them.
import type { Session } from "../engine";
import { GoneError, logAs } from "../failures";

/** `sendLastFrame`: else the frame that ends a movement may be among those that a slow window loses. */
const SCREENCAST = { format: "jpeg", quality: 90, everyNthFrame: 1, sendLastFrame: true };
const RETRY_MS = 50;

export class FrameStream {
  private wanted = false;
  private running = false;

  constructor(
    private readonly session: Session,
    draw: (jpeg: string) => Promise<void>,
  ) {
    session.on("Page.screencastFrame", ({ data, sessionId }) => {
      // Only once it is drawn: a slow window slows the stream, and nothing piles up.
      draw(data)
        .catch(logAs("Failed to draw a page"))
        .finally(() => session.tell("Page.screencastFrameAck", { sessionId }));
    });
    session.on("Inspector.targetReloadedAfterCrash", () => {
      const { wanted } = this;
      this.want(false);
      this.want(wanted);
    });
  }

  want(wanted: boolean): void {
    this.wanted = wanted;
    if (this.running === wanted || this.session.ended) return;
    this.running = wanted;
    if (wanted) this.start();
    else this.session.tell("Page.stopScreencast");
  }

  private start(): void {
    this.session.send("Page.startScreencast", SCREENCAST).catch((error: unknown) => {
      logAs("Failed to show a page")(error);
      if (!(error instanceof GoneError)) return;
      // It is refused while a navigation swaps processes.
      this.running = false;
      setTimeout(() => this.want(this.wanted), RETRY_MS).unref();
    });
  }
}
