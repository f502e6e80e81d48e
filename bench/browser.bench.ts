// The browser in the application: what it costs before its first page, and the agent's read of a large one.
// "page-view" measures how a page feels in the pane.
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import type { Plugin } from "rolldown";
import { bundleForNode } from "../scripts/lib/bundle.js";
import { BROWSER_PARTITION } from "../src/main/browser/browser-session";
import { AGENT_WORLD, agentScript } from "../src/main/browser/page-agent";
import { ROOT, RunningApp } from "../src/testing/app";
import { processesWith } from "../src/testing/faults";
import { type Benchmark, compare, type Row, ratioRow } from "./measure";

const ROW = `<div><h3>Order</h3><p>Sent to <b>Ada</b> <a href="/order">Open</a></p><ul><li>One pear</li></ul>
  <label>Note <input value="none"></label><button>Refund</button></div>`;
const ELEMENTS = 5000;
const ELEMENTS_IN_ROW = 10;

const LOADS = 15;
const BROWSER_CODE = /(src\/main\/browser|desktop-shell\/src\/browsing)\//;

const withOwnShell: Plugin = {
  name: "with-own-shell",
  outputOptions: (options) => ({ ...options, paths: { "desktop-shell": "./shell.js" } }),
};

/** Leaves the browser's modules empty: such a program loads, but could not run. */
const withoutBrowser: Plugin = {
  name: "without-browser",
  options: (options) => ({ ...options, shimMissingExports: true, logLevel: "silent" }),
  load: (id) => (BROWSER_CODE.test(id) ? "export {};" : null),
};

/** In a new process. */
function load(folder: string): { ms: number; megabytes: number } {
  const script = `await Promise.all([import("./shell.js"), import("./start.js")]);
    const ms = performance.now();
    gc();
    const { heapUsed, external } = process.memoryUsage();
    console.log(JSON.stringify({ ms, megabytes: (heapUsed + external) / 2 ** 20 }));`;
  const flags = ["--expose-gc", "--input-type=module", "-e", script];
  return JSON.parse(execFileSync(process.execPath, flags, { cwd: folder, encoding: "utf8" }));
}

/** Its code in the main process is all that a start has of the browser: the pane's comes when that opens. */
async function shareOfStart(): Promise<Row[]> {
  const entries = { shell: "packages/desktop-shell/src/index.ts", start: "src/main/app/start.ts" };
  const [whole, without] = [join(ROOT, "dist/bench-whole"), join(ROOT, "dist/bench-without")];
  await bundleForNode(entries, join(ROOT, "src/main"), whole, [withOwnShell]);
  await bundleForNode(entries, join(ROOT, "src/main"), without, [withOwnShell, withoutBrowser]);
  const pairs = Array.from({ length: LOADS }, () => [load(whole), load(without)] as const);
  for (const folder of [whole, without]) rmSync(folder, { recursive: true });
  // The least of each: the difference is far smaller than what a busy moment adds.
  const of = (side: 0 | 1, figure: "ms" | "megabytes") => Math.min(...pairs.map((pair) => pair[side][figure]));
  const [ours, bare] = [of(0, "megabytes"), of(1, "megabytes")];
  const detail = `${ours.toFixed(1)} MB against ${bare.toFixed(1)} MB`;
  return [
    ratioRow("browser: loading the main process, against one without it", of(0, "ms"), of(1, "ms"), 1.05),
    {
      what: "browser: memory that its code adds to a start",
      value: ours - bare,
      unit: "MB",
      aim: { atMost: 1 },
      detail,
    },
  ];
}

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
  const start = await shareOfStart();
  const app = await RunningApp.launch();
  try {
    return [...start, await beforeFirstPage(app), await read(app)];
  } finally {
    await app.close();
  }
};

export default benchmark;
