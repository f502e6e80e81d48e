// npm run dev: the app with its page served live, so that an edit of the page shows at once. What it stores, it keeps
// in .dev/ and so away from your own data. An edit of the main process needs a new start.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { ROOT } from "./lib/project.js";
import { setUp } from "./lib/setup.js";

const SCRATCH = join(ROOT, ".dev");

setUp();
// Taken before the page server sets NODE_ENV, which the agent's commands would inherit.
const environment = { TOLVAN_CODING_AGENT_DIR: join(SCRATCH, "agent"), ...process.env };

const { createServer } = await import("vite");
const server = await createServer({
  configFile: join(ROOT, "vite.config.ts"),
  root: join(ROOT, "src/renderer"),
  server: { host: "127.0.0.1" },
});
await server.listen();
const address = server.resolvedUrls?.local[0];
console.log(`The page is served at ${address}; the data lies in ${SCRATCH}.`);

const start = [join(ROOT, "scripts", "start.js"), `--user-data-dir=${join(SCRATCH, "data")}`, ...process.argv.slice(2)];
const app = spawn(process.execPath, start, { stdio: "inherit", env: { ...environment, TOLVAN_PAGE_SERVER: address } });
// The terminal's Ctrl+C reaches the app by itself; the page is served until the app has quit.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => app.kill());
const [code] = await once(app, "exit");
await server.close();
process.exit(code ?? 1);
