// What the agent's operations tell. What they expect to meet is an outcome here; only the rest fails.
import type { Size } from "desktop-shell";
import type { DevServerState } from "../../../shared/dev-servers";
import type { ElementTarget, PageCondition, PageRead, Refusal } from "../page-agent";

/** What a call will meet, which whoever allows it reads with its arguments. */
export interface CallFacts {
  /** None: the agent's own tab, else the shown one. */
  readonly tab?: string | undefined;
  /** The address in that tab, for a call that acts on its page; null at a start page. */
  readonly page?: string | null | undefined;
  /** Where keys go that name no element; null for the page as a whole. */
  readonly focus?: string | null | undefined;
  /** What the start of the dev server runs; none for one that runs already. */
  readonly command?: string | undefined;
}

/** The tool call that an operation serves. */
export interface AgentCall extends CallFacts {
  /** None: the session's own agent calls. */
  readonly subagentId?: string | undefined;
  readonly signal: AbortSignal;
}

export type OpenTarget =
  { readonly kind: "url"; readonly url: string } | { readonly kind: "server"; readonly name: string };

export type HistoryAction = "back" | "forward" | "reload";
export type WaitCondition = PageCondition | { readonly kind: "seconds"; readonly seconds: number };

/** `seen`: by the user, who has then cancelled it. */
export interface CancelledDialog {
  readonly message: string;
  readonly seen: boolean;
}

/** The page after an operation. */
export interface BrowserPageState {
  readonly url: string;
  readonly title: string;
  /** The operation stopped waiting for it. */
  readonly loading: boolean;
  readonly failed: string | null;
  /** The address that the guard refused since the last page state. */
  readonly blocked: string | null;
  /** The tab that the page opened since then. */
  readonly opened: string | null;
  /** The latest since then. */
  readonly cancelled: CancelledDialog | null;
  /** This very state stopped the agent at a sign-in page. */
  readonly signIn: boolean;
}

type InTab<Kind extends string, More = unknown> = { readonly kind: Kind; readonly tab: string } & Readonly<More>;
type Done<Kind extends string, More = unknown> = InTab<Kind, { page: BrowserPageState } & More>;

export type Refused = InTab<"refused", { refusal: Refusal }>;

export type OpenPageOutcome =
  | Done<"opened", { server: DevServerState | null }>
  | { readonly kind: "denied"; readonly url: string }
  | { readonly kind: "server-failed"; readonly server: DevServerState }
  | { readonly kind: "server-silent"; readonly server: DevServerState; readonly seconds: number };

export type ActOutcome = Done<"done", { target: ElementTarget }> | Refused;
/** `changed`: what the page made of the text, where that is something else. `obstacle`: why its form was not sent. */
export type TypeOutcome =
  | Done<
      "done",
      { target: ElementTarget; changed: string | null; sent: "submitted" | "pressed" | null; obstacle: string | null }
    >
  | Refused;
export type NavigateOutcome = Done<"done"> | InTab<"no-history"> | InTab<"denied", { url: string }>;
export type PressOutcome = Done<"pressed", { target: ElementTarget | null; blocked: boolean }> | Refused;
export type SelectOutcome = Done<"selected", { target: ElementTarget; chosen: readonly string[] }> | Refused;
export type DragOutcome = Done<"dragged", { from: ElementTarget; to: ElementTarget }> | Refused;
export type WaitOutcome = Done<"met" | "timeout", { seconds: number }> | InTab<"bad-selector", { error: string }>;

export type EvaluateOutcome =
  /** `more`: how many characters were left out. */
  | Done<"value", { json: string; more: number }>
  | InTab<"threw", { error: string }>
  | InTab<"not-local", { url: string }>
  | InTab<"sign-in", { url: string }>;

export interface ReadOutcome {
  readonly tab: string;
  readonly url: string;
  readonly read: PageRead;
  readonly signIn: boolean;
}

export interface ScreenshotOutcome {
  readonly tab: string;
  /** In base64. */
  readonly png: string;
}

export interface LogOutcome<Entry> {
  readonly tab: string;
  readonly entries: readonly Entry[];
  /** Why the debugger let go of the page. */
  readonly stopped: string | null;
}

export interface ResizeOutcome {
  readonly tab: string;
  readonly viewport: Size | null;
  readonly pane: Size;
}
