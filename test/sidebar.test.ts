// Projects and sessions in the side column, and the search across them.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import type { MessageOptions } from "desktop-shell";
import { expect, test } from "vitest";
import { BOX, inTranscript } from "../src/testing/composer";
import { allowRefusal, openApp } from "../src/testing/open-app";
import {
  addSession,
  CURRENT_ROW,
  chooseForSession,
  DIALOG,
  focused,
  listedSession,
  ROWS,
  row,
} from "../src/testing/sidebar";

const PROJECTS = ".sidebar-project-main > .cut";

test("a project is added, edited and removed", async () => {
  const app = await openApp();
  const { page } = app;
  const folder = join(app.home, "ledger");
  mkdirSync(folder);
  await page.see({ text: "No projects yet" });
  await page.click({ label: "Add project" });
  await app.driver.answer(app.window, folder);
  // The name is proposed from the last part of the folder's path, so home/ledger gives "ledger".
  await expect.poll(() => page.text({ label: "Name", within: DIALOG })).toBe("ledger");
  await app.screenshots("workspace-dialog");
  // The spaces around the name are dropped when it is saved. Without a chosen icon the project
  // gets its first letter as a capital, so "  books " ends as "books" with a B.
  await page.fill({ label: "Name", within: DIALOG }, "  books ");
  await page.press("Enter");
  await expect.poll(() => page.texts(".sidebar-project-main")).toEqual(["books"]);
  await page.see('.sidebar-project-main [data-icon="B"]');

  await page.click(PROJECTS, { button: "right" });
  await page.click({ text: "Edit project…" });
  // An icon that was chosen has to outlast the change of name: after "accounts" it is still this
  // sign and not an A.
  await page.click({ label: "✦" });
  await page.fill({ label: "Name", within: DIALOG }, "accounts");
  await page.click({ label: "Save" });
  await expect.poll(() => page.texts(".sidebar-project-main")).toEqual(["accounts"]);
  await page.see('.sidebar-project-main [data-icon="✦"]');

  await page.click(PROJECTS, { button: "right" });
  await page.click({ text: "Remove from list" });
  await page.see({ text: "No projects yet" });
});

test("a session whose project was removed and comes back opens anew, when the user wants it", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  await addSession(app, workspaceId, "Hello");
  await page.click(row("Hello"));
  await page.see(inTranscript("Done."));
  await page.click(PROJECTS, { button: "right" });
  await page.click({ text: "Remove from list" });
  // The session on show belongs to the project that was removed, so its view has to give way to
  // the start.
  await page.see({ text: "Start with an idea" });
  await page.fill(BOX, "Another idea");

  await app.addProject();
  await page.see(row("Hello"));
  // Read only after the row has come back, since that is the moment when the app could have jumped
  // to the session. The user's new draft must still be there, and the session opens when its row
  // is clicked.
  expect(await page.text(BOX)).toBe("Another idea");
  await page.click(row("Hello"));
  await page.see(inTranscript("Done."));
});

test("neither a project nor a session ends a program in a terminal unasked", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  const sessionId = await addSession(app, workspaceId, "Hello");
  const { tabId } = await app.request("terminal.open", { sessionId, shell: null });
  // The carriage return is the Enter key. The sleep keeps the shell busy for longer than the test
  // needs, and the poll after it makes sure that the program has started before anything tries to
  // end it.
  await app.request("terminal.write", { sessionId, tabId, data: "sleep 300\r" });
  await expect.poll(() => app.request("terminal.runsProgram", { sessionId, tabId })).toBe(true);

  const questions: MessageOptions[] = [];
  // Array.push returns the new length, so the first question gets 1 and is answered with its
  // cancel button, and later ones get 0, the first button. The first removal is therefore called
  // off and the second one goes through.
  app.shell.dialogs.message = async (_window, question) => (questions.push(question) === 1 ? question.cancel : 0);
  const hold = createHold();
  app.server.reply({ text: "Done.", hold });
  await app.request("session.prompt", { sessionId, text: "Go on", images: [] });
  await hold.reached;
  // While the agent is running, the removal is refused outright. A terminal's program is a softer
  // case: there the user is asked.
  await expect(app.request("workspace.remove", { workspaceId })).rejects.toThrow("Stop the runs");
  hold.release();
  // The run has to have ended before the next removal, or it would be refused again instead of
  // asking about the terminal.
  await expect.poll(async () => (await listedSession(app, sessionId))?.state).toBe("idle");

  const remove = async () => {
    await page.click(PROJECTS, { button: "right" });
    await page.click({ text: "Remove from list" });
  };
  await remove();
  // An array in toMatchObject has to have the same length, so this also shows that the question
  // was put once.
  await expect.poll(() => questions).toMatchObject([{ detail: expect.stringContaining("goes on in “Hello”") }]);

  await page.click(row("Hello"), { button: "right" });
  await page.click({ text: "Delete…" });
  await page.see({ text: /^What still runs in it ends/ });
  await app.screenshots("delete-running");
  // Leaving the dialog by Escape must not end anything; the check after it asks the shell itself
  // and not the page.
  await page.press("Escape");
  expect(await app.request("terminal.runsProgram", { sessionId, tabId })).toBe(true);

  // This is the second question, answered with button 0, so the project goes although the program
  // was still running.
  await remove();
  await page.see({ text: "No projects yet" });
});

test("a refused project keeps its dialog, with the reason and the entries", async () => {
  // The refusal is expected and has to be announced before the app starts. The picker below
  // returns a folder that was never made, which brings it about.
  allowRefusal("workspace.create", "gone does not exist");
  const app = await openApp();
  const { page } = app;
  app.shell.dialogs.pickFolder = async () => join(app.home, "gone");
  await page.click({ label: "Add project" });
  await page.fill({ label: "Name", within: DIALOG }, "mine");
  await page.click({ label: "Create" });
  await page.see({ text: /^workspace\.create failed: .*gone does not exist\.$/, within: DIALOG });
  // The dialog stays open with the typed name, so the user can pick another folder without filling
  // it in again.
  expect(await page.text({ label: "Name", within: DIALOG })).toBe("mine");
  await page.press("Escape");
  await page.gone(DIALOG);
});

test("order and folds outlast the window, and a long group shows its first eight", async () => {
  const app = await openApp();
  const { workspaceId } = await app.addProject({}, "alpha");
  await app.addProject({}, "beta");
  // Nine sessions are one more than a group shows at first, hence "Show 1 more" and nine rows
  // after the click.
  for (let count = 0; count < 9; count++) await app.createSession(workspaceId);
  await app.page.click({ text: "Show 1 more" });
  await expect.poll(() => app.page.texts(ROWS)).toHaveLength(9);
  // Before any sorting the project added last stands first. By name the order turns round, so the
  // check after the restart cannot pass by accident.
  expect(await app.page.texts(PROJECTS)).toEqual(["beta", "alpha"]);

  await app.page.click({ label: "Sort projects" });
  await app.page.click({ label: "Name", within: "[role=menu]" });
  await app.page.click({ label: "Collapse all projects" });
  await app.page.gone(ROWS);
  await app.restart();
  await expect.poll(() => app.page.texts(PROJECTS)).toEqual(["alpha", "beta"]);
  // The button offers to expand when the projects are folded, so its label tells that the folds
  // were kept too.
  await app.page.see({ label: "Expand all projects" });
});

test("the session menu pins, marks, clones and archives", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  await addSession(app, workspaceId, "Older");
  await addSession(app, workspaceId, "Newer");
  await expect.poll(() => page.texts(ROWS)).toEqual(["Newer", "Older"]);

  // Older stood below Newer, so its move to the top can only come from the pin.
  await chooseForSession(app, "Older", "Pin");
  await expect.poll(() => page.texts(ROWS)).toEqual(["Older", "Newer"]);
  // Both sessions count as unread at first. Marking one leaves the other as the only row with the
  // data-unread attribute.
  await chooseForSession(app, "Older", "Mark read");
  await expect.poll(() => page.texts(".sidebar-session[data-unread] > .cut")).toEqual(["Newer"]);
  await page.click(row("Newer"), { button: "right" });
  await app.screenshots("session-menu");
  await page.click({ text: "Clone" });
  // The clone is opened at once: it becomes a third row, brings the transcript with it and puts
  // the keyboard into the message box.
  await expect.poll(() => page.texts(ROWS)).toHaveLength(3);
  await page.see(inTranscript("Done."));
  await expect.poll(() => focused(app)).toBe("Message");

  // The clone is the current session. The click gives its row the focus, which is where Shift+F10,
  // the keyboard's way to a context menu, opens the menu.
  await page.click(CURRENT_ROW);
  await page.press("Shift+F10");
  await page.click({ text: "Archive" });
  await expect.poll(() => page.texts(ROWS)).toEqual(["Older", "Newer"]);
  // The session on show was the one archived, so no row may be marked as current afterwards.
  await page.gone(CURRENT_ROW);
});

test("a session that goes hands the keyboard to the next one, and one that showed to the message box", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  for (const title of ["One", "Two", "Three"]) await addSession(app, workspaceId, title);
  const choose = async (title: string, entry: string) => {
    // Focuses the row by script, because a click would open the session. Rows stand newest first,
    // so the index comes from that order: Two is 1 while all three are listed, and Three is still
    // 0 after Two has gone. It would not hold for One by then.
    await page.evaluate(
      `document.querySelectorAll(".sidebar-session")[${["Three", "Two", "One"].indexOf(title)}].focus()`,
    );
    await page.press("Shift+F10");
    await page.click({ text: entry, within: "[role=menu]" });
  };
  await page.click(row("Three"));
  await page.see(inTranscript("Three"));
  // Three is on show and Two is not, so archiving Two leaves the view alone and the focus goes to
  // the row below, One.
  await choose("Two", "Archive");
  await page.waitFor(
    `document.activeElement.matches(".sidebar-session") && document.activeElement.textContent.startsWith("One")`,
  );

  // Now the session on show goes. The keyboard moves to the message box and not to the row that is
  // left.
  await choose("Three", "Delete…");
  await page.see(DIALOG);
  // Tab moves on to the button that confirms, so the deletion is done without the mouse.
  await page.press("Tab", "Enter");
  await expect.poll(() => page.texts(ROWS)).toEqual(["One"]);
  await expect.poll(() => focused(app)).toBe("Message");
});

test("the palette finds sessions by their words and files by their path", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  // The second project has a file and no sessions, so its hit can come only from the path.
  const { folder } = await app.addProject({ "src/refund.ts": "" }, "empty");
  await addSession(app, workspaceId, "Checkout", "and the refund policy");
  await addSession(app, workspaceId, "Unrelated");

  await page.press("CmdOrCtrl+K");
  await page.type("refund");
  // The session is found by words of its conversation, as its title has no "refund" in it, and
  // stands before the file. The s flag lets the pattern reach across line breaks between title and
  // excerpt.
  await expect
    .poll(() => page.texts("[role=option]"))
    .toEqual([expect.stringMatching(/Checkout.*refund policy/s), expect.stringContaining("src/refund.ts")]);
  await app.screenshots("search");
  // ArrowUp has to end on the first of the two entries and, further down, two ArrowDown on the
  // second. A choice that started on the first and wrapped round would open the wrong one.
  await page.press("ArrowUp", "Enter");
  await expect.poll(() => page.texts(CURRENT_ROW)).toEqual(["Checkout"]);

  await page.press("CmdOrCtrl+K");
  await page.type("refundx");
  await page.see({ text: "Nothing found" });
  await page.press("Backspace");
  // Waits for the second entry, since the arrow keys below need both results back in the list.
  await page.see({ selector: "[role=option]", nth: 1 });
  await page.press("ArrowDown", "ArrowDown", "Enter");
  // A file that is chosen is shown in the system's file manager; the driver keeps the paths
  // instead.
  await expect.poll(() => app.driver.revealedPaths()).toEqual([join(folder, "src", "refund.ts")]);
});
