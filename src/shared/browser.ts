// The pages and dev servers of a session, as windows know them.
import type { DevServerState, LaunchFileState } from "./dev-servers";

/** Who drives a tab. */
export type BrowserControl =
  { readonly kind: "user" } | { readonly kind: "tolvan"; readonly activity: string } | { readonly kind: "taken-over" };

export interface BrowserTabState {
  readonly id: string;
  /** Null while the tab shows its start page. */
  readonly url: string | null;
  readonly title: string;
  readonly loading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly control: BrowserControl;
  /** Whether the agent stopped at a sign-in page. */
  readonly signIn: boolean;
  readonly devtools: boolean;
}

export interface BrowserState {
  readonly tabs: readonly BrowserTabState[];
  readonly active: string | null;
  readonly servers: readonly DevServerState[];
  readonly launch: LaunchFileState;
}

/** In the pixels of a window's page, before its zoom. */
export interface PageBounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Where the pane wants the shown tab. */
export interface BrowserBounds {
  readonly page: PageBounds;
  readonly devtools: PageBounds | null;
}

export interface BrowsingDataSummary {
  /** How many have cookies. */
  readonly sites: number;
  readonly cacheBytes: number;
}
