// What counts as said by the user: for whoever judges a call, keeps memories or hands a conversation on.
import { isRecord } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import { GOAL_ENTRY } from "../shared/goal-command";
import type { EntryOf, SessionEntry } from "./entries";
import { type Goal, goalIn, saidIn, works } from "./stored-goal";
import { splitUserMessage } from "./text";

/** What the user typed or chose in answer to a question, or said about what they denied. */
export const ANSWER_ENTRY = "tolvan.answer";
/** Whoever stops the agent may no longer want what they had asked for. */
const STOPPED = "[The agent was stopped here.]";

export interface Said {
  readonly entry: SessionEntry;
  readonly text: string;
}

/** The call of the session's own agent under which a subagent or a script made this one. */
function rootOf(callId: string): string {
  return callId.replace(/\/.*/s, "");
}

/**
 * What the user typed or chose among entries, and nothing that a file, a template, a model or an imported session holds.
 *
 * A request begins behind the finished reply to the one before. A message that joins a run begins none, nor does one
 * beside a goal at work. Whatever goes on in the background or comes back by itself, such as a subagent or a loop, belongs
 * to the request in which it was begun, and so does all that the user has said since.
 */
export class Heard {
  /** The oldest first. */
  readonly said: Said[] = [];
  /** From where on it is about the request that is worked on now. */
  since = 0;
  /** The same for each call and loop, by its id, and for the goal, by its words. */
  private readonly places = new Map<string, number>();
  private isAnswered = false;
  private goal: Goal | undefined;

  constructor(entries: readonly SessionEntry[]) {
    for (const entry of entries) {
      if (entry.type === "message") this.message(entry);
      else if (entry.type === "custom_message") this.applicationMessage(entry);
      else if (entry.type === "custom") this.record(entry);
    }
  }

  /** From where on it is about the request to which a call belongs. */
  placeOf(callId: string): number | undefined {
    return this.places.get(rootOf(callId));
  }

  private message(entry: EntryOf<"message">): void {
    const { message } = entry;
    if (message.role === "user") {
      if (entry.turnId === undefined) this.begin();
      this.add(entry, entry.words ?? splitUserMessage(textOf(message.content)).text);
    } else if (message.role === "assistant") {
      for (const part of message.content) if (part.type === "toolCall") this.places.set(part.id, this.since);
      this.isAnswered = message.stopReason === "stop";
      if (message.stopReason === "aborted") this.add(entry, STOPPED);
    }
  }

  /** Such a message may carry the user's words, as a goal and a loop do at each start, or tell of what was begun earlier. */
  private applicationMessage(entry: EntryOf<"custom_message">): void {
    const { userWords, startedBy }: Record<string, unknown> = isRecord(entry.details) ? entry.details : {};
    const text = typeof userWords === "string" && !entry.imported ? splitUserMessage(userWords).text : "";
    if (text !== "") this.begin();
    const begun = typeof startedBy === "string" ? rootOf(startedBy) : text;
    const earlier = this.places.get(begun);
    if (earlier !== undefined) this.since = Math.min(this.since, earlier);
    else if (text !== "") {
      this.places.set(begun, this.since);
      this.add(entry, text);
    }
  }

  private record(entry: EntryOf<"custom">): void {
    if (entry.customType === ANSWER_ENTRY) this.add(entry, String(entry.data));
    if (entry.customType !== GOAL_ENTRY) return;
    const goal = goalIn(entry);
    if (works(goal) && !works(this.goal)) this.begin();
    // Whoever sets the same one again asks for it anew.
    if (this.goal && !goal) this.places.delete(saidIn(this.goal));
    this.goal = goal;
  }

  private begin(): void {
    if (this.isAnswered && !works(this.goal)) this.since = this.said.length;
    this.isAnswered = false;
  }

  private add(entry: SessionEntry, text: string): void {
    if (text !== "" && !entry.imported) this.said.push({ entry, text });
  }
}
