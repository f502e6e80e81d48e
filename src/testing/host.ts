// A session host on the real runtime and the scripted model server, without the application around it.
import { type ModelServer, startModelServer } from "@tolvan-ai/ai/testing";
import { onTestFinished } from "vitest";
import { SessionHost, type SessionHostOptions } from "../main/session/session-host";
import { translate } from "../shared/strings";
import { tempFolder } from "./folders";
import { stubEnv } from "./git";

/** Every folder is trusted. `settings` go into the agent's settings.json. */
export async function startHost(
  options: Partial<SessionHostOptions> = {},
  settings: Record<string, unknown> = {},
): Promise<{ host: SessionHost; server: ModelServer; agentDir: string }> {
  const agentDir = tempFolder();
  stubEnv("TOLVAN_CODING_AGENT_DIR", agentDir);
  const server = await startModelServer();
  server.install(agentDir, { settings });
  const host = new SessionHost({
    t: (key, values) => translate("en", key, values),
    trusted: () => true,
    files: { treeStatus: async () => null, search: async () => [] },
    onChange() {},
    onUnseenRun() {},
    onDecision() {},
    ...options,
  });
  onTestFinished(async () => {
    await host.dispose();
    await server.close();
  });
  return { host, server, agentDir };
}
