// The main process's end of the window bridge.
import type { AppWindow, Page, Sender, Shell } from "desktop-shell";
import { CHANNEL_REQUEST, CHANNEL_SUBSCRIBE, CHANNEL_UNSUBSCRIBE } from "../../shared/channels";
import type { Translate } from "../../shared/strings";
import { field } from "../base/fields";
import type { Stream } from "../base/streams";
import { createDispatcher, type RequestHandlers, refusal } from "../frame/requests";

export type FoundStream = Pick<Stream<unknown, never>, "subscribe" | "unsubscribe">;

export interface ChannelOptions {
  readonly handlers: RequestHandlers;
  readonly t: Translate;
  findStream(name: unknown, key: unknown, pageId: number): FoundStream | null | undefined;
  /** A page is about to follow this session. */
  onSessionSeen(sessionId: string): void;
}

/** The sending window, when the message comes from its main frame and that shows one of the app's own pages. */
export function senderWindow({ window, frame }: Omit<Sender, "page">, appPrefix: string): AppWindow | null {
  return frame?.main && frame.address.startsWith(appPrefix) ? window : null;
}

/**
 * The streams that each page follows, oldest subscription first. A page unsubscribes from a closed session when no
 * look-up finds its stream any more; left as a follower, it would keep the whole session in memory.
 */
class Subscriptions {
  private readonly byPage = new WeakMap<Page, { address: string; stream: FoundStream }[]>();

  add(page: Page, message: unknown, stream: FoundStream): void {
    if (!this.byPage.has(page)) page.on("new-document", () => this.byPage.set(page, []));
    this.byPage.set(page, [...(this.byPage.get(page) ?? []), { address: addressOf(message), stream }]);
  }

  take(page: Page, message: unknown): FoundStream | undefined {
    const followed = this.byPage.get(page) ?? [];
    const index = followed.findIndex(({ address }) => address === addressOf(message));
    return index === -1 ? undefined : followed.splice(index, 1)[0]?.stream;
  }
}

function addressOf(message: unknown): string {
  return JSON.stringify([field(message, "stream"), field(message, "key")]);
}

export function installChannels(shell: Shell, { handlers, t, findStream, onSessionSeen }: ChannelOptions): void {
  const dispatch = createDispatcher(handlers, t);
  const subscriptions = new Subscriptions();

  shell.bridge.handle(CHANNEL_REQUEST, (message, sender) => {
    const window = senderWindow(sender, shell.appPrefix);
    return window ? dispatch(message, window) : refusal("bad_request", "Requests come only from app windows.");
  });

  shell.bridge.handle(CHANNEL_SUBSCRIBE, (message, sender) => {
    const [name, key] = [field(message, "stream"), field(message, "key")];
    const stream = senderWindow(sender, shell.appPrefix) && findStream(name, key, sender.page.id);
    if (!stream) throw new Error(`Unknown stream: ${String(name)} ${String(key ?? null)}`);
    if (name === "session" && typeof key === "string") onSessionSeen(key);
    subscriptions.add(sender.page, message, stream);
    return stream.subscribe(sender.page);
  });

  shell.bridge.listen(CHANNEL_UNSUBSCRIBE, (message, { page }) => {
    subscriptions.take(page, message)?.unsubscribe(page.id);
  });
}
