// npm test: format, lint, types, then every test. With arguments, only the tests they name.
import { run } from "./lib/project.js";
import { setUp } from "./lib/setup.js";
import { buildApp } from "./lib/targets.js";

const only = process.argv.slice(2);

setUp({ forTests: true });
if (only.length === 0) {
  console.log("Checking format and lint rules…");
  run("biome", ["check", "--error-on-warnings"]);
  console.log("Checking types…");
  run("tsc", []);
}
await buildApp();
run("node", ["scripts/build-test-pages.js"]);
run("vitest", ["run", ...only]);
