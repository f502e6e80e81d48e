// Git from the Changes pane: staging, reverting, committing, pushing and pull requests, and what each failure offers.
import { chmodSync, existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { writeFileAtomicSync } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import { FILE_NAMES, openProject, panelControl } from "../src/testing/changes";
import { standInProgram, writeScript } from "../src/testing/git";
import { allowRefusal } from "../src/testing/open-app";
import { panelTab } from "../src/testing/panes";
import { DIALOG, focused, inDialog, NOTICE, row } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

/**
 * Thirty numbered lines leave room for far-apart edits. Changes at 2, 15 and 28 stay separate
 * hunks, which the tests below pick by position.
 */
const LINES = Array.from({ length: 30 }, (_, index) => `line ${index + 1}\n`).join("");
const changed = (...numbers: number[]) =>
  numbers.reduce((text, number) => text.replace(`line ${number}\n`, `changed ${number}\n`), LINES);
/**
 * Matches text inside the notes area alone, so the same words in a dialog or elsewhere on the page
 * can't satisfy a check by accident.
 */
const note = (text: string | RegExp) => ({ text, within: ".changes-notes" });

test("files and hunks are staged and reverted, and every question says what will go", async () => {
  // One revert below is meant to be refused, because the file is rewritten while its question is
  // still open. The expected refusal is named here before the app runs.
  allowRefusal("git.revert", "The file changed since the diff was shown");
  const { app, page, folder, git, read, write, comeBack, listed, chooseScope } = await openProject({
    "a.txt": LINES,
    "b.txt": "b\n",
    "gone.txt": "gone\n",
  });
  // The totals follow from this: a.txt gives +3 −3, b.txt +1 −1, gone.txt −1, and the two new
  // files +1 each, which makes +6 −5 over five files.
  write({ "a.txt": changed(2, 15, 28), "b.txt": "B\n", "new.txt": "new\n", "other.txt": "other\n" });
  rmSync(join(folder, "gone.txt"));
  await comeBack();
  await page.see({ text: "5 files · +6 −5" });
  // Saved in another program, which keeps the focus.
  write({ "other.txt": "other\nlines\n" });
  // There is no comeBack before this check, so the pane has to notice the second line of other.txt
  // by itself while its window is not the one in use.
  await page.see({ text: "5 files · +7 −5" });

  // Faster than git.
  await page.click(panelControl("Stage b.txt"));
  // The keys go out without waiting for the first staging to finish. Focus must move from b.txt to
  // gone.txt and stay there while the list is updated, or Space would toggle the wrong file.
  await page.press("ArrowDown", "Space");
  await page.see({ text: "2 files staged" });
  expect(await focused(app)).toBe("Unstage gone.txt");
  expect(git("diff", "--cached", "--name-only")).toBe("b.txt\ngone.txt");

  await page.click(panelControl("a.txt"));
  await page.click(panelControl("Revert hunk", 1));
  await page.see({ text: "Revert this hunk of a.txt?" });
  // Enter straight after the question opens must close it without reverting. The file is compared
  // in full to prove that nothing was lost.
  await page.press("Enter");
  await page.gone(DIALOG);
  expect(read("a.txt")).toBe(changed(2, 15, 28));
  await app.screenshots("hunks");
  await page.click(panelControl("Revert hunk", 1));
  await page.click(inDialog("Revert"));
  await page.gone({ text: "changed 15" });
  expect(read("a.txt")).toBe(changed(2, 28));

  await page.click(panelControl("Revert hunk"));
  write({ "a.txt": changed(2, 3, 28) });
  await page.click(inDialog("Revert"));
  await page.see({ text: /The file changed since the diff was shown/, selector: NOTICE });
  // Waiting for the new line shows that the diff has been read again. Only then is it sound to
  // pick a hunk by position.
  await page.see({ text: "changed 3" });
  await page.click({ label: "Dismiss" });
  await page.click(panelControl("Stage hunk", 1));
  await page.see({ text: /^Partly staged/ });
  // The git helper returns its output without the final newline, so the expected text is trimmed
  // to match.
  expect(git("show", ":a.txt")).toBe(changed(28).trimEnd());

  await page.click({ ...panelControl("Changed files"), selector: "button" });
  // A file with some hunks staged and others not shows a checkbox that is neither on nor off.
  await page.see(".changes-row input:indeterminate");
  await page.click(panelControl("new.txt"));
  await page.click(panelControl("Revert hunk"));
  // An untracked file has no earlier content to go back to, so reverting its only hunk removes the
  // file. The question says so, and its button reads Delete instead of Revert.
  await page.see({ text: /so reverting deletes it/ });
  await page.click(inDialog("Delete"));
  await page.see({ text: "This file has no changes here any more." });
  expect(existsSync(join(folder, "new.txt"))).toBe(false);

  await page.click({ ...panelControl("Changed files"), selector: "button" });
  await chooseScope(/^Staged/);
  // other.txt was never staged and new.txt is gone, which leaves these three. Polling allows for
  // the time the list needs to follow the scope.
  await expect.poll(listed).toEqual(["a.txt", "b.txt", "gone.txt"]);
  await page.click(panelControl("Unstage all"));
  await page.see({ text: "Nothing staged." });
  await chooseScope(/^Uncommitted/);
  await page.click(panelControl("Revert all…"));
  // The four are a.txt, b.txt, gone.txt and other.txt. The s flag lets the pattern run across line
  // breaks between the heading and the warning.
  await expect.poll(() => page.text(DIALOG)).toMatch(/Revert all 4 files\?.*New files among them are deleted/s);
  await app.screenshots("revert");
  await page.click(inDialog("Revert"));
  await page.see({ text: "No uncommitted changes." });
  // Empty porcelain output covers untracked files too: other.txt must be deleted and gone.txt
  // restored, not just the edits undone.
  expect(git("status", "--porcelain")).toBe("");

  await page.click(".changes-scope");
  await app.screenshot("scopes");
  await page.click({ label: /^One commit…/ });
  await page.click({ label: /^\w{7} Start/ });
  await expect.poll(listed).toEqual(["a.txt", "b.txt", "gone.txt"]);
  // A finished commit can be looked at but not changed, so no Stage or Revert control may appear
  // in this scope.
  expect(await page.texts(panelControl(/^(Stage|Revert)/))).toEqual([]);
});

/**
 * Stands in for gh, with files under ~/gh as its state. Each call is logged first, then refused
 * with exit code 4 if signed-out exists. Creating or merging copies a prepared answer over view,
 * which is what "pr view" prints; with no view file, that command fails. In "pr merge 482
 * --rebase" the fourth argument is the method, and another method is refused.
 */
const GH = `echo "$*" >> ~/gh/calls
test ! -e ~/gh/signed-out || { echo "To get started, please run: gh auth login" >&2; exit 4; }
case "$1 $2" in
  "pr create") cp ~/gh/created ~/gh/view ;;
  "pr view") cat ~/gh/view ;;
  "pr merge") test "$4" = --rebase && cp ~/gh/merged ~/gh/view || { echo "Squash merges are not allowed." >&2; exit 1; } ;;
esac`;

function pullRequest(state: string, tests: string): string {
  return JSON.stringify({
    number: 482,
    title: "Pay each refund once",
    url: "https://forge.example/pull/482",
    state,
    isDraft: false,
    latestReviews: [{ state: "APPROVED" }],
    statusCheckRollup: [
      { __typename: "StatusContext", context: "lint", state: "SUCCESS" },
      { __typename: "StatusContext", context: "checkout", state: tests, description: "1 of 64 failed" },
    ],
  });
}

test("a commit message, typed or drafted, outlasts Escape, a refusal and the window, but not a Cancel", async () => {
  const { app, page, folder, write, comeBack } = await openProject({ "a.txt": "a\n" });
  write({ "a.txt": "b\n" });
  await comeBack();
  await page.click(panelControl("Commit…"));
  await page.fill(inDialog("Message"), "Pay each refund once");
  await page.press("Escape");
  // Reads through app.page each time, because a restart replaces the page and the one taken from
  // openProject would be stale.
  const message = () => app.page.text(`${DIALOG} textarea`);
  // Restarts the app, finds the session again, opens its Changes pane and returns what the commit
  // dialog holds. The dialog is left open, and the steps after each call count on that.
  async function messageAfterRestart(): Promise<string> {
    await app.request("app.info", {}); // what the page has sent before has arrived
    await app.restart();
    await app.page.click(row("Refunds"));
    await app.page.see({ text: "Ready." });
    await app.page.press("Control+Shift+D");
    await app.page.click(panelControl("Commit…"));
    return message();
  }
  expect(await messageAfterRestart()).toBe("Pay each refund once");
  // Escape kept the words, but Cancel is a decision to drop them, so the next dialog starts empty.
  await app.page.click(inDialog("Cancel"));
  await app.page.click(panelControl("Commit…"));
  expect(await message()).toBe("");

  writeScript(folder, ".git/hooks/pre-commit", "exit 1");
  // Two drafts are queued. The first is spent on the commit that the hook stops; the second must
  // wait until the field is emptied and a new draft is asked for.
  app.server.reply("Drafted words", "Newer words");
  await app.page.press("Control+Enter");
  await app.page.see(note("A hook stopped the commit."));
  expect(await messageAfterRestart()).toBe("Drafted words");
  rmSync(join(folder, ".git/hooks/pre-commit"));
  // The kept draft would be used again as it stands. Emptying the field is what makes the next
  // commit ask for a new one.
  await app.page.fill(inDialog("Message"), "");
  await app.page.press("Control+Enter");
  await app.page.see(note(/^Committed \w+ · Newer words$/));
  write({ "a.txt": "c\n" });
  await app.page.click(panelControl("Commit…"));
  // A successful commit uses up its message, so the next change doesn't begin with old words.
  expect(await message()).toBe("");
});

test("a drafted commit becomes a pull request, which is mended and merged", async () => {
  allowRefusal("git.draftMessage", "answered 401");
  standInProgram("gh", GH);
  const { app, page, git, write, comeBack } = await openProject({ "src/refund.ts": "once\n" });
  writeFiles(app.home, { "gh/created": pullRequest("OPEN", "FAILURE"), "gh/merged": pullRequest("MERGED", "SUCCESS") });
  git("init", "-q", "--bare", "../remote.git");
  git("remote", "add", "origin", "../remote.git");
  // A pull request can't be opened from the default branch, so the work moves to a branch of its
  // own.
  git("switch", "-q", "-c", "refund-once");
  write({ "src/refund.ts": "only once\n", "src/retry.ts": "later\n" });
  await comeBack();

  // Only one of two changed files is staged. The remote's copy of the commit is checked later to
  // show that src/retry.ts stayed out of it.
  await page.click(panelControl("Stage src/refund.ts"));
  await page.see({ text: "1 file staged" });
  await page.click(panelControl("Commit…"));
  await page.see({ text: "⎇ refund-once → origin/refund-once" });
  await page.click(inDialog("Commit and open PR"));
  await app.screenshots("commit");
  const hold = createHold();
  // The first request for a message fails. The second is held open, so the dialog can be examined
  // while the draft is still being written.
  app.server.reply({ error: { status: 401 } }, { text: "Pay each refund once", hold });
  await page.click(`${DIALOG} [type=submit]`);
  await page.see({ text: /^Couldn't write the message/ });
  await page.see(`${DIALOG} textarea:focus`);
  await page.press("Control+Enter");
  await page.see({ text: "Writing the message…" });
  // Escape closes an idle dialog, but not one at work. It must still be there while the answer is
  // held.
  await page.press("Escape");
  await page.see(DIALOG);
  await app.screenshot("committing");
  hold.release();
  await page.see(note("Opened pull request #482"));
  await page.see(note("Pushed to origin/refund-once"));
  // Asking the bare repository itself proves that the push arrived, with the drafted subject and
  // just the staged file.
  expect(git("-C", "../remote.git", "show", "--format=%s", "--name-only", "refund-once")).toBe(
    "Pay each refund once\n\nsrc/refund.ts",
  );

  await page.see({ text: "1/2 checks" });
  await app.screenshots("pull-request");
  await page.click(panelControl("Open on GitHub"));
  await expect.poll(() => app.driver.openedAddresses()).toEqual(["https://forge.example/pull/482"]);
  // Merging is not offered while a check has failed.
  expect(await page.texts(panelControl("Merge…"))).toEqual([]);
  const mending = createHold();
  app.server.reply({ text: "Mended.", hold: mending });
  await page.click(panelControl("Ask Tolvan to fix"));
  // The request must have reached the server before its text can be read, and holding the reply
  // keeps the agent visibly at work.
  await mending.reached;
  expect(app.server.requests.at(-1)?.lastText).toContain("#482: checkout (1 of 64 failed).");
  await page.see({ label: "Stop" });
  // Running checks are asked after every half minute; the page's long waits are cut short.
  await page.evaluate("void ((wait) => (setTimeout = (work, ms) => wait(work, ms >= 30000 ? 50 : ms)))(setTimeout)");
  // The new state is in place before the agent's reply is let go, so what the page asks afterwards
  // finds the check running.
  writeFiles(app.home, { "gh/view": pullRequest("OPEN", "PENDING") });
  mending.release();
  await page.see({ text: "1/2 checks · running" });
  // The page is asking all the time now, and must not find half a file.
  writeFileAtomicSync(join(app.home, "gh/view"), pullRequest("OPEN", "SUCCESS"));
  await page.see({ text: "#482 · all checks passed · 1 approval" });

  await page.click(panelControl("Merge…"));
  await page.click(inDialog("Merge"));
  await page.see({ text: "Couldn't merge the pull request. Squash merges are not allowed." });
  await app.screenshots("merge");
  await page.click(inDialog("Rebase"));
  await page.click(inDialog("Merge"));
  await page.see({ text: "Merged" });
  expect(readFileSync(join(app.home, "gh/calls"), "utf8")).toContain("pr merge 482 --rebase");
  git("switch", "-q", "-c", "refund-later");
  rmSync(join(app.home, "gh/view"));
  await comeBack();
  await page.gone({ text: "Merged" });

  // With the computer's name in the prompt, the command could break in the middle of a word.
  writeFiles(app.home, { "gh/signed-out": "", ".bash_profile": "PS1='$ '" });
  await page.click({ label: "Close Changes" });
  await page.click({ label: "Overview", selector: "button" });
  await page.click({ label: "Commit or push…" });
  await page.see(DIALOG);
  // Typing goes to whatever has focus, so this also checks that the dialog opens with its message
  // field ready.
  await page.type("Retry later");
  await page.click(inDialog("Commit and open PR"));
  await page.click(`${DIALOG} [type=submit]`);
  // The commit is reported even though gh is signed out and the pull request can't follow. What
  // succeeded stays done, and the failure offers the sign-in command.
  await page.see(note(/^Committed \w+ · Retry later$/));
  await page.click(panelControl("Open a terminal with gh auth login"));
  await page.see({ text: /[$#]\sgh\sauth\slogin/, within: ".panel-body" });
});

test("each refusal of git leads to its way out, and the message that the user wrote survives", async () => {
  const { app, page, folder, git, write, comeBack } = await openProject({ "a.txt": "a\n" });
  // With no name or email set and useConfigOnly on, git refuses to commit instead of making up an
  // identity from the machine.
  git("config", "--remove-section", "user");
  git("config", "user.useConfigOnly", "true");
  writeScript(folder, ".git/hooks/pre-commit", "echo 'a.txt:1 lint failed'; exit 1");
  write({ "a.txt": "b\n" });
  await comeBack();
  // Types no message on purpose: it depends on the dialog still holding the words from an earlier
  // refused attempt.
  async function commitAndPush(): Promise<void> {
    await page.click(panelControl("Commit…"));
    await page.click(inDialog("Commit and push"));
    await page.click(`${DIALOG} [type=submit]`);
  }

  await page.click(panelControl("Commit…"));
  await page.type("My own words");
  await page.hover(inDialog("Commit and open PR"));
  await page.see({ text: /^You're on the default branch/, selector: "[role=tooltip]" });
  // The pane may just be reading again what was written before.
  await page.see(`${DIALOG} [type=submit]:enabled`);
  await page.press("Control+Enter");
  await page.click(panelControl("Set name and email…"));
  // The spaces around the name must be trimmed before it is saved, as the config check below
  // shows.
  await page.type(" Mara Lind ");
  await page.press("Tab");
  await page.type("mara");
  // Enter on an incomplete address must neither save nor close the form. The rest is then typed
  // into the same field.
  await page.press("Enter");
  await page.type("@ledger.example");
  await app.screenshots("identity");
  await page.press("Enter");
  await page.gone(".changes-notes");
  await expect.poll(() => focused(app)).toContain("a.txt");
  expect([git("config", "user.name"), git("config", "user.email")]).toEqual(["Mara Lind", "mara@ledger.example"]);

  await commitAndPush();
  await page.see(note("a.txt:1 lint failed"));
  await app.screenshots("hook");
  write({ "a.txt": "mended\n" });
  await comeBack();
  await page.click(panelControl("Commit…"));
  await page.see({ text: "Include 1 unstaged file" });
  expect(await page.evaluate(`document.querySelector("${DIALOG} [type=checkbox]").checked`)).toBe(true);
  // Elsewhere, as the agent does.
  git("add", "a.txt");
  // The index was changed by git directly, and the open dialog must drop its offer without being
  // reopened.
  await page.gone({ text: "Include 1 unstaged file" });
  await page.press("Escape");
  app.server.reply("Looking.");
  await page.click(panelControl("Ask Tolvan to fix"));
  await page.see({ text: "Looking." });
  expect(app.server.requests.at(-1)?.lastText).toMatch(
    /^A hook stopped the commit\.\s+a\.txt:1 lint failed\s+Find out why/,
  );
  rmSync(join(folder, ".git/hooks/pre-commit"));

  git("init", "-q", "--bare", "../remote.git");
  // The repository exists but is not yet a remote of the project. The commit therefore succeeds
  // and only the push fails, which leads to the offer to add one.
  await commitAndPush();
  await page.see(note(/^Committed \w+ · My own words$/));
  await page.click(panelControl("Add remote…"));
  await page.type("../remote.git");
  await app.screenshot("remote");
  await page.press("Enter");
  await page.see(note("Pushed to origin/main"));

  // Amending a pushed commit makes the local and remote branches differ by one commit each, so git
  // rejects an ordinary push.
  git("commit", "-q", "--amend", "-m", "Other words");
  await comeBack();
  await page.click(panelControl("Push 1 commit"));
  await page.see(note("The remote has this branch as it was before you rewrote it."));
  await page.click(panelControl("Copy the git error"));
  await expect.poll(() => app.driver.clipboardText()).toContain("rejected");

  // Starting from the parent commit gives both branches a different change to the same line of
  // a.txt, so the merge is certain to conflict. Git then exits with an error, which the helper
  // throws.
  git("switch", "-q", "-c", "side", "HEAD~");
  write({ "a.txt": "c\n" });
  git("commit", "-q", "-am", "Side");
  expect(() => git("merge", "main")).toThrow();
  await comeBack();
  await page.see({ text: "A merge is in progress. 1 file has conflicts." });
  await page.see({ text: "Commit…", selector: ":disabled" });
  await app.screenshots("conflict");
  // Staging a conflicted file is how git is told that it is settled, so the count of conflicts
  // drops to none while the merge itself stays open.
  await page.click(panelControl("Stage a.txt"));
  await page.see({ text: "A merge is in progress. No conflicts are left. Commit to finish it." });
  await page.click(panelControl("Revert all…"));
  await page.see({ text: /A merge is in progress\. .*run “git merge --abort”/, within: DIALOG });
  await app.screenshots("revert-merge");
  await page.click(inDialog("Cancel"));
  await page.click(panelControl("Commit…"));
  await expect.poll(() => page.evaluate(`document.querySelector("${DIALOG} textarea").value`)).toBe("");
});

test("the docked panel is resized, covers the conversation, and moves into a window of its own", async () => {
  const { app, page, sessionId, write, git, comeBack } = await openProject({ "a.txt": "a\n" });
  // Line lengths run from no repeats to 39 and start over every 40 lines, so in a narrow panel the
  // rows wrap to different heights. That makes returning to the same scroll place a real test.
  const long = Array.from({ length: 300 }, (_, index) => `${index} ${"wraps ".repeat(index % 40)}\n`).join("");
  write({ "a.txt": long, "src/a folder/with a name that is longer than the panel is wide.test.ts": "new\n" });
  await comeBack();
  const width = async () => Math.round((await page.box(".panel")).width);
  const edge = { label: "Resize the panel" };
  const first = await width();
  await page.drag(edge, { by: { x: 100, y: 0 } });
  // The edge is on the panel's left, so dragging it right by 100 narrows the panel by 100.
  // ArrowLeft then widens it by 16, which gives first − 84.
  await expect.poll(width).toBe(first - 100);
  await page.evaluate(`document.querySelector(".panel-edge").focus()`);
  await page.press("ArrowLeft");
  await expect.poll(() => app.snapshot("settings")).toMatchObject({ panelWidth: first - 84 });
  // This drag would leave only 16 pixels, so the width stops at its lower limit of 280.
  await page.drag(edge, { by: { x: first - 100, y: 0 } });
  await expect.poll(width).toBe(280);
  await app.screenshots("narrow");
  await page.click(panelControl("a.txt"));
  await page.see(".changes-diff-line");
  await app.screenshot("narrow-comparison");
  await page.wheel(".changes-diff", { y: 9_000 });
  // Returns the text drawn at a point 100 pixels in from the corner of the diff. Comparing it
  // before and after tells whether the same line is in view, whatever the scroll offset.
  const inSight = () =>
    page.evaluate<string>(`(({ x, y }) => document.elementFromPoint(x + 100, y + 100).textContent)(
      document.querySelector(".changes-diff").getBoundingClientRect())`);
  // One line: lines that are not drawn yet are all one.
  await expect.poll(inSight).toMatch(/^\d\d[\d+]* (wraps )*$/);
  const left = await inSight();
  await page.click(panelTab("Changes"));
  await page.gone(".changes-diff");
  await page.click(panelTab("a.txt"));
  await expect.poll(inSight).toBe(left);
  // Opens the same file under another scope. Each scope keeps its own place: unstaged starts at
  // the top, and going back to uncommitted finds the line left there.
  const compare = (kind: "unstaged" | "uncommitted") =>
    app.request("files.openComparison", { sessionId, path: "a.txt", source: { kind: "git", scope: { kind } } });
  await compare("unstaged");
  await expect.poll(() => page.evaluate("document.querySelector('.changes-diff')?.scrollTop")).toBe(0);
  await compare("uncommitted");
  await expect.poll(inSight).toBe(left);
  await page.click({ ...panelControl("Changed files"), selector: "button" });

  await page.click({ label: "Maximize the panel" });
  await page.gone({ text: "Ready." });
  await page.click({ label: "Restore the panel" });
  await page.see({ text: "Ready." });
  expect(await width()).toBe(280);

  await page.click({ label: "Open the panel in a new window" });
  await page.gone(".panel");
  await expect.poll(() => app.shell.windows()).toHaveLength(2);
  // The window opened last is the panel's. The fallback only satisfies the type, since two windows
  // have just been counted.
  const window = app.shell.windows().at(-1) ?? app.window;
  const panel = app.driver.page(window);
  await panel.click(panelControl("Stage all"));
  await panel.see({ text: "2 files staged" });
  expect(git("diff", "--name-only")).toBe("");
  await app.screenshot("popped-out", panel);
  // Closing the panel's window must bring the panel back into the main one, still listing both
  // files.
  window.close();
  await expect.poll(() => page.texts(FILE_NAMES)).toHaveLength(2);
});

test("of very many files the first thousand are listed, all are staged, and the list keeps its place", async () => {
  const { page, write, git, comeBack } = await openProject({ "a.txt": "a\n" });
  // The names run from 1000.txt to 2009.txt, which is 1010 files, ten more than the list shows.
  write(Object.fromEntries(Array.from({ length: 1010 }, (_, index) => [`${1000 + index}.txt`, "new\n"])));
  await comeBack();
  await page.see({ text: "10 more files not listed", selector: "p" });
  await page.click({ selector: FILE_NAMES, nth: 500 });
  await page.click({ ...panelControl("Changed files"), selector: "button" });
  // Coming back from a file far down the list must leave its row in sight, so its top has to lie
  // between the top and bottom of the list.
  const [list, visited] = [await page.box(".changes-files"), await page.box({ selector: FILE_NAMES, nth: 500 })];
  expect(visited.y).toBeGreaterThan(list.y);
  expect(visited.y).toBeLessThan(list.y + list.height);

  // The pattern takes 1000.txt to 1999.txt and leaves the ten from 2000.txt on. Stage all must
  // then reach files beyond the thousand listed.
  git("add", "1*.txt");
  await comeBack();
  await page.see({ text: "1000 files staged", selector: "p" });
  await page.click({ text: "Stage all", selector: "button" });
  await page.click(panelControl("Commit…"));
  await page.see(DIALOG);
  await page.gone({ text: /^Include \d+ unstaged/ });
  await page.press("Escape");
  await page.see({ text: "1010 files staged", selector: "p" });
});

test("a file that git stopped tracking leaves no row behind, and a changed mode alone is said in words", async () => {
  const { app, page, folder, git, comeBack, listed } = await openProject({ "b.txt": "b\n", "run.sh": "true\n" });
  // Removing b.txt from the index alone leaves it on disk, so it counts twice: as a staged
  // deletion and as an untracked file. That is why its name is listed two times.
  git("rm", "--cached", "b.txt");
  chmodSync(join(folder, "run.sh"), 0o755);
  await comeBack();
  await expect.poll(listed).toEqual(["b.txt", "run.sh", "b.txt"]);
  // Adding it back unchanged makes the index match the last commit again, so both rows must go and
  // only the changed mode remains.
  git("add", "b.txt");
  await comeBack();
  await expect.poll(listed).toEqual(["run.sh"]);
  await page.click(panelControl("run.sh"));
  await page.see({ text: /^No lines changed/ });
  await app.screenshots("mode-only");
});
