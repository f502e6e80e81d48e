// Makes and numbers the items that read the same whether they were watched or come from the session file.

import { type AssistantMessage, failureSentences, THINKING_LEVELS, type UserMessage } from "@tolvan-ai/ai";
import { AGENT_NOTIFICATION, commandLabel, readSummary, type TurnFileRecord } from "@tolvan-ai/cli";
import type { ApprovalRecord } from "../../../shared/decisions";
import { approvalLine } from "../../../shared/decisions";
import type { ModelRef } from "../../../shared/models";
import { inWords, type Translate } from "../../../shared/strings";
import type {
  ActionsItem,
  CustomItem,
  ImageRef,
  NoticeItem,
  NoticeLevel,
  RunUsageRecord,
  SummaryItem,
  TurnFilesItem,
  UserItem,
} from "../../../shared/transcript";
import { field, numberField, stringField } from "../../base/fields";
import { shortPath } from "../../base/paths";
import { type AgentEnd, agentNotification } from "../agent-rows";
import { contentImages, type ImageStore } from "../image-store";
import { leadingLine, messageText, userWords } from "../message-text";

/**
 * Looked up by the `status` of an agent's end in `notification`, so severity and text key are
 * chosen together. A status that has no entry here would break the destructuring there.
 */
const AGENT_END_NOTICES = {
  done: { level: "success", key: "notice.agentDone" },
  failed: { level: "error", key: "notice.agentFailed" },
  cancelled: { level: "warning", key: "notice.agentCancelled" },
} as const;

export interface ItemOptions {
  readonly t: Translate;
  /** The folder as the session shows it; paths in items are relative to it. */
  readonly cwd: string;
  readonly images: Pick<ImageStore, "put">;
}

/**
 * The reply that an actions row belongs to: `actions` copies both fields into the row.
 */
export interface LastReply {
  readonly entryId: string;
  readonly at: number;
}

/**
 * `content` and `details` come from extensions in any shape, so the code below reads them through
 * helpers that check the shape instead of casting them.
 */
export interface ExtensionMessage {
  readonly customType: string;
  readonly content: unknown;
  readonly details?: unknown;
}

/** The end of a background subagent, when that is what the message tells. */
export function agentEndOf({ customType, details }: ExtensionMessage): AgentEnd | undefined {
  return customType === AGENT_NOTIFICATION ? agentNotification(details) : undefined;
}

/**
 * Shared by live mapping and the reading of stored entries, so that both give an item the same
 * words and draw its number from one counter. Most methods take a number as a side effect, so call
 * them only for an item that will be shown.
 */
export class ItemMaker {
  /** Never starts again, so a rebuilt transcript shares no numbered id with the one before. */
  private count = 0;

  constructor(readonly options: ItemOptions) {}

  /**
   * One counter serves all prefixes, so numbers are unique across kinds but have gaps within one:
   * a user's message, a reply and a notice in turn get `u1`, `a2` and `n3`.
   */
  nextId(prefix: "u" | "a" | "b" | "n" | "s" | "c" | "r"): string {
    this.count += 1;
    return prefix + this.count;
  }

  user(message: UserMessage): UserItem {
    // The timestamp and the image's position form the key in the store, not the item's number. The
    // number changes with each rebuild, while the key stays the same for the same message.
    const at = message.timestamp;
    const { text, files, skill } = userWords(message.content);
    const images = contentImages(message.content).map((image, index) =>
      this.options.images.put({ kind: "user", at, index }, image),
    );
    return { kind: "user", id: this.nextId("u"), text, images, files, skill, at };
  }

  toolImages(callId: string, result: unknown): ImageRef[] {
    // `result` may have any shape, so its content is read through `field`. The call id and the
    // position in the result make the key, which a rebuild finds again.
    return contentImages(field(result, "content")).map((image, index) =>
      this.options.images.put({ kind: "tool", callId, index }, image),
    );
  }

  notice(level: NoticeLevel, text: string): NoticeItem {
    return { kind: "notice", id: this.nextId("n"), level, text };
  }

  /** The line under a reply that did not end as it should. */
  ending(message: AssistantMessage): NoticeItem | undefined {
    const { stopReason, content } = message;
    const { t } = this.options;
    // These two reasons are tested before the tool calls below, so a stopped or failed reply gets
    // its line even when it had already asked for a tool. A reply with tool calls that hit the
    // length limit gets none.
    if (stopReason === "aborted") return this.notice("info", t("notice.stopped"));
    // `||` rather than `??`, because a failure without sentences gives an empty text, which would
    // leave the notice blank.
    if (stopReason === "error") return this.notice("error", inWords(failureSentences(message), t) || "Error");
    if (content.some((block) => block.type === "toolCall")) return undefined;
    if (stopReason === "length") return this.notice("warning", t("notice.outputLimit"));
    // The run would seem to end in the middle of its work.
    return stopReason === "stop" && messageText(content).trim() === ""
      ? this.notice("info", t("notice.emptyReply"))
      : undefined;
  }

  approval(record: ApprovalRecord): NoticeItem {
    return this.notice("info", approvalLine(record, this.options.t));
  }

  modelChange(from: ModelRef, to: ModelRef): NoticeItem {
    // The provider is named only where it tells the two apart: `p/a` to `q/a` has the same id on
    // both sides, so both show in full, while `q/a` to `q/b` reads as `a` to `b`.
    const name = ({ provider, id }: ModelRef) => (from.id === to.id ? `${provider}/${id}` : id);
    return this.notice("info", this.options.t("notice.modelChanged", { from: name(from), to: name(to) }));
  }

  thinkingChange(from: string, to: string): NoticeItem {
    const { t } = this.options;
    const name = (level: string) => {
      // The stored level is a plain string. Finding it in the list narrows it to a level that has
      // a translation, and a level not in the list is shown as it was recorded.
      const known = THINKING_LEVELS.find((each) => each === level);
      return known ? t(`thinking.${known}`) : level;
    };
    return this.notice("info", t("notice.thinkingChanged", { from: name(from), to: name(to) }));
  }

  summary(source: SummaryItem["source"], summary: string, tokensBefore: number | null): SummaryItem {
    const { text, read, modified } = readSummary(summary);
    // The lists in the summary hold paths as the model's tools saw them; here they become relative
    // to the session's folder, as in the other items.
    const short = (paths: readonly string[]) => paths.map((path) => shortPath(path, this.options.cwd));
    const files = { read: short(read), modified: short(modified) };
    return { kind: "summary", id: this.nextId("s"), source, text, tokensBefore, ...files };
  }

  turn({ turnId, files, undone }: TurnFileRecord): TurnFilesItem {
    const shown = files.map((file) => ({ ...file, path: shortPath(file.path, this.options.cwd) }));
    // The id comes from the turn and not from the counter, so a later record of the same turn,
    // such as its undo, replaces this item instead of standing beside it.
    return { kind: "turn_files", id: `turn:${turnId}`, turnId, files: shown, undone };
  }

  actions({ entryId, at }: LastReply, usage: RunUsageRecord): ActionsItem {
    return { kind: "actions", id: this.nextId("r"), entryId, at, usage };
  }

  /** The runtime's own notifications read as notices, any other message as itself. */
  extensionMessage(message: ExtensionMessage): NoticeItem | CustomItem | undefined {
    // A notification whose details cannot be read gives nothing here and goes on as an ordinary
    // message, so its own text still shows.
    const notice = this.notification(message);
    if (notice) return notice;
    const text = commandLabel(message) ?? messageText(message.content);
    const customType = message.customType === "goal" ? this.options.t("goal.bar") : message.customType;
    // The number is taken only when there is text to show. A blank message makes no item.
    return text.trim() ? { kind: "custom", id: this.nextId("c"), customType, text } : undefined;
  }

  private notification(message: ExtensionMessage): NoticeItem | undefined {
    const end = agentEndOf(message);
    if (end) {
      const { level, key } = AGENT_END_NOTICES[end.status];
      return this.notice(level, this.options.t(key, { description: end.description }));
    }
    if (message.customType === "background-command-notification") return this.commandEnd(message.details);
    // Other message types also end up with `undefined`, so the one test below covers both them and
    // a loop prompt without a label.
    const label = message.customType === "loop-prompt" ? stringField(message.details, "label") : undefined;
    return label === undefined ? undefined : this.notice("info", label);
  }

  private commandEnd(details: unknown): NoticeItem | undefined {
    const { t } = this.options;
    const whole = stringField(details, "command");
    if (whole === undefined) return undefined;
    // A command can span several lines, but the notice has room for one: " make\nall" is shown as
    // "make".
    const command = leadingLine(whole);
    const code = numberField(details, "exitCode");
    // Without an exit code the command counts as failed, and the notice gives the recorded error,
    // or an empty one where none was recorded.
    if (code === undefined) {
      return this.notice("error", t("notice.commandFailed", { command, error: stringField(details, "error") ?? "" }));
    }
    return this.notice(code === 0 ? "success" : "error", t("notice.commandExited", { command, code }));
  }
}
