// The "other machine" of these tests is a second folder, reached by this computer's own tools, files and shell.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, type Reply, toolCall } from "@tolvan-ai/ai/testing";
import { createReadToolDefinition, createWriteToolDefinition, type ExtensionFactory } from "@tolvan-ai/cli";
import { expect, test } from "vitest";
import { applySideTaskEvent } from "../../../shared/session";
import { tempFolder, writeFiles } from "../../../testing/folders";
import { designWriter, hostProject, textsOf, WORKSPACE } from "../../../testing/host-project";
import { followStream } from "../../../testing/stream-follower";
import { localDesignFolder } from "../../design/design-folder";
import { FileService } from "../../files/file-service";
import { GitService } from "../../git/git-service";
import { runTool } from "../../git/tool-runner";
import { spawnPty } from "../../terminal/terminal-service";
import type { RemoteTarget } from ".";

/**
 * Sets up two folders that hold files of the same names with different contents, so what a test
 * reads tells which side it came from. In the result, `remote.folder` is the machine's and
 * `folder` is the local project's. `changes` is spread last, so a test can replace any part of the
 * machine, for example with one that fails.
 */
async function remoteHost(changes: Partial<RemoteTarget> = {}, extension?: ExtensionFactory) {
  const folder = tempFolder({ "AGENTS.md": "Rules of the server.", "a.txt": "over there" });
  const remote: RemoteTarget = {
    name: "atlas",
    folder,
    sessionDir: tempFolder(),
    tools: [createReadToolDefinition(folder), createWriteToolDefinition(folder)],
    // Changes the event's options in place, so the system prompt names the machine's folder as the
    // working folder.
    extension: (api) =>
      api.on("before_agent_start", (event) => void Object.assign(event.systemPromptOptions, { cwd: folder })),
    files: new FileService({
      cwd: () => folder,
      treeStatus: async () => null,
      search: async () => [],
      onChange() {},
    }),
    designFolder: localDesignFolder(() => folder),
    git: new GitService(runTool),
    spawn: spawnPty,
    isConnected: () => true,
    loginShell: async () => "/bin/sh",
    // Reads the file when it is asked for, not when the machine is set up.
    contextFiles: async () => [
      { path: join(folder, "AGENTS.md"), content: readFileSync(join(folder, "AGENTS.md"), "utf8") },
    ],
    ...changes,
  };
  const files = { "AGENTS.md": "Rules of the stand-in.", "a.txt": "over here" };
  return {
    remote,
    ...(await hostProject({
      files,
      settings: { approvalMode: "auto-edit" },
      options: { remote: () => remote },
      ...(extension && { extension }),
    })),
  };
}

test("works on the machine's folder with its instructions, and is never trusted", async () => {
  const { host, server, remote, folder, agentDir, create } = await remoteHost();
  writeFiles(agentDir, { "AGENTS.md": "Rules of the user." });
  // The refusal comes from `create` itself, before there is a session.
  await expect(host.create(WORKSPACE, folder, null, { tier: "yolo", plan: false })).rejects.toThrow(
    "trusted projects only",
  );
  const { session, say } = await create();
  // Nothing watches the machine's folder.
  const pane = followStream(session.files.stream, (watched) => watched);
  const snapshot = await say("Write", toolCall("write", { path: "b.txt", content: "new" }), "Done.");
  // The write that has just happened brings no event; the reset is the one that following the
  // stream begins with.
  expect(pane.events).toEqual([{ kind: "reset" }]);

  // The same relative path is looked up on both sides: the file must be on the machine and not in
  // the local folder.
  expect([remote.folder, folder].map((place) => existsSync(join(place, "b.txt")))).toEqual([true, false]);
  const { system } = await server.request(0);
  // The pattern takes in hyphens, so the rules of the local folder would show up here if they had
  // got into the prompt. The user's own come first, then the machine's.
  expect(system.match(/Rules of the [\w-]+/g)).toEqual(["Rules of the user", "Rules of the server"]);
  expect(system).not.toContain(folder);
  // The one entry in `sessionDir` shows that the session is stored in the place that the target
  // names.
  expect([snapshot.approval.trusted, session.details().cwd, readdirSync(remote.sessionDir).length]).toEqual([
    false,
    remote.folder,
    1,
  ]);
  // There is no such turn, yet the answer is about the machine.
  await expect(session.turns.undo("any")).rejects.toThrow("Undo works on this machine only.");

  // b.txt exists only on the machine, so this would fail if the local folder were searched.
  await session.files.open("b.txt", null);
  const tab = session.panel.openTerminal("powershell");
  // The carriage return is the Enter key. The relative path works only if the shell starts in the
  // machine's folder.
  session.panel.terminals.write(tab, "cat a.txt\r");
  await expect.poll(() => session.panel.terminals.read(tab, 10)).toContain("over there");
});

test("undoes a turn's designs, but not when it also wrote files there, by itself or by a subagent", async () => {
  const { create, told } = await remoteHost({}, designWriter);
  const { session, say } = await create();
  // Answers each question once, a microtask later, so that the callback has returned before the
  // decision is settled.
  told.onDecision.mockImplementation((_, { id }) => {
    queueMicrotask(() => session.decisions.answer(id, { kind: "approval", answer: { kind: "once" } }));
  });
  const page = { name: "home", title: "Home", kind: "prototype", html: "<p>Hi</p>", viewports: ["phone"] };
  const draw = toolCall("design_write", page);
  const write = toolCall("write", { path: "b.txt", content: "new" });
  const task = toolCall("agent", { description: "Write", prompt: "Write", run_in_background: false });
  // Gives the id of the turn whose designs can be undone, or an empty string if there is none.
  const lastTurn = async (...replies: Reply[]) => (await say("Draw", ...replies)).designs.undoTurn ?? "";
  const hold = createHold();
  // Holds the first reply so that a follow-up can be queued in the same run. The first two replies
  // answer "Draw", the last two the follow-up, which writes the file.
  const followedUp = lastTurn({ ...draw, hold }, "Drawn.", write, "Done.");
  await hold.reached;
  session.queue.followUp("And write it down", []);
  hold.release();
  // In the second case the subagent runs in the foreground and takes its replies from the same
  // row: `write` and "Written." are its own, and "Done." is the main agent's.
  for (const turn of [await followedUp, await lastTurn(draw, task, write, "Written.", "Done.")]) {
    // The preview throws at once, while the undo gives a promise that rejects.
    expect(() => session.turns.undoPreview(turn)).toThrow("Undo works on this machine only.");
    await expect(session.turns.undo(turn)).rejects.toThrow("Undo works on this machine only.");
  }
  // The path is the folder itself, so this write fails and leaves no file. A turn that only tried
  // to write can still be undone.
  const ofDesign = await lastTurn(draw, toolCall("write", { path: ".", content: "" }), "Done.");
  expect(session.turns.undoPreview(ofDesign)).toMatchObject({ designs: [{ name: "home" }], refusal: null });
  expect(await session.turns.undo(ofDesign)).toEqual({ kind: "undone" });
});

test("lets the side task read the machine, and write nothing there", async () => {
  const { server, create, remote } = await remoteHost();
  const side = (await create()).session.conversation.sideTask();
  const pane = followStream(side.stream, applySideTaskEvent);
  server.reply(toolCall("read", { path: "a.txt" }), "Read.");
  await side.send("What does it say?");
  await pane.until((snapshot) => textsOf(snapshot, "text").length > 0);
  // The second request carries the result of the read, so its last text is what the tool found.
  expect(server.requests[1]?.lastText).toContain("over there");
  // The target does offer a write tool; the side task must not pass it on.
  expect(server.requests[1]?.toolNames).not.toContain("write");
  expect(server.requests[1]?.system).toContain(remote.folder);
});

test("starts all the same when the machine does not answer", async () => {
  // Serves for both calls, as each only has to give a promise.
  const lost = () => Promise.reject(new Error("The connection was lost."));
  const { session } = await (await remoteHost({ contextFiles: lost, loginShell: lost })).create();
  // One notice only: the login shell that could not be found out is not reported.
  expect(textsOf(session.snapshot, "notice")).toEqual([
    "Could not read the AGENTS.md files on atlas; the session starts without them: The connection was lost.",
  ]);
  // Without an answer about the login shell, the terminal still offers `sh`.
  expect(session.panel.terminals.choices()).toEqual([{ kind: "login", name: "sh" }]);
});
