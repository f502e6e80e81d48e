/** What the agent does at this moment of a run. `since` is when the unbroken stretch of activity began. */
export type RunActivity =
  | { readonly kind: "none" }
  | { readonly kind: "waiting"; readonly since: number }
  | { readonly kind: "thinking"; readonly since: number }
  | { readonly kind: "compacting"; readonly since: number }
  | { readonly kind: "writing"; readonly tool: string; readonly target: string; readonly since: number };

/** What the session does besides running. */
export type SessionActivity =
  | { readonly kind: "idle" }
  | { readonly kind: "compacting" }
  | {
      readonly kind: "retrying";
      readonly attempt: number;
      readonly maxAttempts: number;
      /** When the next attempt starts. */
      readonly at: number;
      readonly error: string;
    };
