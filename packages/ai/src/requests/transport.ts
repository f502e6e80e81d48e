// Gets a request to its server: by the platform's client, or through a proxy by a library that is slow to load.
import type { IncomingHttpHeaders } from "node:http";
import { pipeline, type Readable } from "node:stream";
import { KEEP_ALIVE_MS, proxyDispatcher } from "../proxy";

export interface Outgoing {
  url: URL;
  method: "GET" | "POST";
  headers: Record<string, string>;
  body: string | null;
}

export interface Answer {
  statusCode: number;
  headers: IncomingHttpHeaders;
  body: Readable;
}

/** Follows no redirect and has no time-out of its own. */
type Transport = (request: Outgoing, signal: AbortSignal) => Promise<Answer>;

const transports = new Map<string | undefined, Promise<Transport>>();

export function transportFor(proxy: string | undefined): Promise<Transport> {
  const transport = transports.get(proxy) ?? (proxy ? throughProxy(proxy) : direct()).then(unpacking);
  transports.set(proxy, transport);
  return transport;
}

/** We never ask for a packed answer, but some gateways and company proxies pack every one. */
async function unpacking(send: Transport): Promise<Transport> {
  const { createBrotliDecompress, createGunzip, createInflate } = await import("node:zlib");
  const unpackers = new Map([
    ["gzip", createGunzip],
    ["deflate", createInflate],
    ["br", createBrotliDecompress],
  ]);
  return async (request, signal) => {
    const answer = await send(request, signal);
    const unpacker = unpackers.get(`${answer.headers["content-encoding"]}`)?.();
    // A failure on either side reaches the reader as an error of what it reads.
    return unpacker ? { ...answer, body: pipeline(answer.body, unpacker, () => {}) } : answer;
  };
}

async function direct(): Promise<Transport> {
  const [http, https] = await Promise.all([import("node:http"), import("node:https")]);
  const pool = { keepAlive: true, timeout: KEEP_ALIVE_MS };
  const plain = { send: http.request, agent: new http.Agent(pool) };
  const secure = { send: https.request, agent: new https.Agent(pool) };
  return ({ url, method, headers, body }, signal) =>
    new Promise((resolve, reject) => {
      const { send, agent } = url.protocol === "https:" ? secure : plain;
      const request = send(url, { method, headers, agent, signal }, (response) =>
        resolve({ statusCode: response.statusCode ?? 0, headers: response.headers, body: response }),
      );
      request.on("error", reject).end(body);
    });
}

async function throughProxy(proxy: string): Promise<Transport> {
  const agent = await proxyDispatcher(proxy);
  return ({ url, ...request }, signal) =>
    agent.request({ origin: url.origin, path: url.pathname + url.search, ...request, signal });
}
