// A goal as a session's entries hold it. Nothing else reads these, so that no goal counts which nobody shows.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { GOAL_ENTRY } from "../shared/goal-command";
import type { SessionEntry } from "./entries";

const Limit = Type.Union([Type.Number(), Type.Null()]);
const Goal = Type.Object({
  objective: Type.String(),
  /** What the user typed of the objective, where that is not all: what they pasted is quoted in it. */
  words: Type.Optional(Type.Union([Type.String(), Type.Undefined()])),
  status: Type.Union([
    Type.Literal("active"),
    Type.Literal("checking"),
    Type.Literal("paused"),
    Type.Literal("blocked"),
    Type.Literal("usage-limited"),
  ]),
  used: Type.Object({ tokens: Type.Number(), turns: Type.Number(), minutes: Type.Number() }),
  limits: Type.Object({ tokens: Limit, turns: Limit, minutes: Limit }),
  /** The agent's claim that the objective is met, until the checker has judged it. */
  evidence: Type.Union([Type.String(), Type.Null()]),
  /** Why the checker refused the last claim. */
  objection: Type.Union([Type.String(), Type.Null()]),
  /** The objective came with an imported file, and stays another's words when the user has the agent pursue it. */
  imported: Type.Optional(Type.Literal(true)),
});
export type Goal = Static<typeof Goal>;

/**
 * The goal that an entry holds. That of a goal that was met or cleared holds none, nor does one that nobody could show.
 * An imported one waits for the user.
 */
export function goalIn(entry: SessionEntry): Goal | undefined {
  if (entry.type !== "custom" || entry.customType !== GOAL_ENTRY || !Value.Check(Goal, entry.data)) return undefined;
  return entry.imported ? { ...entry.data, status: "paused", imported: true } : entry.data;
}

export function storedGoal(entries: readonly SessionEntry[]): Goal | undefined {
  const entry = entries.findLast((each) => each.type === "custom" && each.customType === GOAL_ENTRY);
  return entry && goalIn(entry);
}

export function saidIn({ objective, words = objective }: Goal): string {
  return words;
}

/** Whether the agent pursues a goal by itself. */
export function works(goal: Goal | undefined): goal is Goal & { status: "active" | "checking" } {
  return goal?.status === "active" || goal?.status === "checking";
}
