/*
 * Runs whole sessions against a scripted provider and checks them from outside: by their events,
 * the transcript, the session file and the requests that the provider received. Each test queues
 * the replies in the order in which the requests will use them, then prompts. Where timing
 * matters, a hold stops a reply or a tool at a known point: the test waits for `reached`, acts
 * while the run is under way, and then releases the hold or aborts. `prompt` resolves when its run
 * has ended, so runs that something else starts are awaited with `waitForIdle` or an event.
 */
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { Type } from "@sinclair/typebox";
import { createHold, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { describe, expect, test } from "vitest";
import type { AgentSessionEvent } from "../api/events";
import { textOf } from "../api/messages";
import type { QueuedMessage } from "../api/records";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { conversationOf, resultTexts, sessionFileOf, testRig } from "../testing/in-tests";

/**
 * `more` is spread last, so a test can replace the empty parameters or set an execution mode.
 */
function tool(name: string, execute: ToolDefinition["execute"], more: Partial<ToolDefinition> = {}): ToolDefinition {
  const facts = {
    name,
    label: name,
    description: name,
    parameters: Type.Object({}),
    annotations: { readOnlyHint: true },
  };
  return { ...defineTool({ ...facts, execute }), ...more };
}

/**
 * One reply that makes several calls at once, each without arguments.
 */
const calls = (...names: string[]) => ({ toolCalls: names.map((name) => ({ name, arguments: {} })) });
const texts = (messages: readonly QueuedMessage[]) => messages.map(({ text }) => text);
const note = (content: string) => ({ customType: "note", content, display: true });

function outline(event: AgentSessionEvent): string {
  if (event.type === "message_start" || event.type === "message_end") return `${event.type} ${event.message.role}`;
  return event.type === "entry_appended" ? `entry ${event.entry.type}` : event.type;
}

describe("a run", () => {
  test.for(["openai-completions", "anthropic-messages"] as const)("tells its steps in order over %s", async (api) => {
    const rig = await testRig({ api });
    const seen: string[] = [];
    rig.session.subscribe((event) => {
      // Repeats in a row are dropped, because the number of `message_update` events depends on how
      // the reply is cut into pieces.
      if (outline(event) !== seen.at(-1)) seen.push(outline(event));
    });
    // Recorded in the same list as the events, which shows that the question falls between the
    // start and the end of the tool's execution.
    rig.user.onApproval = () => {
      seen.push("question");
      return { kind: "once" };
    };
    rig.server.reply(toolCall("write", { path: "a.txt", content: "one\n" }), "It is written.");

    await rig.session.prompt("Write a.txt");

    // The entry comes before `message_end`: whoever hears that a message has ended can already
    // find it in the session.
    const message = (role: string) => [`message_start ${role}`, "entry message", `message_end ${role}`];
    const reply = ["turn_start", "message_start assistant", "message_update", "entry message", "message_end assistant"];
    expect(seen).toEqual([
      "agent_start",
      ...["entry model_change", "entry thinking_level_change", "entry custom"],
      ...message("user"),
      ...reply,
      ...["tool_execution_start", "question", "tool_execution_end"],
      ...message("toolResult"),
      ...reply,
      ...["entry custom", "turn_files", "agent_settled"],
    ]);
    expect(rig.eventsOf("turn_files")[0]?.turn.turnId).toBe(rig.session.getForkPoints()[0]?.entryId);
    expect(rig.toolResults()[0]?.durationMs).toBeTypeOf("number");
    expect(rig.session.getSessionStats().cost).toBeGreaterThan(0);
  });

  test("shows every listener each event, with its state, before anything that a listener caused", async () => {
    const rig = await testRig();
    const { session } = rig;
    const seen: string[] = [];
    const logged = allowErrors(/A listener's own fault/);
    // Lets the first `agent_settled` start one more run and the second none; otherwise the runs
    // would go on without end.
    let again = true;
    session.subscribe((event) => {
      // This causes a new event while `message_end` is still being delivered. The second listener
      // must see `message_end` first and "mark" after it, although the first listener acted
      // earlier.
      if (event.type === "message_end") session.sessionManager.appendCustomEntry("mark");
      if (event.type === "agent_settled" && again) void session.sendCustomMessage(note("again"), { triggerTurn: true });
      if (event.type === "agent_settled") again = false;
      // A listener that throws must not keep the event from the next one. It happens once in each
      // of the two runs, hence the two logged errors at the end.
      if (event.type === "agent_start") throw new Error("A listener's own fault.");
    });
    session.subscribe((event) => {
      if (event.type === "message_end")
        seen.push(
          `on disk: ${readFileSync(sessionFileOf(rig), "utf8").includes(textOf(event.message.role === "bashExecution" ? "" : event.message.content))}`,
        );
      if (event.type === "entry_appended" && "customType" in event.entry && event.entry.customType === "mark")
        seen.push("mark");
      if (event.type.startsWith("agent_")) seen.push(`${event.type} streaming: ${session.isStreaming}`);
    });
    rig.server.reply("first reply", "second reply");

    await session.prompt("go");
    // The second run is started by a listener, so the promise of `prompt` does not cover it.
    await session.waitForIdle();

    const run = [
      "agent_start streaming: true",
      "on disk: true",
      "mark",
      "on disk: true",
      "mark",
      "agent_settled streaming: false",
    ];
    expect(seen).toEqual([...run, ...run]);
    expect(logged).toHaveLength(2);
  });

  test("puts waiting notes and those of extensions after the message that starts it", async () => {
    const rig = await testRig({
      files: { "AGENTS.md": "Always use tabs." },
      extensions: [
        (api) =>
          api.on("before_agent_start", ({ systemPromptOptions }) => {
            // The handler changes the options in place, and the system prompt of the request below
            // is built from the changed folder.
            systemPromptOptions.cwd = "/srv/app";
            return { message: note("from a handler") };
          }),
      ],
    });
    await rig.session.sendCustomMessage(note("kept for later"), { deliverAs: "nextTurn" });
    rig.server.reply("ok");

    await rig.session.prompt("hello");

    expect(conversationOf(rig)).toEqual([
      "user: hello",
      "custom: kept for later",
      "custom: from a handler",
      "assistant: ok",
    ]);
    expect(rig.server.requests[0]?.system).toContain("Working folder: /srv/app");
    expect(rig.server.requests[0]?.system).toContain("Always use tabs.");
  });

  test("is refused before it starts when there are no credentials", async () => {
    const rig = await testRig({ signedIn: false });
    const model = rig.session.modelRuntime.getModel("scripted", "scripted-1");
    expect.assert(model);
    // The model is refused as well, so the prompt after it still finds none. No event at all may
    // come from either attempt.
    await expect(rig.session.setModel(model)).rejects.toThrow(/no credentials/);
    await expect(rig.session.prompt("hello")).rejects.toThrow(/No model/);
    expect(rig.events).toEqual([]);
  });

  test("settles, and says why, when the session file cannot be written", async () => {
    const rig = await testRig();
    rig.server.reply("one");
    await rig.session.prompt("first");
    // A folder in place of the file makes every write fail with EISDIR. Unlike removed
    // permissions, this also works when the tests run as root.
    rmSync(sessionFileOf(rig));
    mkdirSync(sessionFileOf(rig));

    await rig.session.prompt("second");

    // `prompt` resolves even so; the failure is told by a last message with an error, and the run
    // settles like any other. That makes two settled runs, one for each prompt.
    expect(rig.eventsOf("message_end").at(-1)?.message).toMatchObject({
      stopReason: "error",
      errorMessage: expect.stringContaining("EISDIR"),
    });
    expect(rig.eventsOf("agent_settled")).toHaveLength(2);
    expect(rig.session.isStreaming).toBe(false);
  });

  test("gives its message back also when what is written before that fails", async () => {
    const rig = await testRig();
    rig.server.reply("one");
    await rig.session.prompt("first");
    rmSync(sessionFileOf(rig));
    mkdirSync(sessionFileOf(rig));
    // This writes an entry at once and so throws to its caller. The prompt after it cannot store
    // its message either, and must put the text back in the queue instead of losing it.
    expect(() => rig.session.setThinkingLevel("high")).toThrow("EISDIR");

    await rig.session.prompt("precious");

    expect(rig.session.getQueue().steering).toMatchObject([{ text: "precious" }]);
  });

  test("leaves the queue alone while the session file cannot be written", async () => {
    const rig = await testRig();
    const hold = createHold();
    rig.server.reply({ text: "one", hold });
    const run = rig.session.prompt("first");
    // From here on the run is under way, so the next prompt is queued. The file is broken only
    // after that, and the message must not leave the queue for a place where it cannot be written.
    await hold.reached;
    await rig.session.prompt("precious", { streamingBehavior: "followUp" });
    rmSync(sessionFileOf(rig));
    mkdirSync(sessionFileOf(rig));

    hold.release();
    await run;

    expect(rig.session.getQueue().followUp).toMatchObject([{ text: "precious" }]);
  });
});

describe("the queue", () => {
  test("steering joins after the calls, a follow-up at the end, all in one run", async () => {
    const rig = await testRig({ files: { "a.txt": "content" } });
    const { session, server } = rig;
    const hold = createHold();
    server.reply({ ...toolCall("read", { path: "a.txt" }), hold }, "after one", "after two", "after the follow-up");
    const run = session.prompt("start");
    await hold.reached;

    // While a run is going the answer is "running", even for an id that belongs to no turn.
    expect(await session.undoTurn("any")).toMatchObject({ kind: "refused", reason: "running" });
    await expect(session.prompt("no behaviour")).rejects.toThrow(/still answering/);
    // Queued first but delivered last: a follow-up waits until no steering message is left and the
    // agent would otherwise stop.
    await session.prompt("later", { streamingBehavior: "followUp" });
    await session.prompt("one", { streamingBehavior: "steer" });
    await session.prompt("two", { streamingBehavior: "steer" });
    hold.release();
    await run;

    // The first two messages, the prompt and the reply with the call, are skipped.
    expect(conversationOf(rig).slice(2)).toEqual([
      "toolResult: content",
      ...["user: one", "assistant: after one", "user: two", "assistant: after two"],
      ...["user: later", "assistant: after the follow-up"],
    ]);
    // Steering stands before the bar and follow-ups after it. The first three updates are the
    // messages coming in, the last three are each one being taken out, so "one" and "two" are
    // delivered separately by default.
    expect(rig.eventsOf("queue_update").map((event) => `${texts(event.steering)}|${texts(event.followUp)}`)).toEqual([
      ...["|later", "one|later", "one,two|later"],
      ...["two|later", "|later", "|"],
    ]);
    expect(rig.eventsOf("agent_start")).toHaveLength(1);
  });

  test('"all" delivers messages together, each with a time of its own', async () => {
    const rig = await testRig({ settings: { steeringMode: "all" } });
    rig.server.reply("first", "second");

    // "a" finds nothing running and starts the run; the other three wait and are delivered
    // together after the first reply.
    await Promise.all(["a", "b", "c", "d"].map((text) => rig.session.prompt(text, { streamingBehavior: "steer" })));

    expect(conversationOf(rig)).toEqual([
      "user: a",
      "assistant: first",
      "user: b",
      "user: c",
      "user: d",
      "assistant: second",
    ]);
    // Messages delivered together could easily fall in the same millisecond. Four distinct times
    // show that they are kept apart.
    const times = rig.session.messages.filter(({ role }) => role === "user").map(({ timestamp }) => timestamp);
    expect(new Set(times).size).toBe(4);
  });

  test("a message that comes after the run's last look starts the next run", async () => {
    const rig = await testRig();
    rig.session.subscribe((event) => {
      // `turn_files` comes after the last reply but before `agent_settled`, so the message arrives
      // when the run no longer looks at its queue. It must not be stranded there.
      if (event.type === "turn_files") void rig.session.prompt("late", { streamingBehavior: "steer" });
    });
    rig.server.reply(toolCall("write", { path: "a", content: "" }), "done", "heard");

    await rig.session.prompt("go");
    await rig.session.waitForIdle();

    expect(conversationOf(rig).slice(-2)).toEqual(["user: late", "assistant: heard"]);
    expect(rig.eventsOf("agent_settled")).toHaveLength(2);
  });
});

describe("stopping", () => {
  test("keeps what was said and what is queued; notifications are written down and start nothing", async () => {
    const rig = await testRig();
    const { session, server } = rig;
    // The first piece, "Half ", is sent and then the stream is held. The poll below waits until
    // that piece has arrived, so that the abort has something to keep.
    server.reply({ text: ["Half ", "done"], hold: createHold(), holdAfter: 1 }, "next");
    void session.prompt("go");
    await expect
      .poll(() => rig.eventsOf("message_update").some((event) => event.assistantMessageEvent.delta))
      .toBe(true);
    await session.prompt("queued", { streamingBehavior: "followUp" });
    // Such a message would normally start a turn. After the abort it is only added to the
    // transcript, while the user's own "queued" stays in the queue.
    await session.sendCustomMessage(note("news"), { deliverAs: "followUp", triggerTurn: true });

    await session.abort();

    expect(session.isStreaming).toBe(false);
    // The request to the provider is really broken off, not merely ignored.
    expect(await server.requests[0]?.ended).toBe("dropped");
    expect(conversationOf(rig)).toEqual(["user: go", "assistant: Half [aborted]", "custom: news"]);
    expect(session.clearQueue()).toMatchObject({ steering: [], followUp: [{ text: "queued" }] });
    expect(rig.eventsOf("queue_update").at(-1)).toMatchObject({ followUp: [] });
    await session.prompt("go on");
    // An aborted reply stays in the context, unlike one that ended in an error, so the model sees
    // how far it had come.
    expect(server.requests[1]?.messages[1]?.text).toBe("Half ");
  });

  test("leaves what is queued to the next message, which goes behind it", async () => {
    const rig = await testRig();
    const hold = createHold();
    rig.server.reply({ text: "never", hold }, "All read.");
    void rig.session.prompt("go");
    await hold.reached;
    // Queued in the opposite order to the one expected: the steering message "older" goes first,
    // then the follow-up "later", then the new prompt. One reply answers all three, so they went
    // out together.
    await rig.session.prompt("later", { streamingBehavior: "followUp" });
    await rig.session.prompt("older", { streamingBehavior: "steer" });
    await rig.session.abort();

    await rig.session.prompt("newer");

    const messages = ["user: older", "user: later", "user: newer", "assistant: All read."];
    expect(conversationOf(rig).slice(2)).toEqual(messages);
    expect(rig.session.getQueue()).toEqual({ steering: [], followUp: [] });
  });

  test("is not undone by what ends in the background later", async () => {
    const rig = await testRig();
    const [search, endless] = [createHold(), createHold()];
    const command = "until [ -e go ]; do sleep 0.02; done";
    // The search is a second agent with requests of its own, which may arrive at any moment
    // between those of the main one. Its first text tells them apart; for all others, `undefined`
    // leaves the answer to the replies queued below.
    rig.server.respond(({ firstText }) => (firstText === "search" ? { text: "found it", hold: search } : undefined));
    rig.server.reply(
      toolCall("agent", { description: "Search", prompt: "search", run_in_background: true }),
      toolCall("bash", { command, run_in_background: true }),
      { text: "never", hold: endless },
      "I see",
    );
    void rig.session.prompt("go");
    await endless.reached;
    await rig.session.abort();

    search.release();
    // The command loops until something named `go` exists, and a folder will do. Both background
    // tasks thus end only after the abort.
    mkdirSync(`${rig.cwd}/go`);
    // One message for the search and one for the command. They are written down, yet the count of
    // `agent_start` stays at 1.
    await expect.poll(() => rig.session.messages.filter(({ role }) => role === "custom")).toHaveLength(2);

    expect(rig.eventsOf("agent_start")).toHaveLength(1);
    await rig.session.prompt("go on");
    // The results reach the model with the next prompt, and ahead of it.
    expect(JSON.stringify(rig.server.requests.at(-1)?.messages)).toMatch(/found it.*go on/);
  });

  test("closes an open question, and answers every call", async () => {
    const rig = await testRig();
    // The user never answers, so nothing but the abort can end this question.
    rig.user.onApproval = () => new Promise(() => {});
    rig.server.reply(toolCall("bash", { command: "touch ran" }));
    void rig.session.prompt("go");
    await expect.poll(() => rig.user.approvals).toHaveLength(1);

    await rig.session.abort();

    // The call gets a result although it never ran, so that no call in the transcript is left
    // without one.
    expect(conversationOf(rig).slice(2)).toEqual([
      "toolResult: The run was stopped before this call finished.",
      "assistant: [aborted]",
    ]);
    // The tool itself was never started, so there is no time to report.
    expect(rig.eventsOf("tool_execution_end")[0]).not.toHaveProperty("durationMs");
  });

  test("ends the wait before a retry, and the run does not count as failed", async () => {
    const rig = await testRig();
    rig.server.reply(rateLimited(50));
    void rig.session.prompt("go");
    // The abort has to fall into the wait between two attempts. The transcript then ends with
    // "aborted" rather than with the provider's error.
    await rig.next("auto_retry_start");
    await rig.session.abort();
    expect([rig.session.isRetrying, conversationOf(rig).at(-1)]).toEqual([false, "assistant: [aborted]"]);
  });

  test("does not wait for ever for a tool that ignores it", async () => {
    const hold = createHold();
    // The tool takes no notice of its signal and the hold is never released, so the run must give
    // up on it by itself.
    const rig = await testRig({ customTools: [tool("deaf", () => hold.wait().then(() => textResult("late")))] });
    rig.server.reply(toolCall("deaf"));
    void rig.session.prompt("go");
    await hold.reached;
    await rig.session.abort();
    expect(resultTexts(rig)).toEqual(["The run was stopped before this call finished."]);
  });

  test("reaches a run that is only about to start", async () => {
    const rig = await testRig();
    rig.server.reply({ text: "never", hold: createHold() });
    // The abort follows without any wait, before the request can have reached the server. The
    // prompt is still kept, and closed with an aborted reply.
    void rig.session.prompt("go");
    await rig.session.abort();
    expect(conversationOf(rig)).toEqual(["user: go", "assistant: [aborted]"]);
  });
});

describe("failures of the provider", () => {
  const retryEvents = (events: AgentSessionEvent[]) => events.filter((event) => event.type.startsWith("auto_retry"));

  test("passing ones are retried inside the run, and left out of the context", async () => {
    const rig = await testRig();
    // Two failures and a success: attempts 1 and 2 are announced, and one end reports success for
    // attempt 2.
    rig.server.reply(rateLimited(), rateLimited(), "at last");

    await rig.session.prompt("go");

    expect(retryEvents(rig.events)).toMatchObject([
      { type: "auto_retry_start", attempt: 1, maxAttempts: 3, delayMs: 0 },
      { type: "auto_retry_start", attempt: 2 },
      { type: "auto_retry_end", attempt: 2, success: true },
    ]);
    expect(rig.eventsOf("agent_start")).toHaveLength(1);
    // Only the prompt is sent the third time. Replies with the stop reason "error" are left out
    // when messages are made ready for the model.
    expect(rig.server.requests[2]?.messages).toHaveLength(1);
  });

  test("retries end at the limit", async () => {
    const rig = await testRig({ settings: { retry: { maxRetries: 1 } } });
    // One retry makes two requests in all, so the third reply is never fetched.
    rig.server.reply(rateLimited(), rateLimited(), "never");
    await rig.session.prompt("go");
    expect(retryEvents(rig.events).at(-1)).toMatchObject({
      success: false,
      attempt: 1,
      finalError: expect.stringContaining("Rate limit"),
    });
    expect(rig.server.requests).toHaveLength(2);
  });

  test("a cut stream is retried after two seconds, unless the wait is cancelled", async () => {
    const rig = await testRig();
    rig.server.reply({ text: "a b c", cutAfter: 1 });
    const run = rig.session.prompt("go");
    // Here the delay is 2,000 ms, while a rate limit without a stated wait was retried after 0
    // above.
    expect(await rig.next("auto_retry_start")).toMatchObject({ delayMs: 2_000 });
    // The wait is part of the run, so the session still counts as streaming and further prompts
    // have to be queued.
    expect([rig.session.isRetrying, rig.session.isStreaming]).toEqual([true, true]);

    // Cancels only the wait. The run then ends by itself with the failure, and no second request
    // is made.
    rig.session.abortRetry();
    await run;

    expect(retryEvents(rig.events).at(-1)).toMatchObject({ type: "auto_retry_end", success: false });
    expect(rig.session.isRetrying).toBe(false);
    expect(rig.server.requests).toHaveLength(1);
  });

  test.for(["html", "broken-json", "wrong-shape"] as const)(
    "nonsense (%s) ends the run with a sentence",
    async (nonsense) => {
      // Without retries the first failure is final, so the error message can be checked directly.
      const rig = await testRig({ settings: { retry: { enabled: false } } });
      rig.server.reply({ text: "so far", nonsense }, "fine");

      await rig.session.prompt("one");
      // The pattern asks for three words in a row, which a bare code or an empty message would not
      // satisfy. The second prompt shows that the session is still usable.
      expect(rig.session.messages.at(-1)).toMatchObject({
        stopReason: "error",
        errorMessage: expect.stringMatching(/\w+ \w+ \w+/),
      });
      await rig.session.prompt("two");
      expect(conversationOf(rig).at(-1)).toBe("assistant: fine");
    },
  );

  test("a refused key is not retried, and reaches neither an event nor the file", async () => {
    const rig = await testRig();
    // The provider repeats the key in its own error text, as the worst case. It must be taken out
    // before the message becomes an event or an entry.
    rig.server.reply({ error: { status: 401, message: `Incorrect API key: ${rig.server.apiKey}.` } });
    await rig.session.prompt("go");
    expect(conversationOf(rig).at(-1)).toBe("assistant: [error]");
    expect(rig.server.requests).toHaveLength(1);
    expect(JSON.stringify(rig.events) + readFileSync(sessionFileOf(rig), "utf8")).not.toContain(rig.server.apiKey);
  });
});

describe("tool calls", () => {
  test("run side by side, a sequential one alone; results keep the calls' order", async () => {
    const log: string[] = [];
    // "slow" waits on this hold, and "quick" releases it once "slow" has got there. If the two ran
    // one after the other, "slow" would wait for ever.
    const second = createHold();
    const logged = (name: string, work: () => unknown, more?: Partial<ToolDefinition>) =>
      tool(
        name,
        async () => {
          log.push(`${name} starts`);
          await work();
          log.push(`${name} ends`);
          return textResult(name);
        },
        more,
      );
    const rig = await testRig({
      customTools: [
        logged("slow", () => second.wait()),
        logged("quick", () => second.reached.then(() => setImmediate(second.release))),
        logged("alone", () => new Promise(setImmediate), { executionMode: "sequential" }),
        logged("last", () => {}),
      ],
    });
    rig.server.reply(calls("slow", "quick", "alone", "last"), "done");

    await rig.session.prompt("go");

    // The two starts are skipped. "quick" ends first, "alone" begins only when both are done, and
    // "last" waits for "alone". The results below follow the order of the calls, not of the
    // endings.
    expect(log.slice(2)).toEqual(["quick ends", "slow ends", "alone starts", "alone ends", "last starts", "last ends"]);
    expect(resultTexts(rig)).toEqual(["slow", "quick", "alone", "last"]);
  });

  test("what goes wrong becomes the call's result, and nothing runs or asks that should not", async () => {
    // A plain JSON schema instead of a TypeBox one: such tools are checked too, and the string "3"
    // is not turned into a number.
    const plainSchema = { type: "object", properties: { count: { type: "integer" } }, required: ["count"] };
    const rig = await testRig({
      customTools: [
        tool("throws", () => Promise.reject(new Error("The page is gone."))),
        tool("plain", async () => textResult("ran"), { parameters: plainSchema }),
      ],
    });
    // Six ways to go wrong, each answered in its own place: three with wrong arguments, an unknown
    // tool, a tool that throws, and a call cut off by the output limit.
    rig.server.reply(
      toolCall("bash", { command: "true", run_in_background: "true" }),
      toolCall("todo_write", { todos: [{ content: "x", status: "done" }] }),
      toolCall("plain", { count: "3" }),
      toolCall("nonesuch"),
      toolCall("throws"),
      { ...toolCall("write", { path: "a.txt", content: "half a fi" }), truncated: true },
      "done",
    );

    await rig.session.prompt("go");

    expect(resultTexts(rig)).toEqual([
      expect.stringContaining("run_in_background: Expected boolean"),
      expect.stringContaining('todos/0/status: Expected one of "pending", "in_progress", "completed"'),
      expect.stringContaining("count: must be integer"),
      expect.stringContaining('There is no tool "nonesuch"'),
      "The page is gone.",
      expect.stringContaining("output limit"),
    ]);
    expect(rig.toolResults().every((result) => result.isError)).toBe(true);
    // `write` does ask when its call is complete, so the empty list shows that arguments are
    // checked before the user is bothered.
    expect(rig.user.approvals).toEqual([]);
  });

  test("a result that terminates ends the run; what the user had queued starts the next", async () => {
    const signIn = tool(
      "sign_in",
      async () => {
        // `rig` is declared further down; that works because this body runs only once the rig
        // exists. The prompt is queued in the middle of the call, while the run is still going.
        await rig.session.prompt("I signed in", { streamingBehavior: "followUp" });
        return { ...textResult("stopped"), terminate: true };
      },
      { executionMode: "sequential" },
    );
    const rig = await testRig({ customTools: [signIn, tool("click", async () => textResult("clicked"))] });
    rig.server.reply(calls("sign_in", "click"), "thanks");

    await rig.session.prompt("go");
    await rig.session.waitForIdle();

    // "sign_in" is sequential, so "click" had not begun when the run was ended. It still gets a
    // result, which says that it was not run.
    expect(resultTexts(rig)).toEqual(["stopped", expect.stringContaining("not run")]);
    expect(conversationOf(rig).slice(-2)).toEqual(["user: I signed in", "assistant: thanks"]);
    // The queued message is not taken up by the run that was ended but starts a second one, which
    // settles as well.
    expect(rig.eventsOf("agent_settled")).toHaveLength(2);
  });

  test("a flood of updates is thinned out, and none comes after the end", async () => {
    let updateLate = () => {};
    const chatty = tool("chatty", async (_id, _args, _signal, onUpdate) => {
      // All the updates come without a pause, and of the 1,000 just one becomes an event. The late
      // one, sent after the run, must not add a second.
      for (let count = 0; count < 1_000; count++) onUpdate(textResult(String(count)));
      updateLate = () => onUpdate(textResult("late"));
      return textResult("all");
    });
    const rig = await testRig({ customTools: [chatty] });
    rig.server.reply(toolCall("chatty"), "done");
    await rig.session.prompt("go");
    updateLate();
    expect(rig.eventsOf("tool_execution_update")).toHaveLength(1);
  });

  test("ids stay unique when the provider repeats one that a compaction took out of the context", async () => {
    const rig = await testRig({ customTools: [tool("t", async () => textResult("ok"))] });
    // The replies serve, in order, the first prompt's two requests, the compaction's summary, and
    // the second prompt's two requests.
    rig.server.reply(toolCall("t", {}, "call_0"), "done", "summary", toolCall("t", {}, "call_0"), "done");
    await rig.session.prompt("one");
    await rig.session.compact();
    await rig.session.prompt("two");
    // After the compaction the first "call_0" is no longer in the context, so looking only there
    // would let the repeated id through. Two distinct ids show that the second was changed.
    expect(new Set(rig.toolResults().map((result) => result.toolCallId)).size).toBe(2);
  });

  test("a background command's end wakes the agent", async () => {
    const rig = await testRig();
    const command = "until [ -e go ]; do sleep 0.02; done";
    rig.server.reply(toolCall("bash", { command, run_in_background: true }), "started", "it ended");
    await rig.session.prompt("go");

    mkdirSync(`${rig.cwd}/go`);
    // No prompt is sent here: the end of the command starts the run whose settling is awaited.
    await rig.next("agent_settled");

    // The notification is the last message but one, and the agent's reply to it is the last.
    expect(rig.session.messages.at(-2)).toMatchObject({
      customType: "background-command-notification",
      details: { exitCode: 0 },
    });
    expect(conversationOf(rig).at(-1)).toBe("assistant: it ended");
  });
});
