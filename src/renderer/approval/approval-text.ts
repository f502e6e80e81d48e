// How approvals and their modes are worded.
import type { ApprovalMode, ApprovalTier } from "../../shared/decisions";
import type { Approval, ApprovalScope } from "../../shared/session";
import type { StringKey, Translate } from "../../shared/strings";

export const MODE_KEYS: Readonly<Record<ApprovalMode, StringKey>> = {
  plan: "mode.plan",
  default: "mode.ask",
  "auto-edit": "mode.ask",
  auto: "mode.auto",
  yolo: "mode.full",
};

export const TIER_HELP_KEYS: Readonly<Record<ApprovalTier, StringKey>> = {
  default: "mode.askHelp",
  auto: "mode.autoHelp",
  yolo: "mode.fullHelp",
};

const FOLD_CHARS = 160;
const FOLD_LINES = 3;

/** The text of the heading, and what stands for "{code}" in it. */
export function approvalTitle(approval: Approval): readonly [key: StringKey, code: string] {
  if (approval.kind === "sandbox") {
    const { action } = approval;
    return action.kind === "command" ? ["approval.sandboxCommand", ""] : ["approval.sandboxWrite", action.path];
  }
  const { cause, subject, toolName } = approval;
  if (cause.kind === "auto-blocked") return ["approval.autoBlocked", ""];
  if (cause.kind === "auto-unavailable") return ["approval.autoUnavailable", ""];
  if (cause.kind === "plan-mode") return ["approval.planCommand", ""];
  if (cause.kind === "hook")
    return ["approval.hook", subject.kind === "edit" ? `${toolName} ${subject.path}` : toolName];
  if (subject.kind === "command") return ["approval.command", ""];
  if (subject.kind === "edit") return [toolName === "write" ? "approval.write" : "approval.edit", subject.path];
  return ["approval.tool", toolName];
}

export function rememberLabel(remember: ApprovalScope, t: Translate): string {
  if (remember.kind === "shell") return t("approval.alwaysCommands", { roots: remember.roots.join(", ") });
  return remember.kind === "tool" ? t("approval.alwaysTool", { tool: remember.name }) : t("approval.alwaysEdits");
}

/** The beginning of a long command; null for one that shows whole. */
export function foldCommand(command: string): string | null {
  const beginning = command.split("\n", FOLD_LINES).join("\n").slice(0, FOLD_CHARS);
  return beginning === command ? null : `${beginning}…`;
}
