// npm run bench: runs bench/*.bench.ts, each bundled and in a process of its own, and prints one table.
// With arguments, only the benchmarks whose names hold one of them.
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { ROOT } from "./lib/project.js";
import { setUp } from "./lib/setup.js";
import { buildApp } from "./lib/targets.js";

// Benchmarks use the tests' support, and their SSH server.
setUp({ forTests: true });
await buildApp();
const { bundleForNode } = await import("./lib/bundle.js");

/** @typedef {import("../bench/measure").Row} Row */

const ENDING = ".bench.ts";
const only = process.argv.slice(2);
const names = readdirSync(join(ROOT, "bench"))
  .filter((file) => file.endsWith(ENDING) && (only.length === 0 || only.some((word) => file.includes(word))))
  .map((file) => file.slice(0, -ENDING.length));

/** @type {Row[]} */
const rows = [];
for (const name of names) {
  console.error(`Measuring ${name}…`);
  rows.push(...(await measure(name)));
}
print(rows);

/**
 * @param {string} name
 * @returns {Promise<Row[]>}
 */
async function measure(name) {
  const dir = join(ROOT, "dist", `bench-${name}`);
  const result = join(dir, "rows.json");
  await bundleForNode({ index: join(ROOT, "bench", name + ENDING) }, join(ROOT, "src/main"), dir);
  const program = `
    import { writeFileSync } from "node:fs";
    import benchmark from ${JSON.stringify(pathToFileURL(join(dir, "index.js")).href)};
    writeFileSync(${JSON.stringify(result)}, JSON.stringify(await benchmark()));
    process.exit(0);`;
  writeFileSync(join(dir, "run.js"), program);
  const { status } = spawnSync(process.execPath, ["--expose-gc", join(dir, "run.js")], { stdio: "inherit" });
  const measured = status === 0 ? JSON.parse(readFileSync(result, "utf8")) : [];
  rmSync(dir, { recursive: true });
  if (status !== 0) {
    console.error(`The benchmark ${name} failed.`);
    process.exitCode = 1;
  }
  return measured;
}

/** @param {Row} row */
function aimCells({ value, unit, aim }) {
  if (!aim) return ["", ""];
  if ("atMost" in aim) return [`≤ ${aim.atMost} ${unit}`, value <= aim.atMost ? "met" : "MISSED"];
  return [`≥ ${aim.atLeast} ${unit}`, value >= aim.atLeast ? "met" : "MISSED"];
}

/** @param {Row[]} rows */
function print(rows) {
  const lines = [
    ["what", "measured", "aim", "", ""],
    ...rows.map((row) => [
      row.what,
      `${Number(row.value.toPrecision(3))} ${row.unit}`,
      ...aimCells(row),
      row.detail ?? "",
    ]),
  ];
  /** @param {number} column */
  const width = (column) => Math.max(...lines.map((line) => line[column]?.length ?? 0));
  for (const line of lines)
    console.log(
      line
        .map((cell, column) => cell.padEnd(width(column)))
        .join("  ")
        .trimEnd(),
    );
}
