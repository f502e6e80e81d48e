/*
 * Runs real git on temporary repositories whose configuration and hooks name programs, and proves
 * that looking at or changing them starts none until somebody has vouched for the folder. Each
 * named program is a trap that leaves a file behind, so a test does its work through the service
 * and then expects an empty trap folder. Where git cannot do without such a program, the call has
 * to fail with a message that asks for trust. Other tests wrap the tool runner to count how often,
 * or how many at once, git is started.
 */
import { readdirSync, rmSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { stubEnv, type TestRepository, tempRepository, writeScript } from "../../../testing/git";
import { addWorktree, checkoutPullRequest, createBranch, readWorktrees, removeWorktree, switchBranch } from "../git";
import { runTool, type ToolRunner } from "../tool-runner";
import { GitService } from ".";

const UNCOMMITTED = { kind: "uncommitted" } as const;
/**
 * Without a third argument the service treats a folder as not vouched for; tests that need another
 * answer pass "all" or "none".
 */
const wary = new GitService(runTool);

/** Commands that leave their name behind when they run. */
function traps() {
  const folder = tempFolder();
  // The closing `cat` hands the input on unchanged, so a trap that does run as a filter leaves its
  // mark without also breaking git's command.
  return { trap: (name: string) => `touch '${folder}/${name}'; cat`, sprung: () => readdirSync(folder) };
}

/** With another time on it, git has to read a file to know whether it changed. */
function touch(repo: TestRepository, ...paths: string[]): void {
  for (const path of paths) utimesSync(join(repo.root, path), 1, 1);
}

describe("looking at a repository that nobody vouched for", () => {
  test("runs no program that it or a repository inside it names", async () => {
    const { trap, sprung } = traps();
    const repo = tempRepository({ a: "1\n", same: "1\n", ".gitattributes": "a filter=x diff=x\nsame filter=y.z\n" });
    const inner = (...args: string[]) => repo.git("-C", "inner", ...args);
    repo.git("clone", "-q", tempRepository({ b: "1\n", ".gitattributes": "b filter=deep diff=deep\n" }).root, "inner");
    // Commit before any trap is set: the setup's own git commands would run the filters and hooks
    // and leave marks that the service did not cause.
    repo.commit({});
    repo.git("worktree", "add", "-q", join(tempFolder(), "other"));
    repo.write({ a: "2\n", "inner/b": "2\n", ".git/more": `[filter "y.z"]\nprocess = "${trap("process")}"\n` });
    // The content of `same` is still what was committed, so git must run its filter to find that
    // out, and the file must not turn up in the list below.
    touch(repo, "same");
    writeScript(repo.root, ".git/hooks/post-index-change", trap("hook"));
    inner("config", "filter.deep.clean", trap("inner-filter"));
    inner("config", "diff.deep.textconv", trap("inner-textconv"));
    for (const key of ["core.fsmonitor", "filter.x.clean", "diff.x.textconv", "diff.external"]) {
      repo.git("config", key, trap(key));
    }
    // Emptying `filter.x.clean` alone would make git fail on a required filter, so the options
    // must also carry `filter.x.required=false`.
    repo.git("config", "filter.x.required", "true");
    // With this setting a diff of `inner` would show the changes inside it, and so reach the
    // textconv that `inner` names.
    repo.git("config", "diff.submodule", "diff");
    // The path is relative to the configuration file, so this brings in `.git/more` with the
    // filter `y.z`, whose name has a dot of its own.
    repo.git("config", "include.path", "more");

    expect(await wary.read(repo.root, UNCOMMITTED, [])).toMatchObject({ files: [{ path: "a" }, { path: "inner" }] });
    await Promise.all([
      wary.diff(repo.root, UNCOMMITTED, "a"),
      wary.diff(repo.root, UNCOMMITTED, "inner"),
      wary.treeStatus(repo.root),
      wary.branch(repo.root),
      wary.changeForMessage(repo.root, true),
      readWorktrees(repo.root),
    ]);
    expect(sprung()).toEqual([]);
  });

  test("fetches nothing through a program that it names", async () => {
    const { trap, sprung } = traps();
    const repo = tempRepository({ a: "1\n" });
    // Lets git fetch missing objects again, whatever the environment says; otherwise the test
    // could pass without the options doing anything.
    stubEnv("GIT_NO_LAZY_FETCH", "0");
    const head = repo.git("rev-parse", "HEAD");
    // A loose object lies in a folder named after the first two digits of its id: "ab12…" becomes
    // "ab/12…".
    const lose = (id: string) => rmSync(join(repo.root, ".git/objects", id.replace(/^../, "$&/")));
    lose(repo.git("rev-parse", "HEAD:a"));
    repo.write({ a: "2\n" });
    repo.git("remote", "add", "origin", repo.root);
    repo.git("config", "remote.origin.promisor", "true");
    // Git starts this program at the remote's end, and as the remote is a local path, that is on
    // this machine.
    repo.git("config", "remote.origin.uploadpack", trap("fetch"));
    await expect(wary.diff(repo.root, UNCOMMITTED, "a")).rejects.toThrow();

    lose(head);
    await expect(wary.commits(repo.root)).rejects.toThrow();
    // HEAD now holds the id of the lost commit instead of a branch name, so the switch to main is
    // a real one and needs that commit.
    repo.write({ ".git/HEAD": head });
    await expect(switchBranch(repo.root, "main")).rejects.toThrow();
    expect(sprung()).toEqual([]);
  });

  test("is refused where a program cannot be switched off", async () => {
    const { trap, sprung } = traps();
    const repo = tempRepository({ a: "1\n", ".gitattributes": "a filter=x=y\n" });
    touch(repo, "a");
    // As an argument of its own the key is fine, but git splits `-c filter.x=y.clean=` at the
    // first "=" and would set `filter.x` instead, so the filter cannot be overridden.
    repo.git("config", "filter.x=y.clean", trap("filter"));
    await expect(wary.read(repo.root, UNCOMMITTED, [])).rejects.toThrow("Trust the folder");

    const outer = tempRepository();
    outer.git("clone", "-q", tempRepository({ b: "" }).root, "inner");
    outer.commit({});
    // Git now reports another top folder for `inner` than the one it lies in, and the search for
    // submodules refuses at that mismatch.
    outer.git("-C", "inner", "config", "core.worktree", repo.root);
    await expect(wary.treeStatus(outer.root)).rejects.toThrow("Trust the folder");
    expect(sprung()).toEqual([]);
  });

  test("comes to an end where links make its submodules hold each other", async () => {
    const repo = tempRepository({ a: "1\n" });
    const head = repo.git("rev-parse", "HEAD");
    // `sub` shares the outer repository's git folder and thus its index, so it lists the same two
    // submodules as the root does.
    repo.write({ "sub/.git": "gitdir: ../.git\n" });
    for (const link of ["x", "y"]) {
      repo.git("update-index", "--add", "--cacheinfo", `160000,${head},${link}/sub`);
      // `x/sub` leads to `sub`, and `sub/x/sub` leads there again. Followed by name, the paths
      // would double at each level: 2, 4, 8 and so on. Only their real path shows that they are
      // one folder.
      symlinkSync(".", join(repo.root, link));
      symlinkSync("..", join(repo.root, "sub", link));
    }
    let runs = 0;
    const counted: ToolRunner = (tool, request) => {
      // Turns an endless search into a failure instead of a test that hangs.
      if (++runs > 100) throw new Error("This has no end.");
      return runTool(tool, request);
    };
    await expect(new GitService(counted).treeStatus(repo.root)).resolves.toBeDefined();
  });

  test("starts git for a few of its submodules at a time", async () => {
    const repo = tempRepository({ a: "1\n" });
    const head = repo.git("rev-parse", "HEAD");
    const names = Array.from({ length: 20 }, (_, at) => `sub${at}`);
    for (const name of names) repo.git("init", "-q", name);
    repo.git("update-index", "--add", ...names.flatMap((name) => ["--cacheinfo", `160000,${head},${name}`]));
    let [running, most] = [0, 0];
    const counted: ToolRunner = async (tool, request) => {
      most = Math.max(most, ++running);
      return runTool(tool, request).finally(() => running--);
    };
    await new GitService(counted).branch(repo.root);
    // Eight submodules are looked into at once, each with at most two git runs side by side, which
    // makes 16. Without batches, all 20 would start together.
    expect(most).toBeLessThan(20);
  });

  test("keeps the user's own filters; the repository's hold once vouched for", async () => {
    const repo = tempRepository({ mine: "A\n", its: "A\n", ".gitattributes": "mine filter=mine\nits filter=its\n" });
    stubEnv("GIT_CONFIG_GLOBAL", join(tempFolder(), "config"));
    repo.git("config", "--global", "filter.mine.clean", "tr a-z A-Z");
    // The repository repeats the user's own program for `mine`, which adds nothing and stays in
    // force. Only `its` is the repository's alone, so it is switched off, and "a" then differs
    // from the committed "A".
    for (const name of ["mine", "its"]) repo.git("config", `filter.${name}.clean`, "tr a-z A-Z");
    repo.write({ mine: "a\n", its: "a\n" });
    expect(await wary.read(repo.root, UNCOMMITTED, [])).toMatchObject({
      files: [{ path: "its" }],
      repo: { filtersOff: true },
    });
    const trusting = new GitService(runTool, undefined, () => "all");
    expect(await trusting.read(repo.root, UNCOMMITTED, [])).toMatchObject({ files: [], repo: { filtersOff: false } });
    repo.write({ its: "b\n" });
    // Staging runs the filter again, so the index must hold "B" while the file holds "b".
    await trusting.stage(repo.root, "its", null);
    expect(repo.git("show", ":its")).toBe("B");
  });
});

describe("changing a repository that nobody vouched for", () => {
  function hostile(settings: (trap: (name: string) => string) => Record<string, string>) {
    const { trap, sprung } = traps();
    const repo = tempRepository({ a: "1\n", ".gitattributes": "a filter=x\n" });
    repo.git("update-ref", "refs/pull/1/head", "HEAD");
    // The repository is its own remote, so the pull request ref made above can be fetched without
    // a network.
    repo.git("remote", "add", "origin", repo.root);
    repo.write({ a: "2\n", ".git/more": `[filter "x"]\nsmudge = "${trap("included")}"\n` });
    for (const hook of ["post-checkout", "post-index-change", "reference-transaction", "pre-commit", "pre-push"]) {
      // With `/dev/null` as its argument, `cat` ends at once instead of waiting for input that a
      // hook may never get.
      writeScript(repo.root, `.git/hooks/${hook}`, `${trap(hook)} /dev/null`);
    }
    for (const [key, value] of Object.entries(settings(trap))) repo.git("config", key, value);
    return { root: repo.root, sprung };
  }

  // Each sign stands for one change, in the order of the list below. A monitor can simply be
  // switched off, a filter is needed by every change, and the remote's program only by the last
  // one, which fetches. The conditional include is refused throughout, as its filter applies only
  // on the branch `tree`.
  test.each<[string, Parameters<typeof hostile>[0], string]>([
    ["hooks and a monitor", (trap) => ({ "core.fsmonitor": trap("monitor") }), "++++++++"],
    ["a filter", (trap) => ({ "filter.x.clean": trap("clean"), "filter.x.smudge": trap("smudge") }), "--------"],
    ["settings for other branches", () => ({ "includeIf.onbranch:tree.path": "more" }), "--------"],
    ["a way to its remote", (trap) => ({ "remote.origin.uploadpack": trap("fetch") }), "+++++++-"],
  ])("with %s runs none of them, and is refused where it needs them", async (_what, settings, expected) => {
    const { root, sprung } = hostile(settings);
    const changes = [
      () => wary.stage(root, "a", null),
      () => wary.unstage(root, "a", null),
      () => wary.revert(root, UNCOMMITTED, "a", null),
      () => wary.stageAll(root, UNCOMMITTED, []),
      () => createBranch(root, "topic"),
      () => switchBranch(root, "main"),
      async () => removeWorktree(root, await addWorktree(root, "tree")),
      () => checkoutPullRequest(root, "1"),
    ];
    // Any other error puts its whole message into the outcome, so a failure for the wrong reason
    // cannot pass as a refusal.
    const refused = (error: Error) => (error.message.includes("Trust the folder") ? "-" : error.message);
    let outcomes = "";
    // One after another, since all changes work on the same repository and index.
    for (const change of changes) outcomes += await change().then(() => "+", refused);
    expect([outcomes, sprung()]).toEqual([expected, []]);
  });

  test("runs its hooks once vouched for; a commit and a push are refused while it is distrusted", async () => {
    const { root, sprung } = hostile(() => ({}));
    const distrusting = new GitService(runTool, undefined, () => "none");
    await expect(distrusting.commit(root, "Message", true)).rejects.toThrow("Trust the folder");
    await expect(distrusting.push(root)).rejects.toThrow("Trust the folder");
    // Has to be checked before the branch is created, because that call springs traps in the same
    // folder.
    expect(sprung()).toEqual([]);
    await createBranch(root, "topic", () => true);
    expect(sprung()).toContain("post-checkout");
  });
});

test("looking leaves the index alone, whose lock the user's own git may need", async () => {
  const repo = tempRepository({ a: "1\n", same: "1\n" });
  repo.write({ a: "2\n" });
  // A status would normally write the new time of an unchanged file back into the index, so this
  // gives git a reason to do so.
  touch(repo, "same");
  const before = repo.read(".git/index");
  await new GitService(runTool, undefined, () => "all").read(repo.root, UNCOMMITTED, []);
  // Comparing first keeps the binary index out of the failure message.
  expect(repo.read(".git/index") === before).toBe(true);
});
