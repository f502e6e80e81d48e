// What a compaction hands on as it stands, whatever the model's summary leaves out.
import { textOf } from "../api/messages";
import type { BackgroundCommandRecord } from "../api/records";
import { type SessionEntry, saidByUser } from "../session-manager";
import { cutMiddle } from "./transcript-text";

const REQUEST_LIMIT = 8_000;

/** A goal or a loop of the user's begins with a message of its own. */
function requestIn(entry: SessionEntry): string | undefined {
  if (entry.type === "message" && entry.message.role === "user") return textOf(entry.message.content);
  return entry.type === "custom_message" && saidByUser(entry) !== "" ? textOf(entry.content) : undefined;
}

function isAnswer(entry: SessionEntry): boolean {
  return entry.type === "message" && entry.message.role === "assistant" && entry.message.stopReason === "stop";
}

/** The latest request, with those before it that have no answer yet: a message that steers a run replaces none. */
function requests(branch: readonly SessionEntry[], firstKept: number): string {
  const latest = branch.findLastIndex((entry) => requestIn(entry) !== undefined);
  const answered = branch.findLastIndex((entry, at) => at < latest && isAnswer(entry));
  const texts = branch
    .slice(answered + 1, firstKept)
    .map(requestIn)
    .filter(Boolean);
  return texts.length === 0 ? "" : `What the user asked for last:\n${cutMiddle(texts.join("\n\n"), REQUEST_LIMIT)}`;
}

function taskListIn(entry: SessionEntry | undefined): string | undefined {
  if (entry?.type !== "message" || entry.message.role !== "assistant") return undefined;
  const call = entry.message.content.findLast((part) => part.type === "toolCall" && part.name === "todo_write");
  return call?.type === "toolCall" ? `The task list:\n${JSON.stringify(call.arguments)}` : undefined;
}

/** `firstKept` is the place in the branch from which on the model still sees everything. */
export function carriedOver(
  branch: readonly SessionEntry[],
  firstKept: number,
  commands: readonly BackgroundCommandRecord[],
): string {
  const tasks = branch.findLastIndex((entry) => taskListIn(entry) !== undefined);
  const running = commands.filter(({ status }) => status === "running").map(({ id, command }) => `${id}: ${command}`);
  const facts = [
    requests(branch, firstKept),
    tasks < firstKept && taskListIn(branch[tasks]),
    running.length > 0 && `Background commands that still run:\n${running.join("\n")}`,
  ];
  return facts.filter(Boolean).join("\n\n");
}
