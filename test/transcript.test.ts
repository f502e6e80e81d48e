// How a run reads: its groups, steps, notices and subagents.

import type { ToolResultMessage } from "@tolvan-ai/ai";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { DECISION_ENTRY } from "../src/main/conversation/decision-records";
import { answered, asked, branchOf, call, customEntry, returned, used } from "../src/testing/entries";
import { PIXEL } from "../src/testing/host-project";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

/**
 * One line goes and two come, as the header says with 3 old and 4 new lines. Two such edits add up
 * to the "+4 −2" that the first test looks for.
 */
const PATCH =
  "@@ -41,3 +41,4 @@\n it('retries', () => {\n-\tconst key = random()\n+\tconst key = refund.id\n+\tsend(key)\n })";
const SKILL = '<skill name="review">\nRead it again.\n</skill>';
const HEADS = ".step-group > button";
const STEPS = ".step-line";

/**
 * Shared by step, which counts it up, and approved, which reads it. Ids therefore stay unique over
 * all tests of the file.
 */
let calls = 0;
/**
 * Gives a pair, the call and its result under the same id, to be spread into a branch. Values in
 * result win over the 80 ms set here, as with the grep that takes 2400.
 */
function step(name: string, args: Record<string, unknown>, output = "", result: Partial<ToolResultMessage> = {}) {
  const id = `call${++calls}`;
  return [answered([call(id, name, args)]), returned(id, output, { durationMs: 80, ...result })];
}

/**
 * The record belongs to the step made last, so it has to stand right after that step in the list.
 * Arguments are evaluated from left to right, which is what makes this work: after one read and
 * two edits it names the third call.
 */
function approved(answer: object, subject: string) {
  return customEntry(DECISION_ENTRY, { kind: "approval", callId: `call${calls}`, record: { subject, answer } });
}

/**
 * A function and not a constant, because each use needs a call id of its own.
 */
const edit = () => step("edit", { path: "src/refund.ts" }, "Edited.", { details: { patch: PATCH } });
const image = { type: "image", ...PIXEL } as const;

/**
 * The text "The key was new" splits the run into two groups. Before it stand one read, two edits,
 * two failed commands and a denied write, hence "3 failed" in the first head. After it come 17
 * calls that succeed, then an error, the closing reply, a compaction, a reminder and a message
 * that was aborted.
 */
function everyKind() {
  return branchOf(
    asked([{ type: "text", text: 'A refund was paid twice.\n\n<file name="gateway.log">\nx\n</file>' }, image]),
    answered([{ type: "thinking", thinking: "Two keys, one refund.\nLook at the retry first.\nThen at the tests." }], {
      stopReason: "toolUse",
    }),
    ...step("read", { path: "src/refund.ts", offset: 10, limit: 20 }, "export function refund() {}"),
    ...edit(),
    ...edit(),
    approved({ kind: "always" }, "src/refund.ts"),
    ...step("bash", { command: "npm test -- refund" }, "✗ pays once\n  expected 1\n\nCommand exited with code 1", {
      isError: true,
      details: { truncation: { truncated: true, truncatedBy: "lines", totalLines: 2180, outputLines: 40 } },
    }),
    ...step("bash", { command: "npm run e2e" }, "Command timed out after 120 seconds", { isError: true }),
    ...step("write", { path: "docs/refunds.md" }, "The user denied this.", { isError: true }),
    approved({ kind: "deny", note: "Not yet" }, "docs/refunds.md"),
    answered("The key was new on **every attempt**. Looking further."),
    ...step("grep", { pattern: "idempotency" }, "src/refund.ts:41", { durationMs: 2400 }),
    ...step("find", { pattern: "**/*.sql" }),
    ...step("ls", {}),
    ...step("read", { path: "skills/review/SKILL.md" }),
    ...step("web_fetch", { url: "https://example.com/refunds" }),
    ...step("web_search", { query: "idempotent refunds" }),
    ...step("mcp__tracker__search", { query: "refund" }),
    ...step("codemode", { code: "await tools.read({ path })" }),
    ...step("todo_write", { todos: [{ content: "Mend", status: "in_progress" }] }),
    ...step("lsp", { operation: "references", query: "refund" }),
    ...step("terminal_read", { tab: "zsh" }),
    ...step("terminal_run", { tab: "zsh", command: "npm run dev" }),
    ...step("powershell", { command: "Get-Date" }),
    ...step("design_read", { resource: "guide" }),
    ...step("browser_screenshot", {}, "", { content: [image] }),
    ...step("cron_list", {}),
    ...step("agent", { description: "look for the same mistake", subagent_type: "reviewer" }, "None."),
    answered("", { stopReason: "error", errorMessage: "The provider closed the connection" }),
    answered("Every attempt now carries the refund's id.", {
      usage: used({ input: 18_000, output: 600, totalTokens: 18_600 }, { total: 0.07 }),
    }),
    {
      type: "compaction",
      summary: "The refund is mended.\n\n<read-files>\nnotes/plan/steps.md\n</read-files>",
      tokensBefore: 200_000,
      firstKeptEntryId: "e0",
    },
    { type: "custom_message", customType: "reminder", content: "Write the *change log*.", display: true },
    asked([{ type: "text", text: `${SKILL}\n\nThanks.\n\n<file name="notes.txt">\nx\n</file>` }, image], 2000),
    answered("", { stopReason: "aborted" }),
  );
}

async function lookAt(app: RunningApp, name: string, height: number): Promise<void> {
  // The wide size comes last and stays in force, so the steps after a call go on at 1600 and at
  // the height that was passed.
  for (const width of [640, 1600]) {
    // No window is as narrow as the first, but a zoomed page is.
    await app.page.send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    await app.screenshots(`${name}-${width}`);
  }
}

test("a stored run reads as a few lines that open into everything", async () => {
  const app = await openApp();
  const { page } = app;
  await page.resize(1600, 1500);
  // The file is created, though empty, so that the link at the end of the test has something to
  // open.
  const { sessionId } = await openStoredSession(app, everyKind(), { "src/refund.ts": "" });

  // Only the group in which something failed is open, and in it only what failed.
  await expect
    .poll(() => page.texts(HEADS))
    .toEqual([
      "Read 1 file, edited 2 files, ran 2 commands, 3 failed",
      expect.stringMatching(/^Searched 3 times, read 1 file, used the web 2 times, made 1 MCP call, .* · 2s$/),
    ]);
  // Six calls make five lines, because the two edits of the same file share one. The second group
  // is closed and adds none.
  expect(await page.texts(STEPS)).toHaveLength(5);
  // The two failed commands and the denied write.
  expect(await page.texts(".step-row-output")).toHaveLength(3);
  await page.see({ text: /^done/, within: ".agent-row" });
  // The result kept 40 of 2180 lines, which leaves 2140.
  await page.see({ text: "2,140 of 2,180 lines are not shown." });
  await page.see({ text: "notes.txt", within: "[data-skill]" });

  // The failure's first line moves into the head when the output is put away.
  await page.click({ label: "Write refunds.md" });
  await page.see({ text: "The user denied this.", within: STEPS });
  await page.click({ label: "Edit refund.ts ×2 +4 −2" });
  // The line stands for two edits and opens into one diff for each.
  await expect.poll(() => page.texts(".ui-diff")).toHaveLength(2);
  await page.click({ selector: HEADS, nth: 1 });
  // The second group has more rows than fit, so its list is cut at 192 pixels.
  await expect.poll(async () => (await page.box(".step-group-rows[data-clipped]")).height).toBe(8 * 24);
  await page.click({ text: "Show summary" });
  // The name comes from the read-files block inside the stored summary, which is shown as a file
  // and not as text.
  await page.see({ text: "steps.md" });
  await lookAt(app, "kinds", 1500);

  await page.hover(".message-actions-usage");
  await expect.poll(() => page.text("[role=tooltip].message-actions-card")).toContain("estimated from the price list");
  await app.screenshot("usage");
  await page.click({ label: "Copy reply" });
  // The copy joins the texts of both replies with a blank line. As the dot stops at a line break,
  // the pattern also proves that no step or error stands between them.
  await expect.poll(() => app.driver.clipboardText()).toMatch(/^The key was new.*\n\nEvery attempt now/);

  // A higher level opens everything but what the user closed.
  await app.request("settings.setTranscriptDetail", { detail: "verbose" });
  await page.see({ text: "export function refund() {}" });
  await page.see({ text: /Then at the tests/, selector: ".thought-text" });
  // This output was put away by a click above, and that choice outlasts the change of level.
  await page.gone({ text: "The user denied this.", selector: "pre" });
  await lookAt(app, "verbose", 2000);

  await page.click({ text: "refund.ts:10-29" });
  await expect
    .poll(async () => (await app.session(sessionId)).files.open)
    .toMatchObject([{ path: "src/refund.ts", lines: { start: 10 } }]);
});

test("a live run shows its work and folds when it is over; its subagent has a view of its own", async () => {
  const app = await openApp();
  const { page, server } = app;
  await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")), { "a.txt": "one\n" });
  // The two holds stop the run at points that would otherwise pass too quickly to look at: the
  // main model's second reply and the subagent's last.
  const [working, searching] = [createHold(), createHold()];
  // One queue serves both the session and its subagent. That is sound because the subagent runs in
  // the foreground: the main run asks for nothing until it is back, so the read and "Nobody does."
  // go to the subagent and "All done." to the session.
  server.reply(
    {
      thinking: "Change it first.",
      ...toolCall("edit", { path: "a.txt", edits: [{ oldText: "one", newText: "two" }] }),
    },
    {
      ...toolCall("agent", {
        description: "find the readers",
        prompt: "Find who reads a.txt.",
        run_in_background: false,
      }),
      hold: working,
    },
    toolCall("read", { path: "a.txt" }),
    { text: "Nobody does.", hold: searching },
    "All done.",
  );
  await page.fill("textarea", "Change it");
  await page.press("Enter");

  // The edit waits for the user here. The click on the primary button below allows it.
  await page.see(".composer[data-waiting]");
  await app.screenshots("waiting");
  await page.click({ selector: '.composer [data-variant="primary"]' });
  // The edit is done by now and the model's next reply is held, so the group stays in its working
  // state for the checks and pictures.
  await working.reached;
  await page.see({ text: /^Working · /, selector: HEADS });
  await page.see({ text: "Thought · Change it first." });
  await page.see({ text: "Waiting for the model" });
  await page.see({ text: /^1 file changed\s+\+1\s+−1$/, selector: "button" });
  await lookAt(app, "live", 700);

  working.release();
  await searching.reached;
  await page.see({ text: "a.txt", within: ".agent-row-calls" });
  // With the subagent started, the steps before it have folded away, and its read shows in its own
  // row only.
  await page.gone(STEPS);
  await app.screenshots("agent-row");
  // The call names no subagent type, so the row shows general-purpose.
  await page.click('[aria-description="Open subagent general-purpose · find the readers"]');
  await page.see({ text: "Find who reads a.txt." });
  await page.see({ label: /^Read a.txt/ });
  await lookAt(app, "subagent", 600);
  // Released while the subagent's view is open, so the view has to follow the end of the run live.
  searching.release();
  await page.see({ text: "Nobody does." });
  await page.see({ text: /^done/ });

  // Focus already rests on the way back, so Enter alone leads to the session.
  expect(await focused(app)).toBe("Back to the session");
  await page.press("Enter");
  await page.see({ text: "All done." });
  await page.gone(".session-status");
});
