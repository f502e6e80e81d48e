// Git through the running application: a real window's requests, a real repository, a scripted model.
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test, vi } from "vitest";
import { writeScript } from "../src/testing/git";
import { openApp } from "../src/testing/open-app";

/**
 * What the scripted gh prints for each call. The test looks only at the number, but the answer has
 * the shape of a whole pull request.
 */
const PULL_REQUEST = {
  number: 3,
  title: "T",
  url: "u",
  state: "OPEN",
  isDraft: false,
  latestReviews: [],
  statusCheckRollup: [],
};

test("the agent's change is reviewed, committed with a drafted message, pushed and proposed", async () => {
  // Git's own choice depends on its version.
  const app = await openApp({ files: { ".gitconfig": "[init]\ndefaultBranch = master\n" } });
  const { workspaceId, folder } = await app.addProject();
  // With "yolo" the agent writes its file without asking, so the test needs no step that answers
  // an approval.
  const sessionId = await app.createSession(workspaceId, "yolo");
  const read = (kind: "last-turn" | "uncommitted" | "staged") =>
    app.request("git.read", { sessionId, scope: { kind } });
  app.server.reply(toolCall("write", { path: "a.txt", content: "one\n" }), "Done.");
  await app.request("session.prompt", { sessionId, text: "Write it.", images: [] });
  // The folder is not a repository yet, so the change is known from the session's turns, which the
  // kind "turns" says.
  await expect
    .poll(() => read("uncommitted"))
    .toMatchObject({ kind: "turns", files: [{ path: "a.txt", status: "added" }] });

  await app.request("git.init", { sessionId });
  await app.request("git.setIdentity", { sessionId, name: "Ada", email: "ada@example.com" });
  await app.request("git.stageAll", { sessionId, scope: { kind: "last-turn" } });
  // Opening a comparison settles its source, and the request after it names only the path. Staging
  // is known to Git alone, so the session's comparison has null there.
  for (const source of [{ kind: "git", scope: { kind: "staged" } }, { kind: "session" }] as const) {
    await app.request("files.openComparison", { sessionId, path: "a.txt", source });
    expect(await app.request("files.comparison", { sessionId, path: "a.txt" })).toMatchObject({
      file: { status: "added", staged: source.kind === "git" ? "all" : null },
      diff: { hunks: [{ lines: [{ kind: "add", text: "one" }] }] },
    });
  }

  const draft = () => app.request("git.draftMessage", { sessionId, includeUnstaged: false });
  // Three replies serve four drafts, because the one that runs out of time uses none up. An empty
  // fence counts as no message, the 401 is passed on, and the last reply yields "Add a" without
  // its fence.
  app.server.reply("```\n```", { error: { status: 401 } }, "```text\nAdd a\n```");
  await expect(draft()).rejects.toThrow("The model wrote no commit message.");
  await expect(draft()).rejects.toThrow("401");
  // The mocked limit is a signal that has already been aborted, so the draft times out at once. It
  // has to be restored before the next draft, which would fail in the same way.
  const limit = vi.spyOn(AbortSignal, "timeout").mockReturnValue(AbortSignal.abort());
  await expect(draft()).rejects.toThrow("did not finish in time");
  limit.mockRestore();
  const message = await draft();
  expect(app.server.requests.at(-1)?.lastText).toMatch(
    /^Recent commit subjects:\n\(none\)\n\nFiles:\na\.txt.*\+one\n\n<\/diff>$/s,
  );
  expect(await app.request("git.commit", { sessionId, message, includeUnstaged: false })).toMatchObject({
    value: { subject: "Add a" },
  });
  // The commit empties the uncommitted changes, but the last turn still lists its file: it is
  // about what the agent did, not about what Git has left to commit.
  expect(await read("last-turn")).toMatchObject({
    repo: { counts: { lastTurn: 1, uncommitted: 0 } },
    files: [{ path: "a.txt" }],
  });

  const remote = join(app.home, "remote.git");
  execFileSync("git", ["init", "-q", "--bare", remote]);
  // Git would read an address that starts with a dash as an option, so it is refused before Git is
  // run.
  await expect(app.request("git.addRemote", { sessionId, name: "origin", url: "--mirror" })).rejects.toThrow(
    "Invalid params",
  );
  await app.request("git.addRemote", { sessionId, name: "origin", url: remote });
  await app.request("workspace.createBranch", { workspaceId, name: "topic" });
  expect(await app.request("git.push", { sessionId })).toEqual({ kind: "done", value: { pushedTo: "origin/topic" } });

  // The script notes its arguments in a file beside the project folder, relative to where it is
  // run, and answers with the JSON above.
  writeScript(app.home, "bin/gh", `echo "$*" >> ../calls; echo '${JSON.stringify(PULL_REQUEST)}'`);
  // Put in front, the scripted gh is found before one that is installed on the machine.
  process.env["PATH"] = `${join(app.home, "bin")}:${process.env["PATH"]}`;
  expect(await app.request("git.createPullRequest", { sessionId })).toMatchObject({ value: { number: 3 } });
  expect(readFileSync(join(folder, "../calls"), "utf8")).toContain("pr create --fill --head topic --base master");

  writeScript(folder, ".git/hooks/pre-commit", "seq 9999; exit 1");
  writeFileSync(join(folder, "a.txt"), "two\n");
  const refused = await app.request("git.commit", { sessionId, message, includeUnstaged: true });
  const output = refused.kind === "failed" && "output" in refused.failure ? refused.failure.output : "";
  // The hook prints 18 + 270 + 3,600 + 45,000 = 48,888 characters. Without the last line break
  // that is 48,887, and leaving out 28,887 keeps the final 20,000, so the end of the output
  // survives.
  expect(output).toMatch(/^\(28887 characters before this are left out\.\)\n.*\n9999$/s);
});

test("a folder's branch stays while an agent works there", async () => {
  const app = await openApp({ files: { ".gitconfig": "[user]\nname = Ada\nemail = ada@example.com\n" } });
  const { workspaceId, folder } = await app.addProject();
  // A branch needs a commit to point at, so an empty one is made first, under the name from the
  // home folder's .gitconfig.
  const script = "git init -q && git commit -q --allow-empty -m Start && git branch other";
  execFileSync("sh", ["-c", script], { cwd: folder });
  const sessionId = await app.createSession(workspaceId);
  const [hold, subagent] = [createHold(), createHold()];
  // The subagent's conversation begins with its own prompt, "Look", so its requests are told apart
  // by their first text. For others the function returns undefined, and the queued replies answer.
  app.server.respond(({ firstText }) => (firstText === "Look" ? { text: "Seen.", hold: subagent } : undefined));
  const look = toolCall("agent", { description: "Look", prompt: "Look" });
  app.server.reply({ ...look, hold }, "It looks.", "It has looked.");
  await app.request("session.prompt", { sessionId, text: "Start", images: [] });
  await hold.reached;
  const change = () => app.request("workspace.switchBranch", { workspaceId, branch: "other" });
  await expect(change()).rejects.toThrow("An agent is at work");
  hold.release();
  await subagent.reached;
  // The session itself is at rest here while its subagent is still held, so the refusal that
  // follows is due to the subagent alone.
  await expect.poll(async () => (await app.session(sessionId)).running).toBe(false);
  await expect(change()).rejects.toThrow("An agent is at work");
  subagent.release();
  // A refusal becomes null, which does not match, so the poll tries again until the subagent's end
  // has been taken in.
  await expect.poll(() => change().catch(() => null)).toMatchObject({ branch: "other" });
});

test("a worktree is not removed while a session lies in it", async () => {
  const app = await openApp({ files: { ".gitconfig": "[user]\nname = Ada\nemail = ada@example.com\n" } });
  const { workspaceId, folder } = await app.addProject();
  execFileSync("sh", ["-c", "git init -q && git commit -q --allow-empty -m Start"], { cwd: folder });
  const { sessionId } = await app.request("session.create", {
    workspaceId,
    location: { kind: "new-worktree", name: "side" },
    model: null,
    approval: { tier: null, plan: false },
  });
  const path = join(folder, ".tolvan/worktrees/side");
  expect(await app.request("session.branch", { sessionId })).toBe("side");
  expect((await app.request("settings.worktrees", { folder })).worktrees).toMatchObject([{ path, sessionId }]);
  await expect(app.request("settings.worktrees", { folder: app.home })).rejects.toThrow("is not a workspace folder.");
  await expect(app.request("settings.removeWorktree", { folder, path })).rejects.toThrow(`A session runs in ${path};`);
  // Deleting the session is what frees the worktree: the same removal that was refused above now
  // succeeds.
  await app.request("session.delete", { sessionId });
  await app.request("settings.removeWorktree", { folder, path });
  expect(existsSync(path)).toBe(false);
});
