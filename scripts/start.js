// npm start: sets up, builds what changed and becomes the app.
import { readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { commandOf, ROOT } from "./lib/project.js";
import { isAppBuilt } from "./lib/targets.js";

/** Names the process of the running app, and whose data it has. */
const RUNNING = join(ROOT, "dist", ".running");
const owner = [homedir(), ...process.argv.slice(2)].join("\n");

// Built under the running app, its next window would be of another version, and what it has not loaded yet be gone.
if (!isRunning()) await import("./build.js");
else if (!isAppBuilt()) console.log("Tolvan is running. To have the newer version, quit it and start it again.");

// What npm adds for its scripts would reach the agent's commands and the terminals, and bend npm in the user's projects.
for (const name of Object.keys(process.env)) {
  if (/^(npm_|(INIT_CWD|NODE|COLOR)$)/.test(name)) delete process.env[name];
}
// npm's own choice for a user who has made none. It would also give zsh the keys of vi.
if (/^(vi|.+\\notepad\.exe)$/i.test(process.env["EDITOR"] ?? "")) delete process.env["EDITOR"];
process.env["PATH"] = withoutNpmFolders(process.env["PATH"] ?? "");

await import(pathToFileURL(join(ROOT, "dist", "main", "index.js")).href);
// A second start has ended by now.
noteRunning();

function isRunning() {
  try {
    const [id, ...rest] = readFileSync(RUNNING, "utf8").split("\n");
    // A container that starts again gives out the same ids.
    if ([process.pid, process.ppid].includes(Number(id))) return false;
    return rest.join("\n") === owner && /scripts[\\/]start\.js/.test(commandOf(Number(id)));
  } catch {
    return false;
  }
}

function noteRunning() {
  try {
    writeFileSync(RUNNING, `${process.pid}\n${owner}`);
  } catch (error) {
    console.warn("The next start cannot tell that Tolvan is running", error);
  }
}

/**
 * npm puts this checkout's programs first, and its own "node-gyp-bin" right after them.
 * @param {string} path
 */
function withoutNpmFolders(path) {
  return path.replace(/^.*node-gyp-bin[:;]/, "");
}
