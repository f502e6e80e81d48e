// The extensions of one session: what they offer, and the calling of their handlers.
import type { ModelRuntime, ProviderDefinition } from "@tolvan-ai/ai";
import { errorMessage } from "@tolvan-ai/base";
import type {
  Command,
  ExtensionError,
  ExtensionEvents,
  ExtensionHandler,
  ExtensionRunner,
  TaskStopper,
} from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import type { ToolDefinition } from "../api/tool-definition";
import type { ResourceLoader } from "../resources";
import { discoverResources, type LoadedExtension, loadExtensions, type SessionActions } from "./extension-loading";

type EventName = Exclude<keyof ExtensionEvents, "resources_discover">;
type EventOf<Name extends EventName> = ExtensionEvents[Name]["event"];
type AnswerOf<Name extends EventName> = ExtensionEvents[Name]["answer"];

export interface RunnerSession {
  readonly actions: Omit<SessionActions, "registerProvider">;
  readonly context: ExtensionContext;
  /** The session's own, which no extension can replace. */
  readonly commands: ReadonlyMap<string, Command>;
  onError(error: ExtensionError): void;
}

interface RunnerOptions {
  readonly cwd: string;
  readonly resourceLoader: ResourceLoader;
  readonly modelRuntime: ModelRuntime;
}

export class DefaultExtensionRunner implements ExtensionRunner {
  private readonly providerRemovals: (() => void)[] = [];
  private loaded: readonly LoadedExtension[] = [];
  private session: RunnerSession | undefined;

  constructor(private readonly options: RunnerOptions) {}

  /** Runs the factories that the loader found last, in place of those that ran before. */
  async load(): Promise<void> {
    const { cwd, resourceLoader } = this.options;
    const { extensions, errors } = await loadExtensions(resourceLoader.getExtensions().extensions);
    const discovered = await discoverResources(extensions, cwd);
    resourceLoader.extendResources(discovered);
    for (const { path, error } of [...errors, ...discovered.errors]) resourceLoader.reportExtensionError(path, error);
    this.removeProviders();
    this.loaded = extensions;
    for (const { path, providers } of extensions) {
      try {
        for (const provider of providers) this.registerProvider(provider);
      } catch (error) {
        resourceLoader.reportExtensionError(path, error);
      }
    }
    if (this.session) this.attach(this.session);
  }

  attach(session: RunnerSession): void {
    this.session = session;
    const actions = { ...session.actions, registerProvider: this.registerProvider };
    for (const extension of this.loaded) extension.session = actions;
  }

  /** What an extension sends after its session's end is dropped: the file may be another session's by now, or deleted. */
  detach(): void {
    this.removeProviders();
    const dropped = { appendEntry: () => {}, sendMessage: () => {}, registerProvider: () => {} };
    for (const extension of this.loaded) if (extension.session) Object.assign(extension.session, dropped);
  }

  hasBuiltIn(name: string): boolean {
    return this.loaded.some(({ path }) => path === `builtin:${name}`);
  }

  tools(): { definition: ToolDefinition; own: boolean }[] {
    return this.loaded.flatMap(({ tools, own }) => [...tools.values()].map((definition) => ({ definition, own })));
  }

  getCommand(name: string): Command | undefined {
    return this.commands().get(name);
  }

  getCommands(): { invocationName: string; description?: string }[] {
    return [...this.commands()].map(([invocationName, { description }]) => ({
      invocationName,
      ...(description === undefined ? {} : { description }),
    }));
  }

  getTaskStoppers(): TaskStopper[] {
    return this.loaded.flatMap((extension) => extension.taskStoppers);
  }

  /** Every handler starts in this very tick, and a slow one holds up no other. Never rejects. */
  async tell<Name extends EventName>(name: Name, event: EventOf<Name>): Promise<void> {
    await Promise.all(this.handlers(name).map((handler) => handler(event)));
  }

  /** Asks the handlers in turn. `event` is read anew for each, so that it can show what earlier ones changed. */
  async *ask<Name extends EventName>(
    name: Name,
    event: () => EventOf<Name>,
    context?: ExtensionContext,
  ): AsyncGenerator<AnswerOf<Name>> {
    for (const handler of this.handlers(name, context)) {
      const answer = await handler(event());
      if (answer) yield answer;
    }
  }

  private handlers<Name extends EventName>(name: Name, context = this.session?.context) {
    type Handler = (event: EventOf<Name>, ctx?: ExtensionContext) => ReturnType<ExtensionHandler<Name>>;
    return this.loaded.flatMap(({ path, handlers }) =>
      // The compiler cannot see that no name here is the one whose handlers get no context.
      ((handlers[name] ?? []) as Handler[]).map((handler) => async (event: EventOf<Name>) => {
        try {
          return await handler(event, context);
        } catch (error) {
          const stack = error instanceof Error ? error.stack : undefined;
          this.session?.onError({
            extensionPath: path,
            event: name,
            error: errorMessage(error),
            ...(stack && { stack }),
          });
          return undefined;
        }
      }),
    );
  }

  /** Of two commands with one name the first stays, so that an installed extension cannot take "/goal". */
  private commands(): Map<string, Command> {
    const commands = new Map<string, Command>();
    for (const [name, command] of this.loaded.flatMap((extension) => [...extension.commands])) {
      if (!commands.has(name)) commands.set(name, command);
    }
    return new Map([...commands, ...(this.session?.commands ?? [])]);
  }

  private removeProviders(): void {
    for (const remove of this.providerRemovals.splice(0)) remove();
  }

  private readonly registerProvider = (provider: ProviderDefinition): void => {
    this.providerRemovals.push(this.options.modelRuntime.registerProvider(provider));
  };
}
