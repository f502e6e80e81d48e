// Runs of the real runtime: what was watched and what is read from the session's file must be the same transcript.
import { createHold, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { allItems, type DecisionAnswer } from "../../../shared/session";
import type { TranscriptItem } from "../../../shared/transcript";
import { tempFolder } from "../../../testing/folders";
import { startHost } from "../../../testing/host";

/**
 * The same image serves twice: as dot.png, which the read tool opens, and as the picture attached
 * to the prompt.
 */
const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
const allow: DecisionAnswer = { kind: "approval", answer: { kind: "once" } };

/** Without what only a watcher's clock can tell, and without the numbers that each reading gives anew. */
function comparable(item: TranscriptItem): object {
  switch (item.kind) {
    case "tool":
    case "agent":
      // The id stays, so a call must have the same one in both readings.
      return { ...item, startedAt: 0, durationMs: 0 };
    case "thinking":
      // A reading from the file gives null where the watcher measured a number, so both become 0.
      return { ...item, id: "", durationMs: 0 };
    case "actions":
      return { ...item, id: "", usage: { ...item.usage, wallMs: 0, firstTokenMs: 0 } };
    default:
      // An id such as "a3.1" becomes "a.1": the counter goes, while the prefix letter and the
      // block's index are still compared.
      return { ...item, id: item.id.replace(/^([uansc])\d+/, "$1") };
  }
}

/** A session whose user gives these answers in turn. */
async function watch(answers: DecisionAnswer[] = [], settings: Record<string, unknown> = {}) {
  const { host, server } = await startHost(
    {
      // Each decision takes the next answer off the caller's array; once that is empty, approvals
      // are allowed once. The microtask answers only after this callback has returned.
      onDecision: (id, decision) =>
        queueMicrotask(() => host.session(id).decisions.answer(decision.id, answers.shift() ?? allow)),
    },
    settings,
  );
  // As a removed line of a unified diff, "-- two" would read "--- two", just like a file header;
  // the first test still expects one line added and one removed.
  const folder = tempFolder({ "a.txt": "one\n-- two\n", "dot.png": Buffer.from(PIXEL, "base64") });
  const id = await host.create("w", folder);
  const session = host.session(id);
  // Looks the session up at each call, so that after reopen it reads the one opened from the file.
  // This relies on reopening giving the same id.
  const items = () => allItems(host.session(id).snapshot.items);

  async function reopen(): Promise<TranscriptItem[]> {
    const file = session.agent.sessionFile ?? "";
    await host.close(id);
    await host.open(file, "w");
    return items();
  }

  /** Gives the items as they were watched. */
  async function expectAlike(): Promise<TranscriptItem[]> {
    // Must be taken before reopen, after which items() reads the reopened session and the
    // comparison would set that reading against itself.
    const live = items();
    expect((await reopen()).map(comparable)).toEqual(live.map(comparable));
    return live;
  }

  return { server, session, agent: session.agent, items, reopen, expectAlike };
}

test("thinking, text, approvals, an edit, commands and an undone turn", async () => {
  const denial: DecisionAnswer = { kind: "approval", answer: { kind: "deny", feedback: "Not that" } };
  // The edit, seq and echo use up the three allows, so the denial meets rm. The reads must ask for
  // no decision, or the answers would shift.
  const { server, agent, expectAlike } = await watch([allow, allow, allow, denial]);
  const reads = [{ path: "a.txt", offset: 1, limit: 2 }, { path: "dot.png" }, { path: "none.txt" }];
  // Each reply with calls leads to one more request: the first prompt uses the six replies up to
  // "Done.", and "More" gets the truncated one. Hence 6 requests in the first actions item and 1
  // in the second.
  server.reply(
    { thinking: "Look first.", text: "Reading.", toolCalls: reads.map((args) => ({ name: "read", arguments: args })) },
    toolCall("edit", { path: "a.txt", edits: [{ oldText: "-- two", newText: "++ three" }] }),
    toolCall("bash", { command: "seq 1 5000" }),
    toolCall("bash", { command: "echo no; exit 3" }),
    toolCall("bash", { command: "rm a.txt" }),
    "Done.",
    { text: "And then", truncated: true },
  );
  await agent.prompt('Change it\n\n<file name="p.png"></file>', {
    images: [{ type: "image", mimeType: "image/png", data: PIXEL }],
  });
  await agent.prompt("More");
  // Runs after the second prompt, so it must mark an item further up: the turn_files row of the
  // first prompt, whose edit changed a.txt.
  await agent.undoTurn(agent.getTurnFileChanges()[0]?.turnId ?? "");

  // These are the watched items, hence a number as the thinking time where the file gives null.
  // For arrays toMatchObject also compares the length, so one stray item fails the test.
  expect(await expectAlike()).toMatchObject([
    { kind: "user", text: "Change it", files: ["p.png"], images: [{ mimeType: "image/png" }] },
    { kind: "thinking", text: "Look first.", durationMs: expect.any(Number) },
    { kind: "text", text: "Reading." },
    { status: "done", step: { kind: "read", path: "a.txt", lines: "1-2" } },
    { status: "done", images: [{ mimeType: "image/png" }] },
    { status: "failed" },
    { step: { change: { added: 1, removed: 1 } }, approval: { answer: { kind: "once" } } },
    { status: "done", step: { outcome: null }, cut: { tool: { unit: "lines", total: 5000 }, full: true } },
    { status: "failed", step: { outcome: { kind: "exit", code: 3 } } },
    { status: "failed", approval: { subject: "rm a.txt", answer: { kind: "deny", note: "Not that" } } },
    { kind: "text", text: "Done." },
    { kind: "turn_files", undone: true, files: [{ path: "a.txt", kind: "modified" }] },
    { kind: "actions", usage: { models: [{ id: "scripted-1", requests: 6 }], tokens: { total: expect.any(Number) } } },
    { kind: "user", text: "More" },
    { kind: "text" },
    { kind: "notice", level: "warning" },
    { kind: "actions", usage: { models: [{ requests: 1 }] } },
  ]);
});

test("line breaks before calls are no texts that would part them", async () => {
  const { server, agent, expectAlike } = await watch();
  const toolCalls = [{ name: "read", arguments: { path: "a.txt" } }];
  // Neither "\n\n" before a call may become an item, so the two tool items stand side by side;
  // "\n\nDone." has visible text and gives one.
  server.reply({ thinking: "Look first.", text: "\n\n", toolCalls }, { text: "\n\n", toolCalls }, "\n\nDone.");
  await agent.prompt("Go");

  const kinds = (await expectAlike()).map(({ kind }) => kind);
  expect(kinds).toEqual(["user", "thinking", "tool", "tool", "text", "actions"]);
});

test("questions, a task list and a plan", async () => {
  const chosen = [{ kind: "options", labels: ["B"] }] as const;
  // Used in order: the first question gets B, the second falls to its recommended option after 30
  // seconds, and dismissing the plan leaves it "kept".
  const { server, session, agent, items, reopen } = await watch([
    { kind: "questions", answers: chosen },
    { kind: "recommended", seconds: 30 },
    { kind: "dismiss" },
  ]);
  // The recommended value is an index, so 0 means A, which the timed-out question must show as its
  // answer.
  const questions = [{ question: "Which?", header: "Pick", options: [{ label: "A" }, { label: "B" }], recommended: 0 }];
  server.reply(
    toolCall("ask_user_question", { questions }),
    toolCall("ask_user_question", { questions }),
    toolCall("todo_write", { todos: [{ content: "Plan", status: "in_progress" }] }),
    toolCall("exit_plan_mode", { plan: "# Steps" }),
    "Waiting.",
  );
  session.approval.setMode("plan");
  await agent.prompt("Plan it");
  const live = items();

  expect(live.slice(1, 5)).toMatchObject([
    { kind: "questions", status: { answers: chosen, timedOut: null } },
    { kind: "questions", status: { answers: [{ labels: ["A"] }], timedOut: 30 } },
    { step: { kind: "tasks", inProgress: 1 } },
    { kind: "plan", plan: "# Steps", status: { kind: "kept" }, file: expect.stringMatching(/\.md$/) },
  ]);
  // The reopened plan must have null as its file while the watched one names a path, so
  // expectAlike would not pass here.
  const withoutPlanFile = live.map((item) => (item.kind === "plan" ? { ...item, file: null } : item));
  expect((await reopen()).map(comparable)).toEqual(withoutPlanFile.map(comparable));
});

test("a stopped reply, a refused request and a compaction", async () => {
  const { server, agent, expectAlike } = await watch([], { compaction: { keepRecentTokens: 1 } });
  const hold = createHold();
  // One reply per request: the held one for "One", the 401 for "Two", "Fine." for "Three" and the
  // last for the summary that compact asks for. A retry after the 401 would use up "Fine." too
  // early.
  server.reply({ text: "Half way", hold, holdAfter: 0 }, { error: { status: 401 } }, "Fine.", "The story so far.");
  const stopped = agent.prompt("One");
  await hold.reached;
  await agent.abort();
  await stopped;
  await agent.prompt("Two");
  await agent.prompt("Three");
  await agent.compact();

  // The 401 stays an error although "Fine." follows, because a new user message lies between them;
  // only a retry turns such a line into a warning.
  expect((await expectAlike()).filter(({ kind }) => kind === "notice" || kind === "summary")).toMatchObject([
    { level: "info", text: "Stopped" },
    { level: "error" },
    { source: "compaction", text: "The story so far." },
  ]);
});

test("a retried request takes one warning either way", async () => {
  const { server, agent, items, reopen } = await watch();
  server.reply(rateLimited(0), "Through.");
  await agent.prompt("Go");
  // The refused request counts too, hence 2, and its line must stay as a single warning once the
  // retry succeeds.
  const expected = [
    { kind: "user" },
    { level: "warning", text: expect.stringContaining("Rate limit reached.") },
    { text: "Through." },
    { usage: { models: [{ requests: 2 }], tokens: { output: expect.any(Number) } } },
  ];

  expect(items()).toMatchObject(expected);
  expect(await reopen()).toMatchObject(expected);
});

test("subagents: a background one ends its row while the parent still streams", async () => {
  const { server, agent, items, expectAlike } = await watch();
  const [parent, child] = [createHold(), createHold()];
  // Subagents are told apart by their prompts. "Now" gets a read call while its history holds one
  // message, then "Found."; undefined leaves the parent's requests to the queued replies.
  server.respond(({ firstText, messages }) => {
    if (firstText === "Later") return { text: "Found later.", hold: child };
    if (firstText === "Now") return messages.length === 1 ? toolCall("read", { path: "a.txt" }) : "Found.";
    return undefined;
  });
  server.reply(
    toolCall("agent", { description: "First", prompt: "Now", subagent_type: "Explore", run_in_background: false }),
    toolCall("agent", { description: "Second", prompt: "Later", run_in_background: true }),
    { text: "Meanwhile.", hold: parent },
    "Both are back.",
  );
  const run = agent.prompt("Look around");
  // The parent is now held in its third reply. Index 2 is "Second", after the user item and
  // "First".
  await parent.reached;
  expect(items()[2]).toMatchObject({ status: "background" });
  child.release();
  // The end arrives some time after the release, hence the poll. The parent is still held, so the
  // row cannot be waiting for the run to finish.
  await expect.poll(() => items()[2]).toMatchObject({ status: "done" });
  parent.release();
  await run;

  expect(await expectAlike()).toMatchObject([
    { kind: "user" },
    { kind: "agent", agentType: "Explore", status: "done", calls: [{ name: "read", status: "done" }] },
    { kind: "agent", description: "Second", status: "done" },
    { text: "Meanwhile." },
    { level: "success", text: "Subagent “Second” finished." },
    { text: "Both are back." },
    { kind: "actions" },
  ]);
});
