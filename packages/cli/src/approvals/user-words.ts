// The user's words for a call, by which the classifier of "auto" mode judges what they asked for and what they ruled out.
import { joinWithin } from "../conversation";
import { Heard, splitUserMessage } from "../session-manager";
import type { CallPermit } from "../tool-calls";

const LIMIT = 8_000;

/**
 * What they said on the request that the call belongs to, also when a subagent makes it. `steering` holds their messages
 * that the agent has yet to read.
 */
export function wordsOfUser({ callId, context }: CallPermit, steering: readonly string[]): string {
  const { sessionManager } = context;
  const [begun = ""] = callId.split("/");
  const onBranch = new Heard(sessionManager.getBranch());
  // A subagent works on when the user has left the branch on which it was started.
  const { said, since, places } = onBranch.places.has(begun) ? onBranch : new Heard(sessionManager.getEntries());
  const request = said.slice(Math.min(since, places.get(begun) ?? since)).map(({ text }) => text);
  return joinWithin([...request, ...steering.map((message) => splitUserMessage(message).text)], LIMIT);
}
