// Gets what lies at a public address, within a time and a size.
import { errorMessage, isThisComputer, namesUser } from "@tolvan-ai/base";
import { VERSION } from "../../environment";
import { readBody } from "../read-body";
import { fetchPublic, looksPublic, refusal } from "./addresses";

const MAX_MEGABYTES = 10;
const MAX_REDIRECTS = 10;
const TIMEOUT_S = 60;
/**
 * Any other status goes to bodyOf; a 304, for example, fails there as not ok.
 */
const REDIRECTS = [301, 302, 303, 307, 308];
const HEADERS = {
  "user-agent": `Mozilla/5.0 (compatible; Tolvan/${VERSION})`,
  accept: "text/markdown, text/html;q=0.9, */*;q=0.8",
};

export interface Download {
  /** After the redirects. */
  readonly url: string;
  /**
   * In lower case and with its parameters, such as a charset; empty if the server names none.
   */
  readonly contentType: string;
  readonly bytes: Buffer;
}

/**
 * Every address passes here, the first and those of redirects. The base lets a redirect to
 * "/login" resolve against the page that sent it; without one, such a text is refused.
 */
function webAddress(text: string, base?: URL): URL {
  const url = URL.parse(text, base?.href);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error("Only whole http and https addresses can be fetched.");
  if (namesUser(url)) throw new Error("An address with a user name or a password is not fetched.");
  return url;
}

/**
 * Fails for an address that is not fetched, whoever allows it. A name is not looked up for that: the question alone could
 * carry something out.
 */
export function askedAddress(text: string): URL {
  const url = webAddress(text);
  if (looksPublic(url)) return url;
  const instead = isThisComputer(url.href) ? " Use browser_open, or a command such as curl." : "";
  throw new Error(`${refusal(url.hostname).message}${instead}`);
}

async function bodyOf(response: Response, url: URL): Promise<Download> {
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`${url.href} answered with status ${response.status}.`);
  }
  // The limit is 10 × 1024² = 10,485,760 bytes, and a body of exactly that size passes. An empty
  // body passes too, since an empty Buffer is truthy.
  const bytes = await readBody(response.body, MAX_MEGABYTES * 1024 ** 2);
  if (!bytes) throw new Error(`${url.href} is larger than ${MAX_MEGABYTES} MB.`);
  return { url: url.href, contentType: response.headers.get("content-type")?.toLowerCase() ?? "", bytes };
}

/**
 * Follows redirects itself, so that fetchPublic checks each new address before a request goes
 * there. The one timeout covers all the requests and the reading of the body.
 */
export async function download(address: string, proxy: string | undefined, stop: AbortSignal): Promise<Download> {
  const timeout = AbortSignal.timeout(TIMEOUT_S * 1000);
  const signal = AbortSignal.any([stop, timeout]);
  const asked = webAddress(address);
  let url = asked;
  try {
    // Counts from 0 to 10, so up to 11 requests are made, and the last must not redirect again.
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const response = await fetchPublic(url, proxy, { headers: HEADERS, signal });
      const location = REDIRECTS.includes(response.status) && response.headers.get("location");
      // Without this await, a failure while the body is read would slip past the catch below.
      if (!location) return await bodyOf(response, url);
      await response.body?.cancel();
      url = webAddress(location, url);
    }
  } catch (error) {
    // Comes first, so that a stop by the caller keeps its own reason and is not told as a failed
    // download.
    stop.throwIfAborted();
    // The platform says only "fetch failed", and keeps the reason as the cause.
    const cause = error instanceof TypeError && error.cause ? error.cause : error;
    const reason = timeout.aborted ? `${url.host} did not answer within ${TIMEOUT_S} seconds.` : errorMessage(cause);
    // Compares the objects, not their text: any redirect followed puts a new URL in place.
    const way = url === asked ? "" : `The page redirects to ${url.href}. `;
    throw new Error(`${way}${reason || `${url.host} could not be reached.`}`);
  }
  throw new Error(`${asked.href} redirects more than ${MAX_REDIRECTS} times.`);
}
