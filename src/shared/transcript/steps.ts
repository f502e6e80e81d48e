// What a tool call's row shows, by the kind of tool.
import type { ParsedDiff } from "../diff";

export interface EditChange {
  readonly added: number;
  readonly removed: number;
  readonly diff: ParsedDiff;
}

export type CommandOutcome =
  { readonly kind: "exit"; readonly code: number } | { readonly kind: "timed-out"; readonly seconds: number };

export interface StepTask {
  readonly text: string;
  readonly status: "in-progress" | "pending" | "done";
}

export type DesignAction = "write" | "edit" | "read" | "screenshot";

export type BrowserAction =
  | "open"
  | "click"
  | "type"
  | "back"
  | "forward"
  | "reload"
  | "hover"
  | "press"
  | "select"
  | "wait"
  | "evaluate"
  | "upload"
  | "drag"
  | "resize"
  | "resize-back"
  | "read"
  | "screenshot"
  | "console"
  | "network";

/** What a tool call does. Paths are relative to the session's folder when they lie inside. */
export type TranscriptStep =
  | { readonly kind: "read"; readonly path: string; readonly lines: string | null }
  | { readonly kind: "skill"; readonly name: string }
  | { readonly kind: "write"; readonly path: string }
  | { readonly kind: "edit"; readonly path: string; readonly change: EditChange | null }
  | {
      readonly kind: "command";
      readonly shell: "bash" | "powershell";
      readonly command: string;
      readonly outcome: CommandOutcome | null;
      readonly background?: true;
    }
  | { readonly kind: "search"; readonly pattern: string }
  | { readonly kind: "find"; readonly pattern: string }
  | { readonly kind: "list"; readonly path: string }
  | { readonly kind: "fetch"; readonly url: string }
  | { readonly kind: "web-search"; readonly query: string }
  | { readonly kind: "script"; readonly summary: string }
  | {
      readonly kind: "tasks";
      readonly inProgress: number;
      readonly pending: number;
      readonly done: number;
      readonly tasks: readonly StepTask[];
    }
  | { readonly kind: "code"; readonly operation: string; readonly subject: string }
  | { readonly kind: "terminal-read"; readonly tab: string | null; readonly lines: number }
  | { readonly kind: "terminal-run"; readonly tab: string | null; readonly command: string }
  | { readonly kind: "design"; readonly action: DesignAction; readonly name: string; readonly resource: string | null }
  | {
      readonly kind: "dev-server";
      readonly name: string;
      readonly command: string | null;
      readonly port: number | null;
    }
  | {
      readonly kind: "browser";
      readonly action: BrowserAction;
      readonly target: string | null;
      readonly text: string | null;
    }
  | { readonly kind: "mcp"; readonly server: string; readonly tool: string; readonly input: string }
  | { readonly kind: "other"; readonly name: string; readonly summary: string };

export type StepOf<Kind extends TranscriptStep["kind"]> = Extract<TranscriptStep, { kind: Kind }>;

/** What a row leaves out of a call's output. */
export interface OutputCut {
  /** What the tool dropped by itself before it answered. */
  readonly tool: { readonly unit: "lines" | "bytes"; readonly hidden: number; readonly total: number } | null;
  /** How many characters the row drops from the front of the answer. */
  readonly characters: number;
  /** The whole output is kept in a file. */
  readonly full: boolean;
}
