import type { RequestParams } from "../../shared/ipc";
import { request } from "../request";
import { leaveDraft } from "./drafts";

/** Gives the new session's id. A fork before a message starts with that message in its box. */
export async function forkSession(point: RequestParams<"session.fork">): Promise<string> {
  const { sessionId, text } = await request("session.fork", point);
  if (text) leaveDraft(sessionId, text);
  return sessionId;
}
