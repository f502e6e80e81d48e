// One piece of work from its first message to its deletion, by keyboard and mouse alone.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import {
  acceptComposed,
  BOX,
  DOCK,
  IDLE,
  inDock,
  inMenu,
  SUGGESTIONS,
  say,
  startSession,
} from "../src/testing/composer";
import { PIXEL } from "../src/testing/host-project";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { chooseForSession, DIALOG, inDialog, ROWS, row } from "../src/testing/sidebar";

const QUEUED = ".queue li";
/**
 * What steers stands ahead of what is queued, even though both tests send "Later" first.
 */
const BOTH_WAITING = [expect.stringMatching(/Steer\s*Sooner/), expect.stringMatching(/Queued\s*Later/)];
const inGoal = (label: string) => ({ label, within: ".goal-bar" });

/**
 * Builds one message out of a prompt command, a file mention, composed text and a pasted image,
 * and leaves the session in the mode for planning.
 */
async function writeFirstMessage(app: RunningApp): Promise<void> {
  const { page } = app;
  await page.click({ label: /^Workspace: / });
  // These letters are enough to tell ledger from storefront, and Enter takes the match.
  await page.type("ledg\n");
  await page.see({ label: "Workspace: ledger" });
  await page.see({ label: "Approval mode: Ask" });
  // Moves the approval mode on from Ask, as the scripted agent is going to hand in a plan.
  await page.press("Shift+Tab");
  await page.type("/men");
  await page.see(SUGGESTIONS);
  await page.press("Tab");
  await page.insertText("pay @refu");
  await page.see({ text: "src/refund.ts", within: SUGGESTIONS });
  // With the suggestions open, Enter completes the file name and does not send the message.
  await page.press("Enter");
  await acceptComposed(app, "yici", "一次");
  await app.shell.clipboard.writeImage(Buffer.from(PIXEL.data, "base64"), PIXEL.mimeType);
  await page.press("CmdOrCtrl+V");
  // The image has to be attached before Enter, or the message could leave without it.
  await page.see(".attachments img");
  await page.press("Enter");
}

/**
 * Follows the scripted replies in their order: a question, a plan that is sent back, a better plan
 * that is approved, and an edit.
 */
async function answerTheAgent(app: RunningApp): Promise<void> {
  const { page } = app;
  await page.see({ text: "Which key?", within: DOCK });
  // In a question the digit answers by itself, here with "Id".
  await page.press("2");

  await page.see({ text: "Implement this plan?" });
  // An Enter that is still held approves nothing.
  await page.send("Input.dispatchKeyEvent", { type: "keyDown", key: "Enter", text: "\r", autoRepeat: true });
  await app.screenshots("plan");
  await page.press("ArrowUp");
  await page.see(inDock("Keep planning"));
  await page.fill(inDock("Tell Tolvan what to change…"), "Add 2 tests");
  await page.see(inDock("Keep planning"));
  // Picking an approval turns the button to Implement while the written wish stays in its field.
  // Going back into that field returns to planning, so the Enter below sends "Add 2 tests" and
  // approves nothing.
  await page.click(inDock(/with Auto-approve/));
  await page.see(inDock("Implement"));
  await page.click(inDock("Tell Tolvan what to change…"));
  await page.press("Enter");
  await page.see({ text: "Use the id, with tests" });
  await page.see(inDock("Implement"));
  // In a plan the digits only move the choice: 2, then 1 ends on the first option, and Enter
  // confirms it. That one does not approve edits by itself, which is why the next step is asked
  // about.
  await page.press("2", "1", "Enter");

  await page.see({ text: "Edit src/refund.ts?" });
  await app.screenshots("approval-edit");
  await page.click(inDock("Allow edits this session"));
  await page.see({ label: "Approval mode: Ask · edits allowed this session" });
}

/**
 * Has to run while the reply "Paid once." is held back, since messages wait in the queue only as
 * long as the agent is busy. It leaves a single steering message behind.
 */
async function steerAndQueue(app: RunningApp): Promise<void> {
  const { page } = app;
  // Alt+Enter queues a message for after the turn, whereas a plain Enter steers the running one.
  await say(app, "Then the changelog", "Alt+Enter");
  await page.see(QUEUED);
  await page.type("typed since");
  await app.screenshots("queue");
  await page.click({ label: "Edit in the box" });
  await page.gone(QUEUED);
  await expect.poll(() => page.text(BOX)).toContain("Then the changelog");
  await page.see(`${BOX}:focus`);
  await page.type("!");
  // The queued text goes in front of what was typed since, with an empty line between, and the
  // caret stays at the end, where the "!" lands.
  expect(await page.evaluate(`document.querySelector("${BOX}").value`)).toBe("Then the changelog\n\ntyped since!");
  await page.press("Alt+Enter");
  // Removed for good, so that none of this text reaches the model and upsets the count of
  // requests.
  await page.click({ label: "Remove from the queue" });
  await page.gone(QUEUED);

  await say(app, "Later", "Alt+Enter");
  await say(app, "Sooner");
  await expect.poll(() => page.texts(QUEUED)).toEqual(BOTH_WAITING);
  await app.screenshots("queue-several");
  // Takes both waiting messages back at once. They are then queued again as one, which "Send now"
  // turns from queued to steering.
  await page.click({ label: "Back to the box" });
  await page.gone(QUEUED);
  await expect.poll(() => page.text(BOX)).toContain("Later");
  await page.see(`${BOX}:focus`);
  await page.press("Alt+Enter");
  await page.click({ label: /^Send now/ });
  await page.see({ text: "Steer", within: QUEUED });
}

async function tidyUp(app: RunningApp): Promise<void> {
  const { page, driver, window } = app;
  // Leaves the task first, so that the search has to bring it back.
  await page.click({ text: "New session", within: "nav" });
  await page.press("CmdOrCtrl+K");
  // The search finds the session by a word from inside its conversation, and regardless of case.
  await page.type("sooner");
  await page.see({ text: /Sooner/, within: "[role=option]" });
  await page.press("Enter");
  await page.see({ text: "Steered." });

  await say(app, "/name Refunds");
  await page.see(row("Refunds"));
  await page.type("/export\n");
  await page.click(inDialog("JSONL"));
  await page.click(inDialog("Save as…"));
  // Gives the system's file dialog its path; the import further down reads the same file.
  await driver.answer(window, join(app.home, "refunds.jsonl"));
  await page.gone(DIALOG);
  await page.type("/fork\n");
  await page.click(inDialog("Sooner"));
  // A fork starts before the chosen message and puts its text back into the box.
  await expect.poll(() => page.text(BOX)).toMatch(/^Sooner\s+Later$/);
  await driver.choose(window, "Import Session…");
  await driver.answer(window, join(app.home, "refunds.jsonl"));
  await page.click(inDialog("Import"));
  // The task, its fork and the imported copy make three. Archiving takes one away and deleting
  // another, which leaves one.
  await expect.poll(() => page.texts(ROWS)).toHaveLength(3);

  await chooseForSession(app, "Refunds", "Archive");
  await expect.poll(() => page.texts(ROWS)).toHaveLength(2);
  // A second row answers to "Refunds" after the first was archived, because a copy keeps the name.
  await chooseForSession(app, "Refunds", "Delete…");
  await page.click(inDialog("Delete"));
  await expect.poll(() => page.texts(ROWS)).toHaveLength(1);
}

test("a task is planned, approved, steered, found again and put away", async () => {
  const app = await openApp({ files: { ".tolvan/agent/prompts/mend.md": "Mend this: $ARGUMENTS" } });
  const { folder } = await app.addProject({ "src/refund.ts": "const key = random();\npay(key);\n" }, "ledger");
  await app.addProject({}, "storefront");
  const hold = createHold();
  const plan = (text: string) => toolCall("exit_plan_mode", { plan: `# Pay once\n\n- [ ] ${text}` });
  // One reply is used for each request, in this order. Request 1 carries the answer "Id", request
  // 2 the wish for tests, and request 5 the steering message, which the checks below look up by
  // these numbers.
  app.server.reply(
    toolCall("ask_user_question", {
      questions: [{ header: "Key", question: "Which key?", options: [{ label: "Time" }, { label: "Id" }] }],
    }),
    plan("Use the id"),
    plan("Use the id, with tests"),
    toolCall("edit", { path: "src/refund.ts", edits: [{ oldText: "random()", newText: "refund.id" }] }),
    { text: "Paid once.", hold },
    "Steered.",
  );

  await writeFirstMessage(app);
  const first = await app.server.request(0);
  expect(first.firstText).toContain("Mend this: pay @src/refund.ts 一次");
  expect(first.messages.flatMap(({ images = [] }) => images)).toHaveLength(1);

  await answerTheAgent(app);
  // The held reply belongs to the request that follows the edit, so the file has been changed by
  // now.
  await hold.reached;
  expect(readFileSync(join(folder, "src/refund.ts"), "utf8")).toContain("refund.id");
  await steerAndQueue(app);
  // Not before the queue is settled: the steering message is delivered once this reply ends.
  hold.release();
  await app.page.see({ text: "Steered." });
  const told = app.server.requests.map(({ lastText }) => lastText);
  expect([told[1], told[2], told[5]]).toEqual([
    expect.stringContaining("Id"),
    expect.stringContaining("Add 2 tests"),
    "Sooner\n\nLater",
  ]);

  await tidyUp(app);
});

test("a goal is set, paused, edited and cleared, and a loop is started", async () => {
  const app = await openApp({ settings: { goals: { maxTurns: 40 } } });
  const { page } = app;
  await page.resize(1500, 900);
  await startSession(app);
  const hold = createHold();
  app.server.reply({ text: "On it.", hold });

  await page.click({ label: "Add" });
  await page.click(inMenu("Goal"));
  // An empty goal starts nothing, so the dialog is still there for the words that follow.
  await page.press("Control+Enter");
  await page.type("Every refund is paid once");
  // The 40 comes from the settings given above.
  await expect.poll(() => page.texts(`${DIALOG} input`)).toEqual(["30.0m", "40", "No limit"]);
  await app.screenshots("goal-dialog");
  await page.press("Control+Enter");
  await hold.reached;
  await page.see({ text: "Active", within: ".goal-bar" });
  await app.screenshots("goal-active");
  // Paused in the middle of a turn, the goal lets that turn finish and begins no other, so the
  // session comes to rest.
  await page.click(inGoal("Pause"));
  await page.see(inGoal("Resume"));
  hold.release();
  await page.see(IDLE);
  await page.click(inGoal("Edit"));
  // The caret stands at the end of the goal, so the typed words extend it.
  await page.type(", with a test");
  await page.click({ label: "Save" });
  await page.see({ text: "Every refund is paid once, with a test", within: ".goal-bar" });
  await app.screenshot("goal-paused");
  await page.click(inGoal("Clear"));
  await page.gone(".goal-bar");
  await page.see(`${BOX}:focus`);

  app.server.reply("The build is green.");
  await page.click({ label: "Overview" });
  await page.click({ label: "New loop…" });
  await page.type("Check the build");
  await page.fill({ label: "Interval" }, "2.5");
  // An interval of 2.5 is not accepted: Enter starts no loop, and the button stays disabled.
  await page.press("Enter");
  await page.see({ label: "Start loop", selector: ":disabled" });
  await page.fill({ label: "Interval" }, "45");
  await page.see({ text: /^Rounded 45m to 30m/ });
  await app.screenshots("loop-dialog");
  await page.click({ label: "Start loop" });
  await page.see({ text: "The build is green." });
  // The loop's first turn runs at once and not after the first interval.
  expect(app.server.requests.at(-1)?.lastText).toContain("Check the build");
});

test("the keys follow the settings, and a draft stays with its session", async () => {
  const app = await openApp({ settings: { doubleEscapeAction: "fork" } });
  const { page } = app;
  await startSession(app);
  // At once: half a second apart they are no double press.
  await Promise.all([page.press("Escape"), page.press("Escape")]);
  await page.see(DIALOG);
  await page.press("Escape", "CmdOrCtrl+L");
  await page.see({ text: /scripted-fast/, within: "[role=dialog]" });
  await page.press("Escape");

  await app.request("settings.setDesktop", { change: { kind: "enterKey", value: "mod-enter" } });
  // Swaps the two ways of sending while the agent works: the plain send key now queues, and adding
  // Alt steers.
  await app.request("settings.setDesktop", { change: { kind: "sendWhileRunning", value: "follow-up" } });
  const hold = createHold();
  app.server.reply({ text: "Never said.", hold });
  // Enter now breaks the line, so the draft holds two lines and nothing is sent.
  await page.type("one\ntwo");
  await page.click({ text: "New session", within: "nav" });
  await page.see({ text: "Start with an idea" });
  // A second draft in another place, which must not mix with the first one.
  await page.type("for another session");
  await page.click(row("Hello"));
  await page.see({ text: "At your service." });
  await page.type("!");
  // The end of a conversation shows before its session takes messages.
  await page.see(`${IDLE}:enabled`);
  await page.press("CmdOrCtrl+Enter");
  // Request 0 was the session's opening message. The "!" follows the first draft, so that draft
  // came back whole with its caret at the end.
  expect((await app.server.request(1)).lastText).toBe("one\ntwo!");

  await page.see({ label: "Stop" });
  await say(app, "Later", "CmdOrCtrl+Enter");
  await say(app, "Sooner", "CmdOrCtrl+Alt+Enter");
  await expect.poll(() => page.texts(QUEUED)).toEqual(BOTH_WAITING);
  await page.click({ label: "Back to the box" });
  // The reply is never released, so stopping is what ends this turn. The queue was emptied into
  // the box before it.
  await page.click({ label: "Stop" });
  await page.see(IDLE);
});
