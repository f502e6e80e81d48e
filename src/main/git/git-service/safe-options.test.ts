import { readdirSync, rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { stubEnv, type TestRepository, tempRepository, writeScript } from "../../../testing/git";
import { readWorktrees } from "../git";
import { runTool } from "../tool-runner";
import { GitService } from ".";

const UNCOMMITTED = { kind: "uncommitted" } as const;
const wary = new GitService(runTool);

/** Commands that leave their name behind when they run. */
function traps() {
  const folder = tempFolder();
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
    repo.commit({});
    repo.git("worktree", "add", "-q", join(tempFolder(), "other"));
    repo.write({ a: "2\n", "inner/b": "2\n", ".git/more": `[filter "y.z"]\nprocess = "${trap("process")}"\n` });
    touch(repo, "same");
    writeScript(repo.root, ".git/hooks/post-index-change", trap("hook"));
    inner("config", "filter.deep.clean", trap("inner-filter"));
    inner("config", "diff.deep.textconv", trap("inner-textconv"));
    for (const key of ["core.fsmonitor", "filter.x.clean", "diff.x.textconv", "diff.external"]) {
      repo.git("config", key, trap(key));
    }
    repo.git("config", "filter.x.required", "true");
    repo.git("config", "diff.submodule", "diff");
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
    stubEnv("GIT_NO_LAZY_FETCH", "0");
    rmSync(join(repo.root, ".git/objects", repo.git("rev-parse", "HEAD:a").replace(/^../, "$&/")));
    repo.write({ a: "2\n" });
    repo.git("remote", "add", "origin", repo.root);
    repo.git("config", "remote.origin.promisor", "true");
    repo.git("config", "remote.origin.uploadpack", trap("fetch"));
    await expect(wary.diff(repo.root, UNCOMMITTED, "a")).rejects.toThrow();
    expect(sprung()).toEqual([]);
  });

  test("is refused where a program cannot be switched off", async () => {
    const { trap, sprung } = traps();
    const repo = tempRepository({ a: "1\n", ".gitattributes": "a filter=x=y\n" });
    touch(repo, "a");
    repo.git("config", "filter.x=y.clean", trap("filter"));
    await expect(wary.read(repo.root, UNCOMMITTED, [])).rejects.toThrow("Trust the folder");

    const outer = tempRepository();
    outer.git("clone", "-q", tempRepository({ b: "" }).root, "inner");
    outer.commit({});
    outer.git("-C", "inner", "config", "core.worktree", repo.root);
    await expect(wary.treeStatus(outer.root)).rejects.toThrow("Trust the folder");
    expect(sprung()).toEqual([]);
  });

  test("keeps the user's own filters; the repository's hold once vouched for, and for what is staged", async () => {
    const repo = tempRepository({ mine: "A\n", its: "A\n", ".gitattributes": "mine filter=mine\nits filter=its\n" });
    stubEnv("GIT_CONFIG_GLOBAL", join(tempFolder(), "config"));
    repo.git("config", "--global", "filter.mine.clean", "tr a-z A-Z");
    for (const name of ["mine", "its"]) repo.git("config", `filter.${name}.clean`, "tr a-z A-Z");
    repo.write({ mine: "a\n", its: "a\n" });
    expect(await wary.read(repo.root, UNCOMMITTED, [])).toMatchObject({
      files: [{ path: "its" }],
      repo: { filtersOff: true },
    });
    const trusting = new GitService(runTool, undefined, () => true);
    expect(await trusting.read(repo.root, UNCOMMITTED, [])).toMatchObject({ files: [], repo: { filtersOff: false } });
    repo.write({ its: "b\n" });
    await wary.stage(repo.root, "its", null);
    expect(repo.git("show", ":its")).toBe("B");
  });
});

test("looking leaves the index alone, whose lock the user's own git may need", async () => {
  const repo = tempRepository({ a: "1\n", same: "1\n" });
  repo.write({ a: "2\n" });
  touch(repo, "same");
  const before = repo.read(".git/index");
  await new GitService(runTool, undefined, () => true).read(repo.root, UNCOMMITTED, []);
  expect(repo.read(".git/index") === before).toBe(true);
});
