// The browser in the application: what it costs before its first page, and the agent's read of a large one.
// "page-view" measures how a page feels in the pane.
import { once } from "node:events";
import { createServer } from "node:http";
import { join } from "node:path";
import { BROWSER_PARTITION } from "../src/main/browser/browser-session";
import { AGENT_WORLD, agentScript } from "../src/main/browser/page-agent";
import { RunningApp } from "../src/testing/app";
import { processesWith } from "../src/testing/faults";
import { type Benchmark, compare, type Row } from "./measure";

const ROW = `<div><h3>Order</h3><p>Sent to <b>Ada</b> <a href="/order">Open</a></p><ul><li>One pear</li></ul>
  <label>Note <input value="none"></label><button>Refund</button></div>`;
const ELEMENTS = 5000;
const ELEMENTS_IN_ROW = 10;

/** A session is open and its pane shows the start page. */
async function beforeFirstPage(app: RunningApp): Promise<Row> {
  await app.createSession((await app.addProject()).workspaceId);
  await app.page.click(".sidebar-session");
  await app.page.click({ label: "Browser", selector: "button" });
  await app.page.see({ text: /sites with cookies/ });
  const value = processesWith(`--user-data-dir=${join(app.shell.dataFolder, "browser")}`).length;
  return { what: "browser: processes before the first page", value, unit: "", aim: { atMost: 0 } };
}

async function read(app: RunningApp): Promise<Row> {
  const html = `<!doctype html>${ROW.repeat(ELEMENTS / ELEMENTS_IN_ROW)}`;
  const server = createServer((_request, response) => response.setHeader("Content-Type", "text/html").end(html));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = server.address();
  const { page } = app.shell.createView({ profile: BROWSER_PARTITION });
  await page.load(`http://127.0.0.1:${typeof address === "object" ? address?.port : ""}/`);
  server.close().closeAllConnections();
  const session = await page.attachDebugger("1.3");
  return compare(
    `browser: reading ${ELEMENTS} elements, against the engine's accessibility tree`,
    () => page.evaluateIsolated(AGENT_WORLD, agentScript("read", [12_000])),
    () => session.send("Accessibility.getFullAXTree"),
    1,
  );
}

const benchmark: Benchmark = async () => {
  const app = await RunningApp.launch();
  try {
    return [await beforeFirstPage(app), await read(app)];
  } finally {
    await app.close();
  }
};

export default benchmark;
