// What is built from what. A target is built again only when one of its sources changed.
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { ROOT } from "./project.js";

/**
 * @typedef {object} Target
 * @property {string} name
 * @property {string} out
 * @property {string[]} sources Files and folders.
 * @property {(dir: string) => Promise<unknown>} build
 */

const STAMP = ".built-from";
const LONGEST_SCAN_MS = 10_000;
const ALWAYS = ["package.json", "package-lock.json", "scripts/lib"];

/**
 * The bundlers load only when there is something to build: a start without changes does not wait for them.
 * @type {typeof import("./bundle.js").bundleForNode}
 */
const bundleForNode = async (...args) => (await import("./bundle.js")).bundleForNode(...args);

/**
 * @param {string} folder
 * @returns {Target}
 */
function workspacePackage(folder) {
  const home = join("packages", folder);
  /** @type {{ name: string, exports: Record<string, { "tolvan-source": string, default: string }> }} */
  const { name, exports } = JSON.parse(readFileSync(join(ROOT, home, "package.json"), "utf8"));
  const entries = Object.values(exports).map((entry) => [
    basename(entry.default, ".js"),
    join(ROOT, home, entry["tolvan-source"]),
  ]);
  return {
    name,
    out: join(home, "dist"),
    // What a package hands to a page as text has the portable basics bundled in.
    sources: [join(home, "src"), join(home, "package.json"), "packages/base/src/portable"],
    build: (dir) => bundleForNode(Object.fromEntries(entries), join(ROOT, home, "src"), dir),
  };
}

/** @type {Target} */
export const PAGES = {
  name: "the interface",
  out: "dist/renderer",
  sources: [
    "src/renderer",
    "src/shared",
    "vite.config.ts",
    "packages/ai/src/sentences.ts",
    "packages/ai/src/thinking-levels.ts",
    "packages/base/src/portable",
    "packages/cli/src/shared",
    "packages/desktop-shell/src/addresses.ts",
  ],
  async build(outDir) {
    // Vite takes React's development build when a test runner or the user's shell has set another value.
    const before = process.env["NODE_ENV"];
    process.env["NODE_ENV"] = "production";
    try {
      const { build } = await import("vite");
      await build({
        configFile: join(ROOT, "vite.config.ts"),
        root: join(ROOT, "src/renderer"),
        logLevel: "warn",
        build: { outDir },
      });
    } finally {
      // The commands of the agent and of terminal tabs inherit this environment.
      if (before === undefined) delete process.env["NODE_ENV"];
      else process.env["NODE_ENV"] = before;
    }
  },
};

/** @type {Target} */
export const BRIDGE = {
  name: "the window bridge",
  out: "dist/preload",
  sources: ["src/preload", "src/shared/channels.ts", "packages/base/src/portable"],
  async build(dir) {
    const { build } = await import("rolldown");
    await build({ input: join(ROOT, "src/preload/index.ts"), output: { dir, format: "iife" } });
  },
};

/** @type {Target} */
const MAIN = {
  name: "the main process",
  out: "dist/main",
  sources: ["src/main", "src/shared"],
  build: (dir) => bundleForNode({ index: join(ROOT, "src/main/index.ts") }, join(ROOT, "src/main"), dir),
};

/** @param {string[]} sources */
export function fingerprint(sources) {
  const hash = createHash("sha256");
  /** @param {string} path */
  const add = (path) => {
    const stats = statSync(path);
    if (stats.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else if (!/\.test\.tsx?$/.test(path)) hash.update(`${path} ${stats.size} ${stats.mtimeMs}\n`);
  };
  for (const source of [...ALWAYS, ...sources]) add(join(ROOT, source));
  return hash.digest("hex").slice(0, 16);
}

/** @param {Pick<Target, "out" | "sources">} target */
export function isFresh({ out, sources }, wanted = fingerprint(sources)) {
  const stamp = join(ROOT, out, STAMP);
  return existsSync(stamp) && readFileSync(stamp, "utf8") === wanted;
}

/**
 * Windows moves no folder while a program has a file in it open, as a virus scanner has each new one for a while.
 * @param {string} from
 * @param {string} to
 */
export async function move(from, to, platform = process.platform) {
  for (const end = Date.now() + LONGEST_SCAN_MS; ; await sleep(100)) {
    try {
      return renameSync(from, to);
    } catch (error) {
      const isInUse = error instanceof Error && /^(EPERM|EACCES|EBUSY)\b/.test(error.message);
      if (platform !== "win32" || !isInUse || Date.now() > end) throw error;
    }
  }
}

/** @param {Target} target */
export async function ensureBuilt({ name, out, sources, build }) {
  const dir = join(ROOT, out);
  const wanted = fingerprint(sources);
  if (isFresh({ out, sources }, wanted)) return;
  console.error(`Building ${name}…`);
  // Built aside and moved into place, so that a failed or a second build never leaves half of one.
  const aside = join(ROOT, "dist", `.building-${process.pid}-${wanted}`);
  const replaced = `${aside}-replaced`;
  try {
    mkdirSync(aside, { recursive: true });
    await build(aside);
    writeFileSync(join(aside, STAMP), wanted);
    mkdirSync(join(dir, ".."), { recursive: true });
    if (isFresh({ out, sources }, wanted)) return;
    // Moved away whole: another build may put its own there while this one is deleted.
    if (existsSync(dir)) await move(dir, replaced);
    await move(aside, dir);
  } catch (error) {
    // Otherwise another build of the same sources was quicker.
    if (!isFresh({ out, sources }, wanted)) throw error;
  } finally {
    for (const folder of [aside, replaced]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const appTargets = () => [...["base", "ai", "cli", "desktop-shell"].map(workspacePackage), BRIDGE, MAIN, PAGES];

export function isAppBuilt() {
  return appTargets().every((target) => isFresh(target));
}

export async function buildApp() {
  await Promise.all(appTargets().map(ensureBuilt));
}
