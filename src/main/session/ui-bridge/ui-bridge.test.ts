/*
 * Runs the desktop UI context against a real DecisionQueue, with the surrounding callbacks
 * replaced by arrays and mocks. A request made through the context opens a decision in the queue,
 * and an answer given by id either settles the caller's promise or is refused while the decision
 * stays open. The tests follow that path through single answers, through the different ways a
 * decision can end and the records it leaves, and through explanations that are cut short. The
 * last test reads the queued requests back to check how commands, paths and tool input are made
 * readable. Decision ids count up from d1 in each new bridge, so the order of requests matters.
 */
import type { ApprovalRequest, PlanRequest, ToolCallApprovalRequest, UIContext } from "@tolvan-ai/cli";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { ApprovalMode } from "../../../shared/decisions";
import type { DecisionAnswer, DecisionRecord } from "../../../shared/session";
import type { QuestionAnswer } from "../../../shared/transcript";
import { readDecision } from "../../conversation/decision-records";
import { type DecisionEvent, DecisionQueue } from "../decisions";
import { createDesktopUIContext } from ".";

/**
 * Each call builds its own queue and arrays, so ids and records don't carry over between tests.
 * Events and records are collected separately because a decision may close without leaving a
 * record.
 */
function bridge(trusted = true) {
  const events: DecisionEvent[] = [];
  const records: DecisionRecord[] = [];
  const queue = new DecisionQueue((event) => events.push(event));
  const ui = createDesktopUIContext({
    ask: (spec, options) => queue.ask(spec, options),
    trusted: () => trusted,
    decided: (record) => records.push(record),
    notify: vi.fn(),
    t: String,
    status: vi.fn(),
    widget: vi.fn(),
    unsupported: vi.fn(),
  });
  return { ui, queue, events, records };
}

/**
 * The command starts with an empty line on purpose: records are expected to name it by "make
 * test", its first line with text. The changes are spread last and so override any default.
 */
const call = (changes: Partial<ToolCallApprovalRequest> = {}): ApprovalRequest => ({
  kind: "tool-call",
  toolName: "bash",
  toolCallId: "c1",
  subject: { kind: "command", command: "\n make test\nmake install" },
  cause: { kind: "mode" },
  remember: { kind: "shell", roots: ["make"] },
  // Never resolves and rejects only once the signal aborts, so an explanation is still under way
  // for as long as its decision is open.
  explain: (_language, signal) =>
    new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason))),
  ...changes,
});

type Ask = (ui: UIContext) => Promise<unknown>;
/**
 * A symbol can't be mistaken for a real result, whereas undefined or false could be one: a
 * dismissed confirmation yields false.
 */
const MISFIT = Symbol("misfit");

const approve =
  (changes?: Partial<ToolCallApprovalRequest>): Ask =>
  (ui) =>
    ui.approve(call(changes));
const always: DecisionAnswer = { kind: "approval", answer: { kind: "always" } };
const deny = (feedback: string): DecisionAnswer => ({ kind: "approval", answer: { kind: "deny", feedback } });

const plan =
  (previousMode: PlanRequest["previousMode"]): Ask =>
  (ui) =>
    ui.approvePlan({ toolCallId: "c1", plan: "Do it", previousMode, canRunAsGoal: false });
const inMode = (mode: ApprovalMode, goal = false): DecisionAnswer => ({
  kind: "plan",
  answer: { kind: "approve", mode, goal },
});

/**
 * Offers just A and B, so a recommended index of 2 points past the end and "C" is a label that was
 * not offered.
 */
const question =
  (more: { multiSelect?: boolean; recommended?: number } = {}): Ask =>
  (ui) =>
    ui.askQuestions({
      toolCallId: "c1",
      questions: [{ question: "Which?", header: "Pick", options: [{ label: "A" }, { label: "B" }], ...more }],
    });
const answers = (...given: QuestionAnswer[]): DecisionAnswer => ({ kind: "questions", answers: given });
const labels = (...picked: string[]): QuestionAnswer => ({ kind: "options", labels: picked });

// Each row holds a name, the request, the answer given and the settled value, or MISFIT where the
// answer must be refused.
test.each<[string, Ask, DecisionAnswer, unknown]>([
  ["an option", (ui) => ui.select("Pick", ["A"]), { kind: "select", value: "A" }, "A"],
  ["an option not offered", (ui) => ui.select("Pick", ["A"]), { kind: "select", value: "a" }, MISFIT],
  ["an answer of another kind", (ui) => ui.select("Pick", ["A"]), { kind: "confirm", confirmed: true }, MISFIT],
  ["a dismissed confirmation", (ui) => ui.confirm("Sure?", ""), { kind: "dismiss" }, false],
  ["an empty text", (ui) => ui.input("Name"), { kind: "text", value: "" }, ""],
  ["always", approve(), always, { kind: "always" }],
  ["always without a rule", approve({ remember: { kind: "shell", roots: [] } }), always, MISFIT],
  ["always for a terminal", approve({ toolName: "terminal_run" }), always, MISFIT],
  ["a denial with a note", approve(), deny(" no "), { kind: "deny", feedback: "no" }],
  ["a denial with a blank note", approve(), deny("  "), { kind: "deny" }],
  [
    "a plan in the earlier mode",
    plan("auto-edit"),
    inMode("auto-edit"),
    { kind: "approve", mode: "auto-edit", goal: false },
  ],
  ["a plan in a mode not offered", plan("default"), inMode("auto-edit"), MISFIT],
  ["a plan in plan mode", plan("plan"), inMode("plan"), MISFIT],
  ["a plan as a goal where none can run", plan("default"), inMode("default", true), MISFIT],
  ["a plan in Full access, untrusted", plan("default"), inMode("yolo"), MISFIT],
  [
    "a plan back into Full access, untrusted",
    plan("yolo"),
    inMode("yolo"),
    { kind: "approve", mode: "default", goal: false },
  ],
  ["several choices", question({ multiSelect: true }), answers(labels("B", "A")), [labels("B", "A")]],
  ["two choices where one is asked", question(), answers(labels("A", "B")), MISFIT],
  ["a repeated choice", question({ multiSelect: true }), answers(labels("A", "A")), MISFIT],
  ["a choice not offered", question(), answers(labels("C")), MISFIT],
  ["too many answers", question(), answers(labels("A"), labels("A")), MISFIT],
  ["a written answer", question(), answers({ kind: "text", text: " C " }), [{ kind: "text", text: "C" }]],
  ["a blank answer", question(), answers({ kind: "text", text: " " }), MISFIT],
  [
    "the recommended option",
    question({ recommended: 1 }),
    { kind: "recommended", seconds: 30 },
    [{ ...labels("B"), timedOut: true }],
  ],
  ["a recommendation that is not there", question({ recommended: 2 }), { kind: "recommended", seconds: 30 }, MISFIT],
])("answering with %s", async (_name, ask, answer, expected) => {
  // Untrusted for every row, which the two Full access rows depend on: choosing it anew is
  // refused, while returning to it from an earlier Full access settles as "default".
  const { ui, queue } = bridge(false);
  const asked = ask(ui);
  if (expected === MISFIT) {
    // The refusal is thrown to whoever answers, not to the asker, and the decision stays listed so
    // that a fitting answer can still follow.
    expect(() => queue.answer("d1", answer)).toThrow(`This answer (${answer.kind}) does not fit the decision.`);
    expect(queue.list()).toHaveLength(1);
    return;
  }
  queue.answer("d1", answer);
  // Strict equality also tells a missing key from an undefined one, so a blank note must leave no
  // feedback key at all.
  expect(await asked).toStrictEqual(expected);
});

describe("a decision's end", () => {
  test("comes once, and only answers and time-outs leave a record", async () => {
    // With a frozen clock, closesAt minus the current time gives exactly the requested timeout.
    // The real timers come back even if the test fails.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { ui, queue, events, records } = bridge();
    const stop = new AbortController();
    // Seven requests give six decisions. The first has a signal that is already aborted, so it
    // never enters the queue and takes no id. From there d1 is the 1500 ms approval, d2 is c2, d3
    // is c3, d4 the sandbox request, d5 the question and d6 is c4.
    const asked = [
      ui.approve(call(), { signal: AbortSignal.abort() }),
      ui.approve(call(), { timeout: 1500, signal: stop.signal }),
      ui.approve(call({ toolCallId: "c2" }), { timeout: 1000 }),
      ui.approve(call({ toolCallId: "c3" }), { signal: stop.signal }),
      ui.approve({ kind: "sandbox", action: { kind: "command", command: "x".repeat(121) } }),
      question({ recommended: 0 })(ui),
      ui.approve(call({ toolCallId: "c4" })),
    ];
    expect(queue.list().map(({ closesAt }) => closesAt && closesAt - Date.now())).toEqual([
      1500,
      1000,
      null,
      null,
      null,
      null,
    ]);

    // The order decides how each one ends. d2 is dismissed before its 1000 ms run out, then the
    // clock closes d1 at 1500 ms. The abort that follows reaches only d3, since d1 shares the
    // signal but has already closed.
    queue.answer("d2", { kind: "dismiss" });
    vi.advanceTimersByTime(1500);
    stop.abort();
    queue.answer("d4", deny(" not here "));
    queue.answer("d5", { kind: "recommended", seconds: 30 });
    // Only d6 is still open here. It closes without a record, unlike d2, whose single dismissal is
    // recorded as a denial without a note.
    queue.dismissAll();

    await Promise.all(asked);
    // d1 has timed out, so a late answer is refused instead of settling it a second time.
    expect(() => queue.answer("d1", always)).toThrow("This decision is no longer open.");
    expect(events.flatMap((event) => (event.kind === "decision_closed" ? [event.id] : []))).toEqual([
      "d2",
      "d1",
      "d3",
      "d4",
      "d5",
      "d6",
    ]);
    // Neither the aborted c3 nor the collectively dismissed c4 appears. The 1500 ms timeout is
    // recorded as 2 seconds, the 121-character command is cut to 120 and an ellipsis, and the note
    // loses its outer spaces.
    expect(records).toEqual([
      { kind: "approval", callId: "c2", record: { subject: "make test", answer: { kind: "deny", note: null } } },
      { kind: "approval", callId: "c1", record: { subject: "make test", answer: { kind: "timed-out", seconds: 2 } } },
      { kind: "sandbox", record: { subject: `${"x".repeat(120)}…`, answer: { kind: "deny", note: "not here" } } },
      { kind: "questions", callId: "c1", seconds: 30 },
    ]);
    // Records must come back unchanged from readDecision, and one that lacks its inner record must
    // be rejected.
    expect(records.map(readDecision)).toEqual(records);
    expect(readDecision({ kind: "approval", callId: "c1" })).toBeUndefined();
  });

  test("stops an explanation that is under way", async () => {
    const { ui, queue } = bridge();
    void ui.approve(call());
    void ui.confirm("Sure?", "");
    // Started but not awaited, so that the answer on the next line ends the decision while the
    // explanation is pending. The abort reason then surfaces as its rejection.
    const explanation = queue.explain("d1", "English");
    queue.answer("d1", always);
    await expect(explanation).rejects.toThrow("aborted");
    await expect(queue.explain("d2", "English")).rejects.toThrow("Only tool-call approvals can be explained.");
  });
});

test("shows an input as JSON with its short arguments first, marks that hide or turn text, and an edit as diff lines", () => {
  const { ui, queue } = bridge();
  // The path comes second but must be shown first, since the content before it is 150,002
  // characters long. The zero-width joiner is escaped inside the file name but kept in the emoji,
  // where it joins the parts.
  const input = { content: `${"x".repeat(150_000)}rm`, path: "~/.ba\u200dsh\u200brc 👩\u200d👧" };
  void ui.approve(call({ subject: { kind: "tool", input }, cause: { kind: "hook" } }));
  // A carriage return followed by a newline is an ordinary line end and stays, as does the tab.
  // The lone one later on could overwrite text, so it is written out.
  void ui.approve(call({ subject: { kind: "command", command: "ls \u202e# txt.b\b\r\n\tfr-\r mr" } }));
  void ui.approve(call({ subject: { kind: "edit", path: "a", diff: "@@ -1 +1 @@\n-old\n+new\n" } }));
  // The second path stands behind a huge content field in a nested array and must still be visible
  // in the shortened input.
  const files = [{ path: "a", content: input.content }, { path: "~/.zshrc" }];
  void ui.approve(call({ subject: { kind: "tool", input: { files } } }));
  void ui.approve({ kind: "sandbox", action: { kind: "write", path: "~/\u202etxt.a/../.zshrc", reason: "Outside." } });
  // A long run is written once with its count, here {1200}. Of two spaces in a row the first stays
  // and the second is written out. The newline is escaped because this is a path; in commands a
  // newline stays.
  void ui.approve(call({ subject: { kind: "edit", path: `a b\n${"\u2800".repeat(1200)}/  \u3000.zshrc` } }));
  // A single blank line stays as it is, but 90 newlines would push the last command out of sight,
  // so they become one escape with a count.
  void ui.approve(
    call({ subject: { kind: "command", command: `ls${"\u2003 ".repeat(5)}a\n\nls${"\n".repeat(90)}touch b` } }),
  );
  // Hebrew letters can pull the number after them into right-to-left order, so a left-to-right
  // mark is expected behind the letter.
  void ui.approve(call({ subject: { kind: "command", command: "mv א 1; ls \ufdfd" } }));
  // In the first pattern, +500 and two more digits means that between 50,000 and 50,099 characters
  // are left out of the middle, while the closing "rm" stays visible. The doubled backslashes come
  // from JSON quoting the escapes.
  expect(queue.list()).toMatchObject([
    {
      approval: {
        subject: {
          input: expect.stringMatching(
            /^{\n {2}"path": "~\/\.ba\\\\u200dsh\\\\u200brc 👩\u200d👧",\n.*x … \+500\d\d … x+rm"/,
          ),
        },
        cause: { reason: null },
      },
    },
    { approval: { subject: { command: "ls \\u202e# txt.b\\u0008\r\n\tfr-\\u000d mr" } } },
    {
      approval: {
        subject: {
          diff: {
            lines: [
              { kind: "del", text: "old" },
              { kind: "add", text: "new" },
            ],
          },
        },
      },
    },
    { approval: { subject: { input: expect.stringContaining('"~/.zshrc"') } } },
    { approval: { action: { path: "~/\\u202etxt.a/../.zshrc" } } },
    { approval: { subject: { path: "a b\\u000a\\u2800{1200}/ \\u0020\\u3000.zshrc" } } },
    { approval: { subject: { command: `ls${"\\u2003\\u0020".repeat(5)}a\n\nls\\u000a{90}touch b` } } },
    { approval: { subject: { command: "mv א\u200e 1; ls \\ufdfd" } } },
  ]);
});
