/*
 * Drives the `/goal` command through whole sessions against a scripted model server. The agent's
 * replies are queued or computed, while requests to the model `scripted-fast` stand for the
 * checker and get verdicts. Tests then read the status line's history, the requests sent and the
 * notices shown. Holds keep a reply back, so that a test can act while a run or a check is under
 * way. `/goal` returns before the work is over, so later states are polled for.
 */
import { createHold, type Reply, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { describe, expect, test } from "vitest";
import type { Rig } from "../../testing";
import { sessionFileOf, testRig } from "../../testing/in-tests";
import { goalBudgets, newGoal } from "./goal";

/**
 * The call with which the agent claims success; it is what sets off a check.
 */
const claim = toolCall("update_goal", { status: "complete", evidence: "The tests pass." });

async function goalRig(verdicts: Reply[], goals: object = {}): Promise<Rig> {
  const rig = await testRig({ settings: { fastModel: "scripted-fast", goals } });
  // Verdicts are used up in order, one for each checker request. Undefined leaves a request to the
  // replies that the test has queued.
  rig.server.respond(({ model }) => (model === "scripted-fast" ? verdicts.shift() : undefined));
  return rig;
}

/** The labels that the status line went through. */
function labels({ user }: Rig): string[] {
  // The label is the part before the first " · "; the meters after it change too often to compare.
  // A change without text means that the line was taken away.
  const all = user.statusChanges
    .filter(({ key }) => key === "goal")
    .map(({ text }) => text?.split(" · ")[0] ?? "removed");
  // Drops repeats that stand next to each other, so an update of the meters alone does not show as
  // a new step.
  return all.filter((label, index) => label !== all[index - 1]);
}

const reaches = (rig: Rig, label: string) => expect.poll(() => labels(rig).at(-1)).toBe(label);

test("the agent is sent on until the checker agrees", async () => {
  // The second verdict is wrapped in prose and a code fence, which the checker's reader has to cut
  // away.
  const rig = await goalRig(['{"met": false, "reason": "No test was run."}', 'Well:\n```json\n{"met": true}\n```']);
  // Three runs: "a start" alone, then twice a claim and the text that follows its tool result. A
  // check comes after each of the last two.
  rig.server.reply("a start", claim, "done", claim, "really done");

  await rig.session.prompt("/goal Make the\n tests pass");
  expect(rig.user.status("goal")).toBe("◎ goal active · 0 / 30.0m tokens · 0 turns");
  await reaches(rig, "removed");

  expect(labels(rig)).toEqual(["◎ goal active", "○ goal checking", "◎ goal active", "○ goal checking", "removed"]);
  const told = rig.server.requests.map(({ lastText }) => lastText);
  expect(told[0]).toBe("Goal: Make the tests pass");
  // Requests 0 to 2 are the agent's, 3 is the first check with transcript, account and objective
  // in that order, and 4 sends the agent on with the checker's objection.
  expect(told[3]).toMatch(/a start[\s\S]*The tests pass\.[\s\S]*The objective: Make the tests pass/);
  expect(told[4]).toContain("No test was run.");
  expect(rig.eventsOf("agent_settled")).toHaveLength(3);
  // Opens the session again from its file, to show that a goal that was met does not come back.
  await rig.open(sessionFileOf(rig));
  expect(rig.user.status("goal")).toBeUndefined();
});

test("a check that the provider puts off is made again", async () => {
  const rig = await goalRig([rateLimited(), '{"met": true}']);
  rig.server.reply(claim, "done");
  await rig.session.prompt("/goal Ship it");
  // Both attempts fall under a single "goal checking", so the delay does not show as a change of
  // state.
  await expect.poll(() => labels(rig)).toEqual(["◎ goal active", "○ goal checking", "removed"]);
});

describe("the line is never removed while checking, unless the goal is met:", () => {
  // Gives a rig whose check is under way. The first verdict is never released, so a removal in
  // these tests cannot come from a goal that was met.
  async function checking(...laterVerdicts: Reply[]) {
    const hold = createHold();
    const rig = await goalRig([{ text: '{"met": true}', hold }, ...laterVerdicts]);
    rig.server.reply(claim, "done");
    await rig.session.prompt("/goal Ship it");
    await hold.reached;
    return rig;
  }

  test("not when it is cleared", async () => {
    const rig = await checking();
    await rig.session.prompt("/goal CLEAR");
    // Clearing passes through "paused" first, so the line does not go straight from checking to
    // removed, which would look like success.
    expect(labels(rig).slice(-3)).toEqual(["○ goal checking", "! goal paused", "removed"]);
  });

  test("not when the session closes; it reopens paused, and stays so through a reload", async () => {
    const rig = await checking();
    await rig.open(sessionFileOf(rig));
    await rig.session.reload();
    expect(labels(rig).slice(-2)).toEqual(["○ goal checking", "! goal paused"]);
  });

  test("not by a reload, after which the check is made again; a check without a verdict pauses", async () => {
    // The second check gets an answer without any JSON, so `checkGoal` throws and the goal pauses
    // instead of ending.
    const rig = await checking("Looks good to me!");
    await rig.session.reload();
    await reaches(rig, "! goal paused");
    expect(labels(rig).slice(-4)).toEqual(["○ goal checking", "◎ goal active", "○ goal checking", "! goal paused"]);
  });

  test("not when the extension is switched off", async () => {
    const rig = await checking();
    rig.server.install(rig.agentDir, { settings: { extensions: ["-builtin:goals"] } });
    await rig.session.reload();
    // The goal falls back to active before the line goes, for the same reason as when it is
    // cleared.
    expect(labels(rig).slice(-2)).toEqual(["◎ goal active", "removed"]);
  });
});

test("a stopped or failed run pauses the goal, an edit leaves it paused, and the agent can say that it is blocked", async () => {
  const rig = await goalRig([]);
  const hold = createHold();
  // The first run hangs until it is aborted; the second, after the resume, fails with an error
  // from the server.
  rig.server.reply({ text: "never", hold }, { error: { status: 400 } });
  await rig.session.prompt("/goal Ship it");
  await hold.reached;
  await rig.session.abort();
  await rig.session.prompt("/goal edit Ship it twice");
  // Still two labels after the edit: it changed the objective without setting the goal going. The
  // new text shows in the request after the resume.
  expect(labels(rig)).toEqual(["◎ goal active", "! goal paused"]);

  await rig.session.prompt("/goal resume");
  await reaches(rig, "! goal paused");
  expect(rig.server.requests.at(-1)?.lastText).toContain("Ship it twice");

  rig.server.reply(toolCall("update_goal", { status: "blocked", evidence: "I need a key." }), "Over to you.");
  await rig.session.prompt("/goal resume");
  await reaches(rig, "✕ goal blocked");
});

test("a spent budget of turns stops the goal, and resuming grants it again", async () => {
  const rig = await goalRig([], { maxTurns: 2, tokenBudget: -1 });
  // Each step uses 400 + 100 = 500 tokens, so two turns show as 1.0k. With `tokenBudget` -1 the
  // line shows no token limit.
  rig.server.respond(() => ({ text: "a step", usage: { input: 400, output: 100 } }));
  await rig.session.prompt("/goal Ship it");
  await expect.poll(() => rig.user.status("goal")).toBe("! goal usage limited · 1.0k tokens · 2 / 2 turns");
  await rig.session.prompt("/goal resume");
  // Resuming adds the budget to what was used, 2 + 2 = 4 turns, and the use itself is not reset.
  await expect.poll(() => rig.user.status("goal")).toBe("! goal usage limited · 2.0k tokens · 4 / 4 turns");
});

// The number counts the agent's requests until the pause. Talk takes one per run, 3 in all; a run
// with a call takes two, so claims and `bash_output` give 3 × 2 = 6. `ls` gives 8, because its
// first call still counts as progress and only the three repeats do not.
test.for([
  ["only talks", { text: "Hm.\n\nWorking on it." }, "Working on it.", 3],
  ["only claims success", claim, "Soon.", 6],
  ["only asks for a command's output", toolCall("bash_output", { id: "cmd-1" }), "Soon.", 6],
  ["makes one and the same call", toolCall("ls"), "Soon.", 8],
] as const)("an agent that %s is not sent on for long", async ([_what, reply, words, requests]) => {
  const rig = await goalRig([]);
  rig.server.respond(({ model, messages }) => {
    if (model === "scripted-fast") return '{"met": false, "reason": "No."}';
    // Ends a run after one tool call, which keeps it at two requests.
    return messages.at(-1)?.role === "tool" ? "Soon." : reply;
  });
  const asked = () => rig.server.requests.filter(({ model }) => model !== "scripted-fast").length;
  await rig.session.prompt("/goal Ship it");
  await reaches(rig, "! goal paused");
  expect([asked(), rig.user.notices.at(-1)?.message]).toEqual([
    requests,
    expect.stringMatching(`three runs.*${words}`),
  ]);
  await rig.session.prompt("/goal resume");
  // Waits for a new request first, which shows that resuming gives the agent fresh runs before it
  // is paused again.
  await expect.poll(asked).toBeGreaterThan(requests);
  await reaches(rig, "! goal paused");
});

test("the fifth refused claim of success pauses the goal, whatever else the agent does", async () => {
  const rig = await goalRig([]);
  rig.server.respond(({ model, messages }) => {
    if (model === "scripted-fast") return '{"met": false, "reason": "No test was run."}';
    if (messages.at(-1)?.role === "tool") return "Done.";
    // The pattern grows with the number of requests, so no two searches are alike and the stop
    // after three idle runs does not come first.
    const look = { name: "find", arguments: { pattern: `${rig.server.requests.length}` } };
    return { toolCalls: [look, { name: "update_goal", arguments: { status: "complete", evidence: "All is well." } }] };
  });
  await rig.session.prompt("/goal Ship it");
  await reaches(rig, "! goal paused");
  expect(rig.server.requests.filter(({ model }) => model === "scripted-fast")).toHaveLength(5);
  expect(rig.user.notices.at(-1)?.message).toMatch(/five times.*No test was run\./);

  // Sends a user message and gives the text of the first request that it caused.
  const told = async (text: string) => {
    const before = rig.server.requests.length;
    await rig.session.prompt(text);
    return rig.server.requests[before]?.lastText;
  };
  // The next message after the stop carries a note with the last objection, so the agent knows why
  // it was halted. The one after that goes out bare, so the note is given once.
  expect(await told("How far are you?")).toMatch(/^How far are you\?\s+The goal has stopped.*No test was run\.$/s);
  expect(await told("Why?")).toBe("Why?");
});

test("a goal that no longer works is not taken up again at the time that the agent has named for it", async () => {
  const rig = await goalRig([]);
  const wakeup = toolCall("loop_wakeup", { minutes: 30, reason: "The build" });
  // Reads the loops as the user sees them, from the notice that `/loop list` leaves.
  const loops = async () => {
    await rig.session.prompt("/loop list");
    return rig.user.notices.at(-1)?.message;
  };
  rig.server.reply(wakeup, "waiting");
  await rig.session.prompt("/goal Ship it");
  await rig.session.waitForIdle();
  expect(await loops()).toContain("The build");
  await rig.session.prompt("/goal pause");
  expect(await loops()).toBe("No loops are scheduled.");

  // Here the pause comes while the reply with the wakeup call is still held back. Once released,
  // it must not leave a loop behind either.
  const hold = createHold();
  rig.server.reply({ ...wakeup, hold }, "waiting");
  await rig.session.prompt("/goal resume");
  await hold.reached;
  await rig.session.prompt("/goal pause");
  hold.release();
  await rig.session.waitForIdle();
  expect(await loops()).toBe("No loops are scheduled.");

  // This wakeup comes from the user's own request while the goal is paused, so clearing the goal
  // must not take it away.
  rig.server.reply(wakeup, "I will look.");
  await rig.session.prompt("Look at the build in half an hour.");
  await rig.session.prompt("/goal clear");
  expect(await loops()).toContain("The build");
});

// `goalBudgets` reports a limit of 0 as it stands, while `newGoal` refuses to begin with it.
test("a budget with which no goal could begin still shows", () => {
  const settings = { goals: { tokenBudget: -1, maxTurns: 0 } };
  expect(goalBudgets(settings)).toEqual({ tokens: null, turns: 0, minutes: null });
  expect(() => newGoal("Ship it", settings)).toThrow("goals.maxTurns must be above 0");
});

test("a run that spends the tokens is told to end", async () => {
  const rig = await goalRig([], { tokenBudget: 1_000 });
  // One reply spends 2,000 of 1,000 tokens in the middle of a run. The word to stop goes out with
  // the very next request, not only when the run is over.
  rig.server.reply({ ...toolCall("get_goal"), usage: { input: 2_000 } }, "stopping");
  await rig.session.prompt("/goal Ship it");
  await rig.session.waitForIdle();
  expect(rig.server.requests[1]?.lastText).toContain("budget is used up");
  expect(labels(rig).at(-1)).toBe("! goal usage limited");
});

test("what a run has used counts also when the session's end cuts it off", async () => {
  const rig = await goalRig([]);
  const hold = createHold();
  rig.server.reply({ ...toolCall("get_goal"), usage: { input: 2_000, output: 0 } }, { text: "late", hold });
  // Not awaited: the session has to be closed while the second reply is still held.
  void rig.session.prompt("/goal Ship it");
  await hold.reached;
  const left = rig.user.status("goal");
  await rig.open(sessionFileOf(rig));
  // The 2,000 tokens of the answered request survive the cut, while the unfinished run adds no
  // turn.
  expect([left, rig.user.status("goal")]).toEqual([
    "◎ goal active · 2.0k / 30.0m tokens · 0 turns",
    "! goal paused · 2.0k / 30.0m tokens · 0 turns",
  ]);
});

test("the agent is not sent on while it waits for a subagent in the background", async () => {
  const rig = await goalRig(['{"met": true}']);
  const hold = createHold();
  // Only the subagent's conversation begins with "task", so this holds back the subagent and not
  // the main agent.
  rig.server.respond(({ firstText }) => (firstText === "task" ? { text: "found it", hold } : undefined));
  rig.server.reply(toolCall("agent", { description: "Search", prompt: "task" }), "waiting", claim, "done");
  await rig.session.prompt("/goal Find it");
  await hold.reached;
  // The main agent's run is over while the subagent still works. This is the moment at which it
  // would otherwise be sent on.
  await expect.poll(() => rig.eventsOf("agent_settled")).toHaveLength(1);
  hold.release();
  await reaches(rig, "removed");
  expect(rig.server.requests.filter(({ lastText }) => lastText.includes("Go on working"))).toEqual([]);
});

test("the agent is not sent on before the time that it has named itself", async () => {
  const rig = await goalRig(['{"met": true}']);
  rig.server.reply(toolCall("loop_wakeup", { minutes: 30, reason: "The build" }), "waiting", claim, "done");
  await rig.session.prompt("/goal Ship it");
  await expect.poll(() => rig.eventsOf("agent_settled")).toHaveLength(1);
  // The user speaks up before the 30 minutes are over, and the goal goes on from there to its
  // claim and check.
  await rig.session.prompt("The build is done.");
  await reaches(rig, "removed");
  expect(rig.server.requests.filter(({ lastText }) => lastText.includes("Go on working"))).toEqual([]);
});

test("a reload gets its turn between two runs, and the goal goes on", async () => {
  const rig = await goalRig([]);
  rig.server.respond(() => "a step");
  await rig.session.prompt("/goal Never done");
  await rig.session.reload();
  // A run that settles after the reload proves that the goal carried on, and the single label that
  // it was neither paused nor removed on the way.
  await rig.next("agent_settled");
  expect(labels(rig)).toEqual(["◎ goal active"]);
});

test("a folder that is not trusted has no goals", async () => {
  const rig = await testRig({ trusted: false });
  await expect(rig.session.prompt("/goal Ship it")).rejects.toThrow("Goals are only available in trusted folders.");
  // The command is rejected before any status is shown.
  expect(labels(rig)).toEqual([]);
});
