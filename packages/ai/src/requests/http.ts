// One HTTP exchange with a provider. Redirects are not followed: a key goes to the configured address only.

import { errorCode, errorMessage } from "@tolvan-ai/base";
import { failureKind, RequestError } from "../failure";
import { providerWords } from "../provider-errors";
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
    const sentence = controller.signal.aborted
      ? `${endpoint.name} sent nothing for ${idleMs / 1000} seconds.`
      : `The connection to ${endpoint.name} failed: ${connectionFault(error)}. Check that it is running and can be reached, then try again.`;
    throw new RequestError(sentence, { kind: /INVALID|CERT/.test(errorCode(error) ?? "") ? "permanent" : "transient" });
  } finally {
    clearTimeout(idle);
    options.signal?.removeEventListener("abort", abort);
  }
}

function connectionFault(error: unknown): string | undefined {
  if (errorCode(error) === "ECONNREFUSED") return "nothing answers at its address";
  if (errorCode(error) === "ENOTFOUND" || errorCode(error) === "EAI_AGAIN") return "its address was not found";
  // The platform's word for it is "aborted", which reads as if the user had stopped the request.
  return errorCode(error) === "ECONNRESET" ? "it was closed before the end" : errorMessage(error) || errorCode(error);
}

function outgoingOf({ endpoint, path, headers, body }: Exchange): Outgoing {
  const base = new URL(endpoint.address);
  const url = new URL(base.origin + base.pathname.replace(/\/$/, "") + path);
  for (const [name, value] of base.searchParams) url.searchParams.set(name, value);
  const all: Record<string, string> = {
    "user-agent": "Tolvan",
    ...(body && { "content-type": "application/json" }),
    ...headers,
    ...endpoint.headers,
  };
  // A list of features, to which the user's own add.
  if (headers["anthropic-beta"] && endpoint.headers["anthropic-beta"])
    all["anthropic-beta"] = `${endpoint.headers["anthropic-beta"]},${headers["anthropic-beta"]}`;
  return {
    url,
    method: body ? "POST" : "GET",
    headers: Object.fromEntries(Object.entries(all).map(([name, value]) => [name.toLowerCase(), value])),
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
  const words = status < 400 ? "it redirects to another address, and keys are not sent on." : providerWords(text);
  const retryAfterMs = retryDelay(String(headers["retry-after"]));
  const requestId = headers["request-id"] ?? headers["x-request-id"];
  const told = `${name} answered ${status}${words ? `: ${words}` : "."}`;
  const advised = `${told.replace(/\.?$/, ".")} Check its API key in the settings, or sign in again.`;
  return new RequestError(status === 401 ? advised : told, {
    kind: failureKind(text, status),
    status,
    ...(Number.isFinite(retryAfterMs) && { retryAfterMs }),
    ...(typeof requestId === "string" && { requestId }),
  });
}

function retryDelay(header: string): number {
  return Math.max(0, /^[\d.]+$/.test(header) ? Number(header) * 1000 : Date.parse(header) - Date.now());
}
