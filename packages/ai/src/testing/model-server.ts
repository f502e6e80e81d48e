// A model provider on this computer that says what a test tells it to, over real HTTP in all interfaces. It refuses
// what real ones refuse.
import { EventEmitter, once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { errorMessage, isRecord, updateJsonFileSync } from "@tolvan-ai/base";
import type { Model } from "../types";
import { completionsDialect } from "./completions-dialect";
import { conversationFault } from "./faults";
import { messagesDialect } from "./messages-dialect";
import { play, sendError } from "./play";
import { responsesDialect } from "./responses-dialect";
import type { Dialect, RecordedRequest, Reply, ScriptedApi } from "./script";

/** `listed` is what the server's list of models says of it besides its id. */
export type ScriptedModel = Partial<Model> & { id: string; listed?: object };

/** Undefined leaves the request to the next responder, then to the queue. */
export type Responder = (request: RecordedRequest) => Reply | undefined | Promise<Reply | undefined>;

type Route = (request: IncomingMessage, response: ServerResponse) => unknown;

export interface InstallOptions {
  /** The provider's id; "scripted" by default. */
  provider?: string;
  api?: ScriptedApi;
  /** False stores no key. */
  signedIn?: boolean;
  /** Laid over settings.json, after the first model was made the default. */
  settings?: Record<string, unknown>;
}

export interface ModelServer {
  readonly apiKey: string;
  readonly models: readonly ScriptedModel[];
  /** The requests for a reply that passed the key check, in the order they came. */
  readonly requests: readonly RecordedRequest[];
  /** Why requests were refused as a provider would refuse them; failures that a script asked for are not among them. */
  readonly refusals: readonly string[];
  /** What a user would type as the provider's address. */
  baseUrl(api?: ScriptedApi): string;
  /** Queues replies, one for each request. A request that finds none fails with status 400. */
  reply(...replies: Reply[]): void;
  /** Responders are asked before the queue, the newest first. */
  respond(responder: Responder): void;
  /**
   * The agent asks by itself, after each run, what to remember. Those requests go to this responder alone and are not
   * among `requests`; without one they find nothing to keep, at no cost.
   */
  respondToMemory(responder: Responder): void;
  /** Answers a path by the test's own code, without a key. */
  route(path: string, handler: Route): void;
  /** The request of this index, once it has come. */
  request(index: number): Promise<RecordedRequest>;
  /** Adds this server to the models.json, auth.json and settings.json of an agent folder. */
  install(agentDir: string, options?: InstallOptions): { authPath: string; modelsPath: string };
  close(): Promise<void>;
}

const DEFAULT_MODELS: ScriptedModel[] = [
  {
    id: "scripted-1",
    name: "Scripted One",
    reasoning: true,
    input: ["text", "image"],
    contextWindow: 200_000,
    cost: { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 3.75 },
  },
  { id: "scripted-fast", name: "Scripted Fast" },
];

const NOTHING_TO_KEEP: Reply = { text: "Done.", usage: { input: 0, output: 0 } };

const isAboutMemory = ({ toolNames }: RecordedRequest) => toolNames.includes("save_memory");

export async function startModelServer(
  options: { models?: ScriptedModel[]; apiKey?: string } = {},
): Promise<ModelServer> {
  const { models = DEFAULT_MODELS, apiKey = "sk-scripted-0123456789" } = options;
  const requests: RecordedRequest[] = [];
  const refusals: string[] = [];
  const dialects = new Map([
    ["/v1/chat/completions", completionsDialect()],
    ["/v1/responses", responsesDialect],
    ["/v1/messages", messagesDialect],
  ]);
  const routes = new Map<string, Route>();
  const queue: Reply[] = [];
  const responders: Responder[] = [];
  let memoryResponder: Responder | undefined;
  const arrivals = new EventEmitter().setMaxListeners(0);

  async function replyTo(request: RecordedRequest, dialect: Dialect): Promise<Reply> {
    const window = models.find(({ id }) => id === request.model)?.contextWindow;
    const fault = conversationFault(request, window) ?? dialect.fault(request);
    if (fault) {
      refusals.push(fault);
      return { error: { status: 400, message: fault } };
    }
    if (isAboutMemory(request)) return (await memoryResponder?.(request)) ?? NOTHING_TO_KEEP;
    for (const responder of responders) {
      const reply = await responder(request);
      if (reply !== undefined) return reply;
    }
    return queue.shift() ?? { error: { status: 400, message: `No reply is scripted for "${request.lastText}".` } };
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = incoming.url?.split("?")[0] ?? "";
    const route = routes.get(path);
    if (route) return void (await route(incoming, response));
    const key = incoming.headers["x-api-key"] ?? incoming.headers.authorization?.replace(/^Bearer /, "");
    // Real providers quote the wrong key too, which callers must not pass on.
    if (key !== apiKey) return sendError(response, { status: 401, message: `Incorrect API key: ${key ?? "none"}.` });
    if (path === "/v1/models") {
      const data = models.map(({ id, listed }) => ({ id, object: "model", ...listed }));
      response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify({ object: "list", data }));
      return;
    }
    const dialect = dialects.get(path);
    if (!dialect) return sendError(response, { status: 404, message: `Nothing is served at ${path}.` });
    const request = await record(incoming, response, dialect);
    if (!isAboutMemory(request)) requests.push(request);
    arrivals.emit("request");
    const reply = await replyTo(request, dialect);
    await play(typeof reply === "string" ? { text: reply } : reply, request, dialect, response);
  }

  const server = createServer({ noDelay: true, keepAliveTimeout: 60_000 }, (incoming, response) => {
    serve(incoming, response).catch((error) => {
      if (response.headersSent) response.destroy();
      else sendError(response, { status: 400, message: `The script failed: ${errorMessage(error)}` });
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const modelServer: ModelServer = {
    apiKey,
    models,
    requests,
    refusals,
    baseUrl: (api) => (api === "anthropic-messages" ? origin : `${origin}/v1`),
    reply: (...replies) => void queue.push(...replies),
    respond: (responder) => void responders.unshift(responder),
    respondToMemory(responder) {
      memoryResponder = responder;
    },
    route: (path, handler) => void routes.set(path, handler),
    async request(index) {
      for (; ; await once(arrivals, "request")) {
        const request = requests[index];
        if (request) return request;
      }
    },
    install: (agentDir, installOptions = {}) => install(modelServer, agentDir, installOptions),
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
  return modelServer;
}

async function record(incoming: IncomingMessage, response: ServerResponse, dialect: Dialect): Promise<RecordedRequest> {
  const ended: RecordedRequest["ended"] = new Promise((resolve) => {
    response.on("close", () => resolve(response.writableFinished ? "complete" : "dropped"));
  });
  const body = await json(incoming);
  if (!isRecord(body)) throw new Error("The request is not a JSON object.");
  const conversation = dialect.read(body);
  return {
    ...conversation,
    api: dialect.api,
    toolNames: conversation.tools.map(({ name }) => name),
    firstText: conversation.messages[0]?.text ?? "",
    lastText: conversation.messages.at(-1)?.text ?? "",
    headers: incoming.headers,
    body,
    ended,
  };
}

function install(server: ModelServer, agentDir: string, options: InstallOptions) {
  const { provider = "scripted", api = "openai-completions", signedIn = true, settings } = options;
  const paths = { authPath: join(agentDir, "auth.json"), modelsPath: join(agentDir, "models.json") };
  updateJsonFileSync(paths.modelsPath, (file) => {
    const others = isRecord(file["providers"]) ? file["providers"] : {};
    // A variable that is never set: it says that this server wants a key, though it runs on this computer.
    const entry = { api, baseUrl: server.baseUrl(api), apiKey: "$TOLVAN_SCRIPTED_KEY", models: server.models };
    file["providers"] = { ...others, [provider]: entry };
  });
  updateJsonFileSync(paths.authPath, (file) => {
    if (signedIn) file[provider] = { type: "api_key", key: server.apiKey };
  });
  updateJsonFileSync(join(agentDir, "settings.json"), (file) => {
    Object.assign(file, { defaultProvider: provider, defaultModel: server.models[0]?.id }, settings);
  });
  return paths;
}
