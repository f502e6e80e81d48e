/*
 * Checks importProblem with two tables: imports that it must refuse, each with a pattern for the
 * expected message, and imports that it must let pass, for which it returns undefined. Both go
 * through one helper with the same set of known files.
 */
import { expect, test } from "vitest";
import { importProblem } from "./import-rules.js";

/**
 * The index.ts in git-service is what the "reaches past" row rests on: "../git/git-service/inner"
 * leads beside it, into the folder that the expected message names.
 */
const files = new Set(["src/main/index.ts", "src/main/git/git-service/index.ts", "src/renderer/ui/index.ts"]);
const problem = (file: string, source: string, typesOnly = false) => importProblem({ file, source, typesOnly }, files);

test.each([
  ["src/main/git/a.ts", "../session/b", /"git" stands below "session"/],
  ["src/main/git/a.ts", "..", /stands below "index"/],
  ["src/main/attic/a.ts", "../git/b", /has no place/],
  ["src/renderer/ui/A.tsx", "../session/B", /"ui" stands below "session"/],
  ["src/renderer/time.ts", "./ui", /stands below "ui"/],
  ["src/main/files/a.ts", "../git/git-service/inner", /reaches past src\/main\/git\/git-service/],
  ["src/renderer/session/A.tsx", "../../main/base/paths", /imports only from/],
  ["src/shared/a.ts", "../renderer/time", /imports only from/],
  ["src/main/git/a.ts", "../../../packages/cli/src/b", /by its name/],
  ["packages/ai/src/a.ts", "../../cli/src/b", /outside itself/],
  ["src/main/git/a.ts", "../../testing/git", /Only tests/],
  ["packages/cli/src/a.ts", "node:child_process", /through @tolvan-ai\/base/],
  ["src/shared/a.ts", "@tolvan-ai/base", /portable/],
  ["src/renderer/a.ts", "@tolvan-ai/cli", /only its types/],
])("%s must not import %s", (file, source, why) => {
  expect(problem(file, source)).toMatch(why);
});

// Some rows differ from a refused one in a single point: a.test.ts may import "../session/b" where
// a.ts may not, and packages/base may use node:child_process where packages/cli may not.
test.each([
  ["src/main/files/a.ts", "../git/git-service", false],
  ["src/main/git/git-service/deep/a.ts", "../inner", false],
  ["src/main/git/a.test.ts", "../session/b", false],
  ["src/renderer/session/A.tsx", "../time", false],
  ["src/shared/a.ts", "@tolvan-ai/cli", true],
  ["packages/base/src/a.ts", "node:child_process", false],
])("%s may import %s", (file, source, typesOnly) => {
  expect(problem(file, source, typesOnly)).toBeUndefined();
});
