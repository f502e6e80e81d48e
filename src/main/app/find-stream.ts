// Every stream that a page can follow, by its name and key.
import { itemOf, type StreamName } from "../../shared/channels";
import type { HostedSession } from "../session/session-host";
import type { ChannelOptions, FoundStream } from "./channels";
import type { Services } from "./wiring";

/**
 * Null and undefined both mean that there is no such stream; the subscribe handler in channels.ts
 * throws for either.
 */
type Found = FoundStream | null | undefined;
type Finder = (key: unknown, pageId: number) => Found;

/**
 * The Record type demands a finder for each StreamName, so a new name does not compile until it
 * has one here.
 */
function finders(services: Services): Record<StreamName, Finder> {
  const { host, directory } = services.sessions;

  // The session is looked up at each call, not once, so a key finds whatever session the host has
  // under it at that moment. A key that is no string finds nothing.
  function ofSession(find: (session: HostedSession) => Found): Finder {
    return (key) => {
      const session = typeof key === "string" ? host.find(key) : undefined;
      return session && find(session);
    };
  }

  // For streams of one thing inside a session: itemOf splits the key into the session's id and the
  // item's own.
  function ofItem(find: (session: HostedSession, id: string) => Found): Finder {
    return (key) => {
      const item = itemOf(key);
      const session = item && host.find(item.sessionId);
      return session && find(session, item.id);
    };
  }

  return {
    // The page's id decides here and the key is ignored, so a page cannot name another page's
    // streams.
    commands: (_, pageId) => services.windows.streamsOf(pageId)?.commands.stream,
    files: ofSession((session) => session.files.stream),
    models: () => services.catalog.stream,
    output: ofItem((session, id) => session.conversation.outputStream(id)),
    servers: () => services.remote.stream,
    packages: () => services.extensions.stream,
    session: ofSession((session) => session.stream),
    settings: () => services.settings.stream,
    side: ofSession((session) => session.conversation.sideTask().stream),
    signIn: (key) => (typeof key === "string" ? services.models.signIns.stream(key) : undefined),
    subagent: ofItem((session, id) => session.subagents.stream(id)),
    terminal: ofItem((session, id) => session.panel.terminalStream(id)),
    update: () => services.support.updater.stream,
    window: (_, pageId) => services.windows.streamsOf(pageId)?.state,
    workspaces: () => directory.stream,
  };
}

/** Looks a stream up by the name and key that a page sent, which may be anything. */
export function streamFinder(services: Services): ChannelOptions["findStream"] {
  // A Map takes a name of any type and knows only its own entries; on a plain object,
  // "constructor" would find an inherited function.
  const byName = new Map<unknown, Finder>(Object.entries(finders(services)));
  return (name, key, pageId) => byName.get(name)?.(key, pageId);
}
