// The user's words for a call, by which the classifier of "auto" mode judges what they asked for and what they ruled out.
import { joinWithin } from "../conversation";
import { Heard } from "../session-manager";
import { GOAL_ENTRY } from "../shared/goal-command";
import type { CallPermit } from "../tool-calls";

const LIMIT = 8_000;

/**
 * What they said on the request that the call belongs to, also when a subagent makes it. `steering` is what they typed
 * that the agent has yet to read.
 */
export function wordsOfUser({ callId, context }: CallPermit, steering: readonly string[]): string {
  const entries = context.sessionManager.getEntries();
  const branch = new Set(context.sessionManager.getBranch());
  // The goal is the session's: it may have been cleared on a branch that the user has left.
  const isGoal = (entry: (typeof entries)[number]) => entry.type === "custom" && entry.customType === GOAL_ENTRY;
  const onBranch = new Heard(entries.filter((entry) => branch.has(entry) || isGoal(entry)));
  // A subagent works on when the user has left the branch on which it was started.
  const heard = onBranch.placeOf(callId) === undefined ? new Heard(entries) : onBranch;
  const request = heard.said.slice(Math.min(heard.since, heard.placeOf(callId) ?? heard.since));
  return joinWithin([...request.map(({ text }) => text), ...steering], LIMIT);
}
