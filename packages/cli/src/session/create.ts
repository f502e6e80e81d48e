// Makes sessions, and the services that they work with.
import { join } from "node:path";
import { ModelRuntime } from "@tolvan-ai/ai";
import type { SessionStartEvent } from "../api/extension-api";
import type { Diagnostic } from "../api/records";
import { DefaultExtensionRunner } from "../extension-host/extension-runner";
import { DefaultResourceLoader, type ResourceLoader, type ResourceLoaderOptions } from "../resources";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";
import type { ToolChoice } from "../tool-calls";
import type { AgentSession } from "./agent-session";
import { DefaultAgentSession } from "./default-agent-session";
import type { SessionOptions } from "./session-core";

/** They serve one session. */
export interface AgentSessionServices {
  readonly cwd: string;
  readonly agentDir: string;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  readonly resourceLoader: ResourceLoader;
  readonly extensions: DefaultExtensionRunner;
  readonly diagnostics: Diagnostic[];
}

export interface ServicesOptions {
  readonly cwd: string;
  readonly agentDir: string;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime?: ModelRuntime | undefined;
  /** Limits the making of a model runtime when none is given. */
  readonly modelRuntimeSignal?: AbortSignal | undefined;
  readonly resourceLoaderOptions?: ResourceLoaderOptions | undefined;
}

function createModelRuntime({ agentDir, settingsManager, modelRuntimeSignal }: ServicesOptions): Promise<ModelRuntime> {
  return ModelRuntime.create({
    authPath: join(agentDir, "auth.json"),
    modelsPath: join(agentDir, "models.json"),
    requestSettings: () => settingsManager.getRequestSettings(),
    ...(modelRuntimeSignal && { signal: modelRuntimeSignal }),
  });
}

/** The extensions' factories run here, so that commands, tools and providers are known before the session is. */
export async function createAgentSessionServices(options: ServicesOptions): Promise<AgentSessionServices> {
  const { cwd, agentDir, settingsManager } = options;
  const resourceLoader = new DefaultResourceLoader({
    ...options.resourceLoaderOptions,
    cwd,
    agentDir,
    settingsManager,
  });
  const [modelRuntime] = await Promise.all([
    options.modelRuntime ?? createModelRuntime(options),
    resourceLoader.reload(),
  ]);
  const extensions = new DefaultExtensionRunner({ cwd, resourceLoader, modelRuntime });
  await extensions.load();
  const modelError = modelRuntime.getError();
  const diagnostics: Diagnostic[] = modelError ? [{ type: "warning", sentences: [modelError] }] : [];
  return { cwd, agentDir, settingsManager, modelRuntime, resourceLoader, extensions, diagnostics };
}

export async function createAgentSessionFromServices({
  services,
  ...options
}: Omit<ToolChoice, "tools"> & {
  readonly services: AgentSessionServices;
  readonly sessionManager: SessionManager;
  readonly sessionStartEvent?: SessionStartEvent | undefined;
}): Promise<{ session: AgentSession }> {
  const session = new DefaultAgentSession({ ...services, ...options });
  // A file that cannot be written must not keep the session from opening.
  await session.recoverTurn().catch((error) => console.error("The changes of a killed run were not recorded", error));
  return { session };
}

/** A session from parts that the caller has made; the resource loader must have been loaded. */
export async function createAgentSession(
  options: Omit<SessionOptions, "extensions">,
): Promise<{ session: AgentSession }> {
  const extensions = new DefaultExtensionRunner(options);
  await extensions.load();
  return { session: new DefaultAgentSession({ ...options, extensions }) };
}
