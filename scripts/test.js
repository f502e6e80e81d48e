// npm test: the checks, then every test. With arguments, which go to vitest, only the tests they name.
import { run } from "./lib/project.js";
import { setUp } from "./lib/setup.js";
import { buildApp } from "./lib/targets.js";

const only = process.argv.slice(2);

setUp({ forTests: true });
if (only.length === 0) run("node", ["scripts/check.js"]);
await buildApp();
run("node", ["scripts/build-test-pages.js"]);
run("vitest", ["run", ...only]);
