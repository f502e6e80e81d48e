// npm run check: everything that can be told without running the code, side by side.
import { exec } from "node:child_process";
import { delimiter, join } from "node:path";
import { ROOT } from "./lib/project.js";
import { installPackages } from "./lib/setup.js";

const CHECKS = {
  "format and lint rules": "biome check --error-on-warnings",
  types: "tsc",
  "imports and conventions": "node scripts/check-structure.js",
  "dead code and dependencies": "knip --no-progress",
};

installPackages(true);
/**
 * The workspace's own tools come first in the path, ahead of any installed globally.
 */
const env = { ...process.env, PATH: [join(ROOT, "node_modules", ".bin"), process.env["PATH"]].join(delimiter) };
for (const [what, command] of Object.entries(CHECKS)) {
  // All commands start at once and report in the order they finish. With the default limit, a long
  // report would get its command killed.
  exec(command, { cwd: ROOT, env, maxBuffer: Number.POSITIVE_INFINITY }, (error, stdout, stderr) => {
    console.log(error ? `✗ ${what} (${command})\n${stdout}${stderr}` : `✓ ${what}`);
    // Setting the code without exiting lets the other checks finish.
    if (error) process.exitCode = 1;
  });
}
