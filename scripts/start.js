// npm start: sets up, builds what changed and becomes the app.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { ROOT } from "./lib/project.js";

await import("./build.js");

// What npm adds for its scripts would reach the agent's commands and the terminals, and bend npm in the user's projects.
for (const name of Object.keys(process.env)) {
  if (/^(npm_|INIT_CWD$)/.test(name)) delete process.env[name];
}
process.env["PATH"] = withoutNpmFolders(process.env["PATH"] ?? "");

await import(pathToFileURL(join(ROOT, "dist", "main", "index.js")).href);

/**
 * npm puts this checkout's programs first, and its own "node-gyp-bin" right after them.
 * @param {string} path
 */
function withoutNpmFolders(path) {
  return path.replace(/^.*node-gyp-bin[:;]/, "");
}
