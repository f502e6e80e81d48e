// What a compaction hands on as it stands, whatever the model's summary leaves out. It is read from the whole branch each
// time, so it neither wears away nor grows from one compaction to the next.
import type { ToolCallPart } from "@tolvan-ai/ai";
import { isRecord } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import type { BackgroundCommandRecord } from "../api/records";
import { Heard, type Said, type SessionEntry } from "../session-manager";
import { carriesWords } from "./context";
import { joinWithin } from "./transcript-text";

const LIMIT = 8_000;
/** Of the model's window, for each of the facts: a character may be a token. */
const SHARE = 1 / 20;

interface Circumstances {
  /** The place in the branch from which on the model still sees everything. */
  readonly firstKept: number;
  readonly commands: readonly BackgroundCommandRecord[];
  readonly contextWindow: number;
}

function callsIn(entry: SessionEntry | undefined): ToolCallPart[] {
  const content = entry?.type === "message" && entry.message.role === "assistant" ? entry.message.content : [];
  return content.filter((part) => part.type === "toolCall");
}

/** The latest such call, unless the model still sees it. */
function lostCall(
  branch: readonly SessionEntry[],
  firstKept: number,
  isWanted: (call: ToolCallPart) => boolean,
): ToolCallPart | undefined {
  const at = branch.findLastIndex((entry) => callsIn(entry).some(isWanted));
  return at < firstKept ? callsIn(branch[at]).findLast(isWanted) : undefined;
}

/** With the result, which names the plan's file, and holds the plan itself where the user has edited it. */
function approvedPlan(branch: readonly SessionEntry[], firstKept: number): string[] {
  const results = branch.flatMap((entry) =>
    entry.type === "message" && entry.message.role === "toolResult" ? entry.message : [],
  );
  const approval = results.findLast(({ details }) => isRecord(details) && details["approved"] === true);
  const call = approval && lostCall(branch, firstKept, ({ id }) => id === approval.toolCallId);
  return call ? [String(call.arguments["plan"]), textOf(approval.content)] : [];
}

/** Messages that say more than the user's words: what was attached, a skill's text, how a goal or a loop goes on. */
function sentWhole(entries: readonly SessionEntry[], said: readonly Said[]): string[] {
  const words = new Set(said.map(({ text }) => text));
  const texts = entries.flatMap((entry) => {
    if (entry.type === "message") return entry.message.role === "user" ? textOf(entry.message.content).trim() : [];
    return entry.type === "custom_message" && carriesWords(entry) ? textOf(entry.content) : [];
  });
  return [...new Set(texts)].filter((text) => !words.has(text));
}

export function carriedOver(
  branch: readonly SessionEntry[],
  { firstKept, commands, contextWindow }: Circumstances,
): string {
  const lost = new Set(branch.slice(0, firstKept));
  const { said, since } = new Heard(branch);
  const request = said[since] ? branch.indexOf(said[since].entry) : firstKept;
  const tasks = lostCall(branch, firstKept, ({ name }) => name === "todo_write");
  const running = commands.filter(({ status }) => status === "running");
  const facts: [lead: string, texts: string[]][] = [
    [
      "What the user has said, the latest last. Earlier requests may be done; what they ruled out still holds:",
      said.flatMap(({ entry, text }) => (lost.has(entry) ? text : [])),
    ],
    ["Their latest request as it was sent:", sentWhole(branch.slice(request, firstKept), said)],
    ["The plan that the user approved last:", approvedPlan(branch, firstKept)],
    ["The task list:", tasks ? [JSON.stringify(tasks.arguments)] : []],
    ["Background commands that still run:", [running.map(({ id, command }) => `${id}: ${command}`).join("\n")]],
  ];
  const limit = Math.floor(Math.min(LIMIT, contextWindow * SHARE));
  return facts
    .map(([lead, texts]) => [lead, joinWithin(texts, limit)])
    .flatMap(([lead, text]) => (text === "" ? [] : `${lead}\n${text}`))
    .join("\n\n");
}
