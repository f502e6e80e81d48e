// Stand-ins on this computer for the web, a search service and a local model server.
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import type { ModelServer } from "@tolvan-ai/ai/testing";
import { onTestFinished } from "vitest";

/** An address that counts as public, and that needs no name service. Only the proxy below ever gets its requests. */
export const SITE = "http://93.184.216.34";

export interface Page {
  readonly status?: number;
  readonly headers?: Record<string, string>;
  readonly body?: string | Buffer;
}

/** Gives its origin. Closed when the running test ends. */
export async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** A proxy that answers by itself, with the pages by their paths. Gives the value for the setting `httpProxy`. */
export function serveWeb(pages: Record<string, Page>): Promise<string> {
  return serve((request, response) => {
    const page = pages[new URL(request.url ?? "", SITE).pathname] ?? { status: 404 };
    response.writeHead(page.status ?? 200, page.headers ?? { "content-type": "text/html" }).end(page.body);
  });
}

export function searchAnswer(text: string, ...sources: string[]) {
  return {
    output: [
      { type: "reasoning", summary: [] },
      { type: "web_search_call", action: { query: "q", sources: sources.map((url) => ({ type: "url", url })) } },
      { type: "message", content: [{ type: "output_text", text }] },
    ],
    usage: { input_tokens: 900, output_tokens: 100 },
  };
}

/** Has the scripted server say of itself what a llama.cpp server does. Gives the variables that lead to it. */
export function poseAsLlama(server: ModelServer, data: object[], props: (query: string) => object) {
  server.route("/v1/models", (_request, response) => response.end(JSON.stringify({ data })));
  server.route("/props", ({ url = "" }, response) => response.end(JSON.stringify(props(url))));
  return { LLAMA_ARG_PORT: new URL(server.baseUrl()).port, LLAMA_API_KEY: server.apiKey };
}
