/*
 * Runs agent sessions against a scripted model server and checks what reached the model, what the
 * user saw and what lies on disk. Each test builds its own rig with `testRig`, queues replies with
 * `rig.server.reply`, which the model requests use up in order, and then prompts. Where a test
 * needs a run to be under way, it gives a reply a hold: it awaits `hold.reached`, acts, and calls
 * `hold.release()`. The tests of the runtime go further and replace the session behind
 * `rig.session`, so they must read that property again after a switch or keep the old object in a
 * variable.
 */
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { inEnglish } from "@tolvan-ai/base";
import { describe, expect, test } from "vitest";
import type { ExtensionFactory } from "../api/extension-api";
import { DefaultResourceLoader } from "../resources";
import { SessionManager } from "../session-manager";
import { conversationOf, resultOf, resultTexts, sessionFileOf, testRig } from "../testing/in-tests";
import { createAgentSession, createAgentSessionFromServices, createAgentSessionServices } from "./create";
import { createAgentSessionRuntime, type SessionFactory } from "./runtime";

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

describe("a prompt", () => {
  test("runs a command at once, also during a run; with an image the text goes to the model", async () => {
    // Collects the arguments of the commands that ran, so the prompt that went to the model must
    // be missing from it.
    const heard: string[] = [];
    const rig = await testRig({
      extensions: [(api) => api.registerCommand("ping", { handler: async (args) => void heard.push(args) })],
    });
    const hold = createHold();
    rig.server.reply({ text: "ok", hold });
    const run = rig.session.prompt("/ping first", { images: [{ type: "image", mimeType: "image/png", data: PIXEL }] });
    // From here the first run is waiting on the server, so the next prompt arrives in the middle
    // of it.
    await hold.reached;

    // This is awaited before the hold is released, so the test would hang if the command waited
    // for the run to end. The arguments keep their line break.
    await rig.session.prompt("/ping two\nlines");
    hold.release();
    await run;

    expect(heard).toEqual(["two\nlines"]);
    expect(rig.server.requests[0]?.messages).toMatchObject([{ text: "/ping first", images: [{ data: PIXEL }] }]);
  });

  test("is expanded for the model and queued as typed", async () => {
    const rig = await testRig({ agentFiles: { "prompts/review.md": "Review $ARGUMENTS with care." } });
    rig.server.reply("one", "two");
    // Both prompts start without a wait between them, so the second finds the first one's run
    // going and is queued as a follow-up. The first reply answers "go", the second the review.
    await Promise.all([
      rig.session.prompt("go"),
      rig.session.prompt("/review a.ts", { streamingBehavior: "followUp" }),
    ]);
    // The queue shows "/review a.ts", while the second request carries the template with
    // $ARGUMENTS replaced by "a.ts".
    expect(rig.eventsOf("queue_update")[0]?.followUp).toMatchObject([{ text: "/review a.ts" }]);
    expect(rig.server.requests[1]?.lastText).toBe("Review a.ts with care.");
  });
});

describe("extensions", () => {
  test("change input and results and block calls; one that fails is reported and passed over", async () => {
    const fail = () => {
      throw new Error("Broken.");
    };
    const faulty: ExtensionFactory = (api) => {
      // These handlers throw at three different points of a prompt, which shows that a failure at
      // one of them does not stop the rest.
      for (const event of ["input", "before_agent_start", "agent_settled"] as const) api.on(event, fail);
    };
    const meddling: ExtensionFactory = (api) => {
      // A handled input ends there, so "mine" uses up no reply and the first request already
      // belongs to "go", sent as "GO".
      api.on("input", ({ text }) =>
        text === "mine" ? { action: "handled" } : { action: "transform", text: text.toUpperCase() },
      );
      // This handler answers for the other tools too, with block set to false, so the read call
      // goes through.
      api.on("tool_call", ({ toolName }) => ({ block: toolName === "bash", reason: "No commands." }));
      api.on("tool_result", () => ({ content: [{ type: "text", text: "redacted" }] }));
    };
    const rig = await testRig({
      files: { a: "secret" },
      extensions: [{ name: "unloadable", factory: fail }, faulty, meddling],
    });
    rig.server.reply(toolCall("bash", { command: "ls" }), toolCall("read", { path: "a" }), "done");

    await rig.session.prompt("mine");
    await rig.session.prompt("go");

    expect(rig.server.requests[0]?.messages).toMatchObject([{ text: "GO" }]);
    // The blocked call gives the reason as its result and is not redacted. The read did run, but
    // the model gets "redacted" in place of "secret".
    expect(resultTexts(rig)).toEqual(["No commands.", "redacted"]);
    // Two prompts make two input errors, as the faulty extension hears "mine" before the meddling
    // one handles it. Only "go" reaches the other two events, one error each.
    expect(rig.extensionErrors.map(({ event }) => event)).toEqual([
      "input",
      "input",
      "before_agent_start",
      "agent_settled",
    ]);
    // A factory that throws is listed with the loader's errors, not among the errors of events,
    // and the two extensions after it still load.
    expect(rig.session.resourceLoader.getExtensions().errors).toEqual([
      { path: "inline:unloadable", error: "Broken." },
    ]);
  });

  test("a reload waits for the run, brings what is new, and removes the status lines of what is gone", async () => {
    const showing = (name: string) => ({
      name,
      builtin: true,
      factory: ((api) =>
        api.on("session_start", (_event, ctx) => ctx.ui.setStatus(name, "here"))) satisfies ExtensionFactory,
    });
    const rig = await testRig({ extensions: [showing("stays"), showing("goes")] });
    const hold = createHold();
    // The call is held back until the settings that switch its tool off are on disk. It can
    // succeed only if the reload leaves the running session's tools alone.
    rig.server.reply({ ...toolCall("todo_write", { todos: [] }), hold }, "done");
    void rig.session.prompt("go");
    await hold.reached;
    rig.server.install(rig.agentDir, {
      settings: { extensions: ["-builtin:goes", "-builtin:todo"], defaultTools: ["read", "grep"] },
    });

    // Not awaited yet: the reload waits for the run, and the run waits for the hold, so awaiting
    // it before the release would never end.
    const reload = rig.session.prompt("/reload");
    hold.release();
    await reload;

    expect(rig.toolResults()).toMatchObject([{ isError: false }]);
    // The extension that is gone cannot clear its own status line any more, so the reload has to
    // do it.
    expect([rig.user.status("stays"), rig.user.status("goes")]).toEqual(["here", undefined]);
    expect(
      rig.session.getActiveToolNames().filter((name) => ["grep", "bash", "bash_output", "todo_write"].includes(name)),
    ).toEqual(["grep"]);
  });
});

test("the thinking level is fitted to the model, and a model's own level is taken over", async () => {
  const rig = await testRig({ settings: { defaultThinkingLevel: "max" } });
  const { session } = rig;
  const [thinking, plain] = ["scripted-1", "scripted-fast"].map((id) => session.modelRuntime.getModel("scripted", id));
  expect.assert(thinking && plain);
  // The settings ask for "max", and the level is fitted to "high" for the model that the session
  // starts with.
  expect(session.thinkingLevel).toBe("high");

  await session.setModel(plain);
  // Stored while the other model is active, so it takes effect when the session comes back to this
  // one: "low" then wins over the default "max".
  session.settingsManager.setModelThinkingLevel("scripted", "scripted-1", "low");
  await session.setModel(thinking);

  expect(rig.eventsOf("thinking_level_changed").map(({ level }) => level)).toEqual(["off", "low"]);
  expect(session.sessionFile).toBeUndefined();
  await session.settingsManager.flush();
});

test("a side session has only the tools it was given, and leaves no trace", async () => {
  const rig = await testRig();
  rig.server.reply("one");
  await rig.session.prompt("main");
  // The main session's file as it stands before the side session; the last check compares it byte
  // for byte.
  const stored = readFileSync(sessionFileOf(rig), "utf8");
  const { settingsManager, modelRuntime, model } = rig.session;
  const place = { cwd: rig.cwd, agentDir: rig.agentDir, settingsManager };
  const resourceLoader = new DefaultResourceLoader({
    ...place,
    noExtensions: true,
    appendSystemPrompt: "You are aside.",
  });
  await resourceLoader.reload();
  // The side session starts from the main one's entries but keeps its own in memory. That is why
  // its first request opens with "main" while the file on disk does not grow.
  const sessionManager = SessionManager.inMemory(rig.cwd, undefined, rig.session.sessionManager.getBranch());
  const { session } = await createAgentSession({
    ...place,
    modelRuntime,
    model,
    tools: ["read", "ls"],
    sessionManager,
    resourceLoader,
  });
  // The model asks for a tool outside the list of two. The call comes back as an error that the
  // model can read, and the conversation goes on to "cannot".
  rig.server.reply(toolCall("write", { path: "a", content: "" }), "cannot");

  await session.prompt("aside");
  await session.dispose();

  // Request 0 was the main prompt, request 1 is the side prompt, and request 2 carries the refusal
  // of the write.
  expect(rig.server.requests[1]).toMatchObject({
    toolNames: ["read", "ls"],
    firstText: "main",
    system: expect.stringContaining("You are aside."),
  });
  expect(rig.server.requests[2]?.lastText).toContain('There is no tool "write"');
  expect(readFileSync(sessionFileOf(rig), "utf8")).toBe(stored);
});

test("the agent does not write over what the user has saved in a file since it read that", async () => {
  const rig = await testRig({ files: { a: "one\n" } });
  const write = () => resultOf(rig, "write", { path: "a", content: "two\n" });
  const read = () => resultOf(rig, "read", { path: "a" });
  await read();
  // Written past the tools, as an editor would do it, so the agent's last read no longer matches
  // the file.
  writeFileSync(join(rig.cwd, "a"), "the user's\n");
  const refusal = "error: a has changed since you last read it.";
  expect(await write()).toContain(refusal);
  // The edit goes through, as it replaces just the text it names, but it does not count as a read:
  // the write after it is still refused.
  await resultOf(rig, "edit", { path: "a", edits: [{ oldText: "user", newText: "owner" }] });
  expect(await write()).toContain(refusal);
  expect(await read()).toBe("the owner's\n");
  // The new read allows the first write. The second passes without another read, because the
  // agent's own write is not taken for a change by the user. "two\n" is 4 bytes.
  expect([await write(), await write()]).toEqual(["Wrote 4 bytes to a.", "Wrote 4 bytes to a."]);
});

test("a problem report's summary hears of failed requests, and fails when it takes too long", async () => {
  const rig = await testRig();
  // The first reply fails the prompt, the second answers the first summary, and the third is held
  // for good so that the second summary runs out of time.
  rig.server.reply({ error: { status: 400, message: "Unknown field." } }, "It broke.", {
    text: "late",
    hold: createHold(),
  });
  await rig.session.prompt("go");

  expect(await rig.session.summarizeForBugReport("No answer.", { timeoutMs: 60_000 })).toBe("It broke.");
  // The failed request left no answer in the conversation, so its error has to be put into the
  // summary's request, ahead of the text passed in.
  expect(rig.server.requests[1]?.lastText).toMatch(/Unknown field[\s\S]*No answer/);
  await expect(rig.session.summarizeForBugReport(undefined, { timeoutMs: 1 })).rejects.toThrow(/in time/);
});

describe("the runtime", () => {
  test("ends the old session before it makes the new one, and waits for the rebinding", async () => {
    const log: string[] = [];
    const watcher: ExtensionFactory = (api) => {
      log.push("factory");
      api.on("session_shutdown", ({ reason }) => void log.push(`shutdown ${reason}`));
    };
    const rig = await testRig({ extensions: [watcher] });
    const hold = createHold();
    rig.server.reply({ text: "never", hold });
    // Not awaited, because the held reply never comes: the switch itself has to end this run.
    void rig.session.prompt("go");
    await hold.reached;
    // Kept in a variable, since `rig.session` gives the new session after the switch. The file is
    // that of the same session, which is thus closed and opened again.
    const [old, file] = [rig.session, sessionFileOf(rig)];
    rig.runtime.setRebindSession(async () => {
      // Gives way to the event loop once, so that "rebind new" is in the log only if the switch
      // awaits this callback.
      await new Promise(setImmediate);
      log.push(`rebind ${rig.session === old ? "old" : "new"}`);
    });

    await rig.runtime.switchSession(file);

    // The first "factory" comes from building the rig. The shutdown must stand before the second
    // one, or two sessions would have the same file open at once.
    expect(log).toEqual(["factory", "shutdown resume", "factory", "rebind new"]);
    expect(conversationOf(rig)).toEqual(["user: go", "assistant: [aborted]"]);
    await expect(old.prompt("hello?")).rejects.toThrow("The session is closed.");
    await rig.runtime.newSession();
    expect([rig.session.messages, rig.session.sessionId === old.sessionId]).toEqual([[], false]);
  });

  test("keeps its session when the other cannot be opened", async () => {
    const rig = await testRig();
    const file = join(rig.cwd, "notes.jsonl");
    writeFileSync(file, "not a session\n");
    await expect(rig.runtime.importFromJsonl(file, rig.cwd)).rejects.toThrow();
    // Both failures must come before the current session is ended, as the prompt below still uses
    // it.
    await expect(rig.runtime.fork("nonesuch")).rejects.toThrow("No entry nonesuch to fork from.");

    rig.server.reply("still here");
    await rig.session.prompt("hello");
    expect(conversationOf(rig).at(-1)).toBe("assistant: still here");
  });

  test("brings the old session back when the new one cannot be made", async () => {
    const { cwd, agentDir, session: spare } = await testRig();
    const factory: SessionFactory = async ({ sessionManager, sessionStartEvent }) => {
      // Fails for a new session alone. The call at the start and the one that brings the old
      // session back carry another reason or none, and so succeed.
      if (sessionStartEvent?.reason === "new") throw new Error("The server is gone.");
      const services = await createAgentSessionServices({ cwd, agentDir, settingsManager: spare.settingsManager });
      return { ...(await createAgentSessionFromServices({ services, sessionManager })), services, diagnostics: [] };
    };
    const sessionManager = SessionManager.inMemory(cwd);
    const runtime = await createAgentSessionRuntime(factory, { cwd, agentDir, sessionManager });
    const rebound: string[] = [];
    runtime.setRebindSession((session) => rebound.push(session.sessionId));

    await expect(runtime.newSession()).rejects.toThrow("The server is gone.");

    // One rebinding, with the id of the original manager: the callback hears of the restored
    // session and never of the failed one.
    expect(rebound).toEqual([sessionManager.getSessionId()]);
    // A closed session would reject the prompt, as the test of the switch shows.
    await expect(runtime.session.prompt("still open?")).resolves.toBeUndefined();
    await runtime.dispose();
  });

  test("drops what an extension sends after the end, so that a deleted file stays deleted", async () => {
    // Filled in by the factory, so that the test can use the extension's API after its session is
    // gone.
    let sendLate = () => {};
    const slow: ExtensionFactory = (api) => {
      sendLate = () => api.sendMessage({ customType: "late", content: "late", display: true });
    };
    const rig = await testRig({ extensions: [slow] });
    rig.session.setSessionName("Doomed");
    await rig.runtime.dispose();
    // This throws when the file is missing, so it also shows that naming the session was enough to
    // put it on disk.
    rmSync(sessionFileOf(rig));

    sendLate();
    await rig.session.waitForIdle();

    expect(existsSync(sessionFileOf(rig))).toBe(false);
  });

  test("goes on with a damaged file, and reports the damage, broken settings and lost instructions once", async () => {
    // A path below AGENTS.md makes a folder of that name, where a file of instructions is
    // expected.
    const rig = await testRig({ files: { ".tolvan/settings.json": "{ broken", "AGENTS.md/a folder": "" } });
    // The reopened session stays in plan mode, but the mode to return to comes back as "default":
    // "yolo" is not taken up again from the file.
    rig.session.setApprovalMode("yolo");
    rig.session.setApprovalMode("plan");
    rig.server.reply("one", "two");
    await rig.session.prompt("first");
    const file = sessionFileOf(rig);
    const lines = readFileSync(file, "utf8").split("\n");
    // One line in the middle becomes unreadable, and the next step adds a last line that is cut
    // off, with no line break after it.
    writeFileSync(file, lines.map((line) => (line.includes('"first"') ? "garbage" : line)).join("\n"));
    appendFileSync(file, '{"type":"mess');

    await rig.open(file);

    expect([rig.session.approvalMode, rig.session.prePlanApprovalMode]).toEqual(["plan", "default"]);
    // The two damaged lines share one report, so there are three in all. Taking them empties the
    // list, which the next check relies on.
    expect(rig.runtime.takeUnreportedDiagnostics().map(({ sentences }) => inEnglish(sentences))).toEqual([
      expect.stringMatching(/settings\.json .*its hooks and rules included/),
      expect.stringMatching(/AGENTS\.md is a folder.*without the instructions/),
      expect.stringMatching(/line/i),
    ]);
    expect(rig.runtime.takeUnreportedDiagnostics()).toEqual([]);
    await rig.session.prompt("second");
    await rig.open(file);
    // The user's "first" is lost with its line, but the reply to it stays. "second" is whole, so
    // the new entry was not glued to the cut-off line.
    expect(conversationOf(rig)).toEqual(["assistant: one", "user: second", "assistant: two"]);
  });
});
