/*
 * Runs one shared GitService against real git, in temporary repositories that each test makes for
 * itself. A test brings about a state with plain git commands, calls the service, and then checks
 * both the returned outcome and what git says about the repository. A commit or push that fails
 * comes back as a value with a kind, so it is matched rather than caught. The test's own
 * `repo.git` throws instead, which is how conflicts are confirmed.
 */
import { describe, expect, test } from "vitest";
import { writeFiles } from "../../../testing/folders";
import { addBareRemote, stubEnv, tempRepository, writeScript } from "../../../testing/git";
import { runTool } from "../tool-runner";
import { GitService } from ".";

const service = new GitService(runTool);

describe("committing", () => {
  test("asks for an identity, then commits only what it was told to", async () => {
    const repo = tempRepository({ a: "1\n" });
    // An empty name in the repository's own settings overrides one from the user's, so the test
    // does not depend on the machine.
    repo.git("config", "user.name", "");
    repo.write({ a: "2\n" });
    expect(await service.commit(repo.root, "x", true)).toMatchObject({ failure: { kind: "identity" } });
    // A name with leading dashes would be read as an option if it reached git unguarded.
    await service.setIdentity(repo.root, "--Grace", "grace@example.com");
    // The edit is only on the disk, and `false` commits just what is staged. It also shows that
    // the refused commit before it left nothing staged.
    expect(await service.commit(repo.root, "x", false)).toMatchObject({ failure: { kind: "nothing-to-commit" } });

    // "strip" would remove the subject as a comment, since it begins with "#", and the encoding
    // set next has no 漢. The message has to survive both.
    repo.git("config", "commit.cleanup", "strip");
    repo.git("config", "i18n.commitEncoding", "ISO-8859-1");
    const outcome = await service.commit(repo.root, "#12 Mend 漢\n\nBecause.", true);
    expect(outcome).toEqual({
      kind: "done",
      value: { short: repo.git("log", "-1", "--format=%h"), subject: "#12 Mend 漢" },
    });
    // Without the option, the log would be printed in the commit encoding set above.
    expect(repo.git("log", "-1", "--encoding=UTF-8", "--format=%an|%B")).toBe("--Grace|#12 Mend 漢\n\nBecause.");
  });

  test("lets a hook find its files by wildcard, and keeps what was staged when it refuses", async () => {
    const repo = tempRepository({});
    repo.git("config", "core.hooksPath", "checks");
    // `grep` succeeds when a script file is staged, and "!" turns that into a refusal with the
    // file name as output. If the hook inherited a setting that makes paths literal, "*.js" would
    // match nothing and the commit would pass.
    writeScript(repo.root, "checks/pre-commit", "! git diff --cached --name-only -- '*.js' | grep .");
    repo.write({ "bad.js": "" });
    expect(await service.commit(repo.root, "x", true)).toEqual({
      kind: "failed",
      failure: { kind: "hook", output: "bad.js" },
    });
    // Committing with `true` staged the file before the hook ran, and the refusal does not take
    // that back.
    expect(repo.git("diff", "--cached", "--name-only")).toContain("bad.js");
  });

  test("blames no hook where there is none", async () => {
    const repo = tempRepository({});
    repo.write({ a: "" });
    // Git refuses a blank message by itself, so the failure has the general kind.
    expect(await service.commit(repo.root, " ", true)).toMatchObject({ failure: { kind: "failed" } });
  });

  test("blames no hook for a signature that failed", async () => {
    const repo = tempRepository({});
    // The hook exists and passes; the commit then fails at signing, because the program `false`
    // always exits with an error. A hook's mere presence must not earn it the blame.
    writeScript(repo.root, ".git/hooks/pre-commit", "true");
    repo.git("config", "commit.gpgSign", "true");
    repo.git("config", "gpg.program", "false");
    repo.write({ a: "" });
    expect(await service.commit(repo.root, "x", true)).toMatchObject({ failure: { kind: "failed" } });
  });

  test("passes on git's advice for a repository of another owner", async () => {
    const repo = tempRepository({});
    // Git's own test switch, which makes it treat the repository as somebody else's.
    stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
    const advice = expect.stringContaining("safe.directory");
    // Reading reports git's text as a refusal, committing as the output of a failure.
    expect(await service.read(repo.root, { kind: "staged" }, [])).toMatchObject({ refusal: advice });
    expect(await service.commit(repo.root, "x", true)).toMatchObject({ failure: { output: advice } });
  });

  test("keeps the words of a commit that is picked, and tells that others are still to come", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.git("switch", "-q", "-c", "side");
    repo.commit({ a: "2\n" }, "#7 First\n\nIts reason.");
    repo.commit({ b: "2\n" }, "Second");
    repo.git("switch", "-q", "main");
    repo.commit({ a: "3\n" });
    repo.git("cherry-pick", "-n", "side");
    // With "-n" the pick is applied but none is left under way, so no message is offered.
    expect(await service.preparedMessage(repo.root)).toBeNull();
    repo.git("reset", "-q", "--hard");
    const state = () => service.read(repo.root, { kind: "staged" }, []);
    for (const command of ["cherry-pick", "revert"] as const) {
      // With "scissors" git puts a cut line and its list of conflicts below the message; neither
      // may come through.
      if (command === "revert") repo.git("config", "commit.cleanup", "scissors");
      // Two commits are named and the first meets a conflict in `a`, so the second is still
      // waiting when git stops.
      expect(() => repo.git(command, "side~1", "side")).toThrow();
      repo.write({ a: `${command}\n` });
      await service.stage(repo.root, "a", null);
      const message = (await service.preparedMessage(repo.root)) ?? "";
      // The line that begins with "#7" has to be kept, although git's comments begin with the same
      // character.
      expect(message).toMatch(
        command === "revert" ? /^Revert "#7 First"\n\nThis reverts commit \w+\.$/ : /^#7 First\n\nIts reason\.$/,
      );
      expect((await service.commit(repo.root, message, false)).kind).toBe("done");
      // The first commit is made, but the second is still to come, so the operation counts as
      // under way until "--quit" forgets it.
      expect(await state()).toMatchObject({ repo: { operation: command } });
      repo.git(command, "--quit");
      expect(await state()).toMatchObject({ repo: { operation: null } });
    }
    // The patch changes `a` from 1 to 2, but the file now holds the text written for the revert,
    // so `am` stops halfway.
    writeFiles(repo.root, { patch: repo.git("format-patch", "-1", "--stdout", "side~1") });
    expect(() => repo.git("am", "patch")).toThrow("does not apply");
    expect(await state()).toMatchObject({ repo: { operation: "am" } });
  });

  test("has no message ready for a fixup that met a conflict", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.commit({ a: "2\n" }, "First");
    repo.commit({ a: "3\n" }, "Second");
    repo.commit({ a: "4\n" }, "fixup! First");
    // Autosquash moves the fixup right behind "First". There `a` is 2, while the fixup expects 3,
    // so it conflicts. The editor `true` accepts the list of steps unchanged.
    expect(() => repo.git("-c", "sequence.editor=true", "rebase", "-i", "--autosquash", "HEAD~3")).toThrow();
    // "fixup! First" is an instruction to the rebase, not a message to commit with.
    expect(await service.preparedMessage(repo.root)).toBeNull();
  });

  test("describes the change for a message, with new files only when they will be committed", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.write({ a: "2\n", fresh: "x\ny\n" });
    repo.git("add", "a");
    const staged = await service.changeForMessage(repo.root, false);
    // One line deleted and one added make the 2 in the statistics.
    expect(staged).toMatchObject({ recent: ["Start"], stat: expect.stringMatching(/^a \| 2/) });
    // The staged part stays the same and the new file is appended. Its final line break leaves an
    // empty last piece, hence the lone "+".
    expect((await service.changeForMessage(repo.root, true)).diff).toBe(
      `${staged.diff}diff --git a/fresh b/fresh\nnew file\n+x\n+y\n+\n`,
    );
    repo.write({ fresh: "x".repeat(30_000) });
    // Starts at the last character that is kept: the diff is cut after 20,000 characters and then
    // marked.
    expect((await service.changeForMessage(repo.root, true)).diff.slice(19_999)).toBe("x\n[truncated]");
  });
});

describe("pushing", () => {
  test("sets the upstream at the first push and reports a refusal", async () => {
    const repo = tempRepository({ a: "1\n" });
    expect(await service.push(repo.root)).toMatchObject({ failure: { kind: "no-remote" } });
    const remote = addBareRemote(repo, "hub");
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "hub/main" } });
    // The amended commit replaces the one already pushed, so the branch is one ahead and also
    // lacks the remote's commit.
    repo.git("commit", "--amend", "-m", "Rewritten");
    expect(await service.read(repo.root, { kind: "staged" }, [])).toMatchObject({
      repo: { pushTo: "hub/main", ahead: 1 },
    });
    // The remote holds only the user's own earlier commit, which is told apart from work by
    // others.
    expect(await service.push(repo.root)).toMatchObject({ failure: { kind: "rewritten" } });
    const other = tempRepository();
    other.git("pull", "-q", remote, "main");
    other.commit({ b: "" }, "By someone else");
    other.git("push", "-q", remote, "main");
    // The remote now has a commit that this repository has not fetched.
    expect(await service.push(repo.root)).toMatchObject({ failure: { kind: "rejected" } });
    repo.git("fetch", "-q", "hub");
    // After the fetch the other commit is known here, but it is still someone else's, so the kind
    // stays "rejected" and does not become "rewritten".
    expect(await service.push(repo.root)).toMatchObject({ failure: { kind: "rejected" } });
    repo.git("switch", "--detach");
    expect(await service.push(repo.root)).toMatchObject({ failure: { kind: "detached" } });
  });

  test("names the branch that it really went to, and a server's own reason", async () => {
    const repo = tempRepository({ a: "1\n" });
    const remote = addBareRemote(repo);
    const state = () => service.read(repo.root, { kind: "staged" }, []);
    repo.git("push", "-q", "origin", "main");
    // With "current" a push goes to the branch's own name, although the upstream is origin/main.
    // `ahead` is null until that branch exists on the remote.
    repo.git("config", "push.default", "current");
    repo.git("switch", "-c", "feat", "origin/main");
    repo.commit({ a: "2\n" });
    expect(await state()).toMatchObject({ repo: { pushTo: "origin/feat", ahead: null } });
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "origin/feat" } });
    expect(await state()).toMatchObject({ repo: { ahead: 0 } });

    // The server's hook prints its reason and refuses; the reason has to reach the output.
    writeScript(remote, "hooks/pre-receive", "echo Protected; exit 1");
    repo.commit({ a: "3\n" });
    expect(await service.push(repo.root)).toMatchObject({
      failure: { kind: "failed", output: expect.stringContaining("Protected") },
    });
  });

  test("a branch made from the remote's main goes to one of its own, and others' refusals are not its own", async () => {
    const repo = tempRepository({ a: "1\n" });
    const remote = addBareRemote(repo);
    const state = () => service.read(repo.root, { kind: "staged" }, []);
    repo.git("push", "-q", "origin", "main");
    repo.git("switch", "-q", "-c", "feat", "origin/main");
    repo.commit({ a: "2\n" });
    expect(await state()).toMatchObject({ repo: { pushTo: "origin/feat", ahead: null } });
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "origin/feat" } });
    expect(await state()).toMatchObject({ repo: { pushTo: "origin/feat", ahead: 0 } });
    // The push went to origin/feat but left the upstream as it was.
    expect(repo.git("rev-parse", "--abbrev-ref", "@{upstream}")).toBe("origin/main");

    // The upstream is now a local branch, which names no remote to push to; origin is used all the
    // same.
    repo.git("switch", "-q", "-c", "local", "--track", "main");
    expect(await state()).toMatchObject({ repo: { pushTo: "origin/local", ahead: null } });
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "origin/local" } });
    // Taken literally, "upstream" would mean the local `main` here. The push still goes to
    // origin/local.
    repo.git("config", "push.default", "upstream");
    repo.commit({ a: "2\n" });
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "origin/local" } });
    expect(await state()).toMatchObject({ repo: { pushTo: "origin/local", ahead: 0 } });
    repo.git("switch", "-q", "feat");

    repo.git("config", "push.default", "matching");
    // Gives `main` a commit without a parent, which the remote would refuse. "matching" would push
    // it along with `feat`, and that refusal must not make this push a failure.
    repo.git("branch", "-f", "main", repo.git("commit-tree", "-m", "Rewritten", "HEAD^{tree}"));
    repo.commit({ a: "3\n" });
    expect((await service.push(repo.root)).kind).toBe("done");

    // The refspec sends the commit to a ref outside the branches, so the check below looks under
    // refs/for.
    repo.git("config", "remote.origin.push", "HEAD:refs/for/main");
    repo.commit({ a: "4\n" });
    expect((await service.push(repo.root)).kind).toBe("done");
    expect(repo.git("-C", remote, "for-each-ref", "--format=%(refname) %(contents:subject)", "refs/for")).toBe(
      "refs/for/main Change",
    );
  });

  test("whatever the settings say, the branch goes and no other goes with it", async () => {
    const repo = tempRepository({ a: "1\n" });
    const [remote, fork] = [addBareRemote(repo), addBareRemote(repo, "fork")];
    const push = () => service.push(repo.root);
    repo.git("push", "-q", "origin", "main");
    repo.git("push", "-q", "fork", "main");
    // This commit stays on the local `main`. Under "matching" it could slip out with another
    // branch, which the lists at the end would show.
    repo.commit({ a: "2\n" }, "Not yet");
    for (const setting of ["matching", "nothing", "simple"]) {
      repo.git("config", "push.default", setting);
      repo.git("switch", "-q", "-c", setting, "origin/main");
      expect(await push()).toEqual({ kind: "done", value: { pushedTo: `origin/${setting}` } });
    }
    // The pattern maps `simple` to ada/simple, and the outcome has to name the mapped branch.
    repo.git("config", "remote.origin.push", "refs/heads/*:refs/heads/ada/*");
    expect(await push()).toEqual({ kind: "done", value: { pushedTo: "origin/ada/simple" } });
    repo.git("config", "push.default", "upstream");
    // The refspec belongs to origin, so it does not apply to the fork, and the branch keeps its
    // plain name there.
    repo.git("config", "remote.pushDefault", "fork");
    repo.commit({ a: "3\n" });
    expect(await push()).toEqual({ kind: "done", value: { pushedTo: "fork/simple" } });

    const branches = (folder: string) =>
      repo.git("-C", folder, "for-each-ref", "--format=%(refname:lstrip=2) %(subject)");
    // `main` still reads "Start" on both remotes, so "Not yet" went nowhere, and each push added
    // just the branch it was for.
    expect(branches(remote)).toBe("ada/simple Start\nmain Start\nmatching Start\nnothing Start\nsimple Start");
    expect(branches(fork)).toBe("main Start\nsimple Change");
  });

  test("a new branch goes to the user's fork where the settings name one", async () => {
    const repo = tempRepository({ a: "1\n" });
    addBareRemote(repo);
    addBareRemote(repo, "fork");
    repo.git("config", "remote.pushDefault", "fork");
    const state = () => service.read(repo.root, { kind: "staged" }, []);
    // The target is known before the first push, from the settings alone.
    expect(await state()).toMatchObject({ repo: { pushTo: "fork/main" } });
    expect(await service.push(repo.root)).toEqual({ kind: "done", value: { pushedTo: "fork/main" } });
    expect(await state()).toMatchObject({ repo: { pushTo: "fork/main", ahead: 0 } });
  });

  test("tells a remote that git did not get through to", async () => {
    const repo = tempRepository({ a: "1\n" });
    // Nothing is expected to listen on port 1 of the machine itself, so the connection fails
    // without a network.
    repo.git("remote", "add", "origin", "http://127.0.0.1:1/app");
    expect(await service.push(repo.root)).toMatchObject({
      failure: { kind: "unreached", output: expect.stringContaining("Failed to connect") },
    });
  });

  test("never forces because of a branch's name", async () => {
    const repo = tempRepository({ a: "1\n" });
    const remote = addBareRemote(repo);
    repo.git("push", "-q", "origin", "main");
    repo.git("commit", "--amend", "-m", "Rewritten");
    // In a refspec a leading "+" means force. Passed on as it is, this name would overwrite the
    // remote's `main` with the amended commit.
    repo.git("switch", "-c", "+main");
    expect((await service.push(repo.root)).kind).toBe("done");
    // The remote's `main` still has its first commit, so nothing was forced.
    expect(repo.git("-C", remote, "log", "--format=%s", "main")).toBe("Start");
  });
});
