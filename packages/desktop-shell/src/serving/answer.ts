/*
 * Converts a scheme handler's response into the base64 answer that the engine is given. On the way
 * it rewrites the app's schemes inside content security policies, both in the headers and, for
 * HTML, in the document's own meta tags. The body is treated as bytes throughout, so other content
 * passes unchanged.
 */
import type { SchemeResponse } from "../types";
import { enginePolicy, withEnginePolicy } from "./policies";

/** A response as the engine takes it. */
export interface Answer {
  readonly responseCode: number;
  readonly responseHeaders: readonly { name: string; value: string }[];
  /** Base64 */
  readonly body: string;
}

export const NOT_FOUND: Answer = { responseCode: 404, responseHeaders: [], body: "" };

export function toAnswer({ status, headers, body }: SchemeResponse, schemes: readonly string[]): Answer {
  // The pattern has no end anchor, so the Report-Only header is rewritten too.
  const responseHeaders = Object.entries(headers).map(([name, value]) => ({
    name,
    value: /^content-security-policy/i.test(name) ? enginePolicy(value, schemes) : value,
  }));
  const html = responseHeaders.some(({ name, value }) => /^content-type$/i.test(name) && /^text\/html/i.test(value));
  // A typed array may be a window on a larger buffer; offset and length keep its neighbours out of
  // the body.
  const bytes = typeof body === "string" ? Buffer.from(body) : Buffer.from(body.buffer, body.byteOffset, body.length);
  // Latin-1 gives every byte back as it came, whatever the document's encoding.
  const served = html ? Buffer.from(withEnginePolicy(bytes.toString("latin1"), schemes), "latin1") : bytes;
  return { responseCode: status, responseHeaders, body: served.toString("base64") };
}
