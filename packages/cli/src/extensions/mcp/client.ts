// One connection through the protocol's library, which is heavy: this module is loaded only when a server is configured.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  type CallToolResult,
  CallToolResultSchema,
  LoggingMessageNotificationSchema,
  ResultSchema,
  type Tool,
  ToolListChangedNotificationSchema,
  ToolSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { proxiedFetch, proxyVariables } from "@tolvan-ai/ai";
import { errorMessage, isRecord, UserError, within } from "@tolvan-ai/base";
import { VERSION } from "../../environment";
import type { AccountStore } from "./accounts";
import { boundedFetch } from "./bounded-fetch";
import type { Launch } from "./launch";
import { fetchWithToken } from "./oauth";
import { MessageTooLong, ProgramTransport } from "./program-transport";

export interface ClientListeners {
  log(level: string, logger: string, message: string): void;
  onToolsChanged(): void;
  /** `reason` is there when it was closed for what it had sent. */
  onClosed(reason: MessageTooLong | undefined): void;
}

const MAX_TOOL_PAGES = 100;
const GOODBYE_MS = 1_000;

export class McpClient {
  private readonly client = new Client({ name: "Tolvan", version: VERSION });
  private readonly transport: ProgramTransport | StreamableHTTPClientTransport;
  private closedFor: MessageTooLong | undefined;

  constructor(
    private readonly launch: Launch,
    accounts: AccountStore | undefined,
    { log, onToolsChanged, onClosed }: ClientListeners,
  ) {
    this.transport = transportFor(launch, accounts, log);
    this.client.onclose = () => onClosed(this.closedFor);
    this.client.onerror = (error) => {
      if (error instanceof MessageTooLong) this.closedFor = error;
      log("warning", "client", errorMessage(error));
    };
    this.client.setNotificationHandler(ToolListChangedNotificationSchema, onToolsChanged);
    this.client.setNotificationHandler(
      LoggingMessageNotificationSchema,
      ({ params: { level, logger = "server", data } }) =>
        log(level, logger, typeof data === "string" ? data : JSON.stringify(data ?? null)),
    );
  }

  async connect(): Promise<void> {
    // The library's classes miss its own interface by an optional field that may be undefined.
    const connecting = this.client.connect(this.transport as Transport, { timeout: this.launch.startupTimeoutMs });
    await connecting.catch((error) => {
      throw this.closedFor ?? error;
    });
  }

  /** How the server wants its tools used. */
  instructions(): string | undefined {
    return this.client.getInstructions();
  }

  async listTools(): Promise<Tool[]> {
    if (!this.client.getServerCapabilities()?.tools) return [];
    const tools: Tool[] = [];
    let cursor: string | undefined;
    for (let pages = 0; pages < MAX_TOOL_PAGES && (pages === 0 || cursor); pages++) {
      const request = { method: "tools/list", params: cursor ? { cursor } : {} };
      const page = await this.client.request(request, ResultSchema, { timeout: this.launch.startupTimeoutMs });
      if (!Array.isArray(page["tools"])) throw new UserError({ key: "notice.mcpNoList" });
      tools.push(...page["tools"].flatMap(readTool));
      cursor = typeof page["nextCursor"] === "string" ? page["nextCursor"] : undefined;
    }
    return tools;
  }

  async call(
    name: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
    onProgress: (text: string) => void,
  ): Promise<CallToolResult> {
    const answer = await this.client.request(
      { method: "tools/call", params: { name, arguments: args } },
      ResultSchema,
      {
        // The library never takes its listener off, and a run's signal serves many calls.
        signal: AbortSignal.any([signal]),
        timeout: this.launch.timeoutMs,
        resetTimeoutOnProgress: true,
        onprogress: ({ message, progress, total }) =>
          onProgress(message ?? (total ? `${progress} of ${total}` : `${progress}`)),
      },
    );
    const result = CallToolResultSchema.safeParse(answer);
    if (result.success) return result.data;
    // The call has run, so what it gave is told, even where it keeps to the protocol only loosely.
    const text = JSON.stringify(answer["content"] ?? answer);
    return { content: [{ type: "text", text }], isError: answer["isError"] === true };
  }

  async close(): Promise<void> {
    if (this.transport instanceof StreamableHTTPClientTransport) {
      // A failure here has reached the log through `onerror`.
      await within(
        GOODBYE_MS,
        this.transport.terminateSession().catch(() => {}),
      );
    }
    await this.transport.close();
  }
}

/**
 * A tool as the protocol has it; nothing for what is none. The library would drop the whole list for one odd tool, and
 * servers in some languages write null for what is empty.
 */
function readTool(item: unknown): Tool[] {
  if (!isRecord(item)) return [];
  const { properties, required, ...schema } = isRecord(item["inputSchema"]) ? item["inputSchema"] : {};
  const fields = Object.entries(isRecord(properties) ? properties : {});
  const inputSchema = {
    ...schema,
    type: "object",
    // "True" is a schema too, and accepts everything.
    properties: Object.fromEntries(fields.map(([name, field]) => [name, isRecord(field) ? field : {}])),
    ...(Array.isArray(required) && { required }),
  };
  const given = ["name", "title", "description", "execution"].map((name) => [name, item[name] ?? undefined]);
  const tool = ToolSchema.safeParse({ ...Object.fromEntries(given), inputSchema });
  return tool.success ? [tool.data] : [];
}

function transportFor(
  { spec, cwd, proxy, secrets }: Launch,
  accounts: AccountStore | undefined,
  log: ClientListeners["log"],
) {
  if (spec.kind === "http") {
    const url = URL.parse(spec.url);
    if (!url || !/^https?:$/.test(url.protocol)) throw new UserError({ key: "notice.mcpNoAddress" });
    const send = boundedFetch(proxiedFetch(proxy), (error) => {
      transport.onerror?.(error);
      // Where the answer came as an event, the call would wait in vain.
      void transport.close();
    });
    const fetch = accounts ? fetchWithToken(spec.url, accounts, secrets, send) : send;
    const transport = new StreamableHTTPClientTransport(url, { requestInit: { headers: spec.headers }, fetch });
    return transport;
  }
  const env = { ...proxyVariables(proxy), ...spec.env };
  return new ProgramTransport({ ...spec, env, cwd, onErrorLine: (line) => line.trim() && log("info", "stderr", line) });
}
