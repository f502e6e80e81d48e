import { defaultExclude, defineConfig, type ViteUserConfig } from "vitest/config";
import { scriptText } from "./scripts/lib/script-text.js";

// "tolvan-source" makes the workspace's packages resolve to their TypeScript, so that tests need no build of them.
// The plain name "source" will not do: some npm packages export under it too.
const conditions = ["tolvan-source", "node", "import", "default"];

const ALL_TESTS = "{src,scripts,packages/*/src}/**/*.test.{ts,tsx}";
/** Those that start the browser. */
const APP_TESTS = ["test/**/*.test.ts", "packages/desktop-shell/src/**/*.test.ts"];

/** The agent tells the model when a new day begins, which few tests expect. Here it is noon, and midnight far away. */
function zoneAtNoon(): string {
  const hoursPastNoon = new Date().getUTCHours() - 12;
  // In these names "+" stands for the zones behind Greenwich.
  return `Etc/GMT${hoursPastNoon < 0 ? "" : "+"}${hoursPastNoon}`;
}

function project(name: string, include: string[], exclude: string[] = []): ViteUserConfig {
  return {
    plugins: [scriptText()],
    resolve: { conditions },
    ssr: { resolve: { conditions } },
    test: {
      name,
      include,
      exclude: [...defaultExclude, ...exclude],
      setupFiles: ["src/testing/setup.ts"],
      // Only a failure waits this long, and a busy machine is several times slower than a quiet one.
      testTimeout: 360_000,
      hookTimeout: 120_000,
      expect: { poll: { timeout: 40_000 } },
    },
  };
}

// The projects do not extend this record: they would take its `maxWorkers` over the command line's.
export default defineConfig({
  test: {
    projects: [project("unit", [ALL_TESTS], APP_TESTS), project("app", APP_TESTS)],
    globalSetup: ["src/testing/run-folder.ts"],
    env: { TZ: zoneAtNoon() },
    // A test of the whole application waits for nearly half of its time.
    maxWorkers: "100%",
    silent: "passed-only",
  },
});
