// A whole session in temporary folders, talking to a scripted model server, with everything it says recorded.
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ToolResultMessage } from "@tolvan-ai/ai";
import { type InstallOptions, type ModelServer, type ScriptedModel, startModelServer } from "@tolvan-ai/ai/testing";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import type { AgentSessionEvent } from "../api/events";
import type { ExtensionDescriptor, ExtensionError } from "../api/extension-api";
import type { ToolDefinition } from "../api/tool-definition";
import { builtInExtensions } from "../extensions";
import {
  type AgentSession,
  type AgentSessionRuntime,
  createAgentSessionFromServices,
  createAgentSessionRuntime,
  createAgentSessionServices,
  type SessionFactory,
} from "../session";
import { SessionManager } from "../session-manager";
import { SettingsManager } from "../settings";
import { ScriptedUser } from "./scripted-user";

export interface RigOptions extends InstallOptions {
  /** In the working folder. */
  files?: Record<string, string>;
  agentFiles?: Record<string, string>;
  /**
   * startRig hands these to the model server before the rig exists; the constructor takes a server
   * that already runs.
   */
  models?: ScriptedModel[];
  /** True unless said otherwise. */
  trusted?: boolean;
  /** Loaded after the built-in ones. */
  extensions?: ExtensionDescriptor[];
  /** In place of the built-in extensions. */
  builtIns?: readonly ExtensionDescriptor[];
  customTools?: ToolDefinition[];
}

type EventOf<Type> = Extract<AgentSessionEvent, { type: Type }>;

/**
 * Paths may name subfolders, which are made as needed. Returns the folder, so that the constructor
 * can fill it and keep its path in one step.
 */
function fill(folder: string, files: Record<string, string> = {}): string {
  mkdirSync(folder, { recursive: true });
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

function sessionFactory({
  trusted = true,
  builtIns = builtInExtensions,
  extensions = [],
  customTools,
}: RigOptions): SessionFactory {
  // Each call builds its own settings and services for the folders it is given. The rest of what
  // the runtime passes goes on to the session untouched.
  return async ({ cwd, agentDir, ...place }) => {
    const services = await createAgentSessionServices({
      cwd,
      agentDir,
      settingsManager: SettingsManager.create(cwd, agentDir, { projectTrusted: trusted }),
      resourceLoaderOptions: { extensionFactories: [...builtIns, ...extensions] },
    });
    const { session } = await createAgentSessionFromServices({ services, ...place, customTools });
    return { session, services, diagnostics: services.diagnostics };
  };
}

/**
 * The constructor only prepares folders and the server's installation; session, next and
 * toolResults throw until open has started a runtime. The user, events and extension errors belong
 * to the rig, not to a session, so they keep growing when open is called again.
 */
export class Rig {
  readonly user = new ScriptedUser();
  readonly events: AgentSessionEvent[] = [];
  readonly extensionErrors: ExtensionError[] = [];
  readonly cwd: string;
  readonly agentDir: string;
  private readonly factory: SessionFactory;
  private startedRuntime: AgentSessionRuntime | undefined;

  constructor(
    readonly server: ModelServer,
    options: RigOptions,
  ) {
    // The system's temporary folder may be a symbolic link, as on macOS. The resolved path keeps
    // cwd equal to what code that resolves links reports.
    const root = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-rig-")));
    this.cwd = fill(join(root, "project"), options.files);
    this.agentDir = fill(join(root, "agent"), options.agentFiles);
    this.factory = sessionFactory(options);
    server.install(this.agentDir, options);
  }

  get runtime(): AgentSessionRuntime {
    if (!this.startedRuntime) throw new Error("The rig has opened no session yet.");
    return this.startedRuntime;
  }

  get session(): AgentSession {
    return this.runtime.session;
  }

  /** Ends the present runtime and starts a wholly new one: on the file, or on an empty session. */
  async open(file?: string): Promise<void> {
    const { cwd, agentDir } = this;
    // The old runtime ends before the session file is opened, so that two runtimes do not hold the
    // same file. On the first call there is none to end.
    await this.startedRuntime?.dispose();
    const sessionManager = file ? SessionManager.open(file) : SessionManager.create(cwd, join(agentDir, "sessions"));
    this.startedRuntime = await createAgentSessionRuntime(this.factory, { cwd, agentDir, sessionManager });
    // bind looks up the session when it is called, so this callback binds the one that the runtime
    // holds at that moment. The first session is bound by hand just below.
    this.startedRuntime.setRebindSession(() => this.bind());
    await this.bind();
  }

  /**
   * Covers what was recorded since the rig was made, including events from before a later open.
   */
  eventsOf<Type extends AgentSessionEvent["type"]>(type: Type): EventOf<Type>[] {
    return this.events.filter((event): event is EventOf<Type> => event.type === type);
  }

  /** The next event of this type from now on. */
  next<Type extends AgentSessionEvent["type"]>(type: Type): Promise<EventOf<Type>> {
    const isWanted = (event: AgentSessionEvent): event is EventOf<Type> => event.type === type;
    return new Promise((resolve) => {
      // The subscription is in place before next returns, so call it before the action that causes
      // the event, and await it afterwards. It listens to the session held at the call, and stays
      // pending if no such event comes.
      const unsubscribe = this.session.subscribe((event) => {
        if (!isWanted(event)) return;
        unsubscribe();
        resolve(event);
      });
    });
  }

  toolResults(): ToolResultMessage[] {
    return this.session.messages.filter((message) => message.role === "toolResult");
  }

  /** Ends all that was started, and keeps the folders. */
  async stop(): Promise<void> {
    // The runtime ends before the server that it talks to. Without an opened session only the
    // server is closed.
    await this.startedRuntime?.dispose();
    await this.server.close();
  }

  async close(): Promise<void> {
    await this.stop();
    // The parent of cwd is the temporary root, so the project and agent folders go together.
    // Stopping first keeps a running session from writing there meanwhile.
    discardFolder(dirname(this.cwd));
  }

  private bind(): Promise<void> {
    const { session, runtime } = this;
    // Subscribed before the extensions are bound, so that events sent during binding are recorded
    // too.
    session.subscribe((event) => this.events.push(event));
    return session.bindExtensions({
      uiContext: this.user.ui,
      mode: "desktop",
      onError: (error) => this.extensionErrors.push(error),
      commandContextActions: {
        // These actions hold the session of this binding. Starting, forking and switching go to
        // the runtime instead, which holds the current session.
        waitForIdle: () => session.waitForIdle(),
        newSession: (options) => runtime.newSession(options),
        fork: (entryId, options) => runtime.fork(entryId, options),
        navigateTree: (entryId, options) => session.navigateTree(entryId, options),
        switchSession: (path, options) => runtime.switchSession(path, options),
        reload: () => session.reload(),
      },
    });
  }
}

/** The caller closes it. */
export async function startRig(options: RigOptions = {}): Promise<Rig> {
  // The server must run first, since the constructor installs it into the agent folder. The
  // session is opened last, when the files it may read are in place.
  const rig = new Rig(await startModelServer(options.models ? { models: options.models } : {}), options);
  await rig.open();
  return rig;
}
