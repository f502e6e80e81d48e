// What a session's browser is made with.
import type { PageView } from "desktop-shell";
import type { BrowserState } from "../../../shared/browser";
import type { SiteChoice } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import type { DevServers } from "../dev-servers";

export interface BrowserSessionContext {
  readonly workspaceId: string;
  readonly t: Translate;
  readonly devServers: DevServers;
  askSite(url: string, site: string, signal: AbortSignal): Promise<SiteChoice>;
  /** The agent opened this tab. */
  showTab(tabId: string): void;
  showTerminalTab(tabId: string): void;
  /** Whether the panel shows a browser tab. */
  watching(): boolean;
  onChange(state: BrowserState): void;
}

/** The same for every session. */
export interface BrowserAppOptions {
  /** The profile of the tabs' pages. */
  readonly partition: string;
  createView(profile: string | null): PageView;
  openExternal(address: string): void;
  allowedSites(workspaceId: string): readonly string[];
  allowSite(workspaceId: string, site: string): void;
}
