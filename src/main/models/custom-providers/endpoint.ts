// Asks an endpoint which models it serves.
import { STATUS_CODES } from "node:http";
import { listRequest, type Outgoing, transportFor, usableAddress } from "@tolvan-ai/ai";
import { errorCode, errorMessage, type Sentence, tryParseJson, UserError } from "@tolvan-ai/base";
import { readBody } from "@tolvan-ai/cli";
import { type CustomApi, isWebUrl } from "../../../shared/models";

const MAX_REDIRECTS = 5;
const MAX_ANSWER_BYTES = 20_000_000;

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

export async function fetchEndpointModels(
  api: CustomApi,
  baseUrl: string,
  apiKey: string | null,
  reach: Reach,
): Promise<string[]> {
  requireWebUrl(baseUrl);
  const { outgoing, read } = await listRequest(api, usableAddress(baseUrl), apiKey ?? undefined);
  const { origin, pathname } = outgoing.url;
  // Some gateways take their key in the query.
  const address = origin + pathname;
  const { status, body } = await get(outgoing, reach).catch((error: unknown) => {
    if (reach.signal.aborted) throw new UserError({ key: "endpoint.late", values: { address } });
    const reason = errorMessage(error) || errorCode(error);
    throw new UserError({ key: "endpoint.unreachable", values: { address, reason } });
  });
  // Left out, it is what most often keeps a model server on this computer from being found.
  const advice: Sentence[] = pathname === "/models" ? [{ key: "endpoint.version" }] : [];
  if (status < 200 || status > 299) {
    const answer = `${status} ${STATUS_CODES[status] ?? ""}`.trim();
    throw new UserError({ key: "endpoint.answered", values: { address, answer } }, ...(status === 404 ? advice : []));
  }
  const models = read(body);
  if (models) return [...new Set(models.map(({ id }) => id))];
  const key = tryParseJson(body) === undefined ? "endpoint.noJson" : "endpoint.noList";
  throw new UserError({ key, values: { address } }, ...advice);
}

/** Follows redirects within the origin only: the headers may hold a key. */
async function get(outgoing: Outgoing, reach: Reach, redirects = 0): Promise<{ status: number; body: string }> {
  const send = await transportFor(reach.proxy);
  const answer = await send(outgoing, reach.signal);
  const { statusCode: status, headers } = answer;
  const body = String((await readBody(answer.body, MAX_ANSWER_BYTES)) ?? "");
  const next = status >= 300 && status < 400 && headers.location && URL.parse(headers.location, outgoing.url);
  if (next && next.origin === outgoing.url.origin && redirects < MAX_REDIRECTS)
    return get({ ...outgoing, url: next }, reach, redirects + 1);
  return { status, body };
}
