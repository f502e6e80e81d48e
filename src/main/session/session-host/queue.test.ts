/*
 * Sends messages to a session whose model is a scripted server, and checks where each one is while
 * a run or a compaction goes on: on its way, queued, held, kept on disk or in the conversation. A
 * hold freezes a scripted reply: a test waits for `reached`, acts on the queue while the request
 * hangs, then calls `release` and looks at the snapshot that the run ends with. Replies for later
 * requests are scripted before the release, so that they are there when the run goes on. Slow
 * input hooks do the same for the stretch before a message reaches the agent.
 */
import { once } from "node:events";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { describe, expect, test, vi } from "vitest";
import { NO_MESSAGE, type WrittenMessage } from "../../../shared/session";
import { hostProject, itemsOf, PIXEL, textsOf } from "../../../testing/host-project";

/**
 * `take` throws this when no message waits, when more than one does, or when the first text of the
 * named queue is not the one asked for.
 */
const NOT_ALONE = "The queue changed: take the messages back together.";

/**
 * Comes back in the middle of a run, with the request for "Working." hanging. `end` is a promise
 * that settles with the run, so a test has to release the hold, or stop the run, before it awaits
 * it.
 */
async function running() {
  const { server, create } = await hostProject();
  const opened = await create();
  const hold = createHold();
  const end = opened.say("Start", { text: "Working.", hold });
  await hold.reached;
  return { ...opened, server, hold, end };
}

/**
 * Comes back while the summary is being written. The two finished turns and the limit of one
 * recent token leave the compaction something to sum up. The server has had three requests by
 * then: "One", "Two" and the summary.
 */
async function compacting() {
  const { server, create } = await hostProject({ settings: { compaction: { keepRecentTokens: 1 } } });
  const opened = await create();
  await opened.say("One", "First.");
  await opened.say("Two", "Second.");
  const hold = createHold();
  server.reply({ text: "Summary.", hold });
  // Not awaited, as the compaction cannot end before the hold is released; `reached` tells that
  // its request is under way.
  opened.session.compact(null);
  await hold.reached;
  return { ...opened, server, hold };
}

test("a message is on disk when it is confirmed, and leaves the kept ones only once the session has it", async () => {
  const [hold, slowHook] = [createHold(), new AbortController()];
  let kept: WrittenMessage = NO_MESSAGE;
  const { server, create } = await hostProject({
    // Only "Slow" is stopped here, so it stays among the arriving messages while "Queued" goes on
    // to the runtime's queue. An abort event fires once, so the hook must be listening before the
    // test aborts.
    extension: (api) =>
      api.on("input", async ({ text }) => void (text === "Slow" && (await once(slowHook.signal, "abort")))),
    options: {
      onUnsent(_id, unsent, atOnce) {
        // Writes that may wait are no promise that the disk is up to date, so only the urgent ones
        // are counted.
        if (!atOnce) return;
        const stored = JSON.stringify(session.agent.messages);
        // Gives 1 for a message that is either kept or in the session, 0 for one that a kill would
        // lose, and 2 for one that would come back although the session has it.
        const isIn = (word: string) => Number(unsent.text?.includes(word)) + Number(stored.includes(word));
        places.push(["Queued", "Slow"].map(isIn));
        kept = unsent;
      },
    },
  });
  /** At each write, in how many places each of the two messages is. */
  const places: number[][] = [];
  const { session, say } = await create();
  const end = say("Start", { text: "Working.", hold });
  await hold.reached;
  // The empty file element names the image. It leaves the text when the message is written down,
  // and its name goes to the attachment.
  session.queue.followUp('Queued\n\n<file name="a.png"></file>', [PIXEL]);
  session.queue.followUp("Slow", []);
  // Waits one turn of the event loop and then writes at once, so `kept` is filled when this
  // settles.
  await session.queue.secure();
  const image = { kind: "image", name: "a.png", image: PIXEL };
  expect(kept).toEqual({ text: "Queued\n\nSlow", attachments: [image] });

  server.reply("One.", "Two.");
  slowHook.abort();
  hold.release();
  await end;
  // Once "Queued" is stored, the kept text is "Slow" and the session has the other: still one
  // place each. After "Slow" is stored too, one last write with no messages clears what was kept.
  expect([kept, new Set(places.flat())]).toEqual([{ text: "", attachments: [] }, new Set([1])]);
});

test("a message that a quit overtakes on its way to the agent stays kept", async () => {
  const slowHook = new AbortController();
  const onUnsent = vi.fn();
  const { host, create } = await hostProject({
    extension: (api) => api.on("input", async () => void (await once(slowHook.signal, "abort"))),
    options: { onUnsent },
  });
  const { session } = await create();
  session.queue.prompt("Later");
  await session.queue.secure();
  // The quit begins while the hook still holds the message, and is awaited only after the hook is
  // let go. Were the order turned round, "Later" could reach the agent first.
  const quit = host.dispose();
  slowHook.abort();
  await quit;
  // When a message is neither queued nor stored, `deliver` forgets it, unless the session is
  // quitting. A later write without "Later" would become the last call and fail this.
  expect(onUnsent).toHaveBeenLastCalledWith(session.id, { text: "Later", attachments: [] }, true);
});

describe("during a run", () => {
  test("takes one message back only while it waits alone", async () => {
    const { session, window } = await running();
    session.queue.followUp("Later", []);
    await window.until(({ queue }) => queue.followUp.length === 1);
    // The text is right but the queue is wrong: nothing steers, so the first steering text is
    // undefined.
    expect(() => session.queue.take({ kind: "edit", steer: true, text: "Later" })).toThrow(NOT_ALONE);
    expect(() => session.queue.take({ kind: "edit", steer: false, text: "Other" })).toThrow(NOT_ALONE);
    expect(session.queue.take({ kind: "edit", steer: false, text: "Later" })).toEqual([
      { text: "Later", attachments: [] },
    ]);

    // Pasted pictures all have one name.
    const text = 'Look\n\n<file name="image.png"></file>';
    // Same name and same data, so only the type tells which picture came back with which message.
    const other = { ...PIXEL, mimeType: "image/gif" } as const;
    session.queue.followUp(text, [other]);
    session.queue.prompt(text, [PIXEL]);
    await window.until(({ queue }) => queue.followUp.length + queue.steering.length === 2);
    // Each delivery puts off showing its arrival with `setImmediate`. This one lines up behind
    // them, so they have run before anything is taken.
    await new Promise(setImmediate);
    // The text is the first one that steers, yet a second message waits, and the runtime can only
    // empty its queue as a whole.
    expect(() => session.queue.take({ kind: "remove", steer: true, text })).toThrow(NOT_ALONE);
    // Steering messages come before follow-ups, so PIXEL is first although it was sent second.
    expect(session.queue.take({ kind: "take-all" })).toEqual(
      [PIXEL, other].map((image) => ({ text: "Look", attachments: [{ kind: "image", name: "image.png", image }] })),
    );
    expect(window.snapshot.queue).toEqual({ arriving: [], steering: [], followUp: [] });
  });

  test("sends a queued message now, with its images", async () => {
    const { session, window, server, hold, end } = await running();
    session.queue.followUp("Look", [PIXEL]);
    await expect.poll(() => window.snapshot.queue.followUp).toEqual(["Look"]);
    await new Promise(setImmediate);
    // Empty, because nothing goes back to the message box: the message is sent again as a steering
    // one, with its attachments.
    expect(session.queue.take({ kind: "send-now", steer: false, text: "Look" })).toEqual([]);
    await window.until(({ queue }) => queue.steering.length === 1);
    server.reply("Seen.");
    hold.release();

    // The first user item is "Start", the second is the message that was sent now.
    const imageId = itemsOf(await end, "user")[1]?.images[0]?.id ?? "";
    expect(server.requests[1]?.messages.at(-1)).toMatchObject({ text: "Look", images: [PIXEL] });
    expect(session.conversation.image(imageId)).toEqual(PIXEL);
  });

  // Queued messages are matched by the very object that was handed over as their tag. Matching by
  // text would find the first "Look", with the wrong picture.
  test("gives a message its own image back, not that of one with the same words that a stopped run had taken", async () => {
    const { server, create } = await hostProject();
    const { session, runEnd } = await create();
    const hold = createHold();
    server.reply({ text: "Working.", hold });
    const end = runEnd();
    const other = { ...PIXEL, mimeType: "image/gif" } as const;
    session.queue.prompt("Look", [PIXEL]);
    await hold.reached;
    session.queue.prompt("Look", [other]);
    await session.queue.secure();
    await session.agent.abort();
    await end;
    expect(session.queue.take({ kind: "take-all" })).toMatchObject([{ text: "Look", attachments: [{ image: other }] }]);
  });

  test("refuses a compaction, which would stop the run for good, also before a slow hook lets it begin", async () => {
    const [hold, slowHook] = [createHold(), new AbortController()];
    const { create } = await hostProject({
      extension: (api) => api.on("input", async () => void (await once(slowHook.signal, "abort"))),
    });
    const { session, say } = await create();
    const end = say("Start", { text: "Working.", hold });
    // The hook still holds "Start", so no request has gone out. The message counts as arriving all
    // the same.
    await session.queue.secure();
    expect(() => session.compact(null)).toThrow("still answering");
    slowHook.abort();
    await hold.reached;
    expect(() => session.compact(null)).toThrow("still answering");
    hold.release();
    // The whole reply arrives, so neither refused compaction touched the run.
    expect(textsOf(await end, "text")).toEqual(["Working."]);
  });

  test("stops the run before moving in the tree, and gives a user's message back", async () => {
    const { session, window } = await running();
    const [start] = session.agent.getForkPoints();
    // The target is where the session already stands, so there is nothing to move.
    expect(await session.navigateTree(session.agent.sessionManager.getLeafId() ?? "", null)).toEqual({ kind: "here" });
    session.agent.sessionManager.appendLabelChange(start?.entryId ?? "", "mark");

    // The hold is never released: the move itself has to end the run. "Start" leaves the
    // conversation and comes back as text for the message box.
    expect(await session.navigateTree(start?.entryId ?? "", null)).toEqual({
      kind: "moved",
      text: "Start",
      attachments: [],
    });
    expect([window.snapshot.running, textsOf(window.snapshot, "user"), session.describe().title]).toEqual([
      false,
      [],
      null,
    ]);
  });
});

describe("during a compaction", () => {
  test("holds messages, and sends them in order when it ends", async () => {
    const { session, window, server, hold, runEnd } = await compacting();
    session.queue.prompt("Three", [PIXEL]);
    session.queue.followUp("Four", []);
    // "Three" was sent to steer, but held messages are all listed as follow-ups, in the order they
    // were sent.
    expect(window.snapshot).toMatchObject({
      activity: { kind: "compacting" },
      queue: { steering: [], followUp: ["Three", "Four"] },
    });
    await expect(session.navigateTree(session.agent.getForkPoints()[0]?.entryId ?? "", null)).rejects.toThrow(
      "Wait for the compaction",
    );

    // The held messages go out as the compaction ends, so the replies and the wait for the run
    // must be in place before the release.
    server.reply("Third.", "Fourth.");
    const end = runEnd();
    hold.release();
    const snapshot = await end;
    expect(itemsOf(snapshot, "user").slice(2)).toMatchObject([{ text: "Three", images: [{}] }, { text: "Four" }]);
    expect(snapshot.queue).toEqual({ arriving: [], steering: [], followUp: [] });
  });

  test("what is typed counts at once for a subagent that works on in the background", async () => {
    const fastModel = "scripted-fast";
    const settings = { compaction: { keepRecentTokens: 1 }, approvalMode: "auto", fastModel };
    const { server, create } = await hostProject({ settings });
    const [call, summary] = [createHold(), createHold()];
    const replies = [{ ...toolCall("bash", { command: "touch dist" }), hold: call }, "Cleaned."];
    // Sorts requests by who asks: the fast model gets a verdict, the subagent, known by its first
    // text, gets its own replies in turn, and undefined leaves the rest to the replies scripted
    // elsewhere.
    server.respond(({ model, firstText }) => {
      if (model === fastModel) return '{"decision": "block", "reason": "Forbidden."}';
      return firstText === "task" ? replies.shift() : undefined;
    });
    const { session, say } = await create();
    await say("Clean up.", toolCall("agent", { description: "Clean up", prompt: "task" }), "It works on.");
    await call.reached;
    server.reply({ text: "Summary.", hold: summary });
    session.compact(null);
    await summary.reached;
    session.queue.prompt("Not dist/!");
    // The last argument is what the user typed of this text. It stands in for the whole text when
    // the words on the way are gathered.
    session.queue.followUp("> Clean dist/ too.", [], undefined, "> …");
    call.release();
    // Until the fast model is asked there is no request, and the empty object simply fails to
    // match, so the poll goes on.
    const judged = () => server.requests.find(({ model }) => model === fastModel)?.lastText ?? "{}";
    // The held prompt joins the words already said, while the held follow-up counts only for
    // later.
    const words = { userWords: "Clean up.\n\nNot dist/!", wordsForLater: "> …" };
    await expect.poll(() => JSON.parse(judged())).toMatchObject(words);
    session.cancelActivity();
  });

  test("sends nothing that was taken back", async () => {
    const { session, window, server } = await compacting();
    session.queue.prompt("Three", [PIXEL]);
    expect(session.queue.take({ kind: "edit", steer: false, text: "Three" })).toMatchObject([
      { text: "Three", attachments: [{ image: PIXEL }] },
    ]);
    // Taking a single message does not publish the queue by itself, as taking all does, so the
    // window is waited for.
    await window.until(({ queue }) => queue.followUp.length === 0);
    session.queue.prompt("Three", [PIXEL]);
    session.queue.prompt("Four");
    expect(() => session.queue.take({ kind: "remove", steer: false, text: "Three" })).toThrow(NOT_ALONE);
    expect(session.queue.take({ kind: "take-all" })).toMatchObject([
      { text: "Three", attachments: [{ image: PIXEL }] },
      { text: "Four" },
    ]);
    session.cancelActivity();
    await session.agent.waitForIdle();
    // Three requests are the two turns and the cancelled summary; a fourth would mean that a
    // message taken back was sent.
    expect([window.snapshot.activity.kind, window.snapshot.queue.followUp, server.requests.length]).toEqual([
      "idle",
      [],
      3,
    ]);
  });
});

test("gives back what waits when the provider will refuse all of it, and sends it after a passing failure", async () => {
  const onGivenBack = vi.fn();
  const { server, create } = await hostProject({ settings: { retry: { enabled: false } }, options: { onGivenBack } });
  const { session, runEnd } = await create();
  // The tool call makes the run ask a second time, and that request fails. Both follow-ups are
  // queued while the first reply hangs, so they are waiting when the error comes.
  async function failWith(status: number) {
    const hold = createHold();
    server.reply({ ...toolCall("ls"), hold }, { error: { status, message: "No." } });
    const end = runEnd();
    session.queue.prompt("Start");
    await hold.reached;
    session.queue.followUp("Look", [PIXEL]);
    session.queue.followUp("Later", []);
    await session.queue.secure();
    hold.release();
    return textsOf(await end, "user");
  }
  expect(await failWith(401)).toEqual(["Start"]);
  // What waited comes back as one message, its texts joined by a blank line, in a single call.
  expect(onGivenBack.mock.calls).toMatchObject([
    [session.id, { text: "Look\n\nLater", attachments: [{ image: PIXEL }] }],
  ]);
  // The session is the same one, so the "Start" of the first round is still there. After the 503
  // the two waiting messages are sent.
  expect(await failWith(503)).toEqual(["Start", "Start", "Look", "Later"]);
});

test("says in the conversation why a message was refused", async () => {
  const { host, server, agentDir, create } = await hostProject();
  const { session, window } = await create();
  await session.agent.modelRuntime.logout("scripted");
  session.queue.prompt("Hello");
  const [notice] = itemsOf(await window.until((snapshot) => itemsOf(snapshot, "notice").length), "notice");
  // The refusal comes before any request, so the notice is all that tells the user of it.
  expect([notice?.level, server.requests]).toEqual(["error", []]);

  server.install(agentDir);
  await host.syncModels(["scripted"]);
  expect(session.model.models().map(({ id }) => id)).toContain("scripted-1");
});

test("keeps review comments to be sent again when their message is refused", async () => {
  const { create } = await hostProject();
  const { session, window } = await create();
  session.comments.add({ path: "a.ts", side: "new", start: 1, end: 1, code: [], text: "Why?" });
  await session.agent.modelRuntime.logout("scripted");
  session.comments.send();
  await window.until((snapshot) => itemsOf(snapshot, "notice").length > 0);
  // `deliver` posts the notice before it calls `onRefused`, so the comment is polled instead of
  // read as soon as the notice shows.
  await expect.poll(() => session.snapshot.comments).toMatchObject([{ text: "Why?", sent: false }]);
});

test("sends review comments once, as a message after the run", async () => {
  const { session, window, server, hold, end } = await running();
  const comment = (text: string) =>
    session.comments.add({ path: "a.ts", side: "new", start: 1, end: 1, code: ["// Push it."], text });
  comment("Dropped");
  session.comments.remove(window.snapshot.comments[0]?.id ?? "");
  comment("First");
  session.comments.send();
  // "First" is already on its way and "Dropped" was removed, so nothing is left to send.
  expect(() => session.comments.send()).toThrow("There are no comments to send.");
  comment("Second");
  session.comments.send();
  await window.until(({ queue }) => queue.followUp.length === 2);
  server.reply("One.", "Two.");
  hold.release();

  const snapshot = await end;
  // The first user text is "Start". Each send made its own message: the count and the file, then
  // the place, the quoted line and the comment.
  expect(textsOf(snapshot, "user").slice(1)).toEqual(
    ["First", "Second"].map((text) => `1 review comment · a.ts\n\na.ts:1\n> // Push it.\n${text}`),
  );
  expect(snapshot.comments.map(({ sent }) => sent)).toEqual([true, true]);
  // The lines that they are on are no words of the user's.
  const entries = session.agent.sessionManager.getBranch();
  // Entries without separate words, such as "Start", fall out through the empty array.
  expect(entries.flatMap((entry) => (entry.type === "message" && entry.words) || [])).toEqual(["First", "Second"]);
});
