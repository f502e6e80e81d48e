// What travels over the window bridge, and on which channel.

export const CHANNEL_REQUEST = "tolvan:request";
export const CHANNEL_SUBSCRIBE = "tolvan:subscribe";
export const CHANNEL_UNSUBSCRIBE = "tolvan:unsubscribe";
export const CHANNEL_EVENT = "tolvan:event";

export type RequestErrorCode = "bad_request" | "unknown_request" | "failed";

export type Response<Value = unknown> =
  | { readonly kind: "ok"; readonly value: Value }
  | { readonly kind: "error"; readonly code: RequestErrorCode; readonly message: string };

/** Every stream that a page can follow. */
export type StreamName =
  | "commands"
  | "files"
  | "models"
  | "output"
  | "packages"
  | "servers"
  | "session"
  | "settings"
  | "side"
  | "signIn"
  | "subagent"
  | "terminal"
  | "update"
  | "window"
  | "workspaces";

interface StreamAddress {
  readonly stream: string;
  readonly key: string | null;
}

export interface StreamMessage<Event = unknown> extends StreamAddress {
  readonly seq: number;
  readonly event: Event;
}

export interface SubscribeReply<Snapshot = unknown> {
  /** The number of the last event that the snapshot includes. */
  readonly seq: number;
  readonly snapshot: Snapshot;
}

export type StreamUpdate<Snapshot = unknown, Event = unknown> =
  { readonly kind: "snapshot"; readonly snapshot: Snapshot } | { readonly kind: "event"; readonly event: Event };

/** The object `tolvan` of every app page. */
export interface WindowBridge {
  readonly platform: string;
  request(name: string, params: unknown): Promise<Response>;
  /** Settles with the stop function once the snapshot was delivered. */
  subscribe(stream: string, key: string | null, onUpdate: (update: StreamUpdate) => void): Promise<() => void>;
}

/** The key of a stream about one thing of a session. */
export function itemKey(sessionId: string, id: string): string {
  return JSON.stringify([sessionId, id]);
}

export function itemOf(key: unknown): { sessionId: string; id: string } | undefined {
  if (typeof key !== "string") return undefined;
  const pair = parsePair(key);
  // The bridge compares keys as texts: another spelling of the same pair would never hear an event.
  return pair && itemKey(pair.sessionId, pair.id) === key ? pair : undefined;
}

function parsePair(key: string): { sessionId: string; id: string } | undefined {
  try {
    const [sessionId, id]: unknown[] = JSON.parse(key);
    return typeof sessionId === "string" && typeof id === "string" ? { sessionId, id } : undefined;
  } catch {
    return undefined;
  }
}
