// How approvals and their modes are worded.
import type { ApprovalMode, ApprovalTier } from "../../shared/decisions";
import { lastSegment } from "../../shared/last-segment";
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

/** An excerpt takes seven lines itself. */
const LONGEST_WHOLE = { characters: 600, lines: 7 };
/** Of the beginning and of the end of a longer text. The longest name of a site fits. */
const EXCERPT = { characters: 300, lines: 3 };
/** A heading with a longer path would push what it asks out of sight. */
const LONGEST_CODE = 160;

const OWN_TOOLS: ReadonlyMap<string, StringKey> = new Map([
  ["web_fetch", "approval.call.webFetch"],
  ["web_search", "approval.call.webSearch"],
  ["cron_create", "approval.call.cronCreate"],
  ["enter_worktree", "approval.call.enterWorktree"],
  ["design_write", "approval.call.designWrite"],
  ["design_edit", "approval.call.designEdit"],
  ["browser_click", "approval.call.browserClick"],
  ["browser_type", "approval.call.browserType"],
  ["browser_press_key", "approval.call.browserPressKey"],
  ["browser_select", "approval.call.browserSelect"],
  ["browser_upload", "approval.call.browserUpload"],
  ["browser_drag", "approval.call.browserDrag"],
  ["browser_navigate", "approval.call.browserNavigate"],
  ["browser_evaluate", "approval.call.browserEvaluate"],
]);

/** What a tool does, in words; null for one that is not known here. */
export function toolSentence(toolName: string, t: Translate): string | null {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(toolName) ?? [];
  if (server && tool) return t("approval.call.mcp", { server, tool });
  const key = OWN_TOOLS.get(toolName);
  return key ? t(key) : null;
}

/** The text of the heading, and what stands for "{code}" in it. */
export function approvalTitle(approval: Approval): readonly [key: StringKey, code: string] {
  if (approval.kind === "sandbox") {
    const { action } = approval;
    return action.kind === "command"
      ? ["approval.sandboxCommand", ""]
      : ["approval.sandboxWrite", shortened(action.path)];
  }
  const { cause, subject, toolName } = approval;
  const path = subject.kind === "edit" ? pathInHeading(subject.path) : "";
  if (cause.kind === "auto-blocked") return ["approval.autoBlocked", ""];
  if (cause.kind === "auto-unavailable") return ["approval.autoUnavailable", ""];
  if (cause.kind === "plan-mode") return ["approval.planCommand", ""];
  if (cause.kind === "hook") return ["approval.hook", path ? `${toolName} ${path}` : toolName];
  if (subject.kind === "command") return ["approval.command", ""];
  if (subject.kind === "edit") return [toolName === "write" ? "approval.write" : "approval.edit", path];
  return ["approval.tool", toolName];
}

/** Of a long one only the file's name: below the heading it stands whole. */
function pathInHeading(path: string): string {
  return shortened(path) === path ? path : shortened(lastSegment(path));
}

export function rememberLabel(remember: ApprovalScope, t: Translate): string {
  if (remember.kind === "shell") return t("approval.alwaysCommands", { roots: remember.roots.join(t("common.comma")) });
  return remember.kind === "tool" ? t("approval.alwaysTool", { tool: remember.name }) : t("approval.alwaysEdits");
}

/**
 * The beginning and the end of a long text; null for one that shows whole. A call does what stands at the end as well,
 * and no filler may push that out of sight. Blanks take no room here.
 */
export function excerptOf(text: string): { start: string; end: string } | null {
  const lines = text.split("\n");
  if (text.length <= LONGEST_WHOLE.characters && lines.length <= LONGEST_WHOLE.lines) return null;
  const telling = lines
    .map((line) => line.replace(/\s+/g, " ").trim())
    .filter(Boolean)
    .join("\n");
  const start = telling.split("\n", EXCERPT.lines).join("\n").slice(0, EXCERPT.characters);
  const rest = telling.slice(start.length).trim().split("\n");
  const end = rest.slice(-EXCERPT.lines).join("\n").slice(-EXCERPT.characters);
  return { start, end };
}

/** A name or a path in one piece, without its middle where it is long. */
export function shortened(name: string): string {
  if (name.length <= LONGEST_CODE) return name;
  return `${name.slice(0, LONGEST_CODE / 2)} … ${name.slice(-LONGEST_CODE / 2)}`;
}
