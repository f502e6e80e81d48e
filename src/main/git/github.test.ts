import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { standInProgram, stubEnv } from "../../testing/git";
import { createPullRequest, mergePullRequest, readPullRequest } from "./github";
import { runTool } from "./tool-runner";

const VIEW = {
  number: 7,
  title: "T",
  url: "u",
  state: "OPEN",
  isDraft: true,
  latestReviews: [],
  statusCheckRollup: [],
};

/** A `gh` that shows this pull request and refuses these commands. Gives the folder to run it in. */
function gh(view: object, refused: readonly string[] = ["none"]): string {
  const script = `echo "$*" >> calls; case "$1 $2" in ${refused.map((command) => `"${command}"`).join("|")}) echo refused >&2; exit 1;; "pr view") cat view;; esac`;
  const folder = standInProgram("gh", script);
  writeFiles(folder, { view: JSON.stringify(view) });
  return folder;
}

describe("pull requests", () => {
  test("are read with their reviews and checks", async () => {
    const run = (status: string, conclusion: string | null) => ({
      __typename: "CheckRun",
      name: "ci",
      status,
      conclusion,
    });
    const context = (state: string) => ({ __typename: "StatusContext", context: "cd", state, description: "" });
    const checks = [
      [run("IN_PROGRESS", null), "pending"],
      [run("COMPLETED", "NEUTRAL"), "passed"],
      [run("COMPLETED", "SKIPPED"), "skipped"],
      [run("COMPLETED", "CANCELLED"), "failed"],
      [context("EXPECTED"), "pending"],
      [context("ERROR"), "failed"],
    ] as const;
    const root = gh({
      ...VIEW,
      latestReviews: [{ state: "APPROVED" }, { state: "CHANGES_REQUESTED" }],
      statusCheckRollup: [{ __typename: "Other" }, ...checks.map(([check]) => check)],
    });
    expect(await readPullRequest(runTool, root)).toMatchObject({
      state: "open",
      draft: true,
      approvals: 1,
      checks: checks.map(([, state]) => ({ state, description: null, url: null })),
    });
    expect(await readPullRequest(runTool, gh({ ...VIEW, statusCheckRollup: [{}] }))).toBeNull();
  });

  test("are created and merged", async () => {
    const root = gh(VIEW);
    expect(await createPullRequest(runTool, root, "topic", "main")).toMatchObject({
      kind: "done",
      value: { number: 7 },
    });
    expect(await mergePullRequest(runTool, root, 7, "squash")).toEqual({ kind: "done", value: null });
    expect(readFileSync(join(root, "calls"), "utf8").split("\n")).toEqual(
      expect.arrayContaining(["pr create --fill --head topic --base main", "pr merge 7 --squash"]),
    );
  });

  test.each([
    ["OPEN", ["pr create"], { kind: "done" }],
    ["MERGED", ["pr create"], { failure: { kind: "failed", output: "refused" } }],
    ["OPEN", ["auth status"], { kind: "done" }],
    ["MERGED", ["pr create", "auth status"], { failure: { kind: "gh-signed-out", output: "refused" } }],
  ])("beside one that is %s, with %j refused, give %j", async (state, refused, outcome) => {
    expect(await createPullRequest(runTool, gh({ ...VIEW, state }, refused), "topic", null)).toMatchObject(outcome);
  });

  test("are none without gh", async () => {
    const root = tempFolder();
    stubEnv("PATH", root);
    expect(await readPullRequest(runTool, root)).toBeNull();
    expect(await mergePullRequest(runTool, root, 7, "merge")).toEqual({ kind: "failed", failure: { kind: "no-gh" } });
  });
});
