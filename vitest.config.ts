import { defineConfig } from "vitest/config";
import { scriptText } from "./scripts/lib/script-text.js";

// "tolvan-source" makes the workspace's packages resolve to their TypeScript, so that tests need no build of them.
// The plain name "source" will not do: some npm packages export under it too.
const conditions = ["tolvan-source", "node", "import", "default"];

export default defineConfig({
  plugins: [scriptText()],
  resolve: { conditions },
  ssr: { resolve: { conditions } },
  test: {
    include: ["{src,test,scripts,packages/*/src}/**/*.test.{ts,tsx}"],
    testTimeout: 60_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
    maxWorkers: "50%",
    silent: "passed-only",
  },
});
