// The small pictures that stand in for artboards. A canvas asks for them by the hundred, so they wait in a queue of their
// own, where they hold up no export and no screenshot.
import { TaskQueue } from "@tolvan-ai/base";
import { artboardKey } from "../../shared/design";
import { Results } from "../../shared/recently-used";
import type { DesignRenderer, Subject } from "./design-render";

const SNAPSHOT_SCALE = 0.25;
const SNAPSHOT_MAX_HEIGHT = 4000;
const SNAPSHOT_LIMIT = 200;
/** A drawing that fails later than this has waited in vain for its page. */
const HUNG_MS = 4000;

class UnwantedError extends Error {}

export class Snapshots {
  private readonly kept = new Results<string>(SNAPSHOT_LIMIT);
  private readonly queue = new TaskQueue();
  private asked = 0;
  /** The last design whose page hung, and how many drawings had been asked for by then. */
  private hung: { readonly hash: string; readonly asked: number; readonly error: unknown } | undefined;

  constructor(private readonly renderer: Pick<DesignRenderer, "png">) {}

  /**
   * A PNG as a `data:` address; "" once it is no longer `wanted`. That must include a design that has changed
   * meanwhile: its page shows the latest version, which would be kept as a picture of the old one.
   */
  async get(subject: Subject, wanted: () => boolean): Promise<string> {
    const key = [subject.token, subject.hash, artboardKey(subject.board), subject.theme].join("|");
    try {
      return await this.kept.get(key, () => this.draw(subject, wanted));
    } catch (error) {
      if (!wanted()) return "";
      // It was another window's drawing.
      if (error instanceof UnwantedError) return this.get(subject, wanted);
      throw error;
    }
  }

  private draw(subject: Subject, wanted: () => boolean): Promise<string> {
    const { hash } = subject;
    const number = ++this.asked;
    return this.queue.run(async () => {
      if (!wanted()) throw new UnwantedError();
      // Each of its other artboards would take as long to fail.
      if (this.hung?.hash === hash && number <= this.hung.asked) throw this.hung.error;
      const start = performance.now();
      const image = await this.renderer.png(subject, SNAPSHOT_SCALE, SNAPSHOT_MAX_HEIGHT).catch((error: unknown) => {
        if (performance.now() - start > HUNG_MS) this.hung = { hash, asked: this.asked, error };
        throw error;
      });
      if (!wanted()) throw new UnwantedError();
      return `data:image/png;base64,${Buffer.from(image).toString("base64")}`;
    });
  }
}
