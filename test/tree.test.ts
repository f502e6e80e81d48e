// The tree of a session, by keyboard and mouse in the real engine.
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { BOX } from "../src/testing/composer";
import { answered, asked, branchOf, call, returned } from "../src/testing/entries";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { focused } from "../src/testing/sidebar";
import { openStoredSession } from "../src/testing/stored-session";

const ROWS = ".tree-list-row > .cut";
const QUESTION = { selector: "form[role=dialog]" };

/** After "Found it." the session went two ways; it stands at the end of the second. */
const FORKED = branchOf(
  asked("Why twice?"),
  answered([call("c1", "read", { path: "refund.ts" })], { stopReason: "toolUse" }),
  returned("c1", "text", { toolName: "read" }),
  answered("Found it."),
  asked("Just log it"),
  answered("Logged."),
  asked("Fix it"),
  answered("Fixed."),
).map((entry) => (entry.id === "e6" ? { ...entry, parentId: "e3" } : entry));

/**
 * Opens the tree by its shortcut and waits for rows, so that the keys a test presses next reach
 * the list and not the session.
 */
async function openTree(entries = FORKED): Promise<RunningApp> {
  const app = await openApp();
  await openStoredSession(app, entries);
  await app.page.press("Control+Shift+T");
  await app.page.see(ROWS);
  return app;
}

/**
 * Waits until the row with this text is the selected one, so it both checks a key press and lets
 * it settle before the next.
 */
function current({ page }: RunningApp, text: string): Promise<void> {
  return page.see({ text, selector: '[aria-selected="true"] > .cut' });
}

/**
 * Gives undefined while the box is not on the page, so a poll goes on instead of failing.
 */
function boxText({ page }: RunningApp): Promise<string | undefined> {
  return page.evaluate(`document.querySelector("${BOX}")?.value`);
}

test("the keys walk, fold, label and copy; Escape undoes one thing at a time", async () => {
  const app = await openTree();
  const { page } = app;
  await page.resize(1600, 900);
  // The branch the session stands on comes first, although "Fix it" was written after "Just log
  // it". Eight entries make seven rows, as the read and its result share one.
  const all = ["Why twice?", "[read: refund.ts]", "Found it.", "Fix it", "Fixed.", "Just log it", "Logged."];
  await expect.poll(() => page.texts(ROWS)).toEqual(all);
  await current(app, "Fixed.");
  await page.press("Enter");
  await page.see({ text: "Already at this point", within: ".ui-note" });

  // From "Fixed." two presses reach "Logged.", the last row, and the third wraps round to the
  // first.
  await page.press("ArrowDown", "ArrowDown", "ArrowDown");
  await current(app, "Why twice?");
  // ArrowUp wraps back to "Logged.". That row has nothing to fold, so Control+ArrowLeft goes to
  // its parent; pressed again there, it folds the parent and hides "Logged.".
  await page.press("ArrowUp", "Control+ArrowLeft");
  await current(app, "Just log it");
  await page.press("Control+ArrowLeft");
  await expect.poll(() => page.texts(ROWS)).toEqual(all.slice(0, -1));
  // The first press unfolds, the second steps into "Logged.", and that is the row that gets
  // copied.
  await page.press("Control+ArrowRight", "Control+ArrowRight", "Control+X");
  await page.see({ text: "Copied" });
  expect(await app.driver.clipboardText()).toBe("Logged.");

  await page.press("Shift+L");
  // The spaces around the label are dropped.
  await page.type(" quick way ");
  await page.press("Enter");
  await page.see({ text: "[quick way]" });
  // Walking through the rows has not moved the session, which still stands at "Fixed.".
  await page.see({ text: /Fixed\..*current/, selector: "[role=option]" });
  expect(await focused(app)).toBe("Entries");
  await page.click({ text: "Label times" });
  await page.click({ text: "Logged.", selector: ROWS }, { count: 2 });
  await page.see(QUESTION);
  await app.screenshots("tree");
  await page.resize(960, 800);
  await app.screenshot("tree-narrow");
  await page.resize(1600, 900);

  await page.fill({ label: "Search entries" }, "just");
  await current(app, "Just log it");
  // One layer goes with each Escape: first the question while the search stays, then the search,
  // which brings back the row selected before it, and at last the tree.
  await page.press("Escape");
  await page.gone(QUESTION);
  await expect.poll(() => page.texts(ROWS)).toEqual(["Just log it"]);
  await page.press("Escape");
  await current(app, "Logged.");
  await page.press("Escape");
  await page.see(BOX);
});

test("moving asks about a summary, which can be cancelled; a user message goes back into the box", async () => {
  const app = await openTree();
  const { page } = app;
  const hold = createHold();
  // Held so that the summary can be cancelled while the model is still at work on it.
  app.server.reply({ text: "Never read.", hold });
  await page.click({ text: "Fix it", selector: ROWS }, { count: 2 });
  await page.see(QUESTION);
  // Picking another row takes back the question about the first, and Enter then asks about the new
  // one.
  await page.click({ text: "Just log it", selector: ROWS });
  await page.gone(QUESTION);
  await page.press("Enter", "ArrowDown");
  await page.fill({ label: "Summary instructions" }, "Keep the key");
  await page.click({ text: "Continue" });
  expect((await app.server.request(0)).lastText).toContain("Keep the key");
  await page.gone(QUESTION);
  await page.click({ text: "Cancel" });
  await page.see({ text: "Summary cancelled; the session stays where it was." });
  // Let go only after the cancel, so a late reply can no longer move the session.
  hold.release();

  await page.press("Enter", "ArrowUp", "Enter");
  // Going to a user message puts the session before it: its text returns to the box, "Found it."
  // is the end of the transcript and the other way is gone.
  await expect.poll(() => boxText(app)).toBe("Just log it");
  await page.see({ text: "Found it." });
  await page.gone({ text: "Fixed." });

  await page.press("Control+Shift+T");
  await page.click({ text: "Fix it", selector: ROWS });
  await page.click({ text: "Fork to new session" });
  await expect.poll(() => boxText(app)).toBe("Fix it");
});

test("whoever leaves the tree during a summary finds the message to send again in the box", async () => {
  const app = await openTree();
  const { page } = app;
  const hold = createHold();
  app.server.reply({ text: "The other way.", hold });
  await page.click({ text: "Just log it", selector: ROWS }, { count: 2 });
  await page.see(QUESTION);
  await page.click({ text: "Continue" });
  // The summary must be under way before the user leaves, or the test would only show a move that
  // never began.
  await hold.reached;
  await page.click({ text: "Back to the session" });
  await page.see(BOX);
  hold.release();
  // The session is already on the page when the summary arrives, so its box has to be filled
  // afterwards.
  await expect.poll(() => boxText(app)).toBe("Just log it");
});

test("a long tree draws only what shows and keeps the current row in sight", async () => {
  // 1500 turns of two entries make 3000 rows, with "Answer 1499" last and current.
  const turns = Array.from({ length: 1500 }, (_, turn) => [asked(`Question ${turn}`), answered(`Answer ${turn}`)]);
  const app = await openTree(branchOf(...turns.flat()));
  const inSight = async (text: string) => {
    await current(app, text);
    const [list, row] = [await app.page.box(".tree-list"), await app.page.box('.tree-list [aria-selected="true"]')];
    // The row must lie inside the list with its whole height; one cut off at an edge does not
    // count.
    expect(row.y >= list.y && row.y + row.height <= list.y + list.height).toBe(true);
  };
  await inSight("Answer 1499");
  // Wraps from the last row to the first, the longest way the list can have to scroll.
  await app.page.press("ArrowDown");
  await inSight("Question 0");
  await app.page.see({ text: "Answer 9", selector: ROWS });
  // Far fewer than the 3000 rows may be in the page at once.
  expect((await app.page.texts(ROWS)).length).toBeLessThan(300);
});
