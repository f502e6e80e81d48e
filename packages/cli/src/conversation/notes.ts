// What changes while a conversation goes on is told at its end, and stays there: a change of the system prompt would
// cost the provider's cache and the model's earlier thinking. The notes follow from the entries, so none is stored.
import type { Message } from "@tolvan-ai/ai";
import { isRecord } from "@tolvan-ai/base";
import { APPROVAL_MODE_ENTRY } from "../api/decisions";
import type { SessionEntry } from "../session-manager";
import { branchContext, modelMessages, userMessage } from "./context";

export const PLAN_MODE_ON =
  "Plan mode is on. The user wants a plan before anything changes. Read and search as much as you need, but change nothing: edits are refused, and commands must only read. Each command interrupts the user with a question; the grep, find and ls of an Explore subagent never do, so leave searches to one if you have the agent tool. Ask about choices that are the user's to make. Then present a concrete plan with exit_plan_mode, if you have that tool: the approach, the files to change, the steps as a checklist, and how the result will be checked. A mere question needs an answer and no plan.";
const PLAN_MODE_OFF = "Plan mode is off: you may change things again.";

interface Circumstances {
  readonly date: string;
  /** When that day ends, written as entries write their time: comparing texts spares parsing each of them. */
  readonly midnight: string;
  readonly planning: boolean;
}

function dayOf(timestamp: string | undefined): Pick<Circumstances, "date" | "midnight"> {
  const time = new Date(Date.parse(timestamp ?? "") || Date.now());
  return { date: time.toDateString(), midnight: new Date(time.setHours(24, 0, 0, 0)).toISOString() };
}

function after(entry: SessionEntry, before: Circumstances): Circumstances {
  const now = entry.timestamp >= before.midnight ? { ...before, ...dayOf(entry.timestamp) } : before;
  if (entry.type !== "custom" || entry.customType !== APPROVAL_MODE_ENTRY) return now;
  return { ...now, planning: isRecord(entry.data) && entry.data["mode"] === "plan" };
}

function notes(told: Circumstances, now: Circumstances): Message[] {
  const lines = [
    ...(now.date === told.date ? [] : [`The date is now ${now.date}.`]),
    ...(now.planning === told.planning ? [] : [now.planning ? PLAN_MODE_ON : PLAN_MODE_OFF]),
  ];
  return lines.map((line) => userMessage(`<system-note>${line}</system-note>`));
}

/** The branch as the model reads it, with the notes, and the day on which it began, for the system prompt. */
export function withNotes(branch: readonly SessionEntry[]): { messages: Message[]; firstDate: string } {
  const { summary, items } = branchContext(branch);
  const inContext = new Map(items.map(({ entryId, message }) => [entryId, message]));
  const compaction = branch.findLast((entry) => entry.type === "compaction");
  const first: Circumstances = { ...dayOf(branch[0]?.timestamp), planning: false };
  const messages = modelMessages({ summary, items: [] });
  let told = first;
  let now = first;
  for (const entry of branch) {
    now = after(entry, now);
    const message = inContext.get(entry.id);
    if (message) messages.push(message);
    // A change that was entered while a reply streamed was no part of its request, so it waits for the next message.
    const precedesRequest = message ? message.role !== "assistant" : entry === compaction;
    if (!precedesRequest || now === told) continue;
    messages.push(...notes(told, now));
    told = now;
  }
  return { messages, firstDate: first.date };
}
