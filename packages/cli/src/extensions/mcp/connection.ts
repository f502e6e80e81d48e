// One server in one session: its connection, and its tools while it has one.
import { presentable } from "@tolvan-ai/ai";
import { errorMessage } from "@tolvan-ai/base";
import type { ExtensionAPI } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { AccountStore } from "./accounts";
import type { McpClient } from "./client";
import type { ConfiguredServer } from "./config";
import { launchOf } from "./launch";
import type { McpLog } from "./log";
import { type CallTool, toolDefinition } from "./tools";

export type ConnectionState =
  | { kind: "connecting" }
  | { kind: "connected"; tools: number }
  | { kind: "needs-sign-in" }
  | { kind: "failed"; reason: string };

interface ConnectionOptions {
  readonly api: Pick<ExtensionAPI, "registerTool" | "unregisterTool">;
  readonly ctx: Pick<ExtensionContext, "agentDir" | "cwd" | "ui">;
  readonly log: McpLog;
  readonly closed: AbortSignal;
  onChange(): void;
}

export class Connection {
  state: ConnectionState = { kind: "connecting" };
  private client: McpClient | undefined;
  /** Stands for the latest `connect`; what an earlier one still reports is dropped. */
  private attempt = {};
  private connecting: Promise<void> = Promise.resolve();
  private toolNames: string[] = [];
  private secrets: string[] = [];

  constructor(
    readonly configured: ConfiguredServer,
    private readonly options: ConnectionOptions,
  ) {}

  get name(): string {
    return this.configured.server.name;
  }

  /** Never rejects: `state` says how it went. */
  connect(): Promise<void> {
    this.connecting = this.open();
    return this.connecting;
  }

  async close(): Promise<void> {
    const client = this.client;
    this.attempt = {};
    this.client = undefined;
    await client?.close();
  }

  /** Takes the user through the server's sign-in. False when they gave up. */
  async signIn(openUrl: (url: string) => void): Promise<boolean> {
    const { ctx, closed } = this.options;
    const { url, oauth, store } = this.account();
    const { signIn } = await import("./oauth");
    return signIn({ name: this.name, url, oauth, store, ui: ctx.ui, openUrl, signal: closed });
  }

  signOut(): Promise<void> {
    return this.account().store.update(() => undefined);
  }

  describe(error: unknown): string {
    const cause = error instanceof Error && error.cause instanceof Error ? ` (${error.cause.message})` : "";
    return presentable(errorMessage(error) + cause, this.secrets);
  }

  private account() {
    const { spec, oauth } = launchOf(this.configured, this.options.ctx.cwd);
    if (spec.kind !== "http" || !this.configured.server.oauth) throw new Error("It has no browser sign-in.");
    return { url: spec.url, oauth, store: new AccountStore(this.options.ctx.agentDir, spec.url) };
  }

  private async open(): Promise<void> {
    const closing = this.close();
    const attempt = this.attempt;
    const isCurrent = () => this.attempt === attempt && !this.options.closed.aborted;
    this.set({ kind: "connecting" });
    try {
      const [{ McpClient }] = await Promise.all([import("./client"), closing]);
      if (!isCurrent()) return;
      const launch = launchOf(this.configured, this.options.ctx.cwd);
      const isConnected = () => isCurrent() && this.state.kind === "connected";
      this.secrets = launch.secrets;
      const client: McpClient = new McpClient(launch, this.configured.server.oauth ? this.account().store : undefined, {
        log: (level, logger, message) => this.log(level, logger, message),
        onToolsChanged: () =>
          void this.listTools(client).catch((error) => this.log("warning", "client", this.describe(error))),
        onClosed: () => isConnected() && this.fail(new Error("The server closed the connection.")),
      });
      this.client = client;
      await client.connect();
      await this.listTools(client);
    } catch (error) {
      if (!isCurrent()) return;
      this.fail(error);
      await this.close();
    }
  }

  private async listTools(client: McpClient): Promise<void> {
    const tools = await client.listTools();
    if (client !== this.client) return;
    const definitions = tools.map((tool) => toolDefinition(this.configured, tool, this.call));
    this.removeTools();
    for (const definition of definitions) this.options.api.registerTool(definition);
    this.toolNames = definitions.map(({ name }) => name);
    this.log("info", "client", `Connected with ${tools.length} tools.`);
    this.set({ kind: "connected", tools: tools.length });
  }

  private readonly call: CallTool = async (...call) => {
    const send = async () => {
      await this.connecting;
      if (!this.client) throw new Error("It is not connected.");
      return this.client.call(...call);
    };
    try {
      return await send().catch(async (error) => {
        // A server that was restarted no longer knows the session, and has not run the call.
        if (httpStatusOf(error) !== 404) throw error;
        if (this.state.kind !== "connecting") void this.connect();
        return send();
      });
    } catch (error) {
      if (httpStatusOf(error) === 401) this.fail(error);
      throw new Error(`The MCP server ${this.name} failed: ${this.describe(error)}`);
    }
  };

  private fail(error: unknown): void {
    const reason = this.describe(error);
    this.removeTools();
    this.log("error", "client", reason);
    const needsSignIn = this.configured.server.oauth && httpStatusOf(error) === 401;
    this.set(needsSignIn ? { kind: "needs-sign-in" } : { kind: "failed", reason });
  }

  private removeTools(): void {
    for (const name of this.toolNames.splice(0)) this.options.api.unregisterTool(name);
  }

  private set(state: ConnectionState): void {
    this.state = state;
    this.options.onChange();
  }

  private log(level: string, logger: string, message: string): void {
    this.options.log.add(this.name, level, logger, presentable(message, this.secrets));
  }
}

/** The library's HTTP errors carry the status as their code; those of the protocol have negative codes. */
function httpStatusOf(error: unknown): unknown {
  return error instanceof Error && "code" in error ? error.code : undefined;
}
