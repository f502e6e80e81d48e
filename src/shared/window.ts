// What the main process tells one window.
import type { ChangesOptions } from "./changes";
import type { Language } from "./strings";

export interface WindowState {
  readonly focused: boolean;
  readonly fullscreen: boolean;
}

export type WindowCommand =
  | { readonly kind: "settings"; readonly page: "general" | "about" | "report" }
  | { readonly kind: "new-session" }
  | { readonly kind: "search" }
  /** Drafts or notices wait for a window. */
  | { readonly kind: "resume" }
  | { readonly kind: "import" }
  /** The first-run setup was finished, in whichever window. */
  | { readonly kind: "set-up" }
  | { readonly kind: "open-session"; readonly sessionId: string }
  | { readonly kind: "changes"; readonly options: ChangesOptions }
  /** A session goes on under a new id. */
  | { readonly kind: "moved"; readonly from: string; readonly to: string }
  /** The file's unsaved edits have gone to the panel's own window; null: what else was begun in the panel. */
  | { readonly kind: "taken"; readonly sessionId: string; readonly path: string | null }
  | { readonly kind: "mention"; readonly sessionId: string; readonly text: string }
  /** The agent refused a message that this window sent: it goes back into the message box. */
  | { readonly kind: "unsent"; readonly sessionId: string; readonly text: string };

export interface AppInfo {
  readonly version: string;
  readonly platform: string;
  readonly language: Language;
  /** Whether the first-run setup is due. */
  readonly onboarding: boolean;
}
