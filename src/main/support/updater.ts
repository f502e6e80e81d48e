// Keeps the installed app up to date: checks, downloads what it finds, and tells where it stands.
import { errorMessage } from "@tolvan-ai/base";
import type { FoundUpdate, UpdateClient } from "desktop-shell";
import type { NoUpdates, UpdateState } from "../../shared/support";
import { Stream } from "../base/streams";

export class Updater {
  readonly stream = new Stream<UpdateState>("update", null, () => this.state);
  private readonly client: UpdateClient | null;
  private state: UpdateState;
  private ticks: NodeJS.Timeout | undefined;

  /** Takes a client, or the reason why this run has none. */
  constructor(source: UpdateClient | NoUpdates) {
    const unavailable = typeof source === "string";
    this.client = unavailable ? null : source;
    this.state = unavailable ? { kind: "unavailable", reason: source } : { kind: "idle", checkedAt: null };
  }

  /** Does nothing while an update is looked for, on its way or ready. Never rejects: a failure becomes the state. */
  async check(): Promise<void> {
    const { client, state } = this;
    if (!client || (state.kind !== "idle" && state.kind !== "failed")) return;
    try {
      this.change({ kind: "checking" });
      const found = await client.check();
      if (found) await this.download(client, found);
      else this.change({ kind: "idle", checkedAt: Date.now() });
    } catch (error) {
      this.change({ kind: "failed", message: errorMessage(error), checkedAt: Date.now() });
    }
  }

  /** Nobody is asked whether their work may stop while there is nothing to install. */
  async install(mayQuit: () => Promise<boolean>): Promise<void> {
    if (this.state.kind !== "ready") throw new Error("No update is ready to install.");
    if (await mayQuit()) this.client?.install();
  }

  /** Checks now and at every interval, each time only if `enabled` says so then. */
  startAutomatic(enabled: () => boolean, intervalMs: number): void {
    if (!this.client) return;
    const tick = () => void (enabled() && this.check());
    this.ticks = setInterval(tick, intervalMs);
    tick();
  }

  stop(): void {
    clearInterval(this.ticks);
  }

  private async download(client: UpdateClient, { version, date, notes: given }: FoundUpdate): Promise<void> {
    const notes = Array.isArray(given) ? given.map((one) => `${one.version}: ${one.note ?? ""}`).join("\n") : given;
    const show = (exact: number) => {
      const percent = Math.round(exact);
      if (this.state.kind === "downloading" && this.state.percent === percent) return;
      this.change({ kind: "downloading", version, percent, notes });
    };
    show(0);
    await client.download(show);
    this.change({ kind: "ready", version, notes, date: date || null });
  }

  private change(state: UpdateState): void {
    this.state = state;
    this.stream.publish(state);
  }
}
