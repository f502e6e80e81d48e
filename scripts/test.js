// npm test: the checks, then every test. With arguments, which go to vitest, only the tests they name.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { ROOT, run } from "./lib/project.js";
import { setUp } from "./lib/setup.js";
import { buildApp } from "./lib/targets.js";

const only = process.argv.slice(2);

setUp({ forTests: true });
const checks = only.length === 0 && spawn(process.execPath, ["scripts/check.js"], { cwd: ROOT, stdio: "inherit" });
const checked = checks && once(checks, "exit");
await buildApp();
await checked;
if (checks && checks.exitCode !== 0) process.exit(checks.exitCode ?? 1);

const pages = execFileSync(process.execPath, ["scripts/build-test-pages.js"], { cwd: ROOT, encoding: "utf8" });
run("vitest", ["run", ...only], { TOLVAN_TEST_PAGES: pages.trim() });
