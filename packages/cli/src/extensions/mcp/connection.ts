// One server in one session: its connection, and its tools while it has one.
import { isDeepStrictEqual } from "node:util";
import { presentable, proxiedFetch } from "@tolvan-ai/ai";
import { errorMessage, inEnglish, type Sentence, UserError } from "@tolvan-ai/base";
import type { ExtensionAPI } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { controlsOf } from "../../session";
import { SEARCH_TOOL } from "../../tool-calls";
import { AccountStore } from "./accounts";
import type { McpClient } from "./client";
import type { ConfiguredServer } from "./config";
import { launchOf } from "./launch";
import type { McpLog } from "./log";
import { type CallTool, toolDefinitions } from "./tools";

const CONNECTION_CLOSED = -32000;
const TIMED_OUT = -32001;
/** Some servers tell of a change at each listing, which would go on without a pause. */
const RELIST_PAUSE_MS = { first: 500, longest: 10_000 };

export type ConnectionState =
  | { kind: "connecting" }
  /** `reachable` counts the tools that are not hidden, `undeclared` those of them that a script or the search leads to. */
  | { kind: "connected"; tools: number; reachable: number; undeclared: number; instructions: string | undefined }
  | { kind: "needs-sign-in" }
  | { kind: "failed"; reason: readonly Sentence[] };

interface ConnectionOptions {
  readonly api: Pick<ExtensionAPI, "registerTool" | "unregisterTool" | "getActiveTools">;
  readonly ctx: ExtensionContext;
  readonly log: McpLog;
  readonly closed: AbortSignal;
  onChange(connection: Connection): void;
}

export class Connection {
  state: ConnectionState = { kind: "connecting" };
  private client: McpClient | undefined;
  /** Stands for the latest `connect`; what an earlier one still reports is dropped. */
  private attempt = {};
  private connecting: Promise<void> = Promise.resolve();
  private readonly underWay = new Set<Promise<unknown>>();
  private toolNames: string[] = [];
  private secrets: string[] = [];
  private listing: NodeJS.Timeout | undefined;
  private relistPauseMs = RELIST_PAUSE_MS.first;
  private listed: unknown;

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
    const account = this.account();
    const { signIn } = await import("./oauth");
    return signIn({ name: this.name, ...account, ui: ctx.ui, openUrl, signal: closed });
  }

  signOut(): Promise<void> {
    return this.account().store.update(() => undefined);
  }

  describe(error: unknown): string {
    const cause = error instanceof Error && error.cause instanceof Error ? ` (${error.cause.message})` : "";
    return presentable(errorMessage(error) + cause, this.secrets);
  }

  reasonOf(error: unknown): readonly Sentence[] {
    return error instanceof UserError ? error.sentences : [this.describe(error)];
  }

  private account() {
    const { spec, oauth, proxy } = launchOf(this.configured, this.options.ctx);
    if (spec.kind !== "http" || !this.configured.server.oauth) throw new Error("It has no browser sign-in.");
    return {
      url: spec.url,
      oauth,
      fetch: proxiedFetch(proxy),
      store: new AccountStore(this.options.ctx.agentDir, spec.url),
    };
  }

  private async open(): Promise<void> {
    const closing = this.close();
    const attempt = this.attempt;
    const isCurrent = () => this.attempt === attempt && !this.options.closed.aborted;
    this.set({ kind: "connecting" });
    try {
      const [{ McpClient }] = await Promise.all([import("./client"), closing]);
      if (!isCurrent()) return;
      const launch = launchOf(this.configured, this.options.ctx);
      const isConnected = () => isCurrent() && this.state.kind === "connected";
      this.secrets = launch.secrets;
      const client = new McpClient(launch, this.configured.server.oauth ? this.account().store : undefined, {
        log: (level, logger, message) => this.log(level, logger, message),
        onToolsChanged: () => this.listToolsSoon(),
        onClosed: () =>
          isConnected() && this.fail(new UserError({ key: "notice.mcpClosed", values: { name: this.name } })),
      });
      this.client = client;
      await client.connect();
      await this.listTools(client);
    } catch (error) {
      if (!isCurrent()) return;
      this.fail(startFailure(error));
      await this.close();
    }
  }

  private listToolsSoon(): void {
    this.listing ??= setTimeout(() => {
      this.listing = undefined;
      // A client that is still connecting knows of no tools, and the server would lose those that it has.
      this.connecting
        .then(() => this.client && this.listTools(this.client))
        .catch((error) => this.log("warning", "client", this.describe(error)));
    }, this.relistPauseMs).unref();
  }

  private async listTools(client: McpClient): Promise<void> {
    const tools = await client.listTools();
    if (client !== this.client) return;
    const isNew = this.state.kind !== "connected" || !isDeepStrictEqual(tools, this.listed);
    this.relistPauseMs = isNew ? RELIST_PAUSE_MS.first : Math.min(2 * this.relistPauseMs, RELIST_PAUSE_MS.longest);
    if (!isNew) return;
    this.listed = tools;
    const { api, ctx } = this.options;
    this.removeTools();
    const others = api.getActiveTools().length;
    const { definitions, tooMany } = toolDefinitions(this.configured, tools, { call: this.call, others });
    for (const definition of definitions) api.registerTool(definition);
    this.toolNames = definitions.map(({ name }) => name);
    if (tooMany) {
      controlsOf(ctx).activateTools([SEARCH_TOOL]);
      const values = { name: this.name, count: definitions.length, tool: SEARCH_TOOL };
      ctx.ui.notify([{ key: "notice.mcpManyTools", values }], "warning");
    }
    const reachable = definitions.filter(({ exposure }) => exposure !== "hidden");
    this.log("info", "client", `Connected with ${definitions.length} tools.`);
    this.set({
      kind: "connected",
      tools: definitions.length,
      reachable: reachable.length,
      undeclared: reachable.filter(({ exposure }) => exposure !== "direct").length,
      instructions: client.instructions(),
    });
  }

  private readonly call: CallTool = async (name, args, signal, onProgress) => {
    let asked: McpClient | undefined;
    const send = async () => {
      await this.connecting;
      asked = this.client;
      if (!asked) throw new Error(this.state.kind === "failed" ? inEnglish(this.state.reason) : "It is not connected.");
      const answer = asked.call(name, args, signal, onProgress);
      this.underWay.add(answer);
      return answer.finally(() => this.underWay.delete(answer));
    };
    try {
      return await send().catch(async (error) => {
        // A server that was restarted no longer knows the session, and has not run the call.
        if (!isSessionUnknown(error)) throw error;
        // Of calls side by side only the first reconnects.
        if (asked === this.client) this.reconnect();
        return send();
      });
    } catch (error) {
      if (signal.aborted) throw new Error("The call was stopped.", { cause: error });
      if (asked && asked === this.client && (codeOf(error) === 401 || isSessionUnknown(error))) this.fail(error);
      const lacksRights = codeOf(error) === 403 && this.configured.server.oauth;
      const advice = lacksRights ? `\nIf its sign-in lacks rights, the user can widen it: /mcp login ${this.name}` : "";
      throw new Error(`The MCP server ${this.name} failed: ${this.describe(error)}${advice}`, { cause: error });
    }
  };

  /** Closing the old client would fail its other calls before each has heard whether it ran. */
  private reconnect(): void {
    const old = this.client;
    this.client = undefined;
    Promise.allSettled(this.underWay)
      .then(() => old?.close())
      .catch((error: unknown) => this.log("warning", "client", this.describe(error)));
    void this.connect();
  }

  private fail(error: unknown): void {
    this.removeTools();
    this.log("error", "client", this.describe(error));
    const needsSignIn = this.configured.server.oauth && codeOf(error) === 401;
    this.set(needsSignIn ? { kind: "needs-sign-in" } : { kind: "failed", reason: this.reasonOf(error) });
  }

  private removeTools(): void {
    for (const name of this.toolNames.splice(0)) this.options.api.unregisterTool(name);
  }

  private set(state: ConnectionState): void {
    this.state = state;
    this.options.onChange(this);
  }

  private log(level: string, logger: string, message: string): void {
    this.options.log.add(this.name, level, logger, presentable(message, this.secrets));
  }
}

/** The library's codes for these two say nothing to a user. */
function startFailure(error: unknown): unknown {
  const code = codeOf(error);
  if (code === CONNECTION_CLOSED) return new UserError({ key: "notice.mcpEnded" });
  return code === TIMED_OUT ? new UserError({ key: "notice.mcpLate" }) : error;
}

/** The library's HTTP errors carry the status as their code; those of the protocol have negative codes. */
function codeOf(error: unknown): unknown {
  return error instanceof Error && "code" in error ? error.code : undefined;
}

/** The protocol says 404; its reference server, and the many written after it, answer 400. */
function isSessionUnknown(error: unknown): boolean {
  const status = codeOf(error);
  return status === 404 || (status === 400 && /session|not initialized/i.test(errorMessage(error)));
}
