// Keeps requests that a model or a page asks for away from this computer and its network.
import dns, { type LookupAddress } from "node:dns";
import type { LookupFunction } from "node:net";
import os from "node:os";
import { fetchWithLookup, isDirect, proxiedFetch } from "@tolvan-ai/ai";
import ipaddr from "ipaddr.js";

const LOCAL_NAME = /^[^.]+\.?$|\.(localhost|local|lan|internal|home\.arpa)\.?$/;
/** Tunnelling proxies answer every name with an address of this block, which is no network's own. */
const TUNNEL_BLOCK = ipaddr.parseCIDR("198.18.0.0/15");

/** This computer may have addresses that look public, and with IPv6 so has every device beside it. */
function isOwn(ip: ipaddr.IPv4 | ipaddr.IPv6): boolean {
  return Object.values(os.networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .map(({ address }) => ipaddr.parse(address))
    .some((own) => own.kind() === ip.kind() && ip.match(own, own.kind() === "ipv4" ? 32 : 64));
}

function isPublic(address: string): boolean {
  const ip = ipaddr.process(address);
  // A network without IPv4 reaches it through these, which end in the address itself.
  if (ip.range() === "rfc6052") return isPublic(ip.toByteArray().slice(-4).join("."));
  if (isOwn(ip)) return false;
  return ip.range() === "unicast" || (ip.kind() === "ipv4" && ip.match(TUNNEL_BLOCK));
}

const hostOf = (url: URL) => url.hostname.replace(/^\[|\]$/g, "");

/** As far as the address itself tells: what a name leads to shows only when it is looked up. */
export function looksPublic(url: URL): boolean {
  const host = hostOf(url);
  return ipaddr.isValid(host) ? isPublic(host) : !LOCAL_NAME.test(host);
}

export function refusal(host: string): Error {
  return new Error(`${host} is a private address, and web_fetch reaches only public ones.`);
}

function requirePublic(host: string, answers: readonly LookupAddress[]): void {
  if (!answers.every(({ address }) => isPublic(address))) throw refusal(host);
}

/** The connection is made to the very answer that was checked: a name may give another one a moment later. */
const lookupPublic: LookupFunction = (host, options, done) => {
  const checked = async () => {
    const answers = await dns.promises.lookup(host, { ...options, all: true });
    requirePublic(host, answers);
    return answers;
  };
  checked().then(
    (answers) => (options.all ? done(null, answers) : done(null, answers[0]?.address ?? "", answers[0]?.family)),
    (error) => done(error, ""),
  );
};

const directFetch = fetchWithLookup(lookupPublic);

/** One request, which follows no redirect. Fails for an address that is not public. */
export async function fetchPublic(url: URL, proxy: string | undefined, init: RequestInit): Promise<Response> {
  const host = hostOf(url);
  if (!looksPublic(url)) throw refusal(host);
  const request: RequestInit = { ...init, redirect: "manual" };
  if (!proxy || isDirect(url, proxy)) return directFetch(url, request);
  // A proxy looks the name up by itself, and behind one there may be no other name service.
  if (!ipaddr.isValid(host)) requirePublic(host, await dns.promises.lookup(host, { all: true }).catch(() => []));
  return proxiedFetch(proxy)(url, request);
}
