// A llama.cpp server on this computer as a provider. The application looks for it; sessions take what it found, so that
// making one asks nobody.
import { isDeepStrictEqual } from "node:util";
import type { ProviderDefinition } from "@tolvan-ai/ai";
import { TaskQueue, within } from "@tolvan-ai/base";
import type { ExtensionFactory } from "../../api/extension-api";
import { builtinResource } from "../../packages";
import { SettingsManager } from "../../settings";

export const LLAMA_EXTENSION = "llama.cpp";
/** How long a session that is restored at the start waits, in order not to fall back on another model. */
const FIRST_LOOK_MS = 500;

const looks = new TaskQueue();
const sessions = new Set<(provider: ProviderDefinition) => void>();
let found: ProviderDefinition | undefined;
let firstLook: Promise<unknown> | undefined;

/** The server's provider while it answers and the user has not switched the extension off. Open sessions get it too. */
export function lookForLlamaServer(agentDir: string): Promise<ProviderDefinition | undefined> {
  const look = looks.run(async () => {
    const user = SettingsManager.create(agentDir, agentDir, { projectTrusted: false }).getSettings().extensions;
    const { enabled } = builtinResource(LLAMA_EXTENSION, { user, project: undefined });
    const now = enabled ? await (await import("./probe")).probe() : undefined;
    if (isDeepStrictEqual(now, found)) return found;
    found = now;
    // They keep a server that has gone: their next request then says that it does not answer.
    if (now) for (const register of sessions) register(now);
    return now;
  });
  firstLook ??= within(FIRST_LOOK_MS, look).catch(() => {});
  return look;
}

export const llamaExtension: ExtensionFactory = async (api) => {
  await firstLook;
  const atFirst = found;
  if (atFirst) api.registerProvider(atFirst);
  api.on("session_start", () => {
    sessions.add(api.registerProvider);
    if (found && found !== atFirst) api.registerProvider(found);
  });
  api.on("session_shutdown", () => void sessions.delete(api.registerProvider));
};
