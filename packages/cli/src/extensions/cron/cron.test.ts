/*
 * Drives loops from the outside: typed `/loop` commands and scripted model answers go in, and the
 * requests, notices and approvals that come out are checked. The clock is faked, so a test moves
 * through minutes with `after` and then waits for the session to be idle. Answers from `respond`
 * come first; where it gives undefined, the next one queued with `reply` is used, so the order of
 * the queue is the order of the expected requests. A held answer keeps a run open long enough to
 * be aborted.
 */
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ExtensionFactory } from "../../api/extension-api";
import type { Rig } from "../../testing";
import { testRig } from "../../testing/in-tests";

// Schedules follow the wall clock: at the real time, a loop could fall due between two steps of a test.
const now = new Date(2026, 0, 5, 9, 1);

beforeEach(() => {
  // Timer functions that are not named here stay real. The faked clock also moves along with real
  // time, so that code waiting on a `setTimeout` is not stuck between steps.
  vi.useFakeTimers({ now, toFake: ["Date", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
});
afterEach(() => void vi.useRealTimers());

/** Sets the clock forward, as after a sleep, and waits for the run that this starts. */
async function after(minutes: number, { session }: Rig): Promise<void> {
  // Setting the time fires no timers; only the last minute is played through. `after(12)` jumps 11
  // minutes and then runs the timers of one.
  vi.setSystemTime(Date.now() + (minutes - 1) * 60_000);
  vi.advanceTimersByTime(60_000);
  await session.waitForIdle();
}

async function send(text: string, { session }: Rig): Promise<void> {
  await session.prompt(text);
  await session.waitForIdle();
}

async function listed(rig: Rig): Promise<string | undefined> {
  await send("/loop list", rig);
  return rig.user.notices.at(-1)?.message;
}

// Trust decides what the model is sent: the text of the project's loop.md, or a sentence saying
// why it is left out.
test.each([
  [true, "Watch the build."],
  [false, "this project is not trusted"],
])("a recurring loop runs at once and on its schedule until a reload (trusted: %s)", async (trusted, told) => {
  const rig = await testRig({ trusted, files: { ".tolvan/loop.md": "Watch the build." } });
  rig.server.respond(() => "Fine.");
  await send("/loop 8m follow\nloop.md", rig);
  await after(12, rig);
  // Two requests: the one at once, and one from the schedule within the 12 minutes.
  expect(rig.server.requests.map(({ lastText }) => lastText.includes(told))).toEqual([true, true]);
  expect(rig.session.messages[0]).toMatchObject({
    customType: "loop-prompt",
    display: true,
    details: { label: "Loop every 10m (rounded from 8m): follow loop.md" },
  });
  await rig.session.reload();
  expect(rig.user.notices.at(-1)).toMatchObject({
    type: "warning",
    message: expect.stringMatching(/ended this loop.*\n.*every 10m.*follow loop\.md/),
  });
  // The reload has cleared the loop, so the count stays at two. Listing is a command and sends no
  // request.
  await after(12, rig);
  expect([rig.server.requests.length, await listed(rig)]).toEqual([2, "No loops are scheduled."]);
});

test("a self-paced loop comes back when the agent says, and ends when it does not or is stopped", async () => {
  const rig = await testRig();
  const wakeup = toolCall("loop_wakeup", { minutes: 30, reason: "CI" });
  // The first two answers belong to the typed prompt, the third to the wakeup. At 20 minutes the
  // wakeup is not yet due; at 31 it is.
  rig.server.reply(wakeup, "Later.", "All green.");
  await send("/loop watch the checks", rig);
  await after(20, rig);
  expect(rig.server.requests).toHaveLength(2);
  await after(11, rig);
  expect(rig.server.requests[2]?.lastText).toContain("watch the checks");
  // The last run ended without a new `loop_wakeup`, so no due time was left and the loop was
  // removed as the agent settled.
  expect(await listed(rig)).toBe("No loops are scheduled.");

  // Here the wakeup is already set when the run is aborted, which shows that a stop ends the loop
  // even with a time to come.
  const hold = createHold();
  rig.server.reply(wakeup, { text: "Later.", hold });
  await rig.session.prompt("/loop");
  await hold.reached;
  await rig.session.abort();
  expect(await listed(rig)).toBe("No loops are scheduled.");
});

test("a command runs as one when the user scheduled it, never when the agent did", async () => {
  const handler = vi.fn(async () => {});
  const deploy: ExtensionFactory = (api) => api.registerCommand("deploy", { handler });
  const rig = await testRig({ extensions: [deploy] });
  rig.server.reply(toolCall("cron_create", { schedule: "1m", prompt: "/deploy", recurring: false }), "Set.", "No.");
  await send("Go on", rig);
  await after(2, rig);
  // The agent's "/deploy" reaches the model as plain text, as the third request.
  expect([rig.server.requests[2]?.lastText.endsWith("/deploy"), handler.mock.calls.length]).toEqual([true, 0]);

  await send("/loop 1h /deploy now", rig);
  await expect.poll(() => handler).toHaveBeenCalledExactlyOnceWith("now", expect.anything());
  await send("/loop clear", rig);
  // Still three requests: the user's "/deploy" went to the handler, not to the model.
  expect([rig.user.notices.at(-1)?.message, rig.server.requests.length]).toEqual(["Ended 1 loop.", 3]);
});

test("the agent schedules only what the user allows, and a stop pauses that until the user writes again", async () => {
  const rig = await testRig();
  const schedule = toolCall("cron_create", { schedule: "10m", prompt: "Look again." });
  const hold = createHold();
  // The user's loop is answered here, so its runs take nothing from the queue meant for the
  // agent's turns.
  rig.server.respond(({ lastText }) => (lastText.includes("work") ? "Fine." : undefined));
  rig.server.reply(schedule, { text: "never", hold });
  await send("/loop 10m work", rig);
  // Not awaited, for the run stays open at the held answer until the abort below.
  const running = rig.session.prompt("Watch it");
  await hold.reached;
  expect(rig.user.approvals).toMatchObject([{ toolName: "cron_create" }]);
  await Promise.all([rig.session.abort(), running]);
  await expect.poll(() => rig.user.notices.at(-1)?.message).toMatch(/^You stopped.*\n.*Look again.* · paused$/);
  await after(30, rig);
  const isSent = ({ lastText }: { lastText: string }) => lastText.endsWith("Look again.");
  // The agent's prompt stays silent for 30 minutes while the user's own loop goes on.
  expect(rig.server.requests.filter(isSent)).toEqual([]);
  expect(rig.server.requests.at(-1)?.lastText).toContain("work");

  // "Hello." answers the message that lifts the pause, "Green." the scheduled prompt that then
  // comes back.
  rig.server.reply("Hello.", "Green.");
  await send("Hello", rig);
  await after(12, rig);
  await expect.poll(() => rig.server.requests.filter(isSent)).toHaveLength(1);
});

test("what a stop has paused waits for the user, not for a command that a loop of theirs repeats", async () => {
  const rig = await testRig({ agentFiles: { "prompts/review.md": "Review it." } });
  const hold = createHold();
  rig.server.respond(({ lastText }) => (lastText.includes("Review it.") ? "Fine." : undefined));
  rig.server.reply(toolCall("cron_create", { schedule: "1h", prompt: "Look again." }), { text: "never", hold });
  await send("/loop 10m /review", rig);
  const running = rig.session.prompt("Watch it");
  await hold.reached;
  await Promise.all([rig.session.abort(), running]);
  const reviews = () => rig.server.requests.filter(({ lastText }) => lastText.includes("Review it.")).length;
  const before = reviews();
  await after(12, rig);
  // The repeated command did run, so the pause below has outlasted a message sent in the user's
  // name.
  await expect.poll(reviews).toBe(before + 1);
  await rig.session.waitForIdle();
  expect(await listed(rig)).toMatch(/Look again.* · paused$/);
});

test("in Auto-approve, what the agent comes back for is judged by the request that it was for", async () => {
  const rig = await testRig({ settings: { approvalMode: "auto", fastModel: "scripted-fast" } });
  rig.server.respond(({ model }) => (model === "scripted-fast" ? '{"decision": "allow"}' : undefined));
  const wakeup = toolCall("loop_wakeup", { minutes: 20, reason: "The build" });
  // Two answers for each prompt, then two for the wakeup, whose `bash` call is what gets judged.
  rig.server.reply(wakeup, "Later.", wakeup, "Noon.", toolCall("bash", { command: "touch a" }), "Done.");
  await send("Watch the build, and never restart the server.", rig);
  await send("What is the time?", rig);
  await after(21, rig);
  const judged = rig.server.requests.find(({ model }) => model === "scripted-fast");
  // The question about the time came later, yet the judge must read the request that set the
  // wakeup, with its prohibition.
  expect(judged?.lastText).toContain("never restart the server");
});

test("with loops off the command says so and the agent has no tools for them", async () => {
  const rig = await testRig({ settings: { experimental: { cron: false } } });
  rig.server.reply("Hello.");
  await send("/loop 5m work", rig);
  await send("Hello", rig);
  expect(rig.user.notices).toMatchObject([{ message: expect.stringContaining("Loops are turned off") }]);
  // A single empty list: the `/loop` command sent no request, and the one for "Hello" offered no
  // such tools.
  expect(rig.server.requests.map(({ toolNames }) => toolNames.filter((name) => /cron|loop/.test(name)))).toEqual([[]]);
});
