// The road of a message through the whole application: requests in, the session stream out.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { allItems, applySessionEvent, type SessionEvent, type SessionSnapshot } from "../src/shared/session";
import { itemsOf, PIXEL, textsOf } from "../src/testing/host-project";
import { openApp, type RunningApp } from "../src/testing/open-app";

/** Subscribes in the window. The reader gives the first snapshot with every event since applied to it. */
async function follow(app: RunningApp, sessionId: string): Promise<() => Promise<SessionSnapshot>> {
  // Quoting the name through JSON keeps the expression valid for any id, and each session gets an
  // array of its own, so one window can follow several at once. The same text serves as the target
  // of the assignment and as what the reader evaluates later.
  const log = `window[${JSON.stringify(`followed ${sessionId}`)}]`;
  // The array is there before the subscription starts, so an update that comes while subscribe is
  // still pending has somewhere to go. A snapshot is stored where an update has one, otherwise its
  // event.
  await app.page.evaluate(`(async () => {
    ${log} = [];
    await tolvan.subscribe("session", ${JSON.stringify(sessionId)}, (update) => ${log}.push(update.snapshot ?? update.event));
  })()`);
  return async () => {
    // Each call takes the whole log and folds it anew from the first entry, so a reader keeps no
    // state and can be polled freely. It relies on the first update being a snapshot and the later
    // ones events.
    const [snapshot, ...events] = await app.page.evaluate<[SessionSnapshot, ...SessionEvent[]]>(log);
    return events.reduce(applySessionEvent, snapshot);
  };
}

/**
 * Waits for exactly one "actions" item, which closes a turn's items, so this suits only a session
 * with a single ended turn. The state is then read once more, and may be newer than the one that
 * passed the poll.
 */
async function finished(read: () => Promise<SessionSnapshot>): Promise<SessionSnapshot> {
  await expect.poll(async () => itemsOf(await read(), "actions")).toHaveLength(1);
  return read();
}

/** Without what only a watched run knows: the numbers that its rows happened to get, and measured times. */
function lasting({ items }: SessionSnapshot): unknown {
  // The replacer runs for keys at every depth, and a key that it answers with undefined is left
  // out of the JSON. A field added to the items that differs between a live and a reopened session
  // has to be named here too.
  const passing = ["id", "startedAt", "durationMs", "wallMs", "firstTokenMs"];
  return JSON.parse(JSON.stringify(allItems(items), (key, value) => (passing.includes(key) ? undefined : value)));
}

test("carries a turn from the message through approvals to its undo, and finds it again after a restart", async () => {
  const app = await openApp();
  const { workspaceId, folder } = await app.addProject({ "greeting.txt": "Hello\n" });
  const greeting = () => readFileSync(join(folder, "greeting.txt"), "utf8");
  const sessionId = await app.createSession(workspaceId);
  const read = await follow(app, sessionId);
  const hold = createHold();
  const edit = toolCall("edit", { path: "greeting.txt", edits: [{ oldText: "Hello", newText: "Goodbye" }] });
  app.server.reply(
    { ...edit, thinking: ["One word changes."], text: ["I will", " edit it."], hold, holdAfter: 2 },
    toolCall("bash", { command: "cp greeting.txt copy.txt && cat copy.txt" }),
    "It says goodbye now.",
  );

  await app.request("session.prompt", { sessionId, text: "Say goodbye", images: [] });
  await expect.poll(async () => textsOf(await read(), "text")).toEqual(["I will"]);
  // An array in toMatchObject must agree in length, so the empty object still demands a third
  // item; its text was checked just above.
  expect(await read()).toMatchObject({
    running: true,
    items: { recent: [{ kind: "user" }, { text: "One word changes." }, {}] },
  });
  hold.release();

  // The array holds one entry, so the decision must be the only one open. The copy must be missing
  // both times: at d1 the command has not been asked for, and at d2 it waits for this very answer.
  const approve = async (decisionId: string, subject: object) => {
    await expect.poll(async () => (await read()).decisions).toMatchObject([{ id: decisionId, approval: { subject } }]);
    expect(existsSync(join(folder, "copy.txt"))).toBe(false);
    await app.request("session.answerDecision", {
      sessionId,
      decisionId,
      answer: { kind: "approval", answer: { kind: "once" } },
    });
  };
  await approve("d1", { kind: "edit", diff: { lines: [{ text: "Hello" }, { text: "Goodbye" }] } });
  await approve("d2", { kind: "command" });

  const ended = await finished(read);
  expect(allItems(ended.items)).toMatchObject([
    { kind: "user", text: "Say goodbye" },
    { kind: "thinking", text: "One word changes." },
    { kind: "text", text: "I will edit it." },
    { kind: "tool", status: "done", step: { kind: "edit" }, approval: { answer: { kind: "once" } } },
    { kind: "tool", status: "done", step: { kind: "command" }, output: expect.stringContaining("Goodbye") },
    { kind: "text", text: "It says goodbye now." },
    { kind: "turn_files", undone: false, files: [{ path: "greeting.txt", additions: 1, deletions: 1 }] },
    { kind: "actions" },
  ]);
  expect(greeting()).toBe("Goodbye\n");

  const turnId = itemsOf(ended, "turn_files")[0]?.turnId ?? "";
  // The preview names the one shell command of the turn beside the files that can be put back.
  expect(await app.request("session.undoPreview", { sessionId, turnId })).toMatchObject({
    refusal: null,
    commands: [expect.any(String)],
  });
  expect(await app.request("session.undoTurn", { sessionId, turnId })).toEqual({ kind: "undone" });
  const undone = await read();
  expect([greeting(), itemsOf(undone, "turn_files")[0]?.undone]).toEqual(["Hello\n", true]);
  // What the window pieced together from events must equal the state that the application hands
  // out whole. An event that is missing or applied differently would show here.
  expect(undone).toEqual(await app.session(sessionId));

  await app.restart();
  // After a restart the stored session is not open yet: asking for its loops gives null, and
  // aborting is refused by name. Neither request opens it, which is left to session.open below.
  expect(await app.request("session.loops", { sessionId })).toBeNull();
  await expect(app.request("session.abort", { sessionId })).rejects.toThrow(`No open session ${sessionId}.`);
  await expect.poll(() => app.request("session.open", { sessionId })).toEqual({ kind: "opened" });
  // The undone state was read before the restart, so this compares live items with those rebuilt
  // from storage, including that the turn is undone.
  expect(lasting(await app.session(sessionId))).toEqual(lasting(undone));
});

test("runs ten sessions side by side, each with its own conversation", async () => {
  const app = await openApp();
  const { workspaceId } = await app.addProject();
  // Promise.all keeps the order of the array, so run 3 has "Task 3" whichever session was created
  // first.
  const runs = await Promise.all(
    Array.from({ length: 10 }, async (_, index) => {
      const sessionId = await app.createSession(workspaceId);
      return { sessionId, text: `Task ${index}`, hold: createHold(), read: await follow(app, sessionId) };
    }),
  );
  for (const { sessionId, text, hold } of runs) {
    // Every run adds a responder that answers only a conversation beginning with its own text and
    // passes on others with undefined. The replies therefore do not depend on the order in which
    // the ten requests arrive.
    app.server.respond(({ firstText }) =>
      firstText === text ? { text: `${text} is done.`, hold, holdAfter: 1 } : undefined,
    );
    await app.request("session.prompt", { sessionId, text, images: [] });
  }

  // All ten are in the middle of a reply at once, and the last to start can end while the others still wait.
  await Promise.all(runs.map(({ hold }) => hold.reached));
  // Going backwards, each run must still be running when its turn comes. A release that ended
  // another session as well would fail the check on a later pass, and a mixed-up reply the one on
  // the text.
  for (const { text, hold, read } of runs.toReversed()) {
    expect((await read()).running).toBe(true);
    hold.release();
    expect(textsOf(await finished(read), "text")).toEqual([`${text} is done.`]);
  }
});

test("opens what a turn left in the panel, and saves a message's image", async () => {
  // In this mode the write goes through without a decision, so the turn can end although the test
  // answers none.
  const app = await openApp({ settings: { approvalMode: "auto-edit" } });
  const { workspaceId, folder } = await app.addProject({ "a.txt": "one\n" });
  const sessionId = await app.createSession(workspaceId);
  const read = await follow(app, sessionId);
  app.server.reply(toolCall("write", { path: "b.txt", content: "new\n" }), "Done.");
  await app.request("session.prompt", { sessionId, text: "Write", images: [PIXEL] });
  const imageId = itemsOf(await finished(read), "user")[0]?.images[0]?.id ?? "";

  const source = { kind: "session" } as const;
  // The range is given backwards on purpose; the open file below has it in order, as 12 to 30.
  await app.request("files.open", { sessionId, path: "a.txt", lines: { start: 30, end: 12 } });
  await app.request("files.openComparison", { sessionId, path: "b.txt", source, edit: true });
  // The turn wrote b.txt but never touched a.txt, so there are no two versions of a.txt to
  // compare. The refusal must not disturb the tab that is already open.
  await expect(app.request("files.openComparison", { sessionId, path: "a.txt", source })).rejects.toThrow(
    "saved versions",
  );
  expect((await read()).files.open).toMatchObject([
    { path: "a.txt", lines: { start: 12, end: 30 } },
    { path: "b.txt", mode: "file", comparison: { canOpenCurrent: true } },
  ]);

  // The popped-out panel is a second window. It stays while a tab is left and goes with the last
  // one, so closing a.txt keeps two windows and closing b.txt leaves one.
  await app.request("panel.popOut", { sessionId });
  await app.request("panel.close", { sessionId, tab: { kind: "file", path: "a.txt" } });
  expect(app.shell.windows()).toHaveLength(2);
  await app.request("panel.close", { sessionId, tab: { kind: "file", path: "b.txt" } });
  await expect.poll(() => app.shell.windows()).toHaveLength(1);

  // Stands in for the system's save dialog and accepts the proposed name inside the project
  // folder. That the file is then found as image.png checks the proposal too.
  app.shell.dialogs.saveFile = async (_window, { path }) => join(folder, path);
  await app.request("session.saveImage", { sessionId, imageId });
  expect(readFileSync(join(folder, "image.png"), "base64")).toBe(PIXEL.data);
});
