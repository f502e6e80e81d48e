// Runs extension factories and keeps what they register, until a session takes the extensions on.
import type { ProviderDefinition } from "@tolvan-ai/ai";
import { errorMessage } from "@tolvan-ai/base";
import type {
  Command,
  DiscoveredResources,
  ExtensionAPI,
  ExtensionEvents,
  ExtensionFactory,
  ExtensionHandler,
  TaskStopper,
} from "../api/extension-api";
import type { ToolDefinition } from "../api/tool-definition";

export interface ExtensionSource {
  path: string;
  source: string;
  scope: string;
  origin: string;
  hidden: boolean;
  /** Part of the application, not installed: only then are its tools believed when they say that they only read. */
  own: boolean;
  factory: ExtensionFactory;
}

/** The part of the API that needs a session. */
export type SessionActions = Pick<
  ExtensionAPI,
  "appendEntry" | "sendMessage" | "sendUserMessage" | "getActiveTools" | "setActiveTools" | "registerProvider"
>;

/**
 * What one extension has registered. The collections stay open after loading: a handler that
 * registers a tool later writes into these same maps.
 */
export interface LoadedExtension extends Omit<ExtensionSource, "factory"> {
  readonly tools: Map<string, ToolDefinition>;
  readonly commands: Map<string, Command>;
  readonly taskStoppers: TaskStopper[];
  /** Those that were registered before there was a session. */
  readonly providers: ProviderDefinition[];
  /**
   * For each event, the handlers in the order in which they were registered.
   */
  readonly handlers: { [Name in keyof ExtensionEvents]?: ExtensionHandler<Name>[] };
  /**
   * Absent while the factory runs. Once it is set, the API object that the factory was given can
   * reach the session.
   */
  session?: SessionActions;
}

export interface ExtensionLoadError {
  path: string;
  error: string;
}

/** With any other, providers refuse every request of the session. */
const TOOL_NAME = /^[\w-]{1,64}$/;

/**
 * The API writes straight into `extension` and looks up its session at each call, not once at the
 * start. An extension can therefore keep the object from its factory and use it in handlers later.
 */
function createApi(extension: LoadedExtension): ExtensionAPI {
  const session = (): SessionActions => {
    if (extension.session) return extension.session;
    throw new Error("An extension cannot use the session while it loads; do that in a handler or a command.");
  };
  return {
    registerTool(tool) {
      // Thrown inside the factory, this leaves out the whole extension unless the factory catches
      // it.
      if (!TOOL_NAME.test(tool.name))
        throw new Error(`A tool's name has up to 64 letters, digits, "_" and "-", not "${tool.name}".`);
      // A second tool of the same name replaces the extension's first.
      extension.tools.set(tool.name, tool);
    },
    unregisterTool: (name) => void extension.tools.delete(name),
    registerCommand: (name, command) => void extension.commands.set(name, command),
    registerTaskStopper: (stop) => void extension.taskStoppers.push(stop),
    registerProvider(provider) {
      // Before there is a session, providers wait in the list; afterwards they go directly to it
      // and the list no longer grows.
      if (extension.session) extension.session.registerProvider(provider);
      else extension.providers.push(provider);
    },
    on(event, handler) {
      // Makes a new array instead of adding to the old one, so a handler that registers another
      // for the same event does not lengthen the loop that is calling it.
      Object.assign(extension.handlers, { [event]: [...(extension.handlers[event] ?? []), handler] });
    },
    appendEntry: (customType, data) => session().appendEntry(customType, data),
    sendMessage: (message, options) => session().sendMessage(message, options),
    sendUserMessage: (text, options) => session().sendUserMessage(text, options),
    getActiveTools: () => session().getActiveTools(),
    setActiveTools: (names) => session().setActiveTools(names),
  };
}

function loadError(path: string, error: unknown): ExtensionLoadError {
  return { path, error: errorMessage(error) };
}

/** Runs the extensions' factories. A factory that throws is left out, with everything it had registered. */
export async function loadExtensions(
  sources: readonly ExtensionSource[],
): Promise<{ extensions: LoadedExtension[]; errors: ExtensionLoadError[] }> {
  const extensions: LoadedExtension[] = [];
  const errors: ExtensionLoadError[] = [];
  // The factories run one after another, so the result keeps the order of the sources. The factory
  // itself is split off, as it is not needed once it has run.
  for (const { factory, ...source } of sources) {
    // Each factory fills an object of its own, which is why dropping that object is enough to undo
    // a failed one.
    const extension = {
      ...source,
      tools: new Map(),
      commands: new Map(),
      taskStoppers: [],
      providers: [],
      handlers: {},
    };
    try {
      await factory(createApi(extension));
      extensions.push(extension);
    } catch (error) {
      errors.push(loadError(source.path, error));
    }
  }
  return { extensions, errors };
}

/**
 * Asks the handlers one at a time and joins their answers in that order, with duplicates kept. A
 * handler that throws adds an error under its extension's path, and the others are still asked,
 * even those of the same extension.
 */
export async function discoverResources(
  extensions: readonly LoadedExtension[],
  cwd: string,
): Promise<Required<DiscoveredResources> & { errors: ExtensionLoadError[] }> {
  const answers: DiscoveredResources[] = [];
  const errors: ExtensionLoadError[] = [];
  for (const { path, handlers } of extensions) {
    for (const handler of handlers.resources_discover ?? []) {
      try {
        // A handler may return nothing, which counts as an answer without paths.
        answers.push((await handler({ cwd }, undefined)) ?? {});
      } catch (error) {
        errors.push(loadError(path, error));
      }
    }
  }
  return {
    skillPaths: answers.flatMap((answer) => answer.skillPaths ?? []),
    promptPaths: answers.flatMap((answer) => answer.promptPaths ?? []),
    themePaths: answers.flatMap((answer) => answer.themePaths ?? []),
    errors,
  };
}
