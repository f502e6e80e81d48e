// The list of a session's tabs: which there are, which one shows and where, and which one is the agent's.
import type { BrowserState } from "../../../shared/browser";
import { needsApproval, requireNoUser, siteOf, webPage } from "../site-approval";
import { TypedSecrets } from "../typed-secrets";
import type { BrowserAppOptions, BrowserSessionContext } from "./options";
import { BrowserPlacement } from "./placement";
import { BrowserTab } from "./tab";

export class BrowserTabs {
  readonly secrets = new TypedSecrets();
  readonly placement = new BrowserPlacement(() => this.active);
  /** In opening order. */
  all: BrowserTab[] = [];
  active: BrowserTab | undefined;
  /** The one that the agent opened or acted on last; under its id, each subagent's. They work side by side. */
  readonly ownTabs = new Map<string | undefined, BrowserTab>();
  /** Those that the user has opened by address. */
  readonly userOrigins = new Set<string>();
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

  /** The tab that a call of the agent means: the one it names, else its own, else the one that shows. */
  meant(id: string | undefined, subagentId: string | undefined): BrowserTab | undefined {
    return id ? this.find(id) : (this.ownTabs.get(subagentId) ?? this.active);
  }

  /** The address of a tab's page, for whoever is to allow a call on it; null at a start page. */
  pageOf({ state: { url }, isLocal }: BrowserTab): string | null {
    return url === null ? null : this.secrets.hide(url, isLocal);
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
      isShown: () => this.placement.shows(tab.view),
      allowedSites: () => app.allowedSites(context.workspaceId),
      onNewWindow: (url, driver) => {
        const opened = this.create();
        opened.unasked = driver === "tolvan";
        if (driver === "tolvan") tab.news.opened = opened.id;
        // What a page in the background opens never takes the place of the one in which the user may be writing.
        const waits = this.active !== tab && context.watching();
        if (!waits) this.show(opened);
        void opened.load(url.href, driver);
        if (waits) context.showTab(opened.id);
      },
      onSecretTyped: (text) => this.secrets.note(text),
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
    for (const [owner, own] of this.ownTabs) if (own === tab) this.ownTabs.delete(owner);
    this.changed();
    tab.destroy();
  }

  /** Asks the user, unless the agent may open the page as it is. A site that they allow once joins `onceSites`. */
  async approve(url: URL, onceSites: Set<string>, signal: AbortSignal): Promise<boolean> {
    const { context, app } = this;
    requireNoUser(url);
    if (!needsApproval(url, [...app.allowedSites(context.workspaceId), ...onceSites])) return true;
    const site = await siteOf(url);
    const choice = await context.askSite(url.href, site, signal);
    if (choice === "once") onceSites.add(site);
    if (choice === "always") app.allowSite(context.workspaceId, site);
    return choice !== "deny";
  }

  /** For the agent. */
  describe(subagentId: string | undefined): string {
    if (this.all.length === 0) return "No browser tabs are open.";
    const own = this.ownTabs.get(subagentId);
    const lines = this.all.map((tab) => {
      const { id, url } = tab.state;
      const title = this.isClosedToAgent(tab) ? "" : tab.state.title;
      const page = url === null ? "a new tab's start page" : `${title || "(no title)"} · ${url}`;
      const marks = [tab === this.active && "shown", tab === own && "yours"].filter(Boolean).join(", ");
      return `- ${id}: ${page}${marks && ` (${marks})`}`;
    });
    return this.secrets.hide(["Browser tabs:", ...lines].join("\n"));
  }

  dispose(): void {
    this.disposed = true;
    this.placement.dispose();
    for (const tab of this.all.splice(0)) tab.destroy();
    this.active = undefined;
    this.ownTabs.clear();
  }

  private isClosedToAgent({ unasked, state }: BrowserTab): boolean {
    const url = webPage(state.url);
    return unasked && url !== undefined && needsApproval(url, this.app.allowedSites(this.context.workspaceId));
  }

  private changed(): void {
    this.placement.layout();
    this.context.onChange(this.state());
  }
}
