// The main process's streams as the page's views read them. Each hook gives null until its snapshot has come.
import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { itemKey, type StreamName, type StreamUpdate, type WindowBridge } from "../shared/channels";
import type { PackageTask } from "../shared/extensions";
import type { ModelCatalogSnapshot } from "../shared/models";
import type { ServersView } from "../shared/servers";
import {
  applySessionEvent,
  applySideTaskEvent,
  applySubagentEvent,
  missingEnd,
  type SessionSnapshot,
} from "../shared/session";
import type { DesktopSettings } from "../shared/settings-schemas";
import type { SignInState } from "../shared/sign-in";
import type { UpdateState } from "../shared/support";
import type { WindowCommand } from "../shared/window";
import { applyWorkspacesEvent } from "../shared/workspaces";
import { request } from "./request";
import { createStreamStore, follow, type Reduce, type StreamStore } from "./stream-store";

const subscribe: WindowBridge["subscribe"] = (...address) => window.tolvan.subscribe(...address);

const NO_STORE: StreamStore<never> = { subscribe: () => () => {}, read: () => null };

/** For streams whose every event is the whole new state. */
function replace<State>(_state: State, event: State): State {
  return event;
}

const singleStores = new Map<StreamName, StreamStore<unknown>>();

/** Follows these streams from now on for the page's life, so that the first view to read one finds its snapshot. */
export function followAhead(streams: readonly StreamName[]): void {
  for (const stream of streams) singleStores.get(stream)?.subscribe(() => {});
}

function singleStream<State, Event>(stream: StreamName, reduce: Reduce<State, Event>): () => State | null {
  const store = createStreamStore(subscribe, stream, null, reduce);
  singleStores.set(stream, store);
  return function useStream() {
    return useSyncExternalStore(store.subscribe, store.read);
  };
}

/** A null key gives null and subscribes to nothing. */
function keyedStream<State, Event>(
  stream: StreamName,
  reduce: Reduce<State, Event>,
  onState?: (key: string, state: State, before: State | null) => void,
): (key: string | null) => State | null {
  const stores = new Map<string, StreamStore<State>>();
  function storeOf(key: string): StreamStore<State> {
    const store = stores.get(key) ?? createStreamStore(subscribe, stream, key, reduce, onState?.bind(null, key));
    stores.set(key, store);
    return store;
  }
  return function useStream(key) {
    const store = key === null ? NO_STORE : storeOf(key);
    return useSyncExternalStore<State | null>(store.subscribe, store.read);
  };
}

/** Has the older items sent a few at a time, so that both sides answer in between. */
function askForOlder(sessionId: string, { items }: SessionSnapshot, before: SessionSnapshot | null): void {
  if (items.older === before?.items.older) return;
  const end = missingEnd(items);
  if (end === 0 || (before && end === missingEnd(before.items))) return;
  request("session.sendOlder", { sessionId, end }).catch((error: unknown) =>
    console.error(`The older items of session ${sessionId} are missing`, error),
  );
}

export const useWorkspaces = singleStream("workspaces", applyWorkspacesEvent);
export const useDesktopSettings = singleStream("settings", replace<DesktopSettings>);
export const useModels = singleStream("models", replace<ModelCatalogSnapshot>);
export const useServers = singleStream("servers", replace<ServersView>);
export const usePackageTask = singleStream("packages", replace<PackageTask>);
export const useUpdate = singleStream("update", replace<UpdateState>);
export const useSignIn = keyedStream("signIn", replace<SignInState>);
export const useSession = keyedStream("session", applySessionEvent, askForOlder);
export const useSideTask = keyedStream("side", applySideTaskEvent);
const useSubagentLog = keyedStream("subagent", applySubagentEvent);

export function useSubagent(sessionId: string, agentId: string) {
  return useSubagentLog(itemKey(sessionId, agentId));
}

/** Hands every update to the latest `onUpdate` while the caller is shown: for streams that no store adds up. */
export function useStreamUpdates<Snapshot, Event>(
  stream: StreamName,
  key: string | null,
  onUpdate: (update: StreamUpdate<Snapshot, Event>) => void,
  report?: (error: unknown) => void,
): void {
  const hear = useEffectEvent(onUpdate);
  useEffect(
    () => follow<Snapshot, Event>(subscribe, stream, key, (update) => hear(update), report),
    [stream, key, report],
  );
}

export function useCommands(onCommand: (command: WindowCommand) => void): void {
  useStreamUpdates<null, WindowCommand>("commands", null, (update) => {
    if (update.kind === "event") onCommand(update.event);
  });
}
