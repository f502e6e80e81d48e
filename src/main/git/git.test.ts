import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { describe, expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { addBareRemote, tempRepository, writeScript } from "../../testing/git";
import {
  addWorktree,
  checkoutPullRequest,
  createBranch,
  NO_WORKSPACE_GIT,
  pullRequestCheckout,
  readWorkspaceGit,
  readWorktrees,
  removeWorktree,
  switchBranch,
} from "./git";

describe("branches", () => {
  test("are none outside a repository and before its first commit", async () => {
    expect(await readWorkspaceGit(tempFolder())).toEqual(NO_WORKSPACE_GIT);
    expect(await readWorkspaceGit(tempRepository().root)).toEqual(NO_WORKSPACE_GIT);
    expect(await readWorktrees(tempFolder())).toEqual({ root: null, worktrees: [] });
  });

  test("can all be switched to, whatever their names", async () => {
    const repo = tempRepository({});
    for (const name of ["fix/#123", "v1", "修复"]) repo.git("branch", name);
    repo.git("tag", "v1");
    for (const name of (await readWorkspaceGit(repo.root)).branches) {
      await switchBranch(repo.root, name);
      expect([repo.git("branch", "--show-current"), (await readWorkspaceGit(repo.root)).branch]).toEqual([name, name]);
    }
    await expect(switchBranch(repo.root, "@{-1}")).rejects.toThrow("There is no branch");
  });

  test("are made and switched, but never over uncommitted work", async () => {
    const repo = tempRepository({ a: "1\n" });
    await createBranch(repo.root, "topic/x");
    repo.commit({ a: "2\n" });
    repo.write({ a: "3\n" });
    await expect(switchBranch(repo.root, "main")).rejects.toThrow("would be overwritten");
    expect(await readWorkspaceGit(repo.root)).toEqual({
      branch: "topic/x",
      branches: ["main", "topic/x"],
      worktrees: [],
    });
    repo.git("switch", "--detach");
    expect((await readWorkspaceGit(repo.root)).branch).toBe(repo.git("rev-parse", "--short", "HEAD"));
    repo.commit({ a: "4\n" });
    await expect(switchBranch(repo.root, "main")).rejects.toThrow("would be left behind");
    await createBranch(repo.root, "kept");
    await switchBranch(repo.root, "main");

    // Someone else's commit that was only looked at.
    repo.git("checkout", "-q", repo.git("commit-tree", "-m", "Fetched", "HEAD^{tree}"));
    await switchBranch(repo.root, "main");
  });
});

test("a checkout has succeeded when only its hook fails, and can be tried again when it has not", async () => {
  const { root, git } = tempRepository({ a: "1\n", ".gitattributes": "a filter=large" });
  writeScript(root, ".git/hooks/post-checkout", "exit 2");
  const vouchedFor = () => true;
  await createBranch(root, "x", vouchedFor);
  await expect(createBranch(root, "x", vouchedFor)).rejects.toThrow("already exists");
  await switchBranch(root, "main", vouchedFor);
  expect(git("branch", "--show-current")).toBe("main");

  git("config", "filter.large.required", "true");
  git("config", "filter.large.smudge", "false");
  await expect(addWorktree(root, "y", vouchedFor)).rejects.toThrow("smudge filter");
  git("config", "filter.large.smudge", "cat");
  expect(existsSync(join(await addWorktree(root, "y", vouchedFor), "a"))).toBe(true);
});

describe("worktrees", () => {
  test("stay out of the project's changes", async () => {
    const repo = tempRepository({ "app [1]/a": "1\n" });
    repo.write({ ".git/info/exclude": "mine" });
    const project = join(repo.root, "app [1]");
    const path = await addWorktree(project, "one");
    await addWorktree(project, "two");
    expect(repo.git("status", "--porcelain")).toBe("");
    expect(repo.read(".git/info/exclude")).toBe("mine\n/app \\[1]/.tolvan/worktrees/\n");
    await expect(addWorktree(project, "one")).rejects.toThrow(`${path} already exists.`);
    expect((await readWorkspaceGit(path)).worktrees.map(({ branch }) => branch)).toEqual(["main", "two"]);
  });

  test.each([".tolvan", ".tolvan/worktrees"])("are not made where the link %s would put them", async (link) => {
    const [repo, usersExtensions] = [tempRepository({ "index.ts": "" }), tempFolder()];
    addBareRemote(repo);
    repo.git("push", "origin", "HEAD:refs/pull/7/head");
    mkdirSync(dirname(join(repo.root, link)), { recursive: true });
    symlinkSync(usersExtensions, join(repo.root, link));
    await expect(addWorktree(repo.root, "x")).rejects.toThrow("A link leads .tolvan/worktrees/x elsewhere");
    await expect(checkoutPullRequest(repo.root, "7")).rejects.toThrow("A link leads .tolvan/worktrees/pr-7 elsewhere");
    expect(readdirSync(usersExtensions)).toEqual([]);
  });

  test("are listed while their folder exists, and removed only without changes", async () => {
    const { root, git } = tempRepository({ a: "1\n" });
    const path = await addWorktree(root, "busy");
    rmSync(await addWorktree(root, "gone"), { recursive: true });
    writeFiles(path, { a: "2\n", b: "" });
    expect(await readWorktrees(root)).toEqual({
      root,
      worktrees: [{ path, name: "busy", branch: "busy", changes: 2 }],
    });
    await expect(removeWorktree(root, path)).rejects.toThrow("modified or untracked");
    await expect(removeWorktree(root, root)).rejects.toThrow("is not a worktree of");
    git("-C", path, "stash", "-u");
    git("-C", path, "switch", "-q", "--detach");
    git("-C", path, "commit", "-q", "--allow-empty", "-m", "On no branch");
    await expect(removeWorktree(root, path)).rejects.toThrow("would be left behind");
    git("-C", path, "branch", "kept");
    await removeWorktree(root, path);
    expect([existsSync(path), git("branch", "--list", "busy").trim()]).toEqual([false, "busy"]);
  });

  test("are not removed with new files that the user's settings hide", async () => {
    const { root, git } = tempRepository({ a: "1\n" });
    git("config", "status.showUntrackedFiles", "no");
    const path = await addWorktree(root, "busy");
    writeFiles(path, { work: "" });
    expect((await readWorktrees(root)).worktrees).toMatchObject([{ changes: 1 }]);
    await expect(removeWorktree(root, path)).rejects.toThrow("modified or untracked");
  });
});

describe("a pull request's checkout", () => {
  function withPullRequest() {
    const repo = tempRepository({ a: "1\n" });
    addBareRemote(repo);
    const propose = (text: string) => {
      repo.commit({ a: text });
      repo.git("push", "-qf", "origin", "HEAD:refs/pull/42/head");
      repo.git("reset", "--hard", "HEAD^");
    };
    propose("proposed\n");
    return { ...repo, propose };
  }

  test("runs no hook among the other person's files", async () => {
    const repo = withPullRequest();
    writeScript(repo.root, ".git/hooks/post-checkout", "touch installed");
    expect(existsSync(join(await checkoutPullRequest(repo.root, "42"), "installed"))).toBe(false);
  });

  test("follows a rewritten pull request, but not at the cost of the user's own commits", async () => {
    const repo = withPullRequest();
    await removeWorktree(repo.root, await checkoutPullRequest(repo.root, "42"));
    repo.propose("rewritten\n");
    const path = await checkoutPullRequest(repo.root, "42");
    expect(repo.git("show", "pr-42:a")).toBe("rewritten");

    repo.git("-C", path, "commit", "--allow-empty", "-m", "Mine");
    await removeWorktree(repo.root, path);
    await expect(checkoutPullRequest(repo.root, "42")).rejects.toThrow("commits of your own");
    repo.git("push", "-q", "origin", "pr-42:refs/pull/42/head");
    expect(await checkoutPullRequest(repo.root, "42")).toBe(path);
  });

  test("is made only from a pull request of this project", async () => {
    const repo = withPullRequest();
    const path = await checkoutPullRequest(repo.root, " #42 ");
    expect([pullRequestCheckout(path), pullRequestCheckout(repo.root)]).toEqual([path, null]);
    expect([repo.read(".tolvan/worktrees/pr-42/a"), repo.git("status", "--porcelain")]).toEqual(["proposed\n", ""]);

    for (const origin of ["git@work:Acme/app.git", "https://example.com/acme/app/", "ssh://git@example.com/acme/app"]) {
      repo.git("remote", "set-url", "origin", origin);
      expect(await checkoutPullRequest(repo.root, "https://example.com/acme/App/pull/42/files")).toBe(path);
      await expect(checkoutPullRequest(repo.root, "example.com/other/app/pull/42")).rejects.toThrow("other/app");
    }
    await expect(checkoutPullRequest(repo.root, "42x")).rejects.toThrow('"42x" is not a pull request number or URL.');
  });
});
