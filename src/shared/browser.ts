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
