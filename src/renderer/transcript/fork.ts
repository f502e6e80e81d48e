import type { RequestParams } from "../../shared/ipc";
import { leaveDraft } from "../composer/drafts";
import { request } from "../request";

/** Forks a session and gives the new one's id. A fork before a message starts with that message in its box. */
export async function forkSession(point: RequestParams<"session.fork">): Promise<string> {
  const { sessionId, ...message } = await request("session.fork", point);
  leaveDraft(sessionId, message);
  return sessionId;
}
