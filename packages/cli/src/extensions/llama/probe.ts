// Asks this computer's llama.cpp server, if one runs, for its models.
import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { type Model, type ProviderDefinition, THINKING_LEVELS } from "@tolvan-ai/ai";
import { tryParseJson } from "@tolvan-ai/base";
import { readBody } from "../read-body";

/** Of newer builds, and of older ones. */
const USUAL_PORTS = ["9931", "8080"];
const LIMIT_MS = 1500;
const MAX_BYTES = 4 * 1024 ** 2;
/** For a model that a router has not loaded, and whose window is therefore not known. */
const ASSUMED_WINDOW = 32_768;
const MAX_OUTPUT = 16_384;

const words = Type.Optional(Type.Array(Type.String()));
const List = Type.Object({ data: Type.Array(Type.Unknown()) });
const Listed = Type.Object({
  id: Type.String({ minLength: 1 }),
  owned_by: Type.Optional(Type.String()),
  /** Only a router gives it. */
  status: Type.Optional(Type.Object({ value: Type.String() })),
  architecture: Type.Optional(Type.Object({ input_modalities: words, output_modalities: words })),
});
const Window = Type.Object({ default_generation_settings: Type.Object({ n_ctx: Type.Integer({ minimum: 1 }) }) });
const Sees = Type.Object({ modalities: Type.Object({ vision: Type.Literal(true) }) });
const Efforts = Type.Object({ chat_template_caps: Type.Object({ reasoning_effort_levels: words }) });

/** Undefined where nothing answers, as is usual. Not by `fetch`, whose loading would slow the application's start. */
async function ask(url: string, key?: string): Promise<unknown> {
  try {
    const headers = key ? { authorization: `Bearer ${key}` } : {};
    const request = get(url, { headers, agent: false, signal: AbortSignal.timeout(LIMIT_MS) }).on("error", () => {});
    const [response]: IncomingMessage[] = await once(request, "response");
    return tryParseJson((await readBody(response ?? null, MAX_BYTES))?.toString() ?? "");
  } catch {
    return undefined;
  }
}

function propsOf({ id, status }: Static<typeof Listed>, origin: string): Promise<unknown> | undefined {
  if (status && status.value !== "loaded") return undefined;
  // A router would else load the model in order to answer.
  const query = status ? `?model=${encodeURIComponent(id)}&autoload=false` : "";
  return ask(`${origin}/props${query}`, process.env["LLAMA_API_KEY"]);
}

function modelOf({ id, architecture }: Static<typeof Listed>, props: unknown): Partial<Model> {
  const contextWindow = Value.Check(Window, props) ? props.default_generation_settings.n_ctx : ASSUMED_WINDOW;
  const efforts = (Value.Check(Efforts, props) && props.chat_template_caps.reasoning_effort_levels) || [];
  const levels = THINKING_LEVELS.map((level) => [
    level,
    level === "off" ? "none" : efforts.includes(level) ? level : null,
  ]);
  return {
    id,
    // Without an alias the id is the file's path.
    name: /(?<![^\\/])([^\\/]+)\.gguf$/i.exec(id)?.[1] ?? id,
    contextWindow,
    maxTokens: Math.min(MAX_OUTPUT, Math.ceil(contextWindow / 4)),
    input: Value.Check(Sees, props) || architecture?.input_modalities?.includes("image") ? ["text", "image"] : ["text"],
    ...(efforts.length > 0 && { reasoning: true, thinkingLevelMap: Object.fromEntries(levels) }),
  };
}

async function providerAt(origin: string): Promise<ProviderDefinition | undefined> {
  // Anything may listen on such a port, so it gets no key before it has said what it is.
  const list = await ask(`${origin}/v1/models`);
  const served = (Value.Check(List, list) ? list.data : [])
    .filter((model) => Value.Check(Listed, model))
    .filter(({ owned_by, status }) => owned_by === "llamacpp" || status)
    .filter(({ architecture }) => architecture?.output_modalities?.includes("text") ?? true);
  if (served.length === 0) return undefined;
  return {
    id: "llama.cpp",
    name: "llama.cpp",
    baseUrl: `${origin}/v1`,
    auth: {},
    ...(process.env["LLAMA_API_KEY"] && { apiKey: "$LLAMA_API_KEY" }),
    models: await Promise.all(served.map(async (model) => modelOf(model, await propsOf(model, origin)))),
  };
}

/** The variables are those that the server itself reads. */
export async function probe(): Promise<ProviderDefinition | undefined> {
  const named = /^\d+$/.exec(process.env["LLAMA_ARG_PORT"] ?? "")?.[0];
  const found = await Promise.all(
    (named ? [named] : USUAL_PORTS).map((port) => providerAt(`http://127.0.0.1:${port}`)),
  );
  return found.find(Boolean);
}
