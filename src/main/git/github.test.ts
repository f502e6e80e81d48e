import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { standInProgram, stubEnv, tempRepository } from "../../testing/git";
import { GitService } from "./git-service";
import { createPullRequest, mergePullRequest, readPullRequest } from "./github";
import { runTool } from "./tool-runner";

/**
 * There is no `headRefName` here, so `parsePullRequest` skips its comparison with `head` and takes
 * this view for whichever branch is asked about. The other seven fields are required by its
 * schema.
 */
const VIEW = {
  number: 7,
  title: "T",
  url: "u",
  state: "OPEN",
  isDraft: true,
  latestReviews: [],
  statusCheckRollup: [],
};

/** A `gh` that shows this pull request and refuses to make another in these words. Gives the folder to run it in. */
function gh(view: object, refusal?: string): string {
  // The refusal goes into a double-quoted shell string, so it must hold no quotes, dollar signs or
  // backquotes.
  const refuse = refusal ? `"pr create") echo "${refusal}" >&2; exit 1;;` : "";
  // A command without an arm here, such as `pr merge`, prints nothing and exits with 0. So does
  // `pr create` without a refusal, which leaves `createPullRequest` no address to read and sends
  // it to `readPullRequest`. `calls` and `view` are relative, so the tool has to run in the
  // returned folder.
  const script = `echo "$*" >> calls; case "$1 $2" in ${refuse} "auth status") exit 1;; "pr view") cat view;; esac`;
  const folder = standInProgram("gh", script);
  writeFiles(folder, { view: JSON.stringify(view) });
  return folder;
}

/**
 * A `gh` that goes by its manual: it knows a branch of the repository that was forked as "topic" and one of the fork as
 * "ada:topic", and looks for the present branch under the name of the one that it follows.
 */
const FORGE = `
present=$(git branch --show-current)
case "$1 $2" in
  "pr create")
    case " $* " in
      *" --head "*:*) label=$5 ;;
      *" --head "*)
        label=$5
        git show-ref -q --verify "refs/remotes/upstream/$5" || { echo "Head ref must be a branch" >&2; exit 1; } ;;
      *)
        test "$(git rev-parse -q --verify "refs/remotes/origin/$present")" = "$(git rev-parse HEAD)" ||
          { echo "aborted: you must first push the current branch to a remote, or use the --head flag" >&2; exit 1; }
        label=ada:$present ;;
    esac
    grep -qx "$label" opened && { echo "a pull request for branch $label already exists" >&2; exit 1; }
    echo "$label" >> opened
    echo "https://forge.example/team/app/pull/7" ;;
  "pr view")
    if test "$3" = --json; then
      label=$(git config "branch.$present.merge" | sed s,refs/heads/,,)
      test "$(git config "branch.$present.remote")" != origin || label=ada:$label
    else label=$3; fi
    grep -qx "$label" opened || { echo "no pull requests found for branch $label" >&2; exit 1; }
    echo "{\\"headRefName\\":\\"\${label#*:}\\",$(cut -c2- "$(dirname "$0")/view")" ;;
esac`;

// The second column decides what "topic" follows, and with that which pull request a bare `gh pr
// view` looks for: "main", "ada:main" or none. The first two are in `opened` already, so taking
// that answer unchecked would yield somebody else's pull request.
test.each([
  ["made from the forked repository's main", ["--track", "upstream/main"]],
  ["made from the fork's main", ["--track", "origin/main"]],
  ["that follows nothing yet", []],
])("a branch of a fork %s is pushed there, and gets its pull request once", async (_which, from) => {
  const repo = tempRepository({ a: "1\n" });
  const forge = tempFolder();
  for (const [name, path] of [
    ["origin", "ada/app.git"],
    ["upstream", "team/app.git"],
  ] as const) {
    repo.git("init", "-q", "--bare", join(forge, path));
    repo.git("remote", "add", name, join(forge, path));
    repo.git("push", "-q", name, "main");
  }
  repo.git("switch", "-q", "-c", "topic", ...from);
  repo.commit({ a: "2\n" });
  // Those of both branches "main", and of somebody's "topic" in the repository that was forked.
  const others = "main\nada:main\ntopic\n";
  repo.write({ opened: others });
  const program = standInProgram("gh", FORGE);
  const service = new GitService(runTool);
  expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "origin/topic" } });
  // One line is the "main" of the setup, so "topic" did not reach the forked repository.
  expect(repo.git("ls-remote", "--heads", "upstream").split("\n")).toHaveLength(1);

  const { root, head, base } = await service.pullRequestBranches(repo.root);
  writeFiles(program, { view: JSON.stringify(VIEW) });
  expect(await readPullRequest(runTool, root, head)).toBeNull();
  const create = () => createPullRequest(runTool, root, head ?? "", base);
  writeFiles(program, { view: "" });
  // It is open, although it cannot be read.
  expect(await create()).toEqual({ kind: "done", value: { number: 7 } });
  writeFiles(program, { view: JSON.stringify(VIEW) });
  // This second creation is refused as a duplicate, and the open pull request found in its place
  // is the answer. That the list gained just one line is checked next.
  expect(await create()).toMatchObject({ kind: "done", value: { number: 7, title: "T" } });
  expect(repo.read("opened")).toBe(`${others}ada:topic\n`);
  expect(await readPullRequest(runTool, root, head)).toMatchObject({ number: 7 });
});

describe("pull requests", () => {
  test("are read with their reviews and checks", async () => {
    const run = (status: string, conclusion: string | null) => ({
      __typename: "CheckRun",
      name: "ci",
      status,
      conclusion,
    });
    const context = (state: string) => ({ __typename: "StatusContext", context: "cd", state, description: "" });
    // Each pair holds an item as `gh` gives it and the state expected for it. The six share two
    // names, but without `startedAt` they tie as the latest run, so none is dropped.
    const checks = [
      [run("IN_PROGRESS", null), "pending"],
      [run("COMPLETED", "NEUTRAL"), "passed"],
      [run("COMPLETED", "SKIPPED"), "skipped"],
      [run("COMPLETED", "CANCELLED"), "failed"],
      [context("EXPECTED"), "pending"],
      [context("ERROR"), "failed"],
    ] as const;
    // "Other" satisfies the loose schema of the view but neither schema of a check, so that item
    // is left out and six checks remain.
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
    // An item without `__typename` fails the schema of the whole view, so the result is null
    // rather than a shorter list.
    expect(await readPullRequest(runTool, gh({ ...VIEW, statusCheckRollup: [{}] }))).toBeNull();
  });

  test("count only the last run of a check", async () => {
    const run = (workflowName: string, startedAt: string, conclusion: string) => ({
      ...{ __typename: "CheckRun", name: "test", status: "COMPLETED" },
      ...{ workflowName, startedAt, conclusion },
    });
    const context = (startedAt: string, state: string) => ({
      ...{ __typename: "StatusContext", context: "test", startedAt, state },
    });
    // A run is known by its name and workflow, a status context by its text alone, so "test"
    // stands for three checks here. The Linux run of 11:00 replaces that of 10:00, and the context
    // of 12:00 wins though it is listed first. What is left keeps its order: macOS, Linux,
    // context.
    const statusCheckRollup = [
      run("Linux", "2026-01-01T10:00:00Z", "FAILURE"),
      run("macOS", "2026-01-01T10:00:00Z", "SKIPPED"),
      run("Linux", "2026-01-01T11:00:00Z", "SUCCESS"),
      context("2026-01-01T12:00:00Z", "SUCCESS"),
      context("2026-01-01T11:00:00Z", "ERROR"),
    ];
    const pullRequest = await readPullRequest(runTool, gh({ ...VIEW, statusCheckRollup }));
    expect(pullRequest?.checks.map(({ state }) => state)).toEqual(["skipped", "passed", "passed"]);
  });

  test("are created and merged", async () => {
    const root = gh(VIEW);
    expect(await createPullRequest(runTool, root, "topic", "main")).toMatchObject({
      kind: "done",
      value: { number: 7 },
    });
    expect(await mergePullRequest(runTool, root, 7, "squash")).toEqual({ kind: "done", value: null });
    // The log also has the `pr view` call and an empty text after the last line break, hence a
    // check for contained lines.
    expect(readFileSync(join(root, "calls"), "utf8").split("\n")).toEqual(
      expect.arrayContaining(["pr create --fill --head topic --base main", "pr merge 7 --squash"]),
    );
  });

  test.each([
    ["OPEN", "refused", { kind: "done" }],
    ["MERGED", "refused", { failure: { kind: "failed", output: "refused" } }],
    ["MERGED", "error connecting to api.forge.example", { failure: { kind: "failed" } }],
    ["MERGED", "Try authenticating with:  gh auth login", { failure: { kind: "gh-signed-out" } }],
  ])("beside one that is %s, refused with %j, give %j", async (state, refusal, outcome) => {
    expect(await createPullRequest(runTool, gh({ ...VIEW, state }, refusal), "topic", null)).toMatchObject(outcome);
  });

  test("are none without gh", async () => {
    const root = tempFolder();
    // The PATH now has one empty folder, so no `gh` can start. Reading turns that into null, while
    // merging names the cause.
    stubEnv("PATH", root);
    expect(await readPullRequest(runTool, root)).toBeNull();
    expect(await mergePullRequest(runTool, root, 7, "merge")).toEqual({ kind: "failed", failure: { kind: "no-gh" } });
  });
});
