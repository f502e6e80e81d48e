// What a session and its browser know of each other.
import type { BrowserState } from "../../shared/browser";
import type { SiteChoice } from "../../shared/session";
import type { Translate } from "../../shared/strings";
import type { DevServers } from "./dev-servers";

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

export interface SessionBrowser {
  state(): BrowserState;
  newTab(): string;
  select(tabId: string): void;
  close(tabId: string): void;
  runEnded(): void;
  dispose(): void;
}
