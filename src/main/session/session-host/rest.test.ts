/*
 * Pins down what keeps a session from counting as at rest. A helper opens a session, reopens it
 * and stops its window, which leaves it at rest; each row of the table then makes one change to a
 * fresh session of this sort and expects the rest to end. The last test goes the other way: after
 * finished and failed work it moves the clock an hour ahead, expects rest, and checks that a
 * lasting approval survives laying the session aside.
 */
import { type Reply, toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { hostProject, WORKSPACE } from "../../../testing/host-project";
import { siteSpec } from "../ui-bridge";

/** A session that was opened, looked at and left. */
async function leftSession() {
  const { create, host, reopen, server } = await hostProject();
  const first = await create();
  await first.say("Hello", "Hi.");
  const { session, window } = await reopen(first.session);
  expect(session.isAtRest()).toBe(false);
  window.stop();
  expect(session.isAtRest()).toBe(true);

  // Looks the session up by its id at each call, so that the runner still reaches the right one
  // after the last test has laid the session aside and opened it again.
  function run(...replies: Reply[]): Promise<void> {
    server.reply(...replies);
    return host.session(session.id).agent.prompt("Go on");
  }
  return { host, session, run };
}

/** When no session is kept for having worked a moment ago. */
function later(): void {
  // Only Date is replaced, so real timers and polling go on working while the clock reads one hour
  // (3,600,000 ms) later.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
}

const shell = (command: string) => toolCall("bash", { command });

test.each<[string, (left: Awaited<ReturnType<typeof leftSession>>) => unknown]>([
  ["was asked for and has yet to show", ({ session }) => session.expectPage()],
  ["has just worked", ({ run }) => run("Yes.")],
  ["waits for the user", ({ session }) => void session.decisions.ask(siteSpec("https://a.example/", "a.example"))],
  ["has a terminal", ({ session }) => session.panel.openTerminal(null)],
  [
    "has a loop",
    async ({ session, run }) => {
      session.agent.setApprovalMode("yolo");
      await run(toolCall("cron_create", { schedule: "2h", prompt: "Check" }), "Done.");
      // Without the jump, the run just finished would itself keep the session from resting, and
      // the case would prove nothing about the loop.
      later();
    },
  ],
  ["has a side conversation", ({ session }) => session.conversation.sideTask().send("Why?")],
  [
    "has its panel in a window",
    ({ session }) => {
      session.panel.openPane("changes");
      session.panel.setPoppedOut(true);
    },
  ],
  [
    "has a comment",
    ({ session }) => session.comments.add({ path: "a", side: "new", start: 1, end: 1, text: "Why?", code: [] }),
  ],
  [
    "has something to tell the agent at the next run",
    ({ session: { agent } }) =>
      agent.sendCustomMessage({ customType: "note", content: "Look", display: false }, { deliverAs: "nextTurn" }),
  ],
  [
    "has left a server running",
    async ({ session, run }) => {
      session.approval.setMode("yolo");
      await run(shell("sleep 60 &"), "It runs.");
      later();
    },
  ],
])("a session does not rest while it %s", async (_what, change) => {
  const left = await leftSession();
  await change(left);
  expect(left.session.isAtRest()).toBe(false);
});

test("a session rests an hour after its work, and allows the same when it opens again", async () => {
  const { host, session, run } = await leftSession();
  // Not awaited yet, because the run stops at the approval that is answered below.
  const end = run(shell("touch a"), "Done.");
  await vi.waitUntil(() => session.decisions.list().length > 0, { timeout: 40_000 });
  session.decisions.answer("d1", { kind: "approval", answer: { kind: "always" } });
  await end;
  session.approval.setMode("yolo");
  await run(toolCall("bash", { command: "true", run_in_background: true }), "Yes.", "It ended.");
  await expect.poll(() => session.agent.isAtRest).toBe(true);
  await run({ error: { status: 400, message: "No." } });
  expect([session.activity().state, session.isAtRest()]).toEqual(["failed", false]);
  later();
  expect(session.isAtRest()).toBe(true);
  session.approval.setMode("default");

  await host.layAside(session);
  const again = host.session(await host.open(session.agent.sessionFile ?? "", WORKSPACE));
  // The default mode is back, so an empty decision list shows that the earlier "always" was
  // remembered, not that asking was switched off.
  await run(shell("touch b"), "Done.");
  expect(again.decisions.list()).toEqual([]);
});
