// Builds the interface and the bridge for tests and prints their folder. Each state of the sources has a folder of its
// own, so that editing and testing again never pulls the pages away under a test that still runs.
import { cpSync, existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { ROOT } from "./lib/project.js";
import { BRIDGE, ensureBuilt, fingerprint, isFresh, PAGES } from "./lib/targets.js";

const KEPT_MS = 60 * 60_000;
const home = join(ROOT, "dist", "test-pages");
const state = fingerprint([...PAGES.sources, ...BRIDGE.sources]);

for (const name of existsSync(home) ? readdirSync(home) : []) {
  const made = statSync(join(home, name), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (name !== state && Date.now() - made > KEPT_MS) rmSync(join(home, name), { recursive: true, force: true });
}
await Promise.all([
  ensureBuilt({ ...copied(PAGES), out: join("dist", "test-pages", state, "renderer") }),
  ensureBuilt({ ...copied(BRIDGE), out: join("dist", "test-pages", state, "preload") }),
]);
console.log(join(home, state));

/**
 * The same target, taken from the application's own build where that is up to date.
 * @param {import("./lib/targets.js").Target} target
 * @returns {import("./lib/targets.js").Target}
 */
function copied(target) {
  const [name, made] = [`${target.name} for the tests`, join(ROOT, target.out)];
  if (!isFresh(target)) return { ...target, name };
  return { ...target, name, build: async (dir) => cpSync(made, dir, { recursive: true }) };
}
