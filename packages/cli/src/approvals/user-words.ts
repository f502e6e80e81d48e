// The user's words for a call, by which the classifier of "auto" mode judges what they asked for and what they ruled out.
import type { WaitingWords } from "../api/records";
import { joinWithin } from "../conversation";
import { Heard } from "../session-manager";
import { GOAL_ENTRY } from "../shared/goal-command";
import type { CallPermit } from "../tool-calls";

const LIMIT = 8_000;

export interface UserWords {
  readonly userWords: string;
  /** Of messages that wait for the end of the run. */
  readonly wordsForLater?: string;
}

/**
 * What they said on the request that the call belongs to, also when a subagent makes it. `waiting` is what they typed that
 * the agent has yet to read.
 */
export function wordsOfUser({ callId, context }: CallPermit, waiting: readonly WaitingWords[]): UserWords {
  const entries = context.sessionManager.getEntries();
  const branch = new Set(context.sessionManager.getBranch());
  // The goal is the session's: it may have been cleared on a branch that the user has left.
  const isGoal = (entry: (typeof entries)[number]) => entry.type === "custom" && entry.customType === GOAL_ENTRY;
  const onBranch = new Heard(entries.filter((entry) => branch.has(entry) || isGoal(entry)));
  // A subagent works on when the user has left the branch on which it was started.
  const heard = onBranch.placeOf(callId) === undefined ? new Heard(entries) : onBranch;
  const request = heard.said.slice(Math.min(heard.since, heard.placeOf(callId) ?? heard.since));
  const steering = waiting.flatMap((words) => words.steering);
  const followUp = waiting.flatMap((words) => words.followUp);
  return {
    userWords: joinWithin([...request.map(({ text }) => text), ...steering], LIMIT),
    ...(followUp.length > 0 && { wordsForLater: joinWithin(followUp, LIMIT) }),
  };
}
