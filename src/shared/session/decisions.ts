// The questions that a session puts to the user, their answers, and what they leave in the session file.
import type { ApprovalMode, ApprovalRecord } from "../decisions";
import type { ParsedDiff } from "../diff";
import type { Question, QuestionAnswer } from "../transcript";

export type ApprovalSubject =
  /**
   * `terminal` is the tab into which it is typed, where that is open already. A program that it runs may read the line in
   * the shell's place.
   */
  | {
      readonly kind: "command";
      readonly command: string;
      readonly terminal?: string;
      readonly runsProgram?: boolean;
    }
  /** `target` is the file that changes, where links lead the path elsewhere. */
  | { readonly kind: "edit"; readonly path: string; readonly target?: string; readonly diff: ParsedDiff | null }
  /** `input` is the call's arguments as JSON text. */
  | { readonly kind: "tool"; readonly input: string };

export type ApprovalCause =
  | { readonly kind: "mode" }
  | { readonly kind: "plan-mode" }
  | { readonly kind: "hook"; readonly reason: string | null }
  | { readonly kind: "auto-blocked"; readonly reason: string }
  | { readonly kind: "auto-unavailable" };

/** What answering "always" allows for the rest of the session. */
export type ApprovalScope =
  | { readonly kind: "shell"; readonly roots: readonly string[] }
  | { readonly kind: "edits" }
  | { readonly kind: "tool"; readonly name: string };

type SandboxAction =
  | { readonly kind: "command"; readonly command: string }
  | { readonly kind: "write"; readonly path: string; readonly reason: string };

export type Approval =
  | {
      readonly kind: "tool-call";
      readonly toolName: string;
      readonly subject: ApprovalSubject;
      readonly cause: ApprovalCause;
      readonly remember: ApprovalScope | null;
    }
  | { readonly kind: "sandbox"; readonly action: SandboxAction };

export type DecisionRequest =
  | { readonly kind: "select"; readonly title: string; readonly options: readonly string[] }
  | { readonly kind: "confirm"; readonly title: string; readonly message: string }
  | { readonly kind: "input"; readonly title: string; readonly placeholder: string | null }
  | { readonly kind: "editor"; readonly title: string; readonly text: string }
  | { readonly kind: "approval"; readonly approval: Approval }
  | { readonly kind: "questions"; readonly questions: readonly Question[] }
  | {
      readonly kind: "plan";
      readonly toolCallId: string;
      readonly plan: string;
      readonly planFile: string | null;
      readonly previousMode: ApprovalMode;
      readonly canRunAsGoal: boolean;
    }
  | { readonly kind: "site"; readonly url: string; readonly site: string };

export type Decision = DecisionRequest & {
  readonly id: string;
  /** When it closes by itself. */
  readonly closesAt: number | null;
};

export type ApprovalAnswer =
  { readonly kind: "once" } | { readonly kind: "always" } | { readonly kind: "deny"; readonly feedback: string | null };

export type PlanAnswer =
  | { readonly kind: "approve"; readonly mode: ApprovalMode; readonly goal: boolean }
  | { readonly kind: "keep-planning"; readonly feedback: string | null };

export type SiteChoice = "once" | "always" | "deny";

export type DecisionAnswer =
  /** The decision's default answer: deny an approval, keep planning. */
  | { readonly kind: "dismiss" }
  | { readonly kind: "approval"; readonly answer: ApprovalAnswer }
  | { readonly kind: "questions"; readonly answers: readonly QuestionAnswer[] }
  | { readonly kind: "plan"; readonly answer: PlanAnswer }
  | { readonly kind: "site"; readonly choice: SiteChoice }
  | { readonly kind: "select"; readonly value: string }
  | { readonly kind: "confirm"; readonly confirmed: boolean }
  | { readonly kind: "text"; readonly value: string }
  /** The questions waited this long and are answered with their recommended options. */
  | { readonly kind: "recommended"; readonly seconds: number };

export type DecisionRecord =
  | { readonly kind: "approval"; readonly callId: string; readonly record: ApprovalRecord }
  | { readonly kind: "sandbox"; readonly record: ApprovalRecord }
  | { readonly kind: "questions"; readonly callId: string; readonly seconds: number };
