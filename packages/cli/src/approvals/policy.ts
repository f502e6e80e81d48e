// Which calls run, which ask, which are refused and which go to the classifier, in each approval mode.
import type { ApprovalCause, ApprovalMode, ApprovalScope } from "../api/decisions";
import type { FilePlace } from "../environment";
import { commandRoots, isReadOnlyCommand, runsGitElsewhere } from "./commands";

export type CallNature =
  | { readonly kind: "harmless" }
  | {
      readonly kind: "command";
      readonly command: string;
      /** In which it runs, as the command would name it. */
      readonly folder: string;
      /** False where another shell, or any program at a prompt, gets the line: its words then tell nothing for sure. */
      readonly inOwnShell: boolean;
      /** It runs git where the repository names programs of its own, and the user has not vouched for them. */
      readonly unvouchedGit: boolean;
    }
  | { readonly kind: "edit"; readonly place: FilePlace }
  /** Harmless as long as the user sees what the agent does. */
  | { readonly kind: "risk" }
  /** One that only reads is judged because it reaches the network; a plan may need it. */
  | { readonly kind: "other"; readonly name: string; readonly onlyReads?: boolean };

export interface Rules {
  readonly mode: ApprovalMode;
  /** In "auto" mode, even commands that are known to only read are not let through. */
  readonly classifyAllShell: boolean;
  readonly allowedRoots: ReadonlySet<string>;
  readonly allowedTools: ReadonlySet<string>;
}

export type Verdict =
  | { readonly kind: "run" }
  | { readonly kind: "refuse" }
  | { readonly kind: "classify" }
  | { readonly kind: "ask"; readonly cause: ApprovalCause; readonly remember?: ApprovalScope };

function scopeOf(call: Exclude<CallNature, { kind: "harmless" | "risk" }>): ApprovalScope | undefined {
  if (call.kind === "edit") return ["project", "temporary"].includes(call.place) ? { kind: "edits" } : undefined;
  if (call.kind === "other") return { kind: "tool", name: call.name };
  const roots = call.inOwnShell ? commandRoots(call.command, call.folder) : [];
  return roots.length > 0 ? { kind: "shell", roots } : undefined;
}

function isAllowed(scope: ApprovalScope | undefined, rules: Rules): boolean {
  if (scope?.kind === "shell") return scope.roots.every((root) => rules.allowedRoots.has(root));
  if (scope?.kind === "tool") return rules.allowedTools.has(scope.name);
  return scope?.kind === "edits" && rules.mode === "auto-edit";
}

function isPlainlySafe(call: CallNature, rules: Rules): boolean {
  if (call.kind === "edit") return call.place === "project";
  if (call.kind !== "command" || !call.inOwnShell) return false;
  return !rules.classifyAllShell && !call.unvouchedGit && isReadOnlyCommand(call.command, call.folder);
}

/** What these set off stands in files, where the classifier cannot see it. */
function needsUser(call: CallNature): boolean {
  if (call.kind === "edit") return call.place === "guarded";
  return call.kind === "command" && (call.unvouchedGit || runsGitElsewhere(call.command, call.folder));
}

export function judge(call: CallNature, rules: Rules): Verdict {
  if (call.kind === "harmless" || rules.mode === "yolo") return { kind: "run" };
  if (call.kind === "risk") return { kind: rules.mode === "auto" ? "classify" : "run" };
  if (rules.mode === "plan" && !(call.kind === "other" && call.onlyReads)) {
    return call.kind === "command" ? { kind: "ask", cause: { kind: "plan-mode" } } : { kind: "refuse" };
  }
  const remember = scopeOf(call);
  if (isAllowed(remember, rules) || (rules.mode === "auto" && isPlainlySafe(call, rules))) return { kind: "run" };
  // No "always" here: it would take every later use of the program past the classifier.
  if (rules.mode === "auto") return needsUser(call) ? { kind: "ask", cause: { kind: "mode" } } : { kind: "classify" };
  return { kind: "ask", cause: { kind: "mode" }, ...(remember && { remember }) };
}
