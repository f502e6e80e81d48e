// The browse engine has a clipboard of its own. It is a passage and is kept empty: what a site copies moves on to the
// system's, and what the user pastes lies there only for that moment.
import { TaskQueue } from "@tolvan-ai/base";
import { logAs } from "../failures";
import type { HiddenPage } from "../hidden-page";
import { settlesWithin } from "../time-limit";

/** A site's copy button may write a moment after the click, or after a request. */
const LOOK_AFTER_MS = [30, 250, 1500];
const LONGEST_PASTE_MS = 2000;

export class ClipboardPassage {
  private readonly queue = new TaskQueue();
  private timers: NodeJS.Timeout[] = [];
  private watchedUntil = 0;

  constructor(
    readonly system: HiddenPage,
    private readonly own: HiddenPage,
  ) {}

  /**
   * Before something that the user does is carried out. What was copied while they did nothing, by a hidden tab or
   * a debugger, is dropped: it must not replace what they have copied elsewhere. A letter hardly ever copies,
   * so `typing` waits for nothing, and the look comes only after the letter is drawn.
   */
  async expectCopy(typing: boolean): Promise<void> {
    const afterPause = Date.now() > this.watchedUntil;
    this.watchedUntil = Date.now() + Math.max(...LOOK_AFTER_MS);
    this.stop();
    const cleared = afterPause && this.queue.run(() => this.own.write({})).catch(logAs("Failed to clear a clipboard"));
    if (!typing) await cleared;
    const look = () => this.queue.run(() => this.moveOut()).catch(logAs("Failed to copy from a page"));
    this.timers = LOOK_AFTER_MS.slice(typing ? 1 : 0).map((ms) => setTimeout(look, ms).unref());
  }

  /** `paste` runs while the engine has the system's content. */
  lend(paste: () => Promise<unknown>): Promise<void> {
    return this.queue.run(async () => {
      await this.moveOut();
      await this.own.write(await this.system.read());
      await settlesWithin(LONGEST_PASTE_MS, paste());
      await this.own.write({});
    });
  }

  stop(): void {
    for (const timer of this.timers) clearTimeout(timer);
  }

  private async moveOut(): Promise<void> {
    const content = await this.own.read();
    if (Object.keys(content).length === 0) return;
    await Promise.all([this.system.write(content), this.own.write({})]);
  }
}
