// Reading what the agent did to the files, answering it, and taking it back.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { openProject, panelControl } from "../src/testing/changes";
import { panelTab, popOut } from "../src/testing/panes";
import { DIALOG, focused, inDialog } from "../src/testing/sidebar";

const REFUND = `import { retry } from "./retry";

export async function sendRefund(refund, gateway) {
  return retry(() =>
    gateway.refund(refund, randomUUID()));
}
`;
/**
 * With a string pattern, replace changes the first match alone, so the two leading spaces matter:
 * they tie the match to the indented return.
 */
const MENDED = REFUND.replace("randomUUID()", "refund.id").replace(
  "  return",
  "  // One key for all attempts, so that the gateway can tell a retry from a second refund of the same order.\n  return",
);
/**
 * A tool call for the scripted model to make. The second and third tests shadow this name with the
 * project's own write, which takes a map of files and changes them outside any turn.
 */
const write = (path: string, content: string) => toolCall("write", { path, content });
const line = (number: number, nth = 0) => panelControl(`Comment on line ${number}`, nth);
const undoButton = (nth: number) => ({ text: "Undo this turn", within: ".transcript", nth });

test("a turn is reviewed, commented on and undone", async () => {
  const { app, page, folder, turn, read, listed, chooseScope } = await openProject({
    "src/payments/refund.ts": REFUND,
  });
  await page.see({ text: "No uncommitted changes." });
  await turn(
    "Mended.",
    write("src/payments/refund.ts", MENDED),
    write("scripts/paid-twice.sql", "select 1;\n"),
    toolCall("bash", { command: "echo tested\necho twice" }),
  );
  await expect.poll(listed).toEqual(["payments/refund.ts", "scripts/paid-twice.sql"].sort());
  await page.see({ text: /^Changes\s*2$/, selector: "[role=tab]" });

  await chooseScope(/^Last turn/);
  // Staging is not offered in the scope of a turn, and its buttons must go when the scope changes.
  await page.gone(panelControl(/^Stage/));
  await page.click(panelControl("scripts/paid-twice.sql"));
  await page.see({ text: "select 1;" });
  await page.click(panelControl(/^This turn · Before → After · \d\/2$/));
  await page.click({ text: "src/payments/refund.ts", within: "[role=menu]" });

  await page.click(line(4));
  await page.type("Is the id");
  await page.click(line(6), { modifiers: ["Shift"] });
  await page.see(panelControl("Comment on lines 4–6"));
  await page.click(panelControl("Current file"));
  await page.gone(".changes-diff");
  await page.click({ text: "Review", within: ".transcript" });
  await page.click(panelControl("Comment on lines 4–6"));
  // The blank at the end is on purpose: the sent text is later expected to have a line break
  // straight after the question mark.
  await page.type(" stable? ");
  await page.press("Control+Enter");
  await page.see({ text: "Is the id stable?", selector: "article p" });
  await expect.poll(() => focused(app)).toBe("Comment on line 6");
  // The comment went to the main process and back, so what the pane asked for before it has been answered too.
  expect(await page.texts(panelControl(/^(Stage|Revert)/))).toEqual([]);
  await page.press("ArrowUp", "Enter");
  await page.type("Why did this go?");
  await app.screenshots("comparison");
  await page.press("Control+Enter");
  await page.see({ text: "Why did this go?", selector: "article p" });
  // Escape drops this draft. Had it been kept, it would show among the comments that are left at
  // the end.
  await page.click(line(1));
  await page.type("Never mind");
  await page.press("Escape");
  await page.gone("textarea:focus");

  app.server.reply("It is.");
  await page.click(panelControl("Send comments to Tolvan"));
  await page.see({ text: "It is." });
  const sent = app.server.requests.at(-1)?.lastText;
  expect(sent).toMatch(
    /refund\.ts:4-6\n> {3}\/\/ One key.*\n> {3}return retry.*\n>.*refund\.id.*\nIs the id stable\?\n\n/,
  );
  expect(sent).toMatch(/refund\.ts:5 \(removed lines\)\n>.*randomUUID.*\nWhy did this go\?$/);
  await page.click(panelControl("Remove comment"));
  await expect.poll(() => page.texts(".panel article p")).toEqual(["Is the id stable?"]);

  await page.click({ ...panelControl("Changed files"), selector: "button" });
  await chooseScope(/^Uncommitted/);
  // The dialog has to account for everything the turn did: the edited file is restored, the
  // created one deleted, and the command is listed by its text.
  await page.click(undoButton(0));
  await page.see({ text: "echo tested", within: DIALOG });
  await expect.poll(() => page.text(DIALOG)).toMatch(/refund\.ts\s+restored/);
  expect(await page.text(DIALOG)).toMatch(/paid-twice\.sql\s+deleted again/);
  // The focus starts on Cancel, so an Enter pressed too early undoes nothing.
  expect(await focused(app)).toBe("Cancel");
  await app.screenshots("undo");
  await page.click(inDialog("Undo this turn"));
  await page.see({ text: "No uncommitted changes." });
  expect(read("src/payments/refund.ts")).toBe(REFUND);
  // The turn created this file, so undoing means that it is gone, not that it is empty.
  expect(existsSync(join(folder, "scripts/paid-twice.sql"))).toBe(false);
  // A turn that was undone no longer counts as the last one.
  await chooseScope(/^Last turn/);
  await page.see({ text: "No turn has changed files yet." });
});

test("a comment being written outlasts its lines, and quotes them as the user saw them", async () => {
  const { app, page, write } = await openProject({ "a.txt": "one\n" });
  write({ "a.txt": "two\n" });
  await page.click(panelControl("a.txt"));
  await page.click(line(1, 1));
  await page.type("Why not");
  // Putting the old text back leaves no difference, so the commented line vanishes while its box
  // is open. The box must keep the focus, and the quote must still be "two", which the file no
  // longer holds.
  write({ "a.txt": "one\n" });
  await page.see({ text: "This file has no changes here any more." });
  await page.see(".changes-diff textarea:focus");
  await page.type(" three?");
  await page.press("Control+Enter");
  await page.see({ text: "Why not three?", selector: "article p" });
  app.server.reply("Because.");
  await page.click(panelControl("Send comments to Tolvan"));
  await page.see({ text: "Because." });
  expect(app.server.requests.at(-1)?.lastText).toContain("a.txt:1\n> two\nWhy not three?");
});

test("what was begun in the panel goes with it into its own window, and back", async () => {
  const { app, page, write, sessionId } = await openProject({ "a.txt": "one\n" });
  const side = { label: "Side task message" };
  write({ "a.txt": "two\n" });
  await page.click(panelControl("a.txt"));
  await page.click(line(1, 1));
  await page.type("Why");
  // A second pane is opened over the unfinished comment, so two drafts have to travel: one in a
  // pane that shows and one behind it.
  await app.request("panel.open", { sessionId, pane: "side-task" });
  await page.fill(side, "And how");

  const panel = await popOut(app);
  await expect.poll(() => panel.text(side)).toBe("And how");
  await panel.click(panelTab("a.txt"));
  await panel.click(".changes-diff textarea");
  await panel.press("Control+End");
  await panel.type(" not");
  // Window 0 is the main one. Closing the other brings the panel back with what was typed there.
  app.shell.windows()[1]?.close();
  await expect.poll(() => page.text(".changes-diff textarea")).toBe("Why not");
  await page.click(panelTab("Side task"));
  await expect.poll(() => page.text(side)).toBe("And how");
});

test("without a repository the turns are the record, and an undo never overwrites later work", async () => {
  const project = await openProject({ "a.txt": "one\n" }, { repository: false });
  const { app, page, turn, read, listed } = project;
  await page.see({ text: "No file changes yet." });
  await turn("First.", write("a.txt", "two\n"), write("b.txt", "new\n"));
  await turn("Second.", write("a.txt", "three\n"));
  await expect.poll(listed).toEqual(["a.txt", "b.txt"]);
  await page.see({ text: "Session edits" });
  await app.screenshot("turns");
  await page.click(panelControl("a.txt"));
  // Two turns changed this file, from one to two to three. The record joins them, so the text in
  // between does not show.
  await expect.poll(() => page.texts(".changes-diff-line > span")).toEqual(["one", "three"]);

  // The first turn wrote both files, but the second wrote a.txt again. One file that cannot be
  // restored blocks the whole undo, so b.txt is left alone as well and Close is the sole button.
  await page.click(undoButton(0));
  await page.see({ text: /^Nothing can be restored/ });
  expect(await page.text(DIALOG)).toMatch(
    /Could be restored on its own\s+b\.txt.*Can't be restored\s+a\.txt\s+a later turn/s,
  );
  expect(await page.texts(`${DIALOG} button`)).toEqual(["Close"]);
  await app.screenshot("undo-blocked");
  await page.press("Escape");

  await page.click(undoButton(1));
  await page.see(inDialog("Undo this turn"));
  // The file changes after the dialog has offered the undo and before it is confirmed. The check
  // must therefore be made again on confirming, or "mine" would be lost.
  project.write({ "a.txt": "mine\n" });
  await page.click(inDialog("Undo this turn"));
  await page.see({ text: /^a\.txt changed after this turn/ });
  expect(await page.text(DIALOG)).toMatch(/overwrite those changes\.\s+Can't be restored\s+a\.txt/);
  await app.screenshots("undo-refused");
  expect(await page.texts(`${DIALOG} button`)).toEqual(["Close"]);
  expect(await focused(app)).toBe("Close");
  expect(read("a.txt")).toBe("mine\n");
});
