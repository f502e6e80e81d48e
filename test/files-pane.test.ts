// The folder's tree and its files in the side panel, as a user meets them.
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { utils, write } from "@e965/xlsx";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { findProgram, withPathLock } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { writeFiles } from "../src/testing/folders";
import { standInProgram, writeScript } from "../src/testing/git";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { editFile, inPanel, panelTab, popOut, showProjectSession } from "../src/testing/panes";
import { focused, listedSession, NOTICE, row } from "../src/testing/sidebar";

const REFUND = `import { retry } from "./retry";

/** Pays a refund out, once, however often it has to ask. */
export async function sendRefund(refund: Refund, gateway: Gateway): Promise<Payout> {
  return retry(() => gateway.refund(refund, refund.id), { attempts: 3 });
}
${Array.from({ length: 200 }, (_, index) => `export const LINE_${index + 7} = true;`).join("\n")}
`;
const UNSAVED = { label: "Not saved" };
const CONFLICT = inPanel(/^The file changed on disk/);

/**
 * Returns a poll, so nothing is checked until a matcher is called on it and awaited. Only the
 * first run of whitespace in a row becomes one space, which turns a name and its git letter into
 * `retry.ts M`.
 */
function shownTree(app: RunningApp) {
  return expect.poll(async () => (await app.page.texts("[role=treeitem]")).map((row) => row.replace(/\s+/, " ")));
}

/**
 * Joins the lines with `|`, so one string covers both their text and their number: three lines
 * read `one|two|three`. Other selectors work too, as with the marked line numbers. In a long file
 * CodeMirror draws only the lines near the view, so this suits short files.
 */
function shownLines(app: RunningApp, selector = ".cm-line") {
  return expect.poll(async () => (await app.page.texts(selector)).join("|"));
}

test("the tree is browsed and searched, follows the disk, and opens a file at its lines", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, {
    ".gitignore": "dist\n",
    "dist/out.js": "",
    "src/payments/refund.ts": REFUND,
    "src/payments/retry.ts": "",
  });
  // The link leads out of the project to a folder, and the tree must list it but show it as
  // disabled.
  symlinkSync(app.agentDir, join(folder, "away"));
  // Splits on every space, so no argument may hold one; the commit message is a single word for
  // that reason.
  const git = (line: string) => execFileSync("git", line.split(" "), { cwd: folder });
  // The commit gives git a state to compare with. Without it `retry.ts` would be a new file rather
  // than a modified one, and its `M` would not appear.
  for (const line of ["init -q", "add -A", "-c user.name=Ada -c user.email=a@b.c commit -qm Start"]) git(line);

  await page.press("Control+Shift+E");
  await page.click(inPanel("src"));
  await page.see(inPanel("payments"));
  await page.press("ArrowDown", "ArrowRight");
  await page.see(inPanel("retry.ts"));
  await page.see("[role=treeitem][data-path=away][aria-disabled]");
  writeFiles(folder, { "src/payments/retry.ts": "changed", "src/new.ts": "" });
  await shownTree(app).toEqual(expect.arrayContaining(["retry.ts M", expect.stringMatching(/^new\.ts \w$/)]));
  // Down goes from `payments` to its first file, `refund.ts`; Left on a file then moves to the
  // folder around it, so focus ends on `payments` again.
  await page.press("ArrowDown", "ArrowLeft");
  await expect.poll(() => focused(app)).toBe("payments");
  await app.screenshots("files-tree");

  // What changes inside a closed folder shows when it is opened again, with its own folders closed.
  await page.click(inPanel("src"));
  rmSync(join(folder, "src/new.ts"));
  await page.click(inPanel("src"));
  // An exact list, so it also proves the order, folders before files, and that `new.ts` has gone.
  // The link to a folder sorts among the folders.
  await shownTree(app).toEqual(["away", "dist", "src", "payments", ".gitignore"]);

  await page.press("Control+P");
  await page.type("nothing");
  await page.see(inPanel("No file names match."));
  await page.press("Escape", "Escape");
  await page.gone({ label: "Search files" });
  await page.press("Control+P");
  await page.type("re");
  // The three are `refund.ts`, `retry.ts` and `.gitignore`, which ends in "re". This also shows
  // that the earlier query is not kept, since "nothingre" would match no name.
  await expect.poll(() => page.texts(".files-result")).toHaveLength(3);
  await app.screenshot("files-search");
  // Completes the query to "retry", and Enter opens the match without a click.
  await page.type("try\n");
  await shownLines(app).toBe("changed");

  await app.request("files.open", { sessionId, path: "src/payments/refund.ts", lines: { start: 150, end: 151 } });
  const marked = ".cm-gutterElement.code-editor-marked";
  await shownLines(app, marked).toBe("150|151");
  const middle = async (target: string) => page.box(target).then(({ y, height }) => y + height / 2);
  // Two lines are marked, so neither need sit exactly in the middle of the view; 20 pixels leave
  // room for that.
  await expect.poll(async () => Math.abs((await middle(marked)) - (await middle(".cm-scroller")))).toBeLessThan(20);
  // A shift-click extends the marked range from its start, so 150 to 151 becomes 150 to 153, which
  // the mention then carries.
  await page.click({ text: "153", selector: ".cm-gutterElement" }, { modifiers: ["Shift"] });
  await page.click({ label: "@ Mention" });
  await expect.poll(() => page.text(".composer textarea")).toContain("@src/payments/refund.ts:150-153");

  const scrolled = () => page.evaluate<number>("document.querySelector('.cm-scroller').scrollTop");
  const left = (await scrolled()) - 500;
  // Guards the steps below. With less than 500 pixels to scroll back, the wheel would stop at 0,
  // where a newly made editor starts as well, and a restored position could not be told from a
  // lost one.
  expect(left).toBeGreaterThan(0);
  await page.wheel(".cm-scroller", { y: -500 });
  await expect.poll(scrolled).toBe(left);
  await page.click(panelTab("retry.ts"));
  await shownLines(app).toBe("changed");
  await page.click(panelTab("refund.ts"));
  await expect.poll(scrolled).toBe(left);

  await page.click(panelTab("Files"));
  await page.fill({ label: "Search files" }, "");
  // `payments` was left closed in the tree, so a selected `refund.ts` proves that the tree opens
  // the folders above the file being shown.
  await expect.poll(() => page.text("[role=treeitem][aria-selected=true]")).toBe("refund.ts");
});

test("edits outlast other tabs, changes on disk and failed saves, and keep the file's line breaks", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, { "docs/a.txt": "one\r\ntwo", "b.txt": "other" });
  const file = join(folder, "docs/a.txt");
  const onDisk = () => expect.poll(() => readFileSync(file, "utf8"));
  const change = (text: string) => writeFiles(folder, { "docs/a.txt": text });
  // Clicks first because the shortcuts need the editor's focus, then goes to the end, as the click
  // may land anywhere. With an empty text it only places focus and caret.
  async function append(text: string): Promise<void> {
    await page.click(".cm-content");
    await page.press("Control+End");
    await page.type(text);
  }
  await app.request("files.open", { sessionId, path: "docs/a.txt", lines: null });

  await append("!");
  await page.see(UNSAVED);
  // Taking the typed character out again clears the mark: what counts is whether the text differs
  // from the saved one, not whether anything was typed.
  await page.press("Backspace");
  await page.gone(UNSAVED);
  await page.type("\nthree");
  await app.request("files.open", { sessionId, path: "b.txt", lines: null });
  await shownLines(app).toBe("other");
  await page.click({ label: "Close a.txt" });
  // Without its tab, the tree tells of the edits.
  await page.press("Control+Shift+E");
  // The mark sits on the closest row in sight: on `docs` while it is closed, and on `a.txt` alone
  // once the folder is open.
  await page.see({ ...UNSAVED, within: "[data-path=docs]" });
  await page.click(inPanel("docs"));
  await page.see({ ...UNSAVED, within: "[data-path='docs/a.txt']" });
  await page.gone({ ...UNSAVED, within: "[data-path=docs]" });
  await app.screenshots("unsaved-tree");
  await page.click(inPanel("a.txt"));
  await shownLines(app).toBe("one|two|three");
  await append("");
  await page.press("Control+S");
  // The editor splits lines without regard to their kind, yet the line typed with a plain newline
  // is written with `\r\n` like the rest.
  await onDisk().toBe("one\r\ntwo\r\nthree");
  await page.gone(UNSAVED);
  await app.request("files.open", { sessionId, path: "b.txt", lines: null });
  await shownLines(app).toBe("other");
  await app.request("files.open", { sessionId, path: "docs/a.txt", lines: null });
  await shownLines(app).toBe("one|two|three");
  await page.click(".cm-content");
  // Undo still works after the save and after a visit to another tab. It makes the text differ
  // from the disk, and redo makes it equal again, so the mark comes and goes.
  await page.press("Control+Z");
  await page.see(UNSAVED);
  await page.press("Control+Y");
  await page.gone(UNSAVED);

  // With no unsaved edits, the editor takes the disk's text without asking.
  change("theirs");
  await shownLines(app).toBe("theirs");
  // Undo must not step back past the reload. If it did, the text seen further down would be
  // `one|two|three mine` instead of `theirs mine`.
  await page.press("Control+Z");
  await append(" mine");
  change("theirs again");
  await page.see(CONFLICT);
  // Saving during a conflict must not overwrite the disk. The reload below proves it: it brings
  // `theirs again`, where a write would have left `theirs mine`.
  await page.press("Control+S");
  await shownLines(app).toBe("theirs mine");
  await page.click(inPanel("Reload"));
  await shownLines(app).toBe("theirs again");

  await append(" mine");
  change("third");
  await page.click(inPanel("Keep my edits"));
  await page.see(".cm-content:focus");
  await page.click(inPanel("Save"));
  // After the choice to keep the edits, one save replaces `third`, with no second question.
  await onDisk().toBe("theirs again mine");
  await page.gone(UNSAVED);

  await append("!");
  rmSync(file);
  await page.see(inPanel("This file is no longer in the folder."));
  await shownLines(app).toBe("theirs again mine!");
  // The file returns with the very text that was last saved, so there is no conflict: the note
  // goes and a plain save is enough.
  change("theirs again mine");
  await page.gone(inPanel("This file is no longer in the folder."));
  await page.click(inPanel("Save"));
  await onDisk().toBe("theirs again mine!");
  await page.gone(UNSAVED);

  await append("!");
  rmSync(file);
  await page.see(inPanel("This file is no longer in the folder."));
  await app.screenshots("edits-of-deleted-file");
  await page.click({ label: "Close a.txt" });
  await page.press("Control+Shift+E");
  // The file is off the disk and its tab is closed, but the tree still lists it because it has
  // unsaved edits; otherwise there would be no way back to them.
  await page.click(inPanel("a.txt"));
  await page.see(inPanel("Save puts it back with your edits."));
  await page.press("Control+S");
  await onDisk().toBe("theirs again mine!!");
  await page.gone(UNSAVED);
  await shownLines(app).toBe("theirs again mine!!");
});

test("a save that the disk refuses or that fails keeps the edits, also where no watcher tells of changes", async () => {
  allowRefusal("files.write", "is a folder");
  allowRefusal("files.read", "is a folder");
  const app = await openApp();
  const { page } = app;
  const path = "node_modules/a/index.js";
  const { sessionId, folder } = await showProjectSession(app, { [path]: "first" });
  await app.request("files.open", { sessionId, path, lines: null });
  await page.fill(".cm-content", "mine");
  writeFiles(folder, { [path]: "second" });
  // Nothing has told the editor of `second`, so the save itself has to notice that the disk
  // differs and offer the choice.
  await page.press("Control+S");
  await page.click(inPanel("Keep my edits"));

  rmSync(join(folder, path));
  // A folder now stands where the file was, so the write cannot succeed, even after the choice to
  // keep the edits.
  mkdirSync(join(folder, path));
  await page.click(inPanel("Save"));
  // Either the read or the write may be the request that meets the folder, so the pattern accepts
  // both names.
  await expect.poll(() => page.text(NOTICE)).toMatch(/^files\.\w+ failed/);
  await page.see(UNSAVED);
  await shownLines(app).toBe("mine");
});

test("a save during a slower one is not lost, nor the text that was saved while another tab showed", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "disk", "b.txt": "other" });
  const file = join(folder, "a.txt");
  const open = (path: string) => app.request("files.open", { sessionId, path, lines: null });
  // Keeps a save waiting while `work` runs. The lock on the path must be held before Control+S,
  // hence the wait for `reached`; otherwise the save could finish first. "Saving…" confirms that
  // it is waiting. After the release, the mark goes only when the last text has been written.
  async function duringSave(work: () => Promise<void>): Promise<void> {
    const hold = createHold();
    const held = withPathLock(file, hold.wait);
    await hold.reached;
    await page.press("Control+S");
    await page.see(inPanel("Saving…"));
    await work();
    hold.release();
    await held;
    await page.gone(UNSAVED);
  }

  await editFile(app, sessionId, "a.txt", "!");
  await duringSave(async () => {
    await page.type("!");
    await page.press("Control+S");
  });
  // The first save carries `disk!` and the one asked for meanwhile `disk!!`. The mark is already
  // gone here, so a single read will do.
  expect(readFileSync(file, "utf8")).toBe("disk!!");

  await page.type("?");
  await duringSave(async () => {
    await open("b.txt");
    await shownLines(app).toBe("other");
    await open("a.txt");
    // While the save waits, the reopened tab shows no text at all, rather than `disk!!`, which is
    // still on the disk.
    await page.gone(".cm-line");
  });
  await shownLines(app).toBe("disk!!?");
  // Had the old text come back for a moment, there would be nothing to undo.
  await page.click(".cm-content");
  await page.press("Control+Z");
  await page.see(UNSAVED);
});

test("the agent's edit shows at once, with a note that leads to the change and back", async () => {
  const app = await openApp({ settings: { externalEditor: "~/bin/vim" } });
  const { page } = app;
  writeScript(app.home, "bin/vim", 'echo "editing $1"');
  const { sessionId } = await showProjectSession(app, { "src/refund.ts": REFUND });
  await app.request("session.setApprovalMode", { sessionId, mode: "auto" });
  await app.request("files.open", { sessionId, path: "src/refund.ts", lines: { start: 4, end: 6 } });
  await page.see(".code-editor-keyword");
  // Queues a tool call and a closing text for the model, then prompts. Seeing the text is not
  // enough: the session must also be idle, so that the next prompt does not meet a running turn.
  async function agentWrites(content: string, reply: string): Promise<void> {
    app.server.reply(toolCall("write", { path: "src/refund.ts", content }), reply);
    await app.request("session.prompt", { sessionId, text: "Change it", images: [] });
    await page.see({ text: reply });
    await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ state: "idle" });
  }

  await agentWrites(REFUND.replace("attempts: 3", "attempts: 5"), "Raised.");
  await page.see(inPanel(/attempts: 5/));
  await page.click(inPanel("Dismiss"));
  await page.gone(inPanel("changed"));
  await page.click({ text: "retry", selector: ".cm-line *" });
  // One unsaved character turns the agent's next write into a conflict, where the first write was
  // simply shown.
  await page.type("x");
  await agentWrites(REFUND, "Lowered.");
  await page.see(CONFLICT);
  await app.screenshots("editor-conflict");
  await page.click(inPanel("See the change"));
  await page.click(inPanel("Current file"));
  await page.see({ label: "Compare changes" });
  await page.click(inPanel("Reload"));

  await page.click(".cm-line");
  await page.press("Control+F");
  await page.type("refund\n");
  await page.see(".cm-searchMatch-selected");
  await page.click({ label: "More ways to open" });
  await page.see("[role=menu]");
  await app.screenshots("editor-search");
  // It shows for a second and a half, in which a busy machine may not look.
  const copied = page.evaluate(`((panel) => new Promise((resolve) =>
    new MutationObserver(() => panel.innerText.includes("Copied") && resolve(true)).observe(panel, {
      subtree: true,
      childList: true,
    })))(document.querySelector(".panel-body"))`);
  // The observer above was started without awaiting it, since its promise settles only after this
  // click. Awaiting it earlier would block the test for good.
  await page.click({ text: "Copy path" });
  expect(await copied).toBe(true);
  await page.click({ text: "5", selector: ".cm-gutterElement" });
  await page.click({ label: "Open in editor" });
  // Clicking line number 5 marks that line, and the editor gets it as `+5`.
  await page.see(inPanel(/editing \+5/));
  await page.waitFor(`document.activeElement.matches(".xterm textarea")`);
});

test("a popped-out panel previews what is no text, and mentions files in the session's window", async () => {
  const app = await openApp();
  const book = utils.book_new(
    utils.aoa_to_sheet([
      ["Refund", "Sum"],
      ["r-1", 12.5],
    ]),
    "May",
  );
  // A second sheet with a text of its own, so that finding "later" proves the switch.
  utils.book_append_sheet(book, utils.aoa_to_sheet([["later"]]), "June");
  const { sessionId } = await showProjectSession(app, {
    "book.xlsx": write(book, { type: "buffer", bookType: "xlsx" }),
    "letter.docx": readFileSync(join(ROOT, "src/main/files/file-service/fixtures/letter.docx")),
    "dot.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><circle cx="45" cy="45" r="40"/></svg>',
    // Each group uses the one before it ten times.
    "endless.svg": `<svg xmlns="http://www.w3.org/2000/svg"><g id="g0"><path d="M0 0h1v1"/></g>${Array.from(
      { length: 9 },
      (_, group) => `<g id="g${group + 1}">${`<use href="#g${group}"/>`.repeat(10)}</g>`,
    ).join("")}</svg>`,
    "page.pdf":
      "%PDF-1.1\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>endobj\ntrailer<</Root 1 0 R>>",
    "signs.md": ">".repeat(1_000_000),
    "long.log": "line\n".repeat(20_000),
    "latin.txt": Buffer.from("café", "latin1"),
  });
  const open = (path: string) => app.request("files.open", { sessionId, path, lines: null });
  await open("book.xlsx");
  const panel = await popOut(app);
  await panel.see(inPanel("12.5"));
  await app.screenshots("preview-sheets", panel);
  await panel.click(inPanel("June"));
  await panel.see(inPanel("later"));
  // The button is in the panel's window, but the text must arrive in the composer of the main one.
  await panel.click({ label: "@ Mention" });
  await expect.poll(() => app.page.text(".composer textarea")).toContain("@book.xlsx");

  await open("letter.docx");
  // An empty `sandbox` applies every restriction, so scripts in the converted document do not run.
  await panel.see("iframe[title='letter.docx'][sandbox=''][src^='blob:']");
  await app.screenshot("preview-document", panel);
  await open("page.pdf");
  await panel.see("iframe[title='page.pdf']");
  await app.screenshot("preview-pdf", panel);
  await open("dot.svg");
  await panel.see("iframe[title='dot.svg'][sandbox='']");
  await app.screenshot("preview-image", panel);
  await open("endless.svg");
  // Nine levels of ten uses each come to 10^9 drawn paths from a tiny file. Only the frame is
  // awaited here; the panel must still answer when the next file opens.
  await panel.see("iframe[title='endless.svg']");
  await open("signs.md");
  // A million `>` signs would be as many nested quotes in Markdown; the file has to appear as
  // lines of text.
  await panel.see(".cm-line");

  await open("long.log");
  // 20,000 lines make just 100,000 characters, a tenth of `signs.md`, which was shown straight
  // away. So size in bytes alone does not decide this.
  await panel.see(inPanel(/Too large/));
  await app.screenshot("preview-large", panel);
  await panel.click(inPanel("Show first 2,000 lines"));
  await panel.see(inPanel("Only the first lines of this file are shown."));
  await app.screenshot("preview-first-lines", panel);
  await open("latin.txt");
  // In Latin-1 the é is a single byte that is not valid UTF-8, so the pattern stops before it.
  await panel.click(inPanel(/^caf/));
  await panel.type("x\n");
  await panel.see(inPanel("read only"));
  expect(await panel.texts(UNSAVED)).toEqual([]);
});

test("unsaved edits go with the panel into its own window, and outlive that", async () => {
  const app = await openApp();
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "disk" });
  await editFile(app, sessionId, "a.txt", ", typed here");
  const panel = await popOut(app);
  await expect.poll(() => panel.texts(".cm-line")).toEqual(["disk, typed here"]);
  await panel.fill(".cm-content", "typed over there");
  await panel.click({ label: "Close a.txt" });
  // Closing the last tab closes the popped-out window. Waiting for that ensures that the next
  // request opens the file in the main window.
  await expect.poll(() => app.shell.windows()).toHaveLength(1);
  await app.request("files.open", { sessionId, path: "a.txt", lines: null });
  await shownLines(app).toBe("typed over there");
  await app.page.click(inPanel("Save"));
  await expect.poll(() => readFileSync(join(folder, "a.txt"), "utf8")).toBe("typed over there");
});

test("unsaved edits have their tab and mark again when their project comes back to the list", async () => {
  const app = await openApp();
  const { sessionId } = await showProjectSession(app, { "a.txt": "disk" });
  await editFile(app, sessionId, "a.txt", ", typed here");
  // Adds a second tab, so that the check at the end can tell what returns: the file with unsaved
  // edits does, the terminal does not.
  await app.page.click({ label: "Terminal", within: ".session-title" });
  await app.page.see(".xterm");
  await app.request("workspace.remove", { workspaceId: (await listedSession(app, sessionId))?.workspaceId ?? "" });
  await app.page.gone(row("Refunds"));
  await app.addProject();
  await app.page.click(row("Refunds"));
  // Waits for the panel to be filled, because the list of tabs below is read only once.
  await app.page.see({ label: "Not saved", within: ".panel-strip" });
  expect(await app.page.texts(".panel-tab")).toEqual(["a.txt"]);
  await shownLines(app).toBe("disk, typed here");
});

test("a link to a folder opens by itself, also one to a parent, and follows the disk", async () => {
  const app = await openApp();
  const { page } = app;
  const { folder } = await showProjectSession(app, { "lib/a.ts": "" });
  symlinkSync("lib", join(folder, "alias"));
  // A link's target counts from the link's own folder, so `..` in `lib` is the project itself and
  // the folders form a loop.
  symlinkSync("..", join(folder, "lib/root"));
  await page.press("Control+Shift+E");
  await page.click(inPanel("alias"));
  await page.click(inPanel("root"));
  // Read by depth: `alias` holds `root` and `a.ts`, `root` holds the project's `alias` and `lib`,
  // and the last `lib` is the outer one. The inner `alias` stays closed, which keeps the loop from
  // unrolling.
  await shownTree(app).toEqual(["alias", "root", "alias", "lib", "a.ts", "lib"]);
  // Written through `lib`, which is closed in the tree, yet the new file must show under `alias`.
  writeFiles(folder, { "lib/b.ts": "" });
  await shownTree(app).toEqual(["alias", "root", "alias", "lib", "a.ts", "b.ts", "lib"]);
  // Selects by path, as the inner `alias` has the same name.
  await page.click("[role=treeitem][data-path=alias]");
  await shownTree(app).toEqual(["alias", "lib"]);
});

test("what is looked at in an ignored folder follows the disk, also when the folder is made anew", async () => {
  // As in a large repository, a listing takes longer than the next word of a change.
  standInProgram("git", `case " $* " in *" status "*) sleep 1.2 ;; esac; exec ${findProgram("git")} "$@"`);
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, {
    ".gitignore": "out\n",
    "out/logs/log.txt": "old",
    "out/deep/a": "",
  });
  execFileSync("git", ["init", "-q"], { cwd: folder });
  // A folder's watch begins a moment after its first reading, so the change is made until it shows.
  function afterWriting(path: string, text: string, selector: string) {
    // Each attempt writes again before it reads, so a change made before the watch began does not
    // fail the test.
    return expect.poll(() => {
      writeFiles(folder, { [path]: text });
      return page.texts(selector);
    });
  }
  await app.request("files.open", { sessionId, path: "out/logs/log.txt", lines: null });
  await shownLines(app).toBe("old");
  await afterWriting("out/logs/log.txt", "new", ".cm-line").toEqual(["new"]);
  rmSync(join(folder, "out/logs"), { recursive: true });
  await page.gone(".cm-line");
  // Written just once, unlike above: the watch has to outlast the removal of the whole folder and
  // notice it being made again.
  writeFiles(folder, { "out/logs/log.txt": "again" });
  await shownLines(app).toBe("again");

  await page.press("Control+Shift+E");
  // `out` needs no click, since the tree has opened the folders above the file being shown.
  await page.click(inPanel("deep"));
  await page.see(inPanel("a"));
  await afterWriting("out/deep/b", "", "[role=treeitem]").toContain("b");
});

test("the editor indents as its file does, and leaves a dropped file to the message", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId, folder } = await showProjectSession(app, {
    "a.go": "func f() {\n\ta := 1",
    "note.txt": "dropped",
  });
  await app.request("files.open", { sessionId, path: "a.go", lines: null });
  await page.dropFiles(".cm-content", [join(folder, "note.txt")]);
  await page.see({ text: /^note\.txt/, within: ".composer" });
  await page.click(".cm-content");
  await page.press("Control+End", "Enter", "Tab", "b", "Control+S");
  // Enter repeats the line's one tab and the Tab key adds another, hence two before `b`. The exact
  // text also proves that the drop put nothing into the file.
  await expect.poll(() => readFileSync(join(folder, "a.go"), "utf8")).toBe("func f() {\n\ta := 1\n\t\tb");
});
