/*
 * Runs scripted turns against a real project folder and checks what can be learned of them and
 * taken back. The tests take a turn's id from the snapshot, then preview or undo that turn and
 * compare the result with the files on disk, the designs and the messages that the model server
 * received. Order matters throughout: a later turn that touched the same file or design has to be
 * undone before the earlier one. Others cover which paths may be opened, where a step's full
 * output may come from, and which commands a turn owns.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { defineTool, TURN_FILES_ENTRY, textResult } from "@tolvan-ai/cli";
import { describe, expect, test } from "vitest";
import type { SessionSnapshot } from "../../../shared/session";
import { designWriter, hostProject, itemsOf, PIXEL } from "../../../testing/host-project";
import { turnDiff } from "../turn-diff";

const settings = { approvalMode: "yolo" } as const;
const write = (path: string, content = "new\n") => toolCall("write", { path, content });
/**
 * The id on the newest record of changed files, or an empty string when no turn has changed any.
 */
const lastTurn = (snapshot: SessionSnapshot) => itemsOf(snapshot, "turn_files").at(-1)?.turnId ?? "";

test("previews and undoes turns, the later one first, and the agent hears of it after a restart too", async () => {
  const { create, folder, server, reopen } = await hostProject({ settings, files: { "a.txt": "old\n" } });
  const { session, say } = await create();
  const bash = (command: string) => toolCall("bash", { command });
  // The command starts with an empty line and has two more; the preview below names it by the
  // first line with text, "echo 1".
  const first = lastTurn(await say("One", write("a.txt"), write("b.txt"), bash("\necho 1\necho 2"), "Done."));
  const second = lastTurn(await say("Two", write("a.txt", "newer\n"), bash("echo 3"), "Done."));
  const { turns } = session;

  // The second turn wrote a.txt again, which blocks that file. b.txt is free, but one blocked file
  // is enough to refuse the whole turn.
  expect(turns.undoPreview(first)).toEqual({
    files: [
      { path: "a.txt", kind: "modified", blocked: "later-turn" },
      { path: "b.txt", kind: "added", blocked: null },
    ],
    designs: [],
    commands: ["echo 1"],
    refusal: "blocked",
  });
  expect(await turns.undo(first)).toEqual({ kind: "refused", reason: "later-turn", paths: ["a.txt"] });
  const diffs = await Promise.all(
    turns.changes({ kind: "uncommitted" }).map((change) => turnDiff(change, session.agent.sessionFile)),
  );
  // The file went from "old" to "new" to "newer" over two turns. The combined change shows only
  // its two ends, so "new" does not appear.
  expect(diffs[0]).toMatchObject({ hunks: [{ lines: [{ text: "old" }, { text: "newer" }] }] });

  expect(await turns.undo(second)).toEqual({ kind: "undone" });
  // With the second turn undone, nothing later stands on a.txt and the first turn may go back.
  expect([turns.undoPreview(first).refusal, turns.undoPreview(second).refusal]).toEqual([null, "already-undone"]);
  // The undone second turn is skipped, so the paths are those of the first, which wrote both
  // files.
  expect(turns.lastFiles()).toEqual([join(folder, "a.txt"), join(folder, "b.txt")]);
  await turns.undo(first);
  expect([readFileSync(join(folder, "a.txt"), "utf8"), existsSync(join(folder, "b.txt"))]).toEqual(["old\n", false]);
  expect(() => turns.undoPreview("none")).toThrow("The branch has no record of this turn.");

  await (await reopen(session)).say("Go on", "Again?");
  const heard = server.requests
    .at(-1)
    ?.messages.map(({ text }) => text)
    .join("\n");
  // One notice for each of the two undone turns, still delivered although the session was reopened
  // in between.
  expect(heard?.match(/The user undid your changes/g)).toHaveLength(2);
});

test("lets the system open only a document that a turn added and that is still a plain file", async () => {
  const { create, folder } = await hostProject({ settings, files: { "notes.md": "old" } });
  const { session, say } = await create();
  // Each file tests one condition: report.MD is new and a document despite its capitals, run.sh is
  // new but no document, notes.md existed before the turn, and link.md is swapped for a link
  // afterwards.
  const turnId = lastTurn(
    await say("Write", write("report.MD"), write("run.sh"), write("notes.md"), write("link.md"), "Done."),
  );
  rmSync(join(folder, "link.md"));
  symlinkSync(join(folder, "run.sh"), join(folder, "link.md"));
  // Where paths begin with a slash, this gives two of them, as in //tmp/x/report.MD, which has the
  // form of a network path. The document itself exists, so only the form of the recorded path can
  // lead to the refusal.
  const onServer = `/${join(folder, "report.MD")}`;
  const added = { before: { kind: "missing" }, after: { kind: "too-large" }, additions: 0, deletions: 0 };
  session.agent.sessionManager.appendCustomEntry(TURN_FILES_ENTRY, {
    turnId: "forged",
    files: [{ path: onServer, ...added }],
  });

  expect(await session.turns.outputFile(turnId, "report.MD")).toBe(join(folder, "report.MD"));
  await expect(session.turns.outputFile(turnId, "run.sh")).rejects.toThrow("is not a document");
  await expect(session.turns.outputFile(turnId, "notes.md")).rejects.toThrow("is not a document");
  await expect(session.turns.outputFile("forged", "report.MD")).rejects.toThrow("is not a document");
  // The record still describes a new document, so the check has to look at the disk, and at the
  // link itself: its target run.sh is a plain file and would pass.
  await expect(session.turns.outputFile(turnId, "link.md")).rejects.toThrow("link.md is no longer a file.");
  await expect(session.turns.outputFile(turnId, "other.md")).rejects.toThrow("The turn changed no file other.md.");
});

test("gives a step's whole output only from the runtime's own files", async () => {
  const forged = defineTool({
    name: "forge",
    label: "Forge",
    description: "Names a file as its output.",
    parameters: Type.Object({}),
    // The path of the running Node program exists on any machine, so the refusal of "c2" cannot
    // come from a missing file.
    execute: async () => textResult("", { fullOutputPath: process.execPath }),
  });
  const { create } = await hostProject({ settings, extension: (api) => api.registerTool(forged) });
  const { session, say } = await create();
  // The 50,000 lines are more than a step passes on whole, so the complete output goes to a file.
  await say("Run", toolCall("bash", { command: "seq 1 50000" }, "c1"), toolCall("forge", {}, "c2"), "Done.");

  const file = session.conversation.stepOutput("c1");
  expect(readFileSync(file, "utf8")).toMatch(/^1\n2\n/);
  rmSync(file);
  expect(() => session.conversation.stepOutput("c1")).toThrow("The full output is no longer on disk.");
  expect(() => session.conversation.stepOutput("c2")).toThrow("This step has no full output.");
});

describe("designs", () => {
  const page = { name: "home", title: "Home", kind: "prototype", html: "<p>Hi</p>", viewports: ["phone"] } as const;

  test("go back with their turn, and not at all when its files cannot", async () => {
    const { create, folder, server } = await hostProject({ settings, extension: designWriter });
    const opened = await create();
    const { session, window, say } = opened;
    const first = lastTurn(await say("Draw", toolCall("design_write", page), write("a.txt"), "Done."));
    expect(window.snapshot.designs).toMatchObject({ designs: [{ name: "home" }], undoTurn: first });
    // The second turn changes only the design and no file, so its id comes from the designs' own
    // undo entry and not from a record of files.
    const second =
      (await say("Redraw", toolCall("design_write", { ...page, title: "New" }), "Done.")).designs.undoTurn ?? "";

    expect(session.turns.undoPreview(first)).toMatchObject({
      designs: [{ name: "home", blocked: true }],
      refusal: "blocked",
    });
    expect(await session.turns.undo(first)).toEqual({ kind: "refused", reason: "design-later-turn", paths: ["home"] });
    expect(await session.turns.undo(second)).toEqual({ kind: "undone" });
    // Makes undoing the files fail while the design could go back. The design has to stay as it
    // is, still titled "Home" and still undoable, because files are undone first and a refusal
    // there ends the undo.
    writeFileSync(join(folder, "a.txt"), "the user's");
    expect(await session.turns.undo(first)).toMatchObject({ reason: "changed-on-disk" });
    expect(window.snapshot.designs).toMatchObject({ designs: [{ title: "Home" }], undoTurn: first });
    await say("Go on", "Done.");
    // The refused attempts leave no trace: the notice names the design of the one undo that
    // succeeded, ahead of the new prompt.
    expect(JSON.stringify(server.requests.at(-1)?.messages)).toMatch(/undid your changes.* designs: home\..*Go on/);
  });

  test("that the user brings are told to the agent, and take comments with images", async () => {
    const { host, server, create } = await hostProject();
    const { session, window, runEnd } = await create();
    session.designs.put([page], {}, "Read the design home.");
    session.designs.placeArtboards({ "home/phone": { x: 1, y: 2, user: true } });
    expect(window.snapshot).toMatchObject({
      panel: { active: "design" },
      designs: { places: { "home/phone": { x: 1 } } },
    });
    expect(host.designSession(window.snapshot.designs.token)?.designs.get("home")).toEqual(page);
    expect(host.designSession("")).toBeUndefined();

    const comment = { design: "home", selector: "p", html: "", text: "Bigger", images: [PIXEL] };
    const onSlide = { ...comment, board: { kind: "slide", slide: 1 } } as const;
    // The design has the single viewport "phone", so home/phone is its artboard and home/slide-1
    // does not exist.
    expect(() => session.comments.addDesignComment(onSlide)).toThrow("home has no artboard home/slide-1.");
    session.comments.addDesignComment({ ...comment, board: { kind: "viewport", viewport: "phone" } });
    server.reply("Done.");
    // Starts waiting before the comments are sent, so that the end of the run cannot be missed.
    const end = runEnd();
    session.comments.send();
    const [sent] = (await end).comments;
    expect(server.requests[0]?.messages.flatMap(({ images }) => images ?? [])).toEqual([PIXEL]);
    expect(server.requests[0]?.lastText).toContain("Read the design home.");

    const imageId = (sent?.kind === "design" && sent.images[0]?.id) || "";
    expect(session.conversation.image(imageId)).toEqual(PIXEL);
    // The image lives as long as its comment, so its id stops working once the comment is removed.
    session.comments.remove(sent?.id ?? "");
    expect(() => session.conversation.image(imageId)).toThrow("This image is no longer available.");
  });
});

test("a turn's commands include its subagents', and those that ran after a steering message", async () => {
  const { create } = await hostProject({ settings });
  const { session, say } = await create();
  const hold = createHold();
  const agent = toolCall("agent", { description: "Clean", prompt: "Clean up", run_in_background: false });
  const run = (command: string) => toolCall("bash", { command });
  // The replies are used in order: the write, the call of the subagent, then "rm -f b" and
  // "Clean." inside the subagent, and "rm -f important" and "Done." back in the turn.
  const end = say("Go", { ...write("a.txt"), hold }, agent, run("rm -f b"), "Clean.", run("rm -f important"), "Done.");
  // The write is held open so that the new prompt surely arrives during the run and waits as
  // steering; released too early, the run could end before it.
  await hold.reached;
  session.queue.prompt("And tidy up");
  await expect.poll(() => session.snapshot.queue.steering).toHaveLength(1);
  hold.release();
  expect(session.turns.undoPreview(lastTurn(await end)).commands).toEqual(["rm -f b", "rm -f important"]);
});
