// Who drives a tab: the user, or the agent, which waits while the user has taken it over and stops at sign-in pages.
import type { BrowserControl, BrowserTabState } from "../../../shared/browser";

interface DrivenTab {
  readonly id: string;
  readonly state: BrowserTabState;
  readonly closed: boolean;
  set(change: Partial<BrowserTabState>): void;
  nextChange(signal: AbortSignal): Promise<void>;
}

export class TabControl {
  /** Allowed for this tab until the run ends. */
  readonly onceSites = new Set<string>();
  /** Those that have used it and still work. In the background they outlast the run. */
  readonly subagents = new Set<string>();
  private activity = "";
  private stoppedAt: string | undefined;

  constructor(private readonly tab: DrivenTab) {}

  get kind(): BrowserControl["kind"] {
    return this.tab.state.control.kind;
  }

  /** The first step of every operation of the agent. It waits for as long as the user holds the tab. */
  async take(activity: string, signal: AbortSignal): Promise<void> {
    const { tab } = this;
    while (this.kind === "taken-over" && !tab.closed) {
      if (signal.aborted) throw new Error("The run was stopped while the user had the tab.");
      await tab.nextChange(signal);
    }
    if (tab.closed) throw new Error(`The user closed browser tab ${tab.id}.`);
    // Nothing would give the tab back after the run.
    if (signal.aborted) throw new Error("The run was stopped.");
    this.activity = activity;
    tab.set({ control: { kind: "tolvan", activity }, signIn: false });
  }

  /** Says what the agent just did, unless the tab is no longer the agent's. */
  showActivity(activity: string): void {
    this.pass("tolvan", { kind: "tolvan", activity });
  }

  takeOver(): void {
    this.pass("tolvan", { kind: "taken-over" });
  }

  handBack(): void {
    this.pass("taken-over", { kind: "tolvan", activity: this.activity });
  }

  /** Gives a sign-in page to the user, once for each address: they can tell the agent to go on past it. */
  stopAtSignIn(url: string, signIn: boolean): boolean {
    if (!signIn || this.stoppedAt === url) return false;
    this.stoppedAt = url;
    this.tab.set({ control: { kind: "user" }, signIn: true });
    return true;
  }

  runEnded(): void {
    this.onceSites.clear();
    this.tab.set({ control: { kind: "user" } });
  }

  private pass(from: BrowserControl["kind"], control: BrowserControl): void {
    if (this.kind === from) this.tab.set({ control });
  }
}
