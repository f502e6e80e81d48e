// The user's HTTP proxy, for our own requests and for the programs that we start. This computer is never asked through
// it, nor what NO_PROXY names.
import type { LookupFunction } from "node:net";
import { isThisComputer } from "@tolvan-ai/base";
import type { Dispatcher } from "undici";

/** A connection outlasts the tool calls between two requests, which saves the second its handshake. */
export const KEEP_ALIVE_MS = 30_000;

/** Programs differ in which spelling they read, so users set one or both. */
function environment(name: string): string {
  return process.env[name.toLowerCase()] || process.env[name] || "";
}

/** This computer or its own network. */
export function isNearby(url: URL | null): boolean {
  const host = url?.hostname ?? "";
  if (/^[\d.]+$/.test(host)) return /^(0|10|127|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(host);
  return /^(\[::1\]|[\w-]+|.+\.(localhost|local|lan|internal))$/.test(host);
}

/** Whether a request to this address goes past the proxy. */
export function isDirect(url: URL, proxy: string): boolean {
  const { href, hostname, protocol } = url;
  if (isThisComputer(href)) return true;
  // A proxy that every program shares leads out of the network; a model server in the next room is not behind it. And
  // one that is named for https alone is not for http.
  const isOnlyForHttps = !environment("HTTP_PROXY") && protocol === "http:";
  if (proxy === environmentProxy() && (isNearby(url) || isOnlyForHttps)) return true;
  const exempt = environment("NO_PROXY")
    .split(/[\s,]+/)
    .filter(Boolean);
  return exempt.some((entry) => {
    const name = entry.replace(/^\*?\./, "").replace(/:\d+$/, "");
    return entry === "*" || hostname === name || hostname.endsWith(`.${name}`);
  });
}

/** The proxy that the user's environment names, as company networks have it. */
export function environmentProxy(): string | undefined {
  const proxies = ["HTTPS_PROXY", "HTTP_PROXY"].map(environment);
  return proxies.find((proxy) => /^https?:$/.test(URL.parse(withScheme(proxy))?.protocol ?? ""));
}

function withScheme(proxy: string): string {
  return proxy.includes("://") ? proxy : `http://${proxy}`;
}

function proxyAddress(proxy: string): string {
  const address = withScheme(proxy);
  if (!URL.canParse(address)) throw new Error("The httpProxy setting is not a valid address.");
  return address;
}

/** For messages: without the password that the address may hold. */
export function proxyHost(proxy: string): string {
  return new URL(proxyAddress(proxy)).host;
}

const dispatchers = new Map<string, Promise<Dispatcher>>();

/** Chooses the way for each request by itself, so that a redirect to or from this computer takes the right one. */
export function proxyDispatcher(proxy: string): Promise<Dispatcher> {
  const dispatcher = dispatchers.get(proxy) ?? createDispatcher(proxy);
  dispatchers.set(proxy, dispatcher);
  return dispatcher;
}

async function createDispatcher(proxy: string): Promise<Dispatcher> {
  const uri = proxyAddress(proxy);
  // The library is slow to load, and most users have no proxy.
  const { Agent, ProxyAgent } = await import("undici");
  const options = { keepAliveTimeout: KEEP_ALIVE_MS, headersTimeout: 0, bodyTimeout: 0 };
  const direct = new Agent(options);
  // Proxies commonly allow tunnels to port 443 only, so plain http is forwarded.
  return new ProxyAgent({ ...options, uri, proxyTunnel: false }).compose(
    (throughProxy) => (request, handler) =>
      isDirect(new URL(request.origin ?? ""), proxy)
        ? direct.dispatch(request, handler)
        : throughProxy(request, handler),
  );
}

/** The platform's `fetch`, going through the proxy if there is one. Bound its time with a signal. */
export function proxiedFetch(proxy: string | undefined): typeof fetch {
  if (!proxy) return fetch;
  return async (input, init) => {
    // The platform's types name its own copy of the library.
    const way: object = { dispatcher: await proxyDispatcher(proxy) };
    return fetch(input, { ...init, ...way });
  };
}

/** The platform's `fetch` without a proxy, which connects to what `lookup` answers for a name and to nothing else. */
export function fetchWithLookup(lookup: LookupFunction): typeof fetch {
  let dispatcher: Promise<Dispatcher> | undefined;
  return async (input, init) => {
    dispatcher ??= import("undici").then(({ Agent }) => new Agent({ connect: { lookup } }));
    const way: object = { dispatcher: await dispatcher };
    return fetch(input, { ...init, ...way });
  };
}

const PROXY_VARIABLES = ["HTTP_PROXY", "http_proxy", "HTTPS_PROXY", "https_proxy"];

/** What to lay over a program's environment so that it uses the proxy; nothing without one. */
export function proxyVariables(proxy: string | undefined): Record<string, string> {
  if (!proxy) return {};
  const address = proxyAddress(proxy);
  // The environment may name another proxy for http than for https, or none.
  const isEnvironments = proxy === environmentProxy();
  const proxies = PROXY_VARIABLES.map((name) => [name, isEnvironments ? process.env[name] : address]);
  const exempt = environment("NO_PROXY");
  const direct = exempt === "*" ? exempt : [exempt, "localhost,127.0.0.1,::1"].filter(Boolean).join(",");
  return { ...Object.fromEntries(proxies.filter(([, value]) => value)), NO_PROXY: direct, no_proxy: direct };
}
