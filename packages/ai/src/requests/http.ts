// One HTTP exchange with a provider. Redirects are not followed: a key goes to the configured address only.

import { errorCode, errorMessage, type Sentence, type SentenceKey } from "@tolvan-ai/base";
import { failureKind, RequestError } from "../failure";
import { providerWords } from "../provider-errors";
import { isDirect, proxyHost } from "../proxy";
import type { RequestOptions } from "../types";
import { type Answer, type Outgoing, transportFor } from "./transport";

export interface Endpoint {
  /** The provider's name, for messages. */
  name: string;
  address: string;
  apiKey: string | undefined;
  headers: Record<string, string>;
}

export interface Exchange {
  endpoint: Endpoint;
  path: string;
  headers: Record<string, string>;
  /** Makes it a POST. */
  body?: object;
  options: Pick<RequestOptions, "signal" | "proxy" | "idleTimeoutMs">;
  /** Gets a successful answer piece by piece, as it arrives; true says that the rest is of no interest. */
  onText(text: string): boolean;
}

const MAX_ERROR_BODY = 65_536;
/** Some quote the whole request, and in a long text the search for known refusals takes minutes. */
const MAX_ERROR_WORDS = 3000;

export function secretsOf({ apiKey, headers }: Endpoint): (string | undefined)[] {
  return [apiKey, ...Object.values(headers).map((value) => value.replace(/^(Bearer|Basic) /i, ""))];
}

/** Sends one HTTP request and reads its answer. Gives the answer's content type. */
export async function exchange(request: Exchange): Promise<string> {
  const { endpoint, options } = request;
  const send = await transportFor(options.proxy);
  const outgoing = outgoingOf(request);
  const controller = new AbortController();
  const abort = () => controller.abort();
  const idleMs = options.idleTimeoutMs ?? 300_000;
  const idle = idleMs > 0 ? setTimeout(abort, idleMs) : undefined;
  options.signal?.addEventListener("abort", abort);
  try {
    options.signal?.throwIfAborted();
    const answer = await send(outgoing, controller.signal);
    if (answer.statusCode >= 300) throw await refusal(endpoint.name, answer);
    await readBody(answer, (text) => {
      idle?.refresh();
      return request.onText(text);
    });
    return String(answer.headers["content-type"]);
  } catch (error) {
    if (error instanceof RequestError || options.signal?.aborted) throw error;
    const sentence: Sentence = controller.signal.aborted
      ? { key: "failure.silent", values: { name: endpoint.name, seconds: idleMs / 1000 } }
      : connectionFault(request, outgoing.url, error);
    throw new RequestError([sentence], {
      kind: /INVALID|CERT/.test(errorCode(error) ?? "") ? "permanent" : "transient",
    });
  } finally {
    clearTimeout(idle);
    options.signal?.removeEventListener("abort", abort);
  }
}

function connectionFault({ endpoint: { name }, options: { proxy } }: Exchange, url: URL, error: unknown): Sentence {
  const code = errorCode(error);
  const isRefused = code === "ECONNREFUSED";
  const isUnknown = code === "ENOTFOUND" || code === "EAI_AGAIN";
  // What the proxy itself cannot reach, it says in an answer.
  if ((isRefused || isUnknown) && proxy && !isDirect(url, proxy))
    return { key: "failure.noProxy", values: { name, proxy: proxyHost(proxy) } };
  if (isRefused) return { key: "failure.noAnswer", values: { name } };
  if (isUnknown) return { key: "failure.notFound", values: { name } };
  // The platform's word for it is "aborted", which reads as if the user had stopped the request.
  if (code === "ECONNRESET") return { key: "failure.cutOff", values: { name } };
  return { key: "failure.connection", values: { name, fault: errorMessage(error) || code } };
}

/** What is sent, whoever sends it. */
export function outgoingOf({
  endpoint,
  path,
  headers,
  body,
}: Pick<Exchange, "endpoint" | "path" | "headers" | "body">): Outgoing {
  const own = Object.fromEntries(Object.entries(endpoint.headers).map(([name, value]) => [name.toLowerCase(), value]));
  const base = new URL(endpoint.address);
  // Some name an address with its version where the interface adds that itself.
  const url = new URL(base.origin + (base.pathname.replace(/\/$/, "") + path).replace("/v1/v1/", "/v1/"));
  for (const [name, value] of base.searchParams) url.searchParams.set(name, value);
  const all: Record<string, string> = {
    "user-agent": "Tolvan",
    ...(body && { "content-type": "application/json" }),
    ...headers,
    ...own,
  };
  // A list of features, to which the user's own add.
  if (headers["anthropic-beta"] && own["anthropic-beta"])
    all["anthropic-beta"] = `${own["anthropic-beta"]},${headers["anthropic-beta"]}`;
  return {
    url,
    method: body ? "POST" : "GET",
    headers: all,
    body: body ? wellFormedJson(body) : null,
  };
}

/** Output cut in the middle of an emoji leaves half a surrogate pair, for which providers refuse the whole request. */
function wellFormedJson(value: object): string {
  const json = JSON.stringify(value);
  if (!json.includes("\\ud")) return json;
  return json.replace(/\\\\|\\ud[89a-f][0-9a-f]{2}/g, (found) => (found === "\\\\" ? found : "\ufffd"));
}

function readBody({ body }: Answer, onText: (text: string) => boolean): Promise<void> {
  const decoder = new TextDecoder();
  return new Promise((resolve, reject) => {
    const onData = (bytes: Buffer) => {
      try {
        if (!onText(decoder.decode(bytes, { stream: true }))) return;
        // Reading to the end keeps the connection, and its handshake, for the next request.
        const limit = setTimeout(() => body.destroy(), 1000).unref();
        body.off("data", onData).once("close", () => clearTimeout(limit));
        resolve();
      } catch (error) {
        reject(error);
        body.destroy();
      }
    };
    body.on("data", onData).on("end", resolve).on("error", reject);
  });
}

async function refusal(name: string, answer: Answer): Promise<RequestError> {
  const { statusCode: status, headers } = answer;
  let text = "";
  await readBody(answer, (piece) => {
    text += piece;
    return text.length > MAX_ERROR_BODY;
  });
  const words = providerWords(text).slice(0, MAX_ERROR_WORDS);
  const retryAfterMs = retryDelay(String(headers["retry-after"]), text);
  const requestId = headers["request-id"] ?? headers["x-request-id"];
  const told: Sentence = { key: refusalKey(status, words), values: { name, status, words } };
  return new RequestError(status === 401 ? [told, { key: "failure.checkKey" }] : [told], {
    kind: failureKind(text, status),
    status,
    ...(Number.isFinite(retryAfterMs) && { retryAfterMs }),
    ...(typeof requestId === "string" && { requestId }),
  });
}

function refusalKey(status: number, words: string): SentenceKey {
  if (status < 400) return "failure.redirected";
  if (!words) return "failure.answeredNothing";
  if (status === 429) return "failure.tooManyRequests";
  return status >= 500 ? "failure.outOfOrder" : "failure.answered";
}

/** Google, and some behind gateways, name the time only in their sentence. */
const TOLD_DELAY = /(?:retry|try again) (?:in|after) (?:(\d+)m)?([\d.]+) ?(ms|s)/i;

function retryDelay(header: string, text: string): number {
  if (/^[\d.]+$/.test(header)) return Number(header) * 1000;
  const [told, minutes = 0, rest, unit] = TOLD_DELAY.exec(text) ?? [];
  if (told) return Number(minutes) * 60_000 + Number(rest) * (unit === "ms" ? 1 : 1000);
  return Math.max(0, Date.parse(header) - Date.now());
}
