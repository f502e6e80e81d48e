// What a compaction hands on as it stands, whatever the model's summary leaves out.
import { textOf } from "../api/messages";
import type { BackgroundCommandRecord } from "../api/records";
import type { SessionEntry } from "../session-manager";
import { cutMiddle } from "./transcript-text";

const REQUEST_LIMIT = 8_000;

function latestRequest(entry: SessionEntry): string | undefined {
  if (entry.type !== "message" || entry.message.role !== "user") return undefined;
  return `The user's latest message:\n${cutMiddle(textOf(entry.message.content), REQUEST_LIMIT)}`;
}

function taskList(entry: SessionEntry): string | undefined {
  if (entry.type !== "message" || entry.message.role !== "assistant") return undefined;
  const call = entry.message.content.findLast((part) => part.type === "toolCall" && part.name === "todo_write");
  return call?.type === "toolCall" ? `The task list:\n${JSON.stringify(call.arguments)}` : undefined;
}

/** `firstKept` is the place in the branch from which on the model still sees everything. */
export function carriedOver(
  branch: readonly SessionEntry[],
  firstKept: number,
  commands: readonly BackgroundCommandRecord[],
): string {
  const facts = [latestRequest, taskList].map((factOf) => {
    const at = branch.findLastIndex((entry) => factOf(entry) !== undefined);
    const entry = branch[at];
    return entry && at < firstKept ? factOf(entry) : undefined;
  });
  const running = commands.filter(({ status }) => status === "running").map(({ id, command }) => `${id}: ${command}`);
  if (running.length > 0) facts.push(`Background commands that still run:\n${running.join("\n")}`);
  return facts.filter((fact) => fact !== undefined).join("\n\n");
}
