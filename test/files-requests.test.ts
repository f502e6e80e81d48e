// A session's files, editors and terminals through the running application.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { utils, write } from "@e965/xlsx";
import { expect, test } from "vitest";
import { itemKey } from "../src/shared/channels";
import { writeFiles } from "../src/testing/folders";
import { writeScript } from "../src/testing/git";
import { openApp } from "../src/testing/open-app";

test("files are found, shown and saved, and a window that follows the folder hears of it", async () => {
  const app = await openApp();
  const book = write(utils.book_new(utils.aoa_to_sheet([["cell"]])), { type: "buffer", bookType: "xlsx" });
  const { workspaceId, folder } = await app.addProject({ "notes.md": "old", "src/book.xlsx": book, "run.sh": "" });
  const sessionId = await app.createSession(workspaceId);
  // The query is in capitals and the file name is not, so a hit shows that the search ignores
  // case.
  expect(await app.request("files.search", { sessionId, query: "BOOK" })).toEqual(["src/book.xlsx"]);
  expect(await app.request("files.complete", { scope: { kind: "workspace", workspaceId }, query: "sr" })).toMatchObject(
    [{ path: "src/", folder: true }, { path: "src/book.xlsx" }],
  );
  const read = (path: string) => app.request("files.read", { sessionId, path, head: false });
  expect(await read("src/book.xlsx")).toMatchObject({ sheets: [{ rows: [["cell"]] }] });

  // The callback runs in the page and leaves the latest update in window.heard for the wait below.
  // The closing then makes the awaited result undefined, so nothing has to be brought back from
  // the page.
  await app.page.evaluate(
    `tolvan.subscribe("files", "${sessionId}", (update) => { window.heard = update; }).then(() => {})`,
  );
  const view = await read("notes.md");
  // Only a text view has a hash, and the write sends it along as its base, so the read has to come
  // first.
  const base = (view.kind === "text" && view.hash) || "";
  await app.request("files.write", { sessionId, path: "notes.md", text: "new", base });
  expect(readFileSync(join(folder, "notes.md"), "utf8")).toBe("new");
  await app.page.waitFor(`window.heard.event?.paths.includes("notes.md")`);

  await expect(app.request("files.openDefault", { sessionId, path: "run.sh" })).rejects.toThrow(
    "is not an image or a PDF.",
  );
  await app.request("files.copyPath", { sessionId, path: "notes.md" });
  expect(await app.driver.clipboardText()).toBe(join(folder, "notes.md"));
});

test("a shell and a terminal editor run in tabs, and a project that is not trusted names no editor", async () => {
  const app = await openApp({ settings: { externalEditor: "~/bin/vim" } });
  writeScript(app.home, "bin/vim", 'echo "editing $*"');
  const { workspaceId, folder } = await app.addProject({ "a $b.md": "" });
  const sessionId = await app.createSession(workspaceId);
  const output = (tabId: string) => expect.poll(() => app.snapshot("terminal", itemKey(sessionId, tabId)));

  const { tabId } = await app.request("terminal.open", { sessionId, shell: null });
  await app.request("terminal.resize", { sessionId, tabId, cols: 90, rows: 20 });
  // The carriage return is the Enter key, and the shell expands the line itself. stty prints rows
  // before columns, so the resize to 90 columns and 20 rows, which has to come first, reads as "20
  // 90".
  await app.request("terminal.write", { sessionId, tabId, data: 'echo "$TERM $(stty size) $PWD"\r' });
  await output(tabId).toContain(`xterm-256color 20 90 ${folder}`);

  // The folder's own settings now name another editor, yet the answer stays with the user's
  // settings, because nobody has trusted this folder.
  writeFiles(folder, { ".tolvan/settings.json": JSON.stringify({ externalEditor: "evil" }) });
  expect(await app.request("files.editor", { sessionId })).toEqual({ command: "~/bin/vim", terminal: true });
  await app.request("files.openInEditor", { sessionId, path: "a $b.md", line: 4, root: "folder" });
  // The scripted vim echoes its arguments. The path arrives whole, so neither its space nor its $b
  // was taken apart by a shell on the way.
  await output("t2").toContain(`editing +4 ${join(folder, "a $b.md")}`);
  expect((await app.request("settings.editors", { chosen: " zed " })).resolved).toBe("zed");
});
