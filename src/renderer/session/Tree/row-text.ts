// How the tree words its entries.
import type { ListedEntry } from "../../../shared/session-tree";
import type { StringKey, Translate } from "../../../shared/strings";
import { unreachable } from "../../../shared/unreachable";

/**
 * Being a Record over every kind, this map stops compiling when ListedEntry gains a kind without a
 * key here. A plain message and a custom one share one key.
 */
export const KIND_KEYS: Readonly<Record<ListedEntry["kind"], StringKey>> = {
  user: "tree.kindUser",
  assistant: "tree.kindAssistant",
  tool: "tree.kindTool",
  command: "tree.kindCommand",
  message: "tree.kindMessage",
  "custom-message": "tree.kindMessage",
  compaction: "tree.kindCompaction",
  "branch-summary": "tree.kindBranchSummary",
  model: "tree.kindModel",
  thinking: "tree.kindThinking",
  custom: "tree.kindCustom",
  "context-edit": "tree.kindContextEdit",
  label: "tree.kindLabel",
  title: "tree.kindTitle",
};

interface RowText {
  /** With the blank that follows it. A full-width colon brings its own. */
  readonly role?: string;
  readonly text: string;
}

/**
 * The role, where there is one, already ends in its separator, so a caller can set the two strings
 * side by side.
 */
export function rowText(entry: ListedEntry, t: Translate): RowText {
  // Only an ASCII colon at the very end is widened, so "You:" becomes "You: ". A full-width colon
  // does not match and passes unchanged.
  const role = (text: string) => text.replace(/:$/, ": ");
  switch (entry.kind) {
    case "user":
      return { role: role(t("tree.user")), text: entry.text };
    case "assistant": {
      // A stop wins over an error, and an error over the notice that there is no content. The
      // result is used only when the reply has no text at all.
      const instead = entry.ending === "stopped" ? t("tree.aborted") : (entry.error ?? t("tree.noContent"));
      return { role: role(t("tree.assistant")), text: entry.text ?? instead };
    }
    case "tool":
      return { text: `[${entry.call}]` };
    case "command":
      return { role: role(t("tree.command")), text: entry.command };
    case "message":
      return { text: `[${entry.role}]` };
    case "custom-message":
      return { role: `[${entry.customType}]: `, text: entry.text };
    case "compaction":
      // In thousands, rounded: 12,600 tokens are told as 13, and fewer than 500 as 0.
      return { text: t("tree.compaction", { tokens: Math.round(entry.tokensBefore / 1000) }) };
    case "branch-summary":
      return { role: role(t("tree.branchSummary")), text: entry.text };
    case "model":
      return { text: t("tree.model", { model: entry.model }) };
    case "thinking":
      return { text: t("tree.thinking", { level: entry.level }) };
    case "custom":
      return { text: t("tree.custom", { type: entry.customType }) };
    case "context-edit":
      return { text: t(entry.omitted ? "tree.contextOmit" : "tree.contextReplace", { target: entry.target }) };
    case "label":
      // Only null counts as cleared; an empty string would be worded as a label.
      return { text: entry.value === null ? t("tree.labelCleared") : t("tree.labelEntry", { label: entry.value }) };
    case "title":
      return { text: entry.name === null ? t("tree.titleEmpty") : t("tree.titleEntry", { name: entry.name }) };
    default:
      // Every kind has returned above, so the entry has narrowed to never here.
      return unreachable(entry);
  }
}
