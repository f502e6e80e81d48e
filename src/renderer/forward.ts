import { request } from "./request";

/** Sends the agent what the user chose to pass on, which others wrote: only the words around it count as the user's. */
export function forward(sessionId: string, passedOn: string, say: (passedOn: string) => string): Promise<unknown> {
  return request("session.followUp", { sessionId, text: say(passedOn), words: say("…"), images: [] });
}
