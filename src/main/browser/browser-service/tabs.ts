// The list of a session's tabs: which there are, which one shows and where, and which one is the agent's.
import type { BrowserState } from "../../../shared/browser";
import { withoutSecrets } from "../page-agent";
import type { BrowserAppOptions, BrowserSessionContext } from "./options";
import { BrowserPlacement } from "./placement";
import { BrowserTab } from "./tab";

export class BrowserTabs {
  readonly placement = new BrowserPlacement(() => this.active);
  /** In opening order. */
  all: BrowserTab[] = [];
  active: BrowserTab | undefined;
  /** The one that the agent opened or acted on last. */
  tolvanTab: BrowserTab | undefined;
  private opened = 0;
  private disposed = false;

  constructor(
    private readonly context: BrowserSessionContext,
    private readonly app: BrowserAppOptions,
  ) {}

  state(): BrowserState {
    const { devServers } = this.context;
    const tabs = this.all.map((tab) => tab.state);
    return { tabs, active: this.active?.id ?? null, servers: devServers.list(), launch: devServers.file() };
  }

  find(id: string): BrowserTab | undefined {
    return this.all.find((tab) => tab.id === id);
  }

  get(id: string): BrowserTab {
    const tab = this.find(id);
    if (!tab) throw new Error(`No browser tab ${id}.`);
    return tab;
  }

  /** A tab at its start page. It is neither shown nor reported yet. */
  create(): BrowserTab {
    const { context, app } = this;
    if (this.disposed) throw new Error("The session has been closed.");
    const tab = new BrowserTab({
      id: `b${++this.opened}`,
      title: context.t("browser.newTab"),
      createView: (use) => {
        const view = app.createView(use === "page" ? app.partition : null);
        this.placement.park(view);
        return view;
      },
      allowedSites: () => app.allowedSites(context.workspaceId),
      onNewWindow: (url) => void this.show(this.create()).load(url.href, "user"),
      onChange: () => this.changed(),
    });
    this.all.push(tab);
    return tab;
  }

  show(tab: BrowserTab): BrowserTab {
    this.active = tab;
    this.changed();
    return tab;
  }

  close(tab: BrowserTab): void {
    const index = this.all.indexOf(tab);
    this.all.splice(index, 1);
    if (this.active === tab) this.active = this.all[index] ?? this.all.at(-1);
    if (this.tolvanTab === tab) this.tolvanTab = undefined;
    this.changed();
    tab.destroy();
  }

  /** For the agent. */
  describe(): string {
    if (this.all.length === 0) return "No browser tabs are open.";
    const lines = this.all.map((tab) => {
      const { id, url, title } = tab.state;
      const page = url === null ? "a new tab's start page" : `${title || "(no title)"} · ${url}`;
      const marks = [tab === this.active && "shown", tab === this.tolvanTab && "yours"].filter(Boolean).join(", ");
      return `- ${id}: ${page}${marks && ` (${marks})`}`;
    });
    return withoutSecrets(["Browser tabs:", ...lines].join("\n"));
  }

  dispose(): void {
    this.disposed = true;
    this.placement.dispose();
    for (const tab of this.all.splice(0)) tab.destroy();
    this.active = undefined;
    this.tolvanTab = undefined;
  }

  private changed(): void {
    this.placement.layout();
    this.context.onChange(this.state());
  }
}
