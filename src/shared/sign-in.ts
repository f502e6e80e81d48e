// One sign-in to a provider, as its stream carries it. What the user types is never part of it.
import type { Sentence } from "@tolvan-ai/base/portable";
import type { CatalogRefresh } from "./models";

export type SignInMethod = "oauth" | "api_key";

export interface SignInNote {
  readonly message: string;
  readonly links: readonly { readonly url: string; readonly label: string | null }[];
}

export interface SignInField {
  readonly id: string;
  readonly message: string;
  readonly placeholder: string | null;
  readonly secret: boolean;
}

interface SignInOption {
  readonly id: string;
  readonly label: string;
  readonly description: string | null;
}

export interface SignInOutcome {
  readonly catalog: CatalogRefresh;
  readonly extraUsage: boolean;
  /** No default model is set, or it cannot be used. */
  readonly needsDefault: boolean;
}

export type FlowStep =
  | { readonly kind: "working"; readonly progress: string | null }
  | { readonly kind: "field"; readonly field: SignInField }
  | {
      readonly kind: "choice";
      readonly id: string;
      readonly message: string;
      readonly options: readonly SignInOption[];
    }
  | {
      readonly kind: "browser";
      readonly url: string;
      readonly instructions: string | null;
      /** For a code that is pasted back by hand. */
      readonly paste: SignInField | null;
      readonly progress: string | null;
    }
  | { readonly kind: "device"; readonly code: string; readonly url: string; readonly expiresAt: number | null }
  | { readonly kind: "finishing" }
  | { readonly kind: "done"; readonly outcome: SignInOutcome }
  | { readonly kind: "cancelled" }
  /** "sync": signed in, but the models could not be updated afterwards. */
  | { readonly kind: "failed"; readonly reason: "sync" | "error"; readonly message: string };

export type FlowStepOf<Kind extends FlowStep["kind"]> = Extract<FlowStep, { kind: Kind }>;

export interface SignInState {
  readonly provider: { readonly id: string; readonly name: string };
  readonly method: SignInMethod;
  readonly methodName: Sentence;
  readonly notes: readonly SignInNote[];
  readonly step: FlowStep;
}
