// A session whose model the test plays call by call, and a site on this computer for its browser.
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import { type RecordedRequest, type Reply, toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished } from "vitest";
import type { RunningApp } from "./open-app";
import { showProjectSession } from "./panes";
import type { Files } from "./write-files";

type Pages = Readonly<Record<string, string | ((response: ServerResponse) => void)>>;

/** Pages by path; any other has its path for a title. `foreign` is the same server under a name that is not local. */
export async function serveSite(pages: Pages = {}) {
  const asked: string[] = [];
  const server = createServer(({ url = "", headers }, response) => {
    const path = url.replace(/\?.*/, "");
    asked.push(`http://${headers.host}${path}`);
    const page = pages[path] ?? `<title>${path}</title>`;
    if (typeof page === "string") response.setHeader("Content-Type", "text/html; charset=utf-8").end(page);
    else page(response);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const close = () => server.close().closeAllConnections();
  onTestFinished(close);
  const address = server.address();
  const port = typeof address === "object" && address ? address.port : 0;
  return { local: `http://localhost:${port}`, foreign: `http://www.shop.localhost.:${port}`, port, asked, close };
}

/** Shows a new session. Its run begins with the first call, and lasts until `finish` or until a tool ends it. */
export async function playAgent(app: RunningApp, files: Files = {}, mode: "default" | "yolo" = "yolo") {
  const { sessionId, folder } = await showProjectSession(app, files);
  await app.request("trust.save", { folder, trusted: true });
  await app.request("session.setApprovalMode", { sessionId, mode });
  const snapshot = () => app.session(sessionId);
  let answer: ((reply: Reply) => void) | undefined;
  let heard: (request: RecordedRequest) => void = () => {};
  app.server.respond(
    (request) =>
      new Promise((resolve) => {
        answer = resolve;
        heard(request);
      }),
  );
  const nextRequest = () =>
    new Promise<RecordedRequest>((resolve) => {
      heard = resolve;
    });

  /** Gives the request that follows the reply, wrapped so that it need not be awaited. */
  async function reply(script: Reply) {
    if (!answer)
      await Promise.all([nextRequest(), app.request("session.prompt", { sessionId, text: "Go on", images: [] })]);
    const next = nextRequest();
    answer?.(script);
    answer = undefined;
    return { next };
  }

  async function runEnds(script: Reply) {
    await reply(script);
    await expect.poll(async () => (await snapshot()).running).toBe(false);
  }

  /** What the model reads of the call. */
  const call = async (name: string, args: Record<string, unknown> = {}) =>
    (await (await reply(toolCall(name, args))).next).lastText;

  return {
    sessionId,
    folder,
    snapshot,
    call,
    /** For a call that the model never hears the end of. */
    begin: (name: string, args: Record<string, unknown> = {}) => reply(toolCall(name, args)),
    finish: (script: Reply = "Done.") => runEnds(script),
    tabs: async () => (await snapshot()).browser.tabs,
    /** Reads the page, and gives the function that finds an element's reference by its name. */
    async refs(): Promise<(name: string) => string> {
      const text = await call("browser_read");
      return (name) =>
        new RegExp(`\\[(e\\d+)] \\w+ “${name}”`).exec(text)?.[1] ?? expect.fail(`No ${name} in:\n${text}`);
    },
  };
}
