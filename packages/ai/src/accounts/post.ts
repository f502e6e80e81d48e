// One request of a sign-in. Redirects are not followed: a code or a token goes to the provider's address only.
import { isRecord, sentencesOf, tryParseJson, UserError } from "@tolvan-ai/base";
import { proxiedFetch } from "../proxy";

export interface AccountPlace {
  /** The provider's address, as for its models. */
  readonly address: string;
  proxy(): string | undefined;
}

export interface Posted {
  readonly status: number;
  /** Empty when the answer is no JSON object. */
  readonly fields: Record<string, unknown>;
}

const TIME_LIMIT_MS = 15_000;

/** Sends a form as a form and anything else as JSON. Fails only when no answer comes. */
export async function post(place: AccountPlace, path: string, body: object, signal?: AbortSignal): Promise<Posted> {
  const url = new URL(place.address);
  url.pathname = url.pathname.replace(/\/$/, "") + path;
  const isForm = body instanceof URLSearchParams;
  // A timer of our own: a signal that only `AbortSignal.any` refers to may be collected before it fires.
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new UserError({ key: "signIn.late" })), TIME_LIMIT_MS);
  try {
    const response = await proxiedFetch(place.proxy())(url, {
      method: "POST",
      headers: { accept: "application/json", ...(!isForm && { "content-type": "application/json" }) },
      body: isForm ? body : JSON.stringify(body),
      redirect: "manual",
      signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    });
    const fields = tryParseJson(await response.text());
    return { status: response.status, fields: isRecord(fields) ? fields : {} };
  } catch (error) {
    // The platform says only "fetch failed"; the reason stands behind it.
    const reason = sentencesOf((error instanceof Error && error.cause) || error);
    throw new UserError({ key: "signIn.unreachable", values: { host: url.host } }, ...reason);
  } finally {
    clearTimeout(timer);
  }
}
