// Makes the agent runtime of one session: its settings, models, extensions and tools.
import { dirname, join } from "node:path";
import { ModelRuntime } from "@tolvan-ai/ai";
import { samePath, sentencesOf } from "@tolvan-ai/base";
import {
  type AgentSessionRuntime,
  type ContextFile,
  createAgentSessionFromServices,
  createAgentSessionRuntime,
  createAgentSessionServices,
  type Diagnostic,
  type ExtensionDescriptor,
  getAgentDir,
  type SessionFactory,
  type SessionManager,
  SettingsManager,
} from "@tolvan-ai/cli";
import { inWords } from "../../../shared/strings";
import { withHandedOutFiles } from "./handed-out-files";
import type { RemoteTarget, SessionHostOptions } from "./options";

const MODEL_RUNTIME_TIMEOUT_MS = 15_000;
/** These built-in extensions would work on this computer. */
const REMOTE_OFF = ["hooks", "lsp", "worktree"];
/** And so would these tools. */
const LOCAL_TOOLS = ["powershell", "browser_upload"];

/**
 * What stays the same for each session that the factory builds; a null remote means that the
 * session works on this computer.
 */
export interface RuntimeSetup {
  readonly options: SessionHostOptions;
  readonly extensions: readonly ExtensionDescriptor[];
  readonly remote: RemoteTarget | null;
}

export function createRuntime(setup: RuntimeSetup, sessionManager: SessionManager): Promise<AgentSessionRuntime> {
  const start = { cwd: sessionManager.getCwd(), agentDir: getAgentDir(), sessionManager };
  return createAgentSessionRuntime(sessionFactory(setup), start);
}

/**
 * Settings, models and services are built anew inside the returned function, from the folder and
 * session manager it is handed, so calls share nothing but the setup. The order matters: the model
 * runtime reads the settings, and the services take both.
 */
function sessionFactory(setup: RuntimeSetup): SessionFactory {
  const { options, remote } = setup;
  return async ({ cwd, agentDir, sessionManager, sessionStartEvent }) => {
    const resources = await resourcesOf(setup, agentDir);
    // A function, so that trust can be asked for again later and not just at the start. A remote
    // session is never trusted, whatever the options say about a folder of that name here.
    const stillTrusted = () => !remote && options.trusted(cwd);
    const settingsManager = SettingsManager.create(cwd, agentDir, { projectTrusted: stillTrusted(), stillTrusted });
    // One signal serves both the model runtime and the services, so they share a single span of 15
    // seconds that starts here.
    const modelRuntimeSignal = AbortSignal.timeout(MODEL_RUNTIME_TIMEOUT_MS);
    const modelRuntime = await ownModelRuntime(options, agentDir, settingsManager, modelRuntimeSignal);
    const services = await createAgentSessionServices({
      cwd,
      agentDir,
      settingsManager,
      modelRuntimeSignal,
      ...(modelRuntime && { modelRuntime }),
      resourceLoaderOptions: resources.loaderOptions,
    });
    // Looked up at each call, so the tools see the skills that the loader holds at that moment.
    const skills = () => services.resourceLoader.getSkills().skills;
    const { session } = await createAgentSessionFromServices({
      services,
      sessionManager,
      sessionStartEvent,
      ...(remote && { customTools: withHandedOutFiles(remote.tools, cwd, skills), excludeTools: LOCAL_TOOLS }),
    });
    // An extension that fails to load does not stop the session: its error becomes a diagnostic
    // beside those of the services and the resources.
    const failures = services.resourceLoader.getExtensions().errors.map(
      ({ path, error }): Diagnostic => ({
        type: "error",
        sentences: [{ key: "failure.extensionNotLoaded", values: { path, error } }, { key: "notice.fileAdvice" }],
      }),
    );
    return { session, services, diagnostics: [...services.diagnostics, ...failures, ...resources.diagnostics] };
  };
}

/**
 * For a remote session, context files that cannot be read cost only a warning; the session then
 * starts with none from there.
 */
async function resourcesOf({ options, extensions, remote }: RuntimeSetup, agentDir: string) {
  const diagnostics: Diagnostic[] = [];
  if (!remote) return { loaderOptions: { extensionFactories: [...extensions] }, diagnostics };
  const remoteFiles = await remote.contextFiles().catch((error: unknown) => {
    const values = { name: remote.name, error: inWords(sentencesOf(error), options.t) };
    diagnostics.push({ type: "warning", sentences: [{ key: "remote.contextUnread", values }] });
    return [];
  });
  const loaderOptions = {
    extensionFactories: [...extensions, remote.extension],
    disabledBuiltins: REMOTE_OFF,
    // Of the files found here, only those directly in the agent's folder stay. With /h/agent as
    // that folder, /h/agent/A.md is kept, while /work/A.md and /h/agent/sub/A.md are dropped; the
    // remote files follow.
    contextFiles: (found: readonly ContextFile[]) => [
      ...found.filter(({ path }) => samePath(dirname(path), agentDir)),
      ...remoteFiles,
    ],
  };
  return { loaderOptions, diagnostics };
}

/** Only where further providers are to be registered; otherwise the services make their own. */
async function ownModelRuntime(
  { registerProviders }: SessionHostOptions,
  agentDir: string,
  settings: SettingsManager,
  signal: AbortSignal,
): Promise<ModelRuntime | undefined> {
  if (!registerProviders) return undefined;
  const modelRuntime = await ModelRuntime.create({
    authPath: join(agentDir, "auth.json"),
    modelsPath: join(agentDir, "models.json"),
    requestSettings: () => settings.getRequestSettings(),
    signal,
  });
  // Has to happen before the runtime is returned, since the services are created with it right
  // afterwards.
  registerProviders(modelRuntime);
  return modelRuntime;
}
