// Bundles code that runs in Node.js. npm's packages, the workspace's own included, stay outside.
import { readdirSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { build } from "rolldown";
import { ROOT } from "./project.js";
import { scriptText } from "./script-text.js";

/** Hundreds of small files that every start loads: bundled, they load in a tenth of the time. */
const BUNDLED = /^@sinclair\/typebox(\/|$)/;

/**
 * @param {Record<string, string>} entries File of each entry, by its name.
 * @param {string} sources The folder whose "*.worker.js" files go beside the bundle, where `import.meta.url` finds them.
 * @param {string} dir
 * @param {import("rolldown").Plugin[]} plugins
 */
export async function bundleForNode(entries, sources, dir, plugins = []) {
  const workers = readdirSync(sources, { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".worker.js"))
    .map((file) => [basename(file, ".js"), join(sources, file)]);
  await build({
    cwd: ROOT,
    input: { ...entries, ...Object.fromEntries(workers) },
    platform: "node",
    external: (id) => !/^[.\0]/.test(id) && !isAbsolute(id) && !BUNDLED.test(id),
    plugins: [...plugins, scriptText()],
    checks: { pluginTimings: false },
    output: {
      dir,
      format: "esm",
      keepNames: true,
      // Node keeps each file's text for good, at two bytes a character if a single one is not ASCII.
      comments: false,
      minify: { compress: false, mangle: false, codegen: { removeWhitespace: false, asciiOnly: true } },
    },
  });
}
