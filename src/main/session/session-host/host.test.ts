/*
 * Runs whole sessions against a scripted model and checks what the host, the session's snapshot
 * and the application's callbacks show afterwards. hostProject gives the host, a server with
 * queued replies and the spies in `told`; create opens a session together with a window that
 * follows its snapshot. Replies are queued before the prompt that uses them, which say does in one
 * call. Tests that act in the middle of a run send the prompt without awaiting its end, wait for a
 * state with window.until or a hold, and then answer, abort or close.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ModelRuntime } from "@tolvan-ai/ai";
import { createHold, type Reply, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { describe, expect, test, vi } from "vitest";
import type { SessionSnapshot } from "../../../shared/session";
import { tempFolder } from "../../../testing/folders";
import { hostProject, itemsOf, textsOf, WORKSPACE } from "../../../testing/host-project";

/**
 * Shared by the tests that create a session with full access and those that switch to it, as both
 * ways must refuse with the same words.
 */
const REFUSED = "Full access is for trusted projects only.";

describe("opening and closing", () => {
  test("gives a session file one runtime, however openings and a closing overlap", async () => {
    const lives: string[] = [];
    const { host, create, told } = await hostProject({
      extension(api) {
        api.on("session_start", () => void lives.push("start"));
        api.on("session_shutdown", async () => {
          // Keeps the shutdown going past the current turn of the event loop, so the two openings
          // below arrive while the old runtime is still ending.
          await new Promise(setImmediate);
          lives.push("end");
        });
      },
    });
    const { session, say } = await create();
    await say("Hello", "Hi.");
    const open = () => host.open(session.agent.sessionFile ?? "", WORKSPACE);

    // All three calls start before any is awaited. The result of close is skipped, and both
    // openings must give the id that the session had before.
    const [, ...ids] = await Promise.all([host.close(session.id), open(), open()]);
    expect(ids).toEqual([session.id, session.id]);
    // One "start" after the "end" shows that the two openings share a runtime, and that it began
    // only when the old one had finished shutting down.
    await expect.poll(() => lives).toEqual(["start", "end", "start"]);
    expect(told.onClosed.mock.calls).toEqual([[session.id]]);
    expect(host.list()).toMatchObject([{ id: session.id, title: "Hello", messageCount: 2, state: "idle" }]);
  });

  test("ends the runtime of a session that could not be bound, or that opened while the application quit", async () => {
    // Only the first call throws. The second creation gets past this point, so that it can be
    // overtaken by dispose instead.
    const createBrowser = vi.fn().mockImplementationOnce(() => {
      throw new Error("There is no browser.");
    });
    const shutDown = vi.fn();
    const { host, folder } = await hostProject({
      extension: (api) => api.on("session_shutdown", shutDown),
      options: { createBrowser },
    });
    await expect(host.create(WORKSPACE, folder)).rejects.toThrow("There is no browser.");
    expect(shutDown).toHaveBeenCalledTimes(1);

    // The expectation is attached before dispose is awaited. Otherwise the creation could reject
    // while nobody handles it, and the run would report an unhandled rejection.
    const late = expect(host.create(WORKSPACE, folder)).rejects.toThrow("Tolvan is quitting.");
    await host.dispose();
    // The count of two is one shutdown for the session that failed to bind and one for the late
    // session, so neither runtime is left running.
    expect([shutDown.mock.calls.length, host.list()]).toEqual([2, []]);
    await late;
  });

  test("drops the open decisions of a closing session, and runs nothing that they asked about", async () => {
    const { host, server, create, folder } = await hostProject({ files: { "a.txt": "old" } });
    const { session, window } = await create();
    server.reply(toolCall("write", { path: "a.txt", content: "new" }));
    // Not awaited to its end, because the write stops at an approval that nobody gives in this
    // test.
    session.queue.prompt("Write");
    await window.until(({ decisions }) => decisions.length > 0);
    expect(host.activity()).toEqual([
      { id: session.id, title: "Write", state: "waiting", goal: null, loops: false, subagents: false, editor: false },
    ]);

    await host.close(session.id);
    expect(window.snapshot.decisions).toEqual([]);
    // The old text shows that the write did not run, and the single request that the model was not
    // called again with a result for it.
    expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("old");
    expect(server.requests).toHaveLength(1);
    expect(() => host.session(session.id)).toThrow(`No open session ${session.id}.`);
  });

  // confirm must settle with false by itself. If it waited for a user, close would hang on the
  // shutdown handler.
  test("asks nobody what an extension wants to know while it shuts down", async () => {
    const answers: boolean[] = [];
    const { host, create, told } = await hostProject({
      extension: (api) =>
        api.on("session_shutdown", async (_, { ui }) => void answers.push(await ui.confirm("Sure?", ""))),
    });
    await host.close((await create()).session.id);
    expect([answers, told.onDecision.mock.calls]).toEqual([[false], []]);
  });

  test("imports under a new id without the file's approval mode, and leaves nothing open when that fails", async () => {
    const { host, create, folder } = await hostProject();
    const { session, say } = await create();
    // Set before the export, so that the file comes from a session with full access and the
    // default mode after the import means something.
    session.approval.setMode("yolo");
    await say("Hello", "Hi.");
    const file = join(tempFolder(), "exported.jsonl");
    await session.export("jsonl", file);

    const imported = host.session(await host.importFile(file, WORKSPACE, folder));
    expect([textsOf(imported.snapshot, "text"), imported.snapshot.approval.mode]).toEqual([["Hi."], "default"]);
    // The same path now holds text that cannot be read as a session. The list afterwards still has
    // just the original and the first import.
    writeFileSync(file, "not a session");
    await expect(host.importFile(file, WORKSPACE, folder)).rejects.toThrow();
    expect(host.list().map(({ id }) => id)).toEqual([session.id, imported.id]);
  });
});

// The rejection comes after the session has been opened: the caller gets the error, yet the list
// holds one session.
test("a new session whose model is unknown stays open", async () => {
  const { host, folder } = await hostProject();
  const gone = { provider: "scripted", id: "gone" };
  await expect(host.create(WORKSPACE, folder, gone)).rejects.toThrow("No model scripted/gone.");
  expect(host.list()).toHaveLength(1);
});

describe("Full access", () => {
  test("is refused in a folder that is not trusted, also when the settings ask for it", async () => {
    const { host, create, folder } = await hostProject({
      settings: { approvalMode: "yolo" },
      options: { trusted: () => false },
    });
    // Asking for full access outright is an error and opens nothing. Having it only in the
    // settings, as in the creation below, quietly gives the default mode.
    await expect(host.create(WORKSPACE, folder, null, { tier: "yolo", plan: false })).rejects.toThrow(REFUSED);
    expect(host.list()).toEqual([]);
    const { session } = await create();
    expect(session.snapshot.approval).toEqual({ mode: "default", prePlanMode: null, trusted: false });
    expect(() => session.approval.setMode("yolo")).toThrow(REFUSED);
  });

  test("ends as soon as trust is withdrawn", async () => {
    let trusted = true;
    const { host, create } = await hostProject({
      settings: { approvalMode: "yolo" },
      options: { trusted: () => trusted },
    });
    const { session } = await create();
    // The host asks through the closure, so changing the variable withdraws trust. The test
    // expects the effect once reloadSettings has run.
    trusted = false;
    await host.reloadSettings();
    expect([session.agent.approvalMode, session.snapshot.approval.mode]).toEqual(["default", "default"]);
  });

  // The third column is the expected mode and is not part of the title. The typed command is tried
  // beside the button because it goes through the agent's prompt and not through session.approval.
  test.each([
    ["the button", true, "yolo"],
    ["the button", false, "default"],
    ["/plan exit", false, "default"],
  ])("comes back after plan mode by %s only while the folder is trusted (%s)", async (way, stillTrusted, mode) => {
    let trusted = true;
    const { host, folder } = await hostProject({ options: { trusted: () => trusted } });
    const session = host.session(await host.create(WORKSPACE, folder, null, { tier: "yolo", plan: true }));
    expect(session.snapshot.approval).toMatchObject({ mode: "plan", prePlanMode: "yolo" });
    trusted = stillTrusted;
    if (way === "the button") session.approval.leavePlanMode();
    else await session.agent.prompt(way);
    // The agent and the snapshot each hold a mode, so both are compared; a change that reached
    // only one of them would show the user something untrue.
    expect([session.agent.approvalMode, session.snapshot.approval.mode]).toEqual([mode, mode]);
  });
});

describe("a run", () => {
  test("is reported by how it ended, and as unseen when no window followed it", async () => {
    const { host, server, create, told } = await hostProject();
    const { session, window, say } = await create();
    await say("One", { error: { status: 400 } });
    expect(host.list()[0]?.state).toBe("failed");

    const hold = createHold();
    // The hold stops the reply after its first part, which gives a moment when the run is surely
    // going on and can be aborted.
    const stopped = say("Two", { text: "a b", hold, holdAfter: 1 });
    await hold.reached;
    expect(host.list()[0]?.state).toBe("running");
    await session.agent.abort();
    await stopped;
    expect([host.list()[0]?.state, told.onUnseenRun.mock.calls]).toEqual(["idle", []]);

    // From here no window follows the session, so the third run is the only one that counts as
    // unseen.
    window.stop();
    server.reply("Done.");
    await session.agent.prompt("Three");
    // Three runs but two reports: the aborted second run is left out, as it neither failed nor was
    // done.
    expect(told.onRunEnd.mock.calls).toEqual([
      [session.id, "failed"],
      [session.id, "done"],
    ]);
    expect(told.onUnseenRun.mock.calls).toEqual([[session.id]]);
  });

  // Each row has a reply that makes the run wait and a test for the snapshot that tells when it
  // does. Aborting earlier would stop an ordinary run instead.
  test.each<[string, Reply, (snapshot: SessionSnapshot) => boolean]>([
    ["an approval", toolCall("bash", { command: "touch a" }), ({ decisions }) => decisions.length > 0],
    ["a retry", rateLimited(60), ({ activity }) => activity.kind === "retrying"],
  ])("that the user stops while it waits for %s is neither done nor failed", async (_what, reply, waits) => {
    const { host, create, told } = await hostProject();
    const { session, window, say } = await create();
    const end = say("Go", reply);
    await window.until(waits);
    await session.agent.abort();
    // The run's last snapshot must have neither the open decision nor the retry, or the window
    // would go on offering something that no longer waits.
    expect(await end).toMatchObject({ decisions: [], activity: { kind: "idle" } });
    expect([host.list()[0]?.state, told.onRunEnd.mock.calls]).toEqual(["idle", []]);
  });

  test("ends also when showing its end fails", async () => {
    const { host, create, told } = await hostProject();
    const { session, say } = await create();
    // The failure is expected to be logged, so this one message is permitted.
    allowErrors(/could not follow the event agent_settled Error: Broken\./);
    vi.spyOn(session.designs, "runSettled").mockImplementation(() => {
      throw new Error("Broken.");
    });
    await say("Go", "Done.");
    expect([host.list()[0]?.state, told.onRunEnd.mock.calls]).toEqual(["idle", [[session.id, "done"]]]);
  });

  test("lists what was read, newest first, live and after reopening", async () => {
    const { create, reopen } = await hostProject({ files: { a: "1", b: "2" } });
    const { session, say } = await create();
    // Read in the order a, b, missing, a. Newest first and without repeats that gives a, then b;
    // the file that does not exist is not listed.
    const live = await say("Read", ...["a", "b", "missing", "a"].map((path) => toolCall("read", { path })), "Done.");
    expect(live.sources).toEqual([
      { kind: "file", path: "a" },
      { kind: "file", path: "b" },
    ]);
    expect(live.usage?.cost).toBeGreaterThan(0);
    // Reopening has to build the same list and usage from the saved session, which guards against
    // values that are only kept in memory.
    expect((await reopen(session)).window.snapshot).toMatchObject({ sources: live.sources, usage: live.usage });
  });

  test("puts a plan before the user with its file, and goes on in the mode they chose", async () => {
    const { create, told } = await hostProject();
    const { session, window, say } = await create();
    session.approval.setMode("plan");
    const end = say("Plan", toolCall("exit_plan_mode", { plan: "# Steps" }, "p1"), "Done.");
    // Waits for the plan's file and not just for the decision, since the next line reads that
    // file. Its name follows from the tool call's id, "p1".
    await window.until((snapshot) => itemsOf(snapshot, "plan")[0]?.file);
    expect(readFileSync(session.conversation.planFile("p1"), "utf8")).toContain("# Steps");
    expect(told.onDecision).toHaveBeenCalledExactlyOnceWith(session.id, expect.objectContaining({ kind: "plan" }));
    // Approving also chooses the mode to go on in, so the session leaves plan mode for "auto" and
    // the held run can finish.
    session.decisions.answer("d1", { kind: "plan", answer: { kind: "approve", mode: "auto", goal: false } });
    expect((await end).approval.mode).toBe("auto");
  });
});

test("questions that no window shows any more take the recommended options, unless the user does not want that", async () => {
  const questionSeconds = vi.fn((): number | null => 1);
  const { server, create } = await hostProject({ options: { questionSeconds } });
  const options = [{ label: "Monthly" }, { label: "Tax" }];
  // `recommended` counts from 0, so 1 means the second option, "Tax", which is what the model must
  // be sent later.
  const questions = [{ question: "Which?", header: "Report", options, recommended: 1 }];
  // Four sessions with the same question: in `patient` the user takes their time, `watched` keeps
  // its window, `left` is simply left, and in `begun` an answer has been started.
  const [patient, watched, left, begun] = [await create(), await create(), await create(), await create()];
  for (const { session, window } of [patient, watched, left, begun]) {
    server.reply(toolCall("ask_user_question", { questions }));
    session.queue.prompt("Go");
    await window.until(({ decisions }) => decisions.length > 0);
  }
  patient.session.decisions.takeTime("d1");
  const endings: (() => void)[] = [];
  // Stands in for a page: it keeps the callbacks that the session registers for the page's end, so
  // the test can end the pages when it wants.
  const on = (_event: string, end: () => void) => {
    endings.push(end);
    return () => {};
  };
  const setBegun = (id: number, isBegun: boolean) =>
    begun.session.decisions.setBegun("d1", { id, on, send() {} }, isBegun);
  setBegun(1, true);
  setBegun(2, true);
  // Page 2 takes back its start while page 1 still has one, so the question must go on waiting. A
  // single flag for all pages would fail here.
  setBegun(2, false);
  // Two replies, as only `left` and `begun` go on to another model request in this test.
  server.reply("Done.", "Done.");
  for (const { window } of [patient, begun, left]) window.stop();
  await left.session.agent.waitForIdle();
  expect(server.requests.at(-1)?.lastText).toContain("→ Tax");
  // `left` has already run out its time after the same second, so a question still open here is
  // held by the begun answer and not by a clock that is yet to end.
  expect(begun.session.snapshot.decisions).toHaveLength(1);
  // The half answer goes with its page.
  for (const end of endings) end();
  await begun.session.agent.waitForIdle();
  // The clock of a second window that shows them.
  const late = () => patient.session.decisions.answer("d1", { kind: "recommended", seconds: 1 });
  expect(late).toThrow("The user answers these questions.");

  // The user switches it off, and leaves.
  questionSeconds.mockReturnValue(null);
  watched.window.stop();
  // Waits until the setting has been read as null. Without this the check below could pass merely
  // because nothing had been decided yet.
  await expect.poll(() => questionSeconds.mock.results.at(-1)?.value).toBeNull();
  expect([patient, watched].map(({ session }) => session.snapshot.decisions.length)).toEqual([1, 1]);
});

test("a branch summary that is cancelled while it waits to be tried again leaves no retry on screen", async () => {
  const { server, create } = await hostProject();
  const { session, window, say } = await create();
  await say("One", "First.");
  // Meant for the request that writes the summary: it is refused, so the move sits in a retry that
  // can be cancelled.
  server.reply(rateLimited(60));
  const move = session.navigateTree(session.agent.getForkPoints()[0]?.entryId ?? "", { instructions: null });
  await window.until(({ activity }) => activity.kind === "retrying");
  session.cancelActivity();
  expect(await move).toEqual({ kind: "cancelled" });
  expect(window.snapshot.activity).toEqual({ kind: "idle" });
});

test("cuts a title made from a message, never a name that the user gave", async () => {
  const { host, create, reopen } = await hostProject();
  const { session, say } = await create();
  // The first line has 81 characters, one over the limit, so 80 remain with an ellipsis, and the
  // second line is dropped. The 150 characters of the given name stay whole, also after reopening.
  await say(`${"x".repeat(81)}\nmore`, "Hi.");
  expect(host.list()[0]?.title).toBe(`${"x".repeat(80)}…`);
  session.rename("n".repeat(150));
  expect(host.list()[0]?.title).toBe("n".repeat(150));
  expect((await reopen(session)).session.details().title).toBe("n".repeat(150));
});

test("notes a change of model or thinking level in the transcript once the conversation has begun", async () => {
  const { create } = await hostProject();
  const { session, window, say } = await create();
  const main = { provider: "scripted", id: "scripted-1" };
  const fast = { provider: "scripted", id: "scripted-fast" };
  session.model.applyThinking(main, "high");
  // This is not the session's current model, so its "low" does not replace the "high" set above.
  // Neither call leaves a notice, since nothing has been said yet.
  session.model.applyThinking(fast, "low");
  expect(await say("Hello", "Hi.")).toMatchObject({ thinking: "high", model: { price: { input: 3, output: 15 } } });

  await session.model.set(fast);
  // Changing the model also turns thinking from "high" to "off", so one call leaves two notices.
  expect(window.snapshot).toMatchObject({ thinking: "off", model: { id: fast.id, price: null } });
  expect(textsOf(window.snapshot, "notice")).toEqual([
    "Model changed: scripted-1 → scripted-fast",
    "Thinking level: High → Off",
  ]);
  await expect(session.model.set({ provider: "scripted", id: "x" })).rejects.toThrow("No model scripted/x.");
});

test("gives every session the application's further providers, and the settings as they change", async () => {
  const provider = {
    id: "own",
    name: "Own",
    baseUrl: "http://127.0.0.1:1/v1",
    apiKey: "key",
    models: [{ id: "small" }],
  };
  let trusted = true;
  const options = {
    trusted: () => trusted,
    registerProviders: (runtime: ModelRuntime) => void runtime.registerProvider(provider),
  };
  const { host, server, agentDir, folder, watch } = await hostProject({ options });
  const { session, window } = watch(
    host.session(await host.create(WORKSPACE, folder, { provider: "own", id: "small" })),
  );
  expect(window.snapshot.model).toMatchObject({ providerName: "Own", id: "small" });

  // Writes the settings to disk behind the open session. They and the withdrawn trust must reach
  // it through reloadSettings, without opening it again.
  server.install(agentDir, { settings: { goals: { maxTurns: 3 } } });
  trusted = false;
  await host.reloadSettings();
  expect([session.goals.budgets().turns, window.snapshot.approval.trusted]).toEqual([3, false]);
});
