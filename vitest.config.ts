import { defaultExclude, defineConfig } from "vitest/config";
import { scriptText } from "./scripts/lib/script-text.js";

// "tolvan-source" makes the workspace's packages resolve to their TypeScript, so that tests need no build of them.
// The plain name "source" will not do: some npm packages export under it too.
const conditions = ["tolvan-source", "node", "import", "default"];

const ALL_TESTS = "{src,scripts,packages/*/src}/**/*.test.{ts,tsx}";
/** Those that start the browser. */
const APP_TESTS = ["test/**/*.test.ts", "packages/desktop-shell/src/**/*.test.ts"];

export default defineConfig({
  plugins: [scriptText()],
  resolve: { conditions },
  ssr: { resolve: { conditions } },
  test: {
    projects: [
      { extends: true, test: { name: "unit", include: [ALL_TESTS], exclude: [...defaultExclude, ...APP_TESTS] } },
      { extends: true, test: { name: "app", include: APP_TESTS } },
    ],
    setupFiles: ["src/testing/setup.ts"],
    testTimeout: 60_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
    maxWorkers: "50%",
    silent: "passed-only",
  },
});
