// Which addresses the browser opens, and which of them the agent may open without asking.
import { namesUser, UserError } from "@tolvan-ai/base";

/** The page that a typed text means. Without a scheme it is http on this computer and https anywhere else. */
export function webAddress(address: string): URL {
  const text = address.trim();
  const hasScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(text);
  const full = hasScheme ? text : `http://${text}`;
  if (!URL.canParse(full)) throw new UserError({ key: "failure.notWebAddress", values: { text } });
  const url = new URL(full);
  if (!isWeb(url)) throw new UserError({ key: "failure.onlyWebPages", values: { protocol: url.protocol } });
  return hasScheme || isLocalPage(url) ? url : new URL(`https://${text}`);
}

/** An address that a page or the history gave; nothing unless it is one of the web. */
export function webPage(address: string | null): URL | undefined {
  const url = address !== null && URL.canParse(address) ? new URL(address) : undefined;
  return url && isWeb(url) ? url : undefined;
}

export function isLocalPage({ hostname }: URL): boolean {
  return /^((.*\.)?localhost|\[::1\]|127(\.\d{1,3}){3})$/.test(hostname);
}

/**
 * What "Always" allows, with every host below it: the host without a leading "www.". Where that is a name under which
 * anybody can have a site, such as "co.uk" or "github.io", it is the host alone, which a slash then ends.
 */
export async function siteOf({ hostname }: URL): Promise<string> {
  // The list of public suffixes is large, and most starts never need it.
  const { parse } = await import("tldts");
  const read = (host: string) => parse(host, { allowPrivateDomains: true });
  const { domain, isIcann, isPrivate } = read(hostname);
  if (domain === null && (isIcann || isPrivate)) return `${hostname}/`;
  const rest = hostname.replace(/^www\./, "");
  return read(rest).domain === null ? hostname : rest;
}

/** Fails where the user, asked about the address, could take it for another site's. */
export function requireNoUser(url: URL): void {
  if (namesUser(url)) throw new Error("An address with a user name or a password is not opened. Leave them out.");
}

/** Such an address cannot be allowed either. */
export function needsApproval(url: URL, allowed: readonly string[]): boolean {
  const isAllowed = allowed.some((site) => `.${url.hostname}`.endsWith(`.${site}`) || `${url.hostname}/` === site);
  return namesUser(url) || !(isLocalPage(url) || isAllowed);
}

/** As browsers show it, for pages that the user or another page opened. */
export function withoutUser(address: string): string {
  const url = URL.parse(address);
  if (!url || !namesUser(url)) return address;
  return Object.assign(url, { username: "", password: "" }).href;
}

/** For the model. */
export function notAllowed(address: string): string {
  return `The user did not allow opening ${address}. Do not try to reach it another way.`;
}

function isWeb({ protocol }: URL): boolean {
  return protocol === "http:" || protocol === "https:";
}
