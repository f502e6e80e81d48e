import { availableParallelism, loadavg } from "node:os";
import { defaultExclude, defineConfig, type ViteUserConfig } from "vitest/config";
import { parseCLI } from "vitest/node";
import { scriptText } from "./scripts/lib/script-text.js";

// "tolvan-source" makes the workspace's packages resolve to their TypeScript, so that tests need no build of them.
// The plain name "source" will not do: some npm packages export under it too.
const conditions = ["tolvan-source", "node"];

const ALL_TESTS = "{src,scripts,packages/*/src}/**/*.test.{ts,tsx}";
/** Those that start the browser. */
const APP_TESTS = ["test/**/*.test.ts", "packages/desktop-shell/src/**/*.test.ts"];

/** A machine that is busy, if only with the whole suite, is several times slower than a quiet one. */
function isMachineBusy(): boolean {
  const { filter } = parseCLI(["vitest", ...process.argv.slice(2)], { allowUnknownOptions: true });
  const [load = 0] = loadavg();
  return Boolean(process.env["CI"]) || filter.length === 0 || load > availableParallelism();
}

const isBusy = isMachineBusy();
const PATIENCE_MS = isBusy ? 40_000 : 5_000;

/** The agent tells the model when a new day begins, which few tests expect. Here it is noon, and midnight far away. */
function zoneAtNoon(): string {
  const hoursPastNoon = new Date().getUTCHours() - 12;
  // In these names "+" stands for the zones behind Greenwich.
  return `Etc/GMT${hoursPastNoon < 0 ? "" : "+"}${hoursPastNoon}`;
}

function project(name: string, include: string[], testTimeout: number, exclude: string[] = []): ViteUserConfig {
  return {
    plugins: [scriptText()],
    resolve: { conditions },
    ssr: { resolve: { conditions } },
    test: {
      name,
      include,
      exclude: [...defaultExclude, ...exclude],
      setupFiles: ["src/testing/setup.ts"],
      // Only a failure waits this long.
      testTimeout,
      hookTimeout: 120_000,
      expect: { poll: { timeout: PATIENCE_MS } },
    },
  };
}

// The projects do not extend this record: they would take its `maxWorkers` over the command line's.
export default defineConfig({
  test: {
    projects: [project("unit", [ALL_TESTS], isBusy ? 360_000 : 30_000, APP_TESTS), project("app", APP_TESTS, 360_000)],
    globalSetup: ["src/testing/run-folder.ts"],
    env: { TZ: zoneAtNoon(), TOLVAN_TEST_PATIENCE_MS: String(PATIENCE_MS) },
    // A test of the whole application waits for nearly half of its time.
    maxWorkers: "100%",
    silent: "passed-only",
  },
});
