// What the pane and the session ask of the browser. The agent's side is `pages` and `input`.
import type { AppWindow } from "desktop-shell";
import type { BrowserBounds, BrowserState } from "../../../shared/browser";
import type { DevServers } from "../dev-servers";
import { webAddress } from "../site-approval";
import { InputOperations } from "./input-operations";
import type { BrowserAppOptions, BrowserSessionContext } from "./options";
import type { AgentCall, HistoryAction } from "./outcomes";
import { PageOperations } from "./page-operations";
import { BrowserTabs } from "./tabs";

/**
 * Turns the requests of the user's side into calls on one shared `BrowserTabs`, which the agent's
 * `pages` and `input` work on too, so both sides meet the same tabs and state. Most methods find a
 * tab by its id and leave the work to it. Loads and history steps begun here carry "user" as their
 * driver, which decides how the tab's guard treats their redirects. At the end of a subagent its
 * claims are dropped first; only `runEnded` then releases the tabs.
 */
export class BrowserService {
  readonly pages: PageOperations;
  readonly input: InputOperations;
  readonly devServers: DevServers;
  private readonly tabs: BrowserTabs;

  constructor(
    private readonly context: BrowserSessionContext,
    private readonly app: BrowserAppOptions,
  ) {
    this.devServers = context.devServers;
    this.tabs = new BrowserTabs(context, app);
    this.pages = new PageOperations(this.tabs, context);
    this.input = new InputOperations(this.tabs, context.t);
  }

  state(): BrowserState {
    return this.tabs.state();
  }

  describeTabs(subagentId: string | undefined): string {
    return this.tabs.describe(subagentId);
  }

  /** The text as the model may read it after the call. */
  hideSecrets(text: string, call: AgentCall): string {
    // The flag is true for a page of this computer, and also where the call has no tab or its tab
    // has no page yet.
    return this.tabs.secrets.hide(text, !this.pages.isAbroad(call, call.subagentId));
  }

  place(window: AppWindow, bounds: BrowserBounds | null): void {
    this.tabs.placement.set(window, bounds);
  }

  newTab(): string {
    return this.tabs.show(this.tabs.create()).id;
  }

  select(tabId: string): void {
    this.tabs.show(this.tabs.get(tabId));
  }

  close(tabId: string): void {
    this.tabs.close(this.tabs.get(tabId));
  }

  /** Ends with the load, or at its time limit. */
  async navigate(tabId: string, address: string): Promise<void> {
    const url = webAddress(address);
    this.tabs.userOrigins.add(url.origin);
    await this.tabs.get(tabId).load(url.href, "user");
  }

  go(tabId: string, action: HistoryAction): void {
    this.tabs.get(tabId).go(action, "user");
  }

  openOutside(tabId: string): void {
    const { url } = this.tabs.get(tabId).state;
    if (url !== null) this.app.openExternal(url);
  }

  /** Opens the tab's DevTools, or closes them. */
  inspect(tabId: string): Promise<void> {
    return this.tabs.get(tabId).toggleDevtools();
  }

  takeOver(tabId: string): void {
    this.tabs.get(tabId).control.takeOver();
  }

  handBack(tabId: string): void {
    this.tabs.get(tabId).control.handBack();
  }

  async openServer(name: string): Promise<void> {
    const { tabs, devServers } = this;
    const server = devServers.list().find((one) => one.name === name);
    if (!server) throw new Error(`No dev server ${name}.`);
    // Takes over the active tab, whatever it shows, and creates one only where none is active.
    await tabs.show(tabs.active ?? tabs.create()).load(webAddress(devServers.url(server)).href, "user");
  }

  serverOutput(name: string): void {
    this.context.showTerminalTab(this.devServers.tabOf(name));
  }

  /** Gives the user the tabs back in which no subagent still works. */
  runEnded(): void {
    // A tab that two subagents share is passed over until both have gone from its set.
    for (const tab of this.tabs.all) if (tab.control.subagents.size === 0) tab.runEnded();
  }

  /** Its tabs stay the agent's until `runEnded`. */
  subagentEnded(subagentId: string): void {
    this.tabs.ownTabs.delete(subagentId);
    for (const tab of this.tabs.all) tab.control.subagents.delete(subagentId);
  }

  dispose(): void {
    this.tabs.dispose();
  }
}
