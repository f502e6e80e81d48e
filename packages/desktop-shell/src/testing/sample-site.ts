// A web site on this computer, and a view that shows it, for the shell's own tests.
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import { onTestFinished } from "vitest";
import type { BrowseEvent } from "../types";
import type { sampleApp } from "./sample-app";

export const VIEW_BOUNDS = { x: 200, y: 60, width: 600, height: 500 };

type Pages = Readonly<Record<string, string | ((response: ServerResponse) => void)>>;

/** By path; any other page has its path for a title. `other` is the same server as another site. */
export async function sampleSite(pages: Pages = {}) {
  const asked: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    const page = pages[url] ?? `<title>${url}</title>`;
    if (typeof page !== "string") page(response);
    else response.setHeader("Content-Type", "text/html; charset=utf-8").end(`<!doctype html>${page}`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const place = server.address();
  const port = typeof place === "object" ? place?.port : "";
  return { site: `http://127.0.0.1:${port}`, other: `http://localhost:${port}`, asked };
}

/** A new window with a view that has loaded that address. */
export async function showSite(app: Pick<ReturnType<typeof sampleApp>, "shell" | "driver" | "open">, address: string) {
  const { window, page: around } = await app.open();
  const view = app.shell.createView({ profile: "persist:browser" });
  onTestFinished(() => view.page.close());
  const events: BrowseEvent[] = [];
  view.page.onBrowse((event) => events.push(event));
  view.setBounds(VIEW_BOUNDS);
  window.attach(view);
  await view.page.load(address);
  const [tab, overlay] = await Promise.all([app.driver.view(window), app.driver.overlay(window)]);

  /** "r,g,b" of what the window shows at that place of the view's frame, each rounded to 0 or 255. */
  const colourAt = (x: number, y: number) =>
    overlay.evaluate<string>(`(() => {
      const context = new OffscreenCanvas(1, 1).getContext("2d");
      context.drawImage(shellRoot().querySelector("canvas"), ${-x}, ${-y});
      return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].map((part) => (part > 127 ? 255 : 0)).join();
    })()`);
  return { window, around, view, page: view.page, tab, overlay, events, colourAt };
}
