// Asks an endpoint which models it serves.
import { STATUS_CODES } from "node:http";
import { text } from "node:stream/consumers";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { transportFor } from "@tolvan-ai/ai";
import { errorCode, errorMessage, type Sentence, tryParseJson, UserError } from "@tolvan-ai/base";
import { type CustomApi, isWebUrl } from "../../../shared/models";

const MAX_REDIRECTS = 5;
const ModelList = Type.Object({ data: Type.Array(Type.Object({ id: Type.String({ minLength: 1 }) })) });

interface Reach {
  readonly signal: AbortSignal;
  readonly proxy?: string | undefined;
}

export function requireWebUrl(baseUrl: string): void {
  if (isWebUrl(baseUrl)) return;
  // It did not parse, so everything up to the last "@" may be a user name and password.
  const address = baseUrl.replace(/^([a-z]+:\/\/)?.*@/is, "$1");
  throw new UserError({ key: "endpoint.notWeb", values: { address } });
}

/** Without user name, password, trailing slashes and a repeated version, as the runtime's own requests use it. */
function addressOf(baseUrl: string, path: string): URL {
  const base = new URL(baseUrl);
  const place = (base.pathname.replace(/\/+$/, "") + path).replace("/v1/v1/", "/v1/");
  return new URL(base.origin + place + base.search);
}

export function sameEndpoint(a: string, b: string): boolean {
  return isWebUrl(a) && isWebUrl(b) && addressOf(a, "").href === addressOf(b, "").href;
}

export async function fetchEndpointModels(
  api: CustomApi,
  baseUrl: string,
  apiKey: string | null,
  reach: Reach,
): Promise<string[]> {
  requireWebUrl(baseUrl);
  const url = addressOf(baseUrl, api === "anthropic-messages" ? "/v1/models" : "/models");
  // Some gateways take their key in the query.
  const address = url.origin + url.pathname;
  const { status, body } = await get(url, headersFor(api, apiKey), reach).catch((error: unknown) => {
    if (reach.signal.aborted) throw new UserError({ key: "endpoint.late", values: { address } });
    const reason = errorMessage(error) || errorCode(error);
    throw new UserError({ key: "endpoint.unreachable", values: { address, reason } });
  });
  // Left out, it is what most often keeps a model server on this computer from being found.
  const advice: Sentence[] = url.pathname === "/models" ? [{ key: "endpoint.version" }] : [];
  if (status < 200 || status > 299) {
    const answer = `${status} ${STATUS_CODES[status] ?? ""}`.trim();
    throw new UserError({ key: "endpoint.answered", values: { address, answer } }, ...(status === 404 ? advice : []));
  }
  const list = tryParseJson(body);
  if (list === undefined) throw new UserError({ key: "endpoint.noJson", values: { address } }, ...advice);
  if (!Value.Check(ModelList, list)) throw new UserError({ key: "endpoint.noList", values: { address } }, ...advice);
  return [...new Set(list.data.map(({ id }) => id))];
}

function headersFor(api: CustomApi, apiKey: string | null): Record<string, string> {
  if (api === "anthropic-messages")
    return { "anthropic-version": "2023-06-01", ...(apiKey && { "x-api-key": apiKey }) };
  return apiKey ? { authorization: `Bearer ${apiKey}` } : {};
}

/** Follows redirects within the origin only: the headers may hold a key. */
async function get(
  url: URL,
  headers: Record<string, string>,
  reach: Reach,
  redirects = 0,
): Promise<{ status: number; body: string }> {
  const send = await transportFor(reach.proxy);
  const answer = await send(
    { url, method: "GET", headers: { "user-agent": "Tolvan", ...headers }, body: null },
    reach.signal,
  );
  const status = answer.statusCode;
  const body = await text(answer.body);
  const next = status >= 300 && status < 400 && answer.headers.location && URL.parse(answer.headers.location, url);
  if (next && next.origin === url.origin && redirects < MAX_REDIRECTS) return get(next, headers, reach, redirects + 1);
  return { status, body };
}
