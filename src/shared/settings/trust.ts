// Which folders may load resources of their own.
import type { Sentence } from "@tolvan-ai/base/portable";

export const DEFAULT_TRUST = ["ask", "always", "never"] as const;
/** "session" and "deny-session" hold until the app quits; the others are saved. */
export const TRUST_CHOICES = ["trust", "trust-parent", "session", "deny", "deny-session"] as const;

export type DefaultTrust = (typeof DEFAULT_TRUST)[number];
export type TrustChoice = (typeof TRUST_CHOICES)[number];

/** The project that a request concerns. */
export interface ProjectRef {
  readonly folder: string;
  readonly trusted: boolean;
  /** Whether a saved decision applies to it, its own or a parent's. */
  readonly decided: boolean;
}

export interface TrustPrompt {
  readonly folder: string;
  readonly resources: readonly Sentence[];
  /** The folder that may be trusted instead. */
  readonly parent: string | null;
}

export interface TrustDecision {
  readonly path: string;
  readonly trusted: boolean;
}

export interface FolderTrust {
  readonly folder: string;
  readonly trusted: boolean;
  /** Whether an answer of this app run decides. */
  readonly thisRun: boolean;
  readonly saved: (TrustDecision & { readonly own: boolean }) | null;
  readonly resources: readonly Sentence[];
  /** A pull request's checkout: neither a parent's decision nor the default trusts it. */
  readonly pullRequest: boolean;
}

export interface TrustOverview {
  readonly current: FolderTrust | null;
  /** Of the current folder: they run only for whoever has vouched for it. */
  readonly gitPrograms: readonly Sentence[];
  readonly defaultTrust: DefaultTrust;
  readonly decisions: readonly TrustDecision[];
  readonly file: string;
  /** Why the file could not be listed. */
  readonly error: readonly Sentence[] | null;
}
