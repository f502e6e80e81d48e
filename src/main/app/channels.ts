// The main process's end of the window bridge.
import type { AppWindow, Sender, Shell } from "desktop-shell";
import { CHANNEL_REQUEST, CHANNEL_SUBSCRIBE, CHANNEL_UNSUBSCRIBE } from "../../shared/channels";
import { field } from "../base/fields";
import type { Stream } from "../base/streams";
import { createDispatcher, type RequestHandlers, refusal } from "../frame/requests";

export type FoundStream = Pick<Stream<unknown, never>, "subscribe" | "unsubscribe">;

export interface ChannelOptions {
  readonly handlers: RequestHandlers;
  findStream(name: unknown, key: unknown, pageId: number): FoundStream | null | undefined;
  /** A page is about to follow this session. */
  onSessionSeen(sessionId: string): void;
}

/** The sending window, when the message comes from its main frame and that shows one of the app's own pages. */
export function senderWindow({ window, frame }: Omit<Sender, "page">, appPrefix: string): AppWindow | null {
  return frame?.main && frame.address.startsWith(appPrefix) ? window : null;
}

export function installChannels(shell: Shell, { handlers, findStream, onSessionSeen }: ChannelOptions): void {
  const dispatch = createDispatcher(handlers);

  shell.bridge.handle(CHANNEL_REQUEST, (message, sender) => {
    const window = senderWindow(sender, shell.appPrefix);
    return window ? dispatch(message, window) : refusal("bad_request", "Requests come only from app windows.");
  });

  shell.bridge.handle(CHANNEL_SUBSCRIBE, (message, sender) => {
    const [name, key] = [field(message, "stream"), field(message, "key")];
    const stream = senderWindow(sender, shell.appPrefix) && findStream(name, key, sender.page.id);
    if (!stream) throw new Error(`Unknown stream: ${String(name)} ${String(key ?? null)}`);
    if (name === "session" && typeof key === "string") onSessionSeen(key);
    return stream.subscribe(sender.page);
  });

  shell.bridge.listen(CHANNEL_UNSUBSCRIBE, (message, { page }) => {
    findStream(field(message, "stream"), field(message, "key"), page.id)?.unsubscribe(page.id);
  });
}
