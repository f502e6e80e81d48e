/*
 * Moves sessions in and out of git worktrees, in real repositories made for each test. The tests
 * follow one worktree, named "fix", from its creation through a reopening to its removal, and look
 * at the files, at git's own view and at the requests sent to the scripted model. They also cover
 * folders linked into a worktree, and repositories whose hooks, links or filters would act when
 * one is made.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { writeFiles } from "../../../../src/testing/write-files";
import { resultOf, sessionFileOf, testRig } from "../testing/in-tests";

function git(cwd: string, ...args: string[]): string {
  // The identity and the signing switch are passed with each call, so that commits work whatever
  // the machine's git settings are.
  const user = ["-c", "user.name=T", "-c", "user.email=t@example.com", "-c", "commit.gpgsign=false"];
  return execFileSync("git", [...user, ...args], { cwd, encoding: "utf8" }).trim();
}

async function repositoryRig(settings: Record<string, unknown> = {}) {
  // `node_modules` is ignored and so not committed: a fresh worktree has `src/a.txt` but lacks
  // that folder.
  const files = { ".gitignore": "node_modules/\n", "src/a.txt": "one", "node_modules/x.js": "x" };
  const rig = await testRig({ files, settings });
  git(rig.cwd, "init", "-q");
  git(rig.cwd, "add", ".");
  git(rig.cwd, "commit", "-qm", "First");
  return { rig, worktree: join(rig.cwd, ".tolvan/worktrees/fix") };
}

test("the tools, their approvals and subagents work in the worktree until it is left, also after a reopening", async () => {
  const { rig, worktree } = await repositoryRig();
  await resultOf(rig, "enter_worktree", { name: "fix" });
  await rig.open(sessionFileOf(rig));
  // The status is set once on entering and once more when the session is reopened.
  expect(rig.user.statusChanges.filter(({ key }) => key === "worktree").map(({ text }) => text)).toEqual([
    "fix",
    "fix",
  ]);

  await resultOf(rig, "write", { path: "src/a.txt", content: "two" });
  expect(rig.toolResults().at(-1)?.details).toEqual({ pathFromSession: ".tolvan/worktrees/fix/src/a.txt" });
  rig.server.reply(toolCall("agent", { description: "Look", prompt: "Look", run_in_background: false }));
  // The subagent takes the first two replies, the command and "Seen.", and "Done." ends the main
  // turn.
  rig.server.reply(toolCall("bash", { command: "git branch --show-current" }), "Seen.", "Done.");
  await rig.session.prompt("Go");
  // The last request but one is the subagent's, and it carries the output of its command: the
  // branch of the worktree, which shows that the subagent works there too.
  expect(rig.server.requests.at(-2)?.lastText.trim()).toBe("fix");
  // An edit there is an ordinary one, though the worktree lies in a guarded folder.
  expect(rig.user.approvals).toMatchObject([{ toolName: "enter_worktree" }, { remember: { kind: "edits" } }, {}]);
  // Neither the edit nor the worktree's own folder may show up in the status of the project.
  expect(git(rig.cwd, "status", "--porcelain")).toBe("");

  await resultOf(rig, "exit_worktree");
  expect(await resultOf(rig, "read", { path: "src/a.txt" })).toBe("one");
  expect(rig.user.status("worktree")).toBeUndefined();
  // Leaving keeps the worktree, so entering by the same name finds the edit again.
  await resultOf(rig, "enter_worktree", { name: "fix" });
  expect(await resultOf(rig, "read", { path: "src/a.txt" })).toBe("two");
  // If the folder vanishes while it is in use, the tools fall back to the project.
  rmSync(worktree, { recursive: true });
  expect(await resultOf(rig, "read", { path: "src/a.txt" })).toBe("one");
});

test("a move changes nothing that was sent, and is told once more when the model no longer reads it", async () => {
  // Keeping a single token makes the compaction drop the result that told the model of the move.
  const { rig, worktree } = await repositoryRig({ compaction: { keepRecentTokens: 1 } });
  const told = () =>
    rig.server.requests.at(-1)?.messages.filter(({ text }) => text.includes("shell tools work in")) ?? [];
  await resultOf(rig, "enter_worktree", { name: "fix" });
  await resultOf(rig, "ls");
  const [before, ...after] = rig.server.requests.map(({ system, tools }) => ({ system, tools }));
  // Two tool calls make four requests. Their system prompt and tools must be identical, so the
  // move shows only in the tool's result.
  expect(after).toEqual([before, before, before]);
  expect(told()).toEqual([]);

  rig.server.reply("The gist.");
  await rig.session.compact();
  // The second pass in the worktree must add no message; the third, after its removal, must name
  // the project's folder. That makes the two messages counted at the end.
  for (const folder of [worktree, worktree, rig.cwd]) {
    if (folder === rig.cwd) rmSync(worktree, { recursive: true });
    await resultOf(rig, "ls");
    expect(told().at(-1)?.text).toContain(`\n\nYour file and shell tools work in ${folder}.`);
  }
  expect(told()).toHaveLength(2);
});

test("linked folders leave the worktree clean and removable, and the project's status as it was", async () => {
  // One entry for each case: an ignored folder, an untracked one, a tracked one, one that does not
  // exist, the parent, and the folder that holds the worktrees.
  const symlinkDirectories = ["node_modules", "data", "src", "absent", "..", ".tolvan"];
  const { rig, worktree } = await repositoryRig({
    worktree: { symlinkDirectories },
    ui: { hideBuiltinWorktreeIndicator: true },
  });
  writeFiles(rig.cwd, { "data/new.csv": "" });
  const told = await resultOf(rig, "enter_worktree", { name: "fix" });
  // The missing folder is passed over without a word, while the three that exist but cannot be
  // linked are named.
  expect(told.match(/^\S+(?= was not linked)/gm)).toEqual(["src", "..", ".tolvan"]);
  expect(rig.user.status("worktree")).toBeUndefined();
  expect(realpathSync(join(worktree, "node_modules"))).toBe(join(rig.cwd, "node_modules"));
  // The links must not appear as new files in the worktree, and `data/` must still be untracked in
  // the project.
  expect([git(worktree, "status", "--porcelain"), git(rig.cwd, "status", "--porcelain")]).toEqual(["", "?? data/"]);
  // Without `--force`, git removes only a clean worktree. The check after it shows that the
  // removal took the link and not the folder behind it.
  git(rig.cwd, "worktree", "remove", worktree);
  expect(readFileSync(join(rig.cwd, "node_modules/x.js"), "utf8")).toBe("x");
});

test("a stranger's repository gets no program run and no folder written through a worktree", async () => {
  const { rig } = await repositoryRig();
  const ran = join(rig.cwd, "ran");
  // Git would run this hook at the checkout that fills a new worktree, and the file `ran` would
  // betray it.
  writeFileSync(join(rig.cwd, ".git/hooks/post-checkout"), `#!/bin/sh\ntouch ${ran}`, { mode: 0o755 });
  const enter = (name: string) => resultOf(rig, "enter_worktree", { name });
  expect(await enter("fix")).not.toMatch(/^error/);
  expect(existsSync(ran)).toBe(false);
  // This name already exists as a link to a folder outside the project, so files written through
  // it would land there.
  symlinkSync(rig.agentDir, join(rig.cwd, ".tolvan/worktrees/out"));
  expect(await enter("out")).toMatch(/^error: A link leads/);
  expect(await enter("../up")).toMatch(/^error/);
  expect(await enter("pr-7")).toMatch(/^error: .*pull requests/);
  // A smudge filter is a command from the git configuration that runs on files as they are checked
  // out, so entering is refused until the folder is trusted.
  git(rig.cwd, "config", "filter.x.smudge", `touch ${ran}`);
  expect(await enter("other")).toMatch(/^error: .*must trust the folder/);
});
