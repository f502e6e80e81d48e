// One server in one session: its connection, and its tools while it has one.
import { isDeepStrictEqual } from "node:util";
import { presentable, proxiedFetch } from "@tolvan-ai/ai";
import { errorMessage, inEnglish, type Sentence, UserError } from "@tolvan-ai/base";
import type { ExtensionAPI } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import type { ToolDefinition } from "../../api/tool-definition";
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
  /** They stay when it fails: their end would cost the cache and the model's earlier thinking, and they say what to do. */
  private tools: readonly ToolDefinition[] = [];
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

  /** How it stands, and the command with which the user can change that. */
  standing(): readonly Sentence[] {
    const { name, state } = this;
    const values = { name };
    switch (state.kind) {
      case "connecting":
        return [{ key: "notice.mcpConnecting", values }];
      case "connected":
        return state.tools === 1
          ? [{ key: "notice.mcpConnectedOne", values }]
          : [{ key: "notice.mcpConnected", values: { name, tools: state.tools } }];
      case "needs-sign-in":
        return [{ key: "notice.mcpNeedsSignIn", values }];
      case "failed":
        return [{ key: "notice.mcpFailed", values }, ...state.reason, { key: "notice.mcpReconnect", values }];
    }
  }

  describe(error: unknown): string {
    const cause = error instanceof Error && error.cause instanceof Error ? ` (${error.cause.message})` : "";
    return presentable(errorMessage(withoutPage(error)) + cause, this.secrets);
  }

  reasonOf(error: unknown): readonly Sentence[] {
    const told = withoutPage(error);
    return told instanceof UserError ? told.sentences : [this.describe(told)];
  }

  private account() {
    const { spec, oauth, proxy } = launchOf(this.configured, this.options.ctx);
    if (spec.kind !== "http" || !this.configured.server.oauth) throw new UserError({ key: "notice.mcpNoSignIn" });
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
        onClosed: (reason = new UserError({ key: "notice.mcpClosed" })) => isConnected() && this.fail(reason),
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
    const earlier = new Set(this.tools.map(({ name }) => name));
    const others = api.getActiveTools().filter((name) => !earlier.has(name)).length;
    const { definitions, tooMany } = toolDefinitions(this.configured, tools, { call: this.call, others });
    this.tools = definitions;
    // One that was there keeps its place, so that a server that comes back changes no request.
    for (const definition of definitions) {
      earlier.delete(definition.name);
      api.registerTool(definition);
    }
    for (const name of earlier) api.unregisterTool(name);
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
      asked = this.state.kind === "connected" ? this.client : undefined;
      if (!asked) throw new Error("It is not connected.");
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
      if (this.state.kind === "failed" || this.state.kind === "needs-sign-in") {
        const begun = asked && codeOf(error) === CONNECTION_CLOSED ? "It may have carried out this call before." : "";
        throw new Error(inEnglish([this.outage(), begun]));
      }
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
    this.log("error", "client", this.describe(error));
    const needsSignIn = this.configured.server.oauth && codeOf(error) === 401;
    this.state = needsSignIn ? { kind: "needs-sign-in" } : { kind: "failed", reason: this.reasonOf(error) };
    const outage = this.outage();
    // The user sees a server's tools by their namespace, and only while it gives them.
    for (const { namespace: _server, ...tool } of this.tools) this.options.api.registerTool({ ...tool, outage });
    this.options.onChange(this);
  }

  /** How it stands, for the model. */
  private outage(): string {
    return inEnglish([...this.standing(), "Only the user can enter that command."]);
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

/** Whoever gives a site's address in place of a server's gets a whole page. */
function withoutPage(error: unknown): unknown {
  const isPage = /^Streamable HTTP error: .*(<(!doctype|html)\b|: text\/html)/is.test(errorMessage(error));
  const status = Math.max(200, Number(codeOf(error)));
  return isPage ? new UserError({ key: "notice.mcpWebPage", values: { status } }) : error;
}

/** The protocol says 404; its reference server, and the many written after it, answer 400. */
function isSessionUnknown(error: unknown): boolean {
  const status = codeOf(error);
  return status === 404 || (status === 400 && /session|not initialized/i.test(errorMessage(error)));
}
