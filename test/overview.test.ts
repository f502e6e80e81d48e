// The cards that a run leaves in the conversation, and the overview beside it.
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { BOX, DOCK, IDLE, inDock, say } from "../src/testing/composer";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openApp } from "../src/testing/open-app";
import { popOut, showProjectSession } from "../src/testing/panes";
import { DIALOG, focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

const BUTTON = { label: "Overview", selector: "button" };
const TURN = '[aria-label="Files this turn edited"]';

/**
 * The name goes into the selector unescaped, so it must not contain a double quote.
 */
function section(name: string): string {
  return `.overview [aria-label="${name}"]`;
}

/**
 * Opens a session that already has one exchange, in a window wide enough for the overview to stand
 * beside the conversation. It returns once the message box is idle, so callers can send at once.
 */
async function openSession() {
  const app = await openApp();
  await app.page.resize(1600, 1000);
  const session = await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")), { "notes.txt": "a\n" });
  await app.page.see(IDLE);
  return { app, page: app.page, ...session };
}

test("questions and a plan stay in the conversation with their answers", async () => {
  const { app, page, sessionId } = await openSession();
  await app.request("session.setApprovalMode", { sessionId, mode: "plan" });
  const options = [{ label: "Keep the larger" }, { label: "Add them up" }];
  const questions = [{ header: "Merging", question: "What if both baskets hold the same product?", options }];
  const plan = "# One basket\n\nBoth counters run.\n\n1. Clear the `cookie` first\n2. Merge by **product**\n3. Test it";
  // The replies are used up in order: the questions, then the plan once they are answered, then
  // the closing word once the plan is approved.
  app.server.reply(toolCall("ask_user_question", { questions }), toolCall("exit_plan_mode", { plan }), "Done.");
  await say(app, "Plan it");
  await page.see({ text: "waiting for your answers" });
  // Answers whichever decision is waiting. The id is read afresh on each call, because the plan is
  // a new decision with an id of its own.
  const answer = async (given: Parameters<typeof app.request<"session.answerDecision">>[1]["answer"]) => {
    await page.see(DOCK);
    const decisionId = (await app.session(sessionId)).decisions[0]?.id ?? "";
    await app.request("session.answerDecision", { sessionId, decisionId, answer: given });
  };
  await answer({ kind: "questions", answers: [{ kind: "options", labels: ["Keep the larger"] }] });
  await page.see({ text: "Keep the larger", selector: ".sheet-answer" });
  await page.see({ text: "waiting for approval" });
  // The dock may still show the questions just answered. Waiting for the plan's own button makes
  // sure the next answer goes to the plan.
  await page.see(inDock(/Implement/));
  await answer({ kind: "plan", answer: { kind: "approve", mode: "auto", goal: false } });
  await page.see({ text: "approved · Auto-approve" });
  await page.see(IDLE);

  const rows = '[aria-label="Plan: One basket"] .sheet-row';
  // Two of the plan's three steps are shown, so one more is counted below. The marks around cookie
  // and product must be rendered, not shown as text.
  await expect.poll(() => page.texts(`${rows} .markdown`)).toEqual(["Clear the cookie first", "Merge by product"]);
  await page.see({ text: "+ 1 more", selector: rows });
  await page.click({ text: "Edit plan file" });
  await expect.poll(() => app.driver.openedPaths()).toEqual([expect.stringMatching(/\.md$/)]);
  await page.resize(960, 900);
  await app.screenshots("plan-narrow");
  await page.resize(1600, 1000);
  await page.click({ label: "Show the whole plan" });
  await page.see({ text: "Both counters run." });
  await app.screenshot("plan");
});

test("the overview and the turn's card tell what a run did, and lead to it", async () => {
  const { app, page, sessionId, folder } = await openSession();
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder });
  git("init", "--quiet", "--initial-branch=refund-once");
  // The name and address are given on the command line so that the commit does not depend on the
  // machine's git settings. It has to be allowed empty, since nothing was staged.
  git("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--allow-empty", "--message=First");
  // In this mode the writes and commands run without asking, so the run gets to its end alone.
  await app.request("session.setApprovalMode", { sessionId, mode: "yolo" });
  const todos = ["completed", "in_progress", "pending"].map((status) => ({ content: `Task ${status}`, status }));
  // Five files of two lines each give the +10 below. With "Show 3 more" the card lists only two of
  // them.
  const paths = ["a.ts", "b.ts", "c.ts", "d.ts", "report.csv"];
  app.server.reply(
    toolCall("todo_write", { todos }),
    toolCall("read", { path: "notes.txt" }),
    ...paths.map((path) => toolCall("write", { path, content: "one\ntwo\n" })),
    toolCall("bash", { command: "exit 1" }),
    toolCall("bash", { command: "sleep 600", run_in_background: true }),
    "Done.",
  );
  await say(app, "Go");
  await page.see({ text: "Edited 5 files" });
  await page.see({ text: "+10 −0", within: TURN });
  await page.see({ text: "Show 3 more" });

  await page.click(BUTTON);
  await expect.poll(() => focused(app)).toBe("Overview");
  await page.see({ text: "refund-once", within: section("Environment") });
  await page.see({ label: "In progress", within: section("Progress") });
  await page.see({ text: "No goal set" });
  // The command still running stands above the failed one, although it was started later.
  await expect.poll(() => page.texts(`${section("Background")} .mono`)).toEqual(["$ sleep 600", "$ exit 1"]);
  await app.screenshots("overview");
  await page.click({ text: "See all", within: section("Outputs") });
  // The button that folds the list matches the same selector, so its text comes last, after the
  // files in the order they were written.
  await expect.poll(() => page.texts(`${section("Outputs")} .section-main > .cut`)).toEqual([...paths, "Show less"]);
  await page.click({ label: "Stop sleep 600" });
  await page.see({ text: "Stopped", within: section("Background") });
  for (const label of ["Set a goal", "New loop…"]) {
    await page.click({ label, within: ".overview" });
    await page.see(DIALOG);
    await page.press("Escape");
    // A closed dialog gives the focus back to the button that opened it.
    await expect.poll(() => focused(app)).toBe(label);
  }
  await page.click({ label: "Mention a file" });
  await page.waitFor(`document.querySelector("${BOX}").value === "@"`);
  // Takes the "@" out again, so that no draft is left in the box for the steps below.
  await page.press("Backspace");

  // The panel leaves no room: the card is hidden without being closed.
  await page.click('[aria-description="Changes in b.ts"]');
  await page.gone(".overview");
  await page.click({ text: "Open", within: '[aria-label="Output: report.csv"]' });
  // b.ts opens as a comparison with this turn, while the output opens as a plain file. The match
  // also fails if a third file is open.
  await expect
    .poll(async () => (await app.session(sessionId)).files.open)
    .toMatchObject([{ path: "b.ts", comparison: { source: { kind: "turn" } } }, { path: "report.csv" }]);
  await page.click({ label: "Panel", selector: "button" });
  // "Show less" is still there: the unfolded list kept its state while the overview was hidden.
  await page.see({ text: "Show less", within: section("Outputs") });

  await page.click({ text: "Undo this turn", within: TURN });
  // The same words name the button in the dialog that confirms, hence the different within.
  await page.click({ text: "Undo this turn", selector: "button", within: DIALOG });
  await page.see({ text: "Undone", within: TURN });
  await page.see({ text: "No changes yet" });
  await page.gone({ label: "Output: report.csv" });
  // The turn created the file, so undoing it deletes the file from the folder and not just from
  // the list.
  expect(existsSync(join(folder, "a.ts"))).toBe(false);

  // The click brings the focus into the overview, so that Escape closes it; the focus then belongs
  // back on its button.
  await page.click({ text: "No changes yet" });
  await page.press("Escape");
  await page.gone(".overview");
  expect(await page.evaluate("document.activeElement.matches('button[aria-label=Overview]')")).toBe(true);
});

test("the overview tells a command that waits from one that runs, and a run's edits from none", async () => {
  const { app, page, sessionId } = await openSession();
  await app.request("session.setApprovalMode", { sessionId, mode: "default" });
  // In the default mode the write and the command each ask, which gives the test two places to
  // stop.
  app.server.reply(toolCall("write", { path: "a.ts", content: "a" }), toolCall("bash", { command: "sleep 600" }));
  await page.click(BUTTON);
  await say(app, "Go");
  // This first approval is for the write; the command then waits for one of its own.
  await page.click(inDock("Allow once"));
  await page.see({ text: "Needs approval", within: section("Background") });
  // a.ts has been allowed by now, but the outputs are told only at the end of the run, so the
  // section must not claim there are none.
  await page.see({ text: "Listed when the run ends", within: section("Outputs") });
  await app.screenshots("overview-waiting");
  await page.click(inDock("Allow once"));
  await page.see({ text: "Running", within: section("Background") });
});

test("a repository's first commit is offered, and asked for where the panel is", async () => {
  const app = await openApp();
  const { folder } = await showProjectSession(app, { "a.txt": "one\n" });
  // Made a repository but given no commit, which is the case under test.
  execFileSync("git", ["init", "-q"], { cwd: folder });
  await app.page.click({ label: "Files" });
  const panel = await popOut(app);
  await panel.see({ text: "a.txt" });
  await app.page.click(BUTTON);
  await app.page.click({ label: "Commit or push…" });
  // The button was clicked in the main window, but the dialog must open in the window that holds
  // the panel.
  await panel.see({ label: "Message", within: DIALOG });
});
