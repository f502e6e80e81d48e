/*
 * Drives a `TranscriptMapper` with live events and stored branches and checks the transcript that
 * results. Live events go through `send`, which applies the mapper's output to an item list as a
 * window would, while `load` replaces that list with a rebuild from stored entries. Both work on
 * the same mapper, so a test can watch a session, rebuild it and go on with live events. The clock
 * stands still at 10_000 until a test moves it, which makes the expected times and durations plain
 * differences.
 */
import type { AssistantMessage, AssistantMessageEvent } from "@tolvan-ai/ai";
import { allowErrors } from "@tolvan-ai/base/testing";
import type { AgentSessionEvent, EntryContent, SessionEntry, TurnFileRecord } from "@tolvan-ai/cli";
import { AGENT_ENDED_ENTRY } from "@tolvan-ai/cli";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { allItems, applyItemEvent, itemList } from "../../../shared/session";
import { type Language, translate } from "../../../shared/strings";
import type { TranscriptItem } from "../../../shared/transcript";
import { answered, asked, branchOf, call, customEntry, returned } from "../../../testing/entries";
import { DECISION_ENTRY } from "../decision-records";
import { IMAGE_LIMIT, ImageStore } from "../image-store";
import { type TranscriptEvent, TranscriptMapper } from ".";

// Without fake timers this sets only the date, so promises and timeouts run as usual. Times
// expected below count from this 10_000.
beforeEach(() => vi.setSystemTime(10_000));
afterEach(() => vi.useRealTimers());

/** A mapper, and the transcript that a window would build from its events. */
function watched(language: Language = "en") {
  const images = new ImageStore(IMAGE_LIMIT, () => []);
  const mapper = new TranscriptMapper({
    t: (key, values) => translate(language, key, values),
    cwd: "/app",
    images,
    // A fixed answer, so an actions row made by live events carries the entry id "last" whichever
    // reply came before it.
    lastReply: () => ({ entryId: "last", at: 1 }),
  });
  let list = itemList([]);
  const apply = (events: TranscriptEvent[]) => {
    // Run and activity events do not touch the items, so they are left out here. All events are
    // still returned, since some tests look at just those.
    for (const event of events) if ("item" in event || event.kind === "text_delta") list = applyItemEvent(list, event);
    return events;
  };
  // All events are mapped before the first is applied, and the clock does not move within one
  // call. A test that needs time to pass must call `send` again.
  const send = (...events: AgentSessionEvent[]) => apply(events.flatMap((event) => mapper.map(event)));
  const load = (branch: SessionEntry[], turns: TurnFileRecord[] = [], running = false) => {
    // The list is replaced and not merged, so items seen live before a rebuild remain only if the
    // branch brings them back.
    list = itemList(mapper.itemsFor(branch, turns, running));
    return allItems(list);
  };
  return { mapper, images, apply, send, load, items: () => allItems(list) };
}

function lines(items: TranscriptItem[]): string[] {
  // Notices show their severity and text, other items just their kind, so one array of strings
  // checks both the order and the wording.
  return items.map((item) => (item.kind === "notice" ? `${item.level}: ${item.text}` : item.kind));
}

/**
 * Defaults to the first content block with an empty partial message; `other` overrides either, as
 * the tests with a second block or a tool call in progress do.
 */
function update(type: AssistantMessageEvent["type"], other: Partial<AssistantMessageEvent> = {}): AgentSessionEvent {
  const message = answered([]);
  return {
    type: "message_update",
    message,
    assistantMessageEvent: { type, contentIndex: 0, partial: message, ...other },
  };
}

const replyStart: AgentSessionEvent = { type: "message_start", message: answered([]) };
const replyEnd = (message: AssistantMessage): AgentSessionEvent => ({ type: "message_end", message });
/**
 * A failed reply without content. Its message is plain English, with no sentences that could be
 * translated.
 */
const failed = (errorMessage: string) => answered([], { stopReason: "error", errorMessage });

function started(toolName: string, args: Record<string, unknown>): AgentSessionEvent {
  // The call id is fixed, so `ended` finishes what this started, and a test can have one such call
  // open at a time.
  return { type: "tool_execution_start", toolCallId: "c", toolName, args };
}

/**
 * Without `timing` the event has no `durationMs`, which the mapper passes on as null. The empty
 * tool name does no harm, since the end of a call is matched by its id.
 */
function ended(details: unknown, isError = false, timing: { durationMs?: number } = {}): AgentSessionEvent {
  return {
    type: "tool_execution_end",
    toolCallId: "c",
    toolName: "",
    result: returned("c", "out", { details }),
    isError,
    ...timing,
  };
}

describe("a streaming reply", () => {
  test("thinking and text grow in place, and the activity keeps the time of its stretch", () => {
    const { send, items } = watched();
    // Sends the events and keeps just the run's activities, so the expected arrays also show which
    // updates caused no new one.
    const activities = (...events: AgentSessionEvent[]) =>
      send(...events).flatMap((event) => (event.kind === "run_activity" ? [event.activity] : []));
    const writing = update("toolcall_delta", { partial: answered([call("c", "write", { path: "/app/a.ts" })]) });

    send({ type: "agent_start" }, { type: "turn_start" }, replyStart);
    // The first update comes 200 ms after `turn_start`, which is the `firstTokenMs` expected at
    // the end.
    vi.setSystemTime(10_200);
    // Two updates give one activity, and its `since` is the 10_000 at which the turn began, not
    // the 10_200 of the first update.
    expect(activities(update("thinking_start"), update("thinking_delta", { delta: "hm" }))).toEqual([
      { kind: "thinking", since: 10_000 },
    ]);
    // Thinking ran from 10_200 to 10_700, hence the 500 ms on its item.
    vi.setSystemTime(10_700);
    send(update("thinking_end", { content: "hm" }), update("text_start", { contentIndex: 1 }));
    // Three deltas, the first of them empty, end the activity once. The second `writing` update
    // repeats the same target and so adds nothing either.
    const deltas = ["", "He", "llo"].map((delta) => update("text_delta", { contentIndex: 1, delta }));
    expect(activities(...deltas, writing, writing)).toEqual([
      { kind: "none" },
      { kind: "writing", tool: "write", target: "a.ts", since: 10_700 },
    ]);
    // The id joins the reply's number with the index of the content block: reply `a1`, block 1.
    expect(items()[1]).toEqual({ kind: "text", id: "a1.1", text: "Hello" });

    // The finished message has four blocks. The blank one at index 2 gets no item, but the index
    // still counts, so the text that was never streamed becomes `a1.3`.
    const texts = ["Hello", " ", "Unannounced"].map((text) => ({ type: "text" as const, text }));
    send(replyEnd(answered([{ type: "thinking", thinking: "hm" }, ...texts])), {
      type: "agent_settled",
      outcome: "completed",
    });
    // The reply took number 1, so the actions row is `r2`. Its 700 ms run from `agent_start` at
    // 10_000 to the settling at 10_700.
    expect(items()).toMatchObject([
      { kind: "thinking", id: "a1.0", text: "hm", durationMs: 500 },
      { id: "a1.1", text: "Hello" },
      { id: "a1.3", text: "Unannounced" },
      { kind: "actions", id: "r2", entryId: "last", usage: { wallMs: 700, firstTokenMs: 200 } },
    ]);
  });

  // The fourth case hits the output limit with a tool call in the reply and gets no line, unlike
  // the third, which has no call.
  test.each([
    [answered([], { stopReason: "aborted" }), ["info: Stopped"]],
    [answered([], { stopReason: "error" }), ["error: Error"]],
    [answered([], { stopReason: "length" }), [expect.stringMatching(/^warning: The reply stopped/)]],
    [answered([call("c", "ls")], { stopReason: "length" }), []],
    [answered([]), [expect.stringMatching(/^info: The model ended its reply without/)]],
  ])("says how it ended: %#", (message, expected) => {
    const { send, items } = watched();
    // No `message_start` came before, so this also covers a reply that the mapper first hears of
    // at its end.
    send(replyEnd(message));
    expect(lines(items())).toEqual(expected);
  });

  test("a run without a reply gets no actions row, and an event of the wrong shape is only logged", () => {
    const logged = allowErrors(/^The event turn_files cannot be shown/);
    const { send, items } = watched();
    // The parsed event has no `turn`, so reading its `turnId` throws inside `mapEvent`. `map`
    // catches that, logs it and goes on, and the run still settles.
    send({ type: "agent_start" }, JSON.parse('{"type": "turn_files"}'), {
      type: "agent_settled",
      outcome: "completed",
    });

    expect(items()).toEqual([]);
    expect(logged).toHaveLength(1);
  });
});

describe("failures and compaction", () => {
  // The delay of 1500 ms gives a retry at 10_000 + 1500 = 11_500, and reads as 2 seconds because
  // the text rounds up.
  const retry = { attempt: 1, maxAttempts: 3, delayMs: 1500, errorMessage: "Busy" };

  test("each failed attempt takes one line, which its retry rewrites", () => {
    const { send, items } = watched();

    expect(send(replyEnd(failed("Busy")), { type: "auto_retry_start", ...retry })).toContainEqual({
      kind: "activity",
      activity: { kind: "retrying", attempt: 1, maxAttempts: 3, at: 11_500, error: "Busy" },
    });
    // The second failure is an item of its own, which this event rewrites. With `attempt` at 1 the
    // text takes the singular form.
    send(replyEnd(failed("Down")), { type: "auto_retry_end", success: false, attempt: 1, finalError: "Down" });
    // Two failures and two retry events leave two lines, not four.
    expect(lines(items())).toEqual([
      "warning: Retrying (1/3) in 2s · Busy",
      "error: Retry failed after 1 attempt: Down",
    ]);
  });

  test("a failure is told in the interface's language, with the provider's own words", () => {
    // The first sentence carries values, among them the provider's own words; the second has none.
    // Both are translated, and the words inside stay as they came.
    const sentences = [
      { key: "failure.answered", values: { name: "A", status: 404, words: "No model m." } },
      { key: "failure.modelGone" },
    ] as const;
    const reply = answered([], { stopReason: "error", diagnostics: [{ kind: "permanent", sentences }] });
    const said = "A 返回 404：No model m. 该模型可能已停止提供，请选择其他模型。";

    const { send, items, load } = watched("zh-CN");
    // The event holds both the English "Busy" and the sentences. The sentences win, so "Busy" must
    // not appear.
    send(replyEnd(reply), { type: "auto_retry_start", ...retry, sentences });
    expect(lines(items())).toEqual([`warning: 2 秒后重试（1/3） · ${said}`]);
    // The stored branch has no retry after the failure, so the same words stand there as an error.
    expect(lines(load(branchOf(asked("a"), reply)))).toContain(`error: ${said}`);
  });

  test("a stored error reads as retried only when another reply followed in its run", () => {
    // "One" is followed by another reply in the same run and so was retried. "Two" is the last
    // reply before the next user message, so it remains the error that ended its run.
    const items = watched().load(branchOf(asked("a"), failed("One"), failed("Two"), asked("b"), answered("Hi")));
    const retried = `warning: ${translate("en", "notice.retried", { error: "One" })}`;

    expect(lines(items)).toEqual(["user", retried, "error: Two", "actions", "user", "text", "actions"]);
  });

  test("a rebuild in the middle of a run leaves its failure and its actions row to the live events", () => {
    const { load, send, items } = watched();
    // `running` is true, so the branch's last run is still open: no actions row yet, and its
    // failure can still be taken over by a retry event.
    load(branchOf(asked("a"), failed("Busy")), [], true);
    send({ type: "auto_retry_start", ...retry }, { type: "agent_settled", outcome: "completed" });

    expect(lines(items())).toEqual(["user", "warning: Retrying (1/3) in 2s · Busy", "actions"]);
    // The run counts from the stored user message at 1000, so 10_000 − 1000 = 9000. The failed
    // reply counts as a request.
    expect(items()[2]).toMatchObject({ usage: { wallMs: 9000, models: [{ requests: 1 }] } });
  });

  test("a compaction ends in its summary with the file lists taken out, or in a line", () => {
    const { send, items } = watched();
    // The lists contain a blank line, a padded path and a closing tag on the same line as a path.
    // `/app/a.ts` lies in the session's folder and is shortened, while `/etc/c` lies outside and
    // stays whole.
    const summary =
      "Done.\n<read-files>\n/app/a.ts\n\n b.ts \n</read-files>\n<modified-files>\n/etc/c</modified-files>";
    // The three events stand for the three ways a compaction can end: with a result, cancelled, or
    // with an error.
    send(
      { type: "compaction_end", result: { summary, tokensBefore: 900 } },
      { type: "compaction_end", aborted: true },
      { type: "compaction_end", errorMessage: "Too long" },
    );

    expect(items()[0]).toMatchObject({
      text: "Done.",
      tokensBefore: 900,
      read: ["a.ts", "b.ts"],
      modified: ["/etc/c"],
    });
    expect(lines(items())).toEqual(["summary", "info: Compaction cancelled", "error: Too long"]);
  });
});

describe("tool rows", () => {
  const record = { subject: "make", answer: { kind: "deny", note: "later" } } as const;

  test("a row follows its output and keeps its approval; nested calls add nothing", () => {
    const { mapper, send, apply, items } = watched();
    send(started("bash", { command: "make" }));
    // The approval comes before any output, so the expectations after the update and after the end
    // show that neither drops it from the row.
    apply(mapper.decided({ kind: "approval", callId: "c", record }));
    send(
      { type: "tool_execution_update", toolCallId: "c", partialResult: returned("c", "so far") },
      { type: "tool_execution_start", toolCallId: "c/1", parentToolCallId: "c", toolName: "ls", args: {} },
    );
    // Exactly one row: the call with a `parentToolCallId` gave no events at all.
    expect(items()).toMatchObject([{ status: "running", output: "so far" }]);

    // Most of the time since its start went by in the wait for the user.
    vi.setSystemTime(21_000);
    // The clock says 11 seconds since the start, but the 40 ms that the event reports win. The
    // output path in the details marks the output as cut and makes `fullOutput` answer for this
    // call.
    send(ended({ fullOutputPath: "/tmp/whole.log" }, true, { durationMs: 40 }));
    expect(items()).toMatchObject([{ status: "failed", approval: record, cut: { full: true }, durationMs: 40 }]);
    expect(mapper.fullOutput("c")).toBe("/tmp/whole.log");
  });

  test("stored calls take the results and decisions that stand after them, and fail without a result", () => {
    const { load, images } = watched();
    const picture = { type: "image", mimeType: "image/png", data: "AAAA" } as const;
    // The decision stands after the result and still has to reach the call's row. The sandbox
    // decision names no call and becomes a notice of its own. The call "lost" has no result
    // anywhere in the branch.
    const items = load(
      branchOf(
        answered([call("c", "read"), call("lost", "ls")]),
        returned("c", "", { content: [picture], durationMs: 250 }),
        customEntry(DECISION_ENTRY, { kind: "approval", callId: "c", record }),
        customEntry(DECISION_ENTRY, { kind: "sandbox", record }),
        { role: "bashExecution", command: "false", output: "", exitCode: 1, timestamp: 5 },
      ),
    );

    // The first call's start and duration add up to 3000, so its start is later than the 2000 of
    // the call without a result. `b3` shows that the shell command draws from the same counter as
    // the other items.
    expect(items).toMatchObject([
      { id: "c", status: "done", approval: record, startedAt: 2750, durationMs: 250, images: [{ id: "t:0:c" }] },
      { id: "lost", status: "failed", output: "", startedAt: 2000 },
      { kind: "notice", text: "Denied: make · note: later" },
      { id: "b3", status: "failed", step: { command: "false" } },
      { kind: "actions" },
    ]);
    // The id on the row must lead to the image in the store, or the picture could not be fetched.
    expect(images.get("t:0:c")?.data).toBe("AAAA");
  });
});

describe("cards", () => {
  const question = { question: "Which?", header: "Pick", options: [{ label: "A" }, { label: "B", description: "b" }] };
  const questions = { questions: [question] };
  const answers = [{ kind: "no-preference" }];
  const visual = { title: "Chart", html: "<p>" };
  // The plain tool row that a call falls back to when its arguments or details do not make a valid
  // card.
  const row = (name: string) => ({ kind: "tool", status: "done", output: "out", step: { kind: "other", name } });

  // Each case gives the tool, its arguments, the details of its result and the expected item.
  // Answers that are missing, an unknown plan mode, an empty page or a visual without `shown` fall
  // back to a plain row. Of the two options, index 1 can be recommended, index 2 lies past the end
  // and becomes null, and −1 makes the whole card invalid.
  test.each([
    ["ask_user_question", questions, { answered: true, answers }, { status: { answers, timedOut: null } }],
    ["ask_user_question", questions, { answered: false, answers }, { status: { kind: "dismissed" } }],
    ["ask_user_question", questions, { answered: true }, row("ask_user_question")],
    ["ask_user_question", { questions: [{ ...question, recommended: -1 }] }, { answered: false }, { kind: "tool" }],
    [
      "ask_user_question",
      { questions: [1, 2].map((recommended) => ({ ...question, recommended })) },
      { answered: false },
      {
        questions: [
          { recommended: 1, multiSelect: false, options: [{ description: null }, {}] },
          { recommended: null },
        ],
      },
    ],
    [
      "exit_plan_mode",
      { plan: "P" },
      { approved: true, mode: "auto", goal: true },
      { status: { mode: "auto", goal: true } },
    ],
    ["exit_plan_mode", { plan: "P" }, { approved: false }, { plan: "P", status: { kind: "kept" } }],
    ["exit_plan_mode", { plan: "P" }, { approved: true, mode: "wild", goal: true }, row("exit_plan_mode")],
    ["show_visual", visual, { shown: true }, { kind: "visual", title: "Chart" }],
    ["show_visual", visual, {}, row("show_visual")],
    ["show_visual", { ...visual, html: "" }, { shown: true }, row("show_visual")],
  ])("%s ends alike, watched or stored: %#", (tool, args, details, expected) => {
    const { mapper, send, items, load } = watched();
    // The same mapper first watches the call and then reads it from a branch, and both have to
    // match the one expectation.
    send(started(tool, args), ended(details));
    expect(items()).toMatchObject([expected]);
    // The page is kept apart from the item and fetched by call id. A call that fell back to a
    // plain row must have none.
    expect(mapper.visualHtml("c")).toBe(items()[0]?.kind === "visual" ? "<p>" : undefined);

    expect(load(branchOf(answered([call("c", tool, args)]), returned("c", "out", { details })))[0]).toMatchObject(
      expected,
    );
    // Checked again because the rebuild resets the calls, and reading the branch has to bring the
    // page back.
    expect(mapper.visualHtml("c")).toBe(items()[0]?.kind === "visual" ? "<p>" : undefined);
  });

  test("a plan learns its file while it waits, and keeps it through a rebuild", () => {
    const { mapper, send, apply, items, load } = watched();
    send(started("exit_plan_mode", { plan: "P" }));
    // The events go through `apply`, because `planFile` is called on the mapper directly and
    // returns its changes instead of sending them.
    apply(mapper.planFile("c", "/app/plan.md"));
    expect(items()).toMatchObject([{ status: { kind: "waiting" }, file: "/app/plan.md" }]);

    const result = returned("c", "", { details: { approved: false } });
    // Nothing in this branch names the file, so it can come only from what the mapper remembered
    // before the rebuild.
    expect(load(branchOf(answered([call("c", "exit_plan_mode", { plan: "P" })]), result))[0]).toMatchObject({
      file: "/app/plan.md",
    });
  });

  test("what still waited when the app was killed stays as it would after a quit", () => {
    const { load } = watched();
    // Neither call has a result. An ordinary tool would read as failed, but a plan counts as kept
    // and a question as dismissed.
    const calls = [call("p", "exit_plan_mode", { plan: "P" }), call("q", "ask_user_question", questions)];
    expect(load(branchOf(answered(calls)))).toMatchObject([
      { plan: "P", status: { kind: "kept" } },
      { questions: [{}], status: { kind: "dismissed" } },
      { kind: "actions" },
    ]);
  });

  test("questions that the countdown answered say so", () => {
    const { mapper, send, items, load } = watched();
    const countdown = { kind: "questions", callId: "c", seconds: 60 } as const;
    const details = { answered: true, answers };
    send(started("ask_user_question", questions));
    // The result is not applied, since a countdown gives no events. Its seconds show once the call
    // ends.
    mapper.decided(countdown);
    send(ended(details));
    expect(items()).toMatchObject([{ status: { timedOut: 60 } }]);

    const asking = answered([call("c", "ask_user_question", questions)]);
    // In the branch the countdown stands between the call and its result, the order in which the
    // live events came.
    const [stored] = load(branchOf(asking, customEntry(DECISION_ENTRY, countdown), returned("c", "", { details })));
    expect(stored).toMatchObject({ status: { timedOut: 60 } });
  });
});

describe("subagents", () => {
  // The blank type must not be shown as it is: the row reads "general-purpose" until the details
  // of the call name another type.
  const args = { description: "Look", subagent_type: " " };
  // `taskId` is what ties the row to the end below, whose `id` is the same "t".
  const background = { agentType: "Explore", description: "Look", status: "background", taskId: "t" };
  const end = { id: "t", description: "Look", status: "completed" };
  // The live end lies at 10_300, so a row started at 10_000 lasts 300 ms.
  const endEntry = { id: "x", parentId: null, timestamp: new Date(10_300).toISOString() };
  const endAppended: AgentSessionEvent = {
    type: "entry_appended",
    entry: { ...endEntry, ...customEntry(AGENT_ENDED_ENTRY, end) },
  };
  // Tells the same end as the appended entry, but as a message for the transcript, so it gives a
  // notice and must not finish the row again.
  const notification = { customType: "task-notification", content: "", details: end, display: true };
  const inBackground = [
    answered([call("c", "agent", args)]),
    returned("c", "", { details: background, timestamp: 500 }),
  ];

  test("a row follows the progress, and its call's end finishes it", () => {
    const { send, items } = watched();
    send(started("agent", args));
    expect(items()).toMatchObject([{ kind: "agent", agentType: "general-purpose", status: "running" }]);

    const progress = { recentToolCalls: [{ name: "read", summary: "a.ts", status: "error" }] };
    // The status stays "running" even in the call's final details, so it is the end of the call
    // that makes the row done.
    const details = { ...background, status: "running" };
    send({
      type: "tool_execution_update",
      toolCallId: "c",
      partialResult: { content: [], details: { ...details, progress } },
    });
    send(ended(details));
    // The type now comes from the details, and the nested call's "error" reads as "failed", the
    // word the other rows use.
    expect(items()).toMatchObject([{ agentType: "Explore", status: "done", calls: [{ status: "failed" }] }]);
  });

  // A quick subagent can end before the call that started it returns, so both orders have to give
  // the same row.
  test.each([
    ["after", [ended(background), endAppended]],
    ["before", [endAppended, ended(background)]],
  ])("a background end %s the call's own finishes the row once", (_when, events) => {
    const { send, items } = watched();
    send(started("agent", args), ...events);
    // This message carries the much later time 99_000. The duration of 300 ms shows that the first
    // end counts and this one adds just its notice.
    send({ type: "message_start", message: { role: "custom", timestamp: 99_000, ...notification } });

    expect(items()).toMatchObject([{ status: "done", durationMs: 300 }, { text: "Subagent “Look” finished." }]);
  });

  test("a stored end finishes the row that stands before it", () => {
    // The entry finishes the row and the message gives the notice, so the two make one line beyond
    // the row.
    const ends: EntryContent[] = [customEntry(AGENT_ENDED_ENTRY, end), { type: "custom_message", ...notification }];

    expect(watched().load(branchOf(...inBackground, ...ends))).toMatchObject([
      { status: "done", durationMs: 1500 },
      { level: "success" },
      { kind: "actions" },
    ]);
  });

  test("one whose end a crash lost reads as cancelled, but not one that is still at work", () => {
    // This mapper is new and never saw the subagent run, so a missing end means that it was lost.
    expect(watched().load(branchOf(...inBackground))[0]).toMatchObject({ status: "cancelled" });

    const { send, load, items } = watched();
    // The same entries as above, but here the mapper watched the start and knows that the subagent
    // is still at work.
    send(started("agent", args), ended(background));
    expect(load(branchOf(...inBackground))[0]).toMatchObject({ status: "background" });
    // The end arrives after the rebuild and must still find the row, so the link from task to row
    // has to outlive `load`.
    send(endAppended);
    expect(items()[0]).toMatchObject({ status: "done" });
  });
});

describe("a stored branch", () => {
  test("a user's message shows their own words, apart from the skill and the files", () => {
    // A skill block, the user's words and two files, one with a Windows path and a body, one
    // empty. Only the last part of each path is expected.
    const text =
      '<skill name="review">\nRules\n</skill>\n\nCheck it\n\n<file name="C:\\a\\b.txt">\nbody\n</file>\n\n<file name="p.png"></file>';
    const message = asked([
      { type: "text", text },
      { type: "image", mimeType: "image/png", data: "AAAA" },
    ]);

    // The image's id is built from its position 0 and the message's time 1000. Four base64
    // characters hold 3 bytes. No reply follows, so there is no actions row.
    expect(watched().load(branchOf(message))).toEqual([
      {
        kind: "user",
        id: "u1",
        text: "Check it",
        skill: "review",
        files: ["b.txt", "p.png"],
        images: [{ id: "u:0:1000", mimeType: "image/png", bytes: 3 }],
        at: 1000,
      },
    ]);
  });

  test("changes of model and level show only after the first message, below the reply's actions", () => {
    const model = (provider: string, modelId: string): EntryContent => ({ type: "model_change", provider, modelId });
    const level = (thinkingLevel: "off" | "xhigh"): EntryContent => ({ type: "thinking_level_change", thinkingLevel });
    // These make no lines, but their last values, `p/a` and "off", are what the later changes are
    // compared with.
    const before = [model("p", "old"), model("p", "a"), level("off")];
    // The first repeats the current model and gives no line. The second keeps the id, so the
    // providers are shown; the third changes it, so the ids are enough.
    const after = [model("p", "a"), model("q", "a"), model("q", "b"), level("xhigh")];

    expect(lines(watched().load(branchOf(...before, asked("x"), answered("y"), ...after)))).toEqual([
      "user",
      "text",
      "actions",
      "info: Model changed: p/a → q/a",
      "info: Model changed: a → b",
      "info: Thinking level: Off → XHigh",
    ]);
  });

  // The expression is matched against all lines joined together, so `/^$/` means that the blank
  // message gives no item. The task notification with a bare id cannot be read as an end and shows
  // its own words instead.
  test.each([
    [
      "background-command-notification",
      { command: " make\nall", exitCode: 0 },
      "",
      /^success: .*“make” exited with code 0/,
    ],
    ["background-command-notification", { command: "make", exitCode: 2 }, "", /^error: .*code 2/],
    ["background-command-notification", { command: "make", error: "gone" }, "", /^error: .*failed: gone/],
    ["loop-prompt", { label: "Every hour" }, "prompt", /^info: Every hour$/],
    ["task-notification", { id: 1 }, "Own words", /^custom$/],
    ["note", undefined, " ", /^$/],
  ])("a %s message with %j", (customType, details, content, line) => {
    const message = { type: "custom_message", customType, details, content } as const;
    // The same message is stored twice, once hidden. Fewer than two items means that the hidden
    // one was left out.
    const items = watched().load(branchOf({ ...message, display: true }, { ...message, display: false }));

    expect(lines(items).join("\n")).toMatch(line);
    expect(items.length).toBeLessThan(2);
  });

  test("each turn's files stand at their entry, where an undo changes them; numbers go on after a rebuild", () => {
    const { load, send, items } = watched();
    const file = { path: "/app/a.ts", kind: "added", additions: 1, deletions: 0, undoable: true } as const;
    const turn = { turnId: "e0", undone: false, files: [file] };
    // There are two entries for turn files but a record for just one turn, so the second entry
    // adds no item.
    const branch = branchOf(asked("a"), customEntry("tolvan.turn-files"), asked("b"), customEntry("tolvan.turn-files"));
    load(branch, [turn]);
    // The first load used `u1` and `u2`, so this one goes on with `u3` and `u4`. The turn's item
    // keeps its id, as that is not numbered.
    load(branch, [turn]);
    // The turn already has an item from the rebuild, so this has to change it where it stands.
    // Added anew, it would come last.
    send({ type: "turn_files", turn: { ...turn, undone: true } });

    expect(items()).toMatchObject([
      { id: "u3" },
      { id: "turn:e0", undone: true, files: [{ path: "a.ts" }] },
      { id: "u4" },
    ]);
  });
});
