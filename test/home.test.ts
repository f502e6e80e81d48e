// The new-session page, and the message box on it.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { acceptComposed, BOX, inMenu, SUGGESTIONS } from "../src/testing/composer";
import { tempRepository } from "../src/testing/git";
import { PIXEL } from "../src/testing/host-project";
import { openApp } from "../src/testing/open-app";
import { focused, ROWS } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

const CHIPS = ".attachments li";
const FAILURE = ".message-box-failure";

test("a location is chosen in the repository; a start that fails gives the message back", async () => {
  // Both failures are provoked below: a new branch called main, and a session in a worktree called
  // taken.
  allowErrors(/^Request (workspace\.createBranch|session\.create) failed .*already exists/);
  const repository = tempRepository({ "a.txt": "one" });
  repository.git("branch", "release");
  // Git names the new branch after the folder, so "taken" is checked out here. Git does not check
  // a branch out in two places, which is why the menu shows it disabled.
  repository.git("worktree", "add", "-q", ".tolvan/worktrees/taken");
  const app = await openApp();
  const { page } = app;
  await app.request("workspace.create", { folder: repository.root, name: "ledger", icon: "L", color: "#7C3AED" });
  await page.click({ label: "Runs in: main" });
  await page.see({ text: /taken\s*in a worktree/, selector: ":disabled" });
  await app.screenshots("location");
  await page.press("ArrowDown", "Enter");
  await page.click({ label: "Runs in: release" });
  // Choosing a branch switches the repository at once, before a session exists.
  expect(repository.git("branch", "--show-current")).toBe("release");

  await page.click({ text: "New branch…" });
  await page.type("main\n");
  await page.see({ text: /already exists/, within: FAILURE });

  await page.click({ label: "Runs in: release" });
  await page.click({ text: "Existing worktree…" });
  await app.screenshot("location-worktrees");
  await page.click({ text: "Back" });
  await page.click({ text: "New worktree" });
  // A name with a slash leaves OK disabled, so the Enter typed with it does not close the dialog
  // and the field can be filled again.
  await page.type("a/b\n");
  await page.see({ label: "OK", selector: ":disabled" });
  // The dialog accepts this name although it is in use. The clash comes out only when the message
  // is sent and the session is to be created.
  await page.fill({ label: "Worktree and branch name" }, "taken");
  await app.screenshots("location-name");
  await page.press("Enter");
  await page.see({ label: "Runs in: New worktree taken" });

  await page.press("CmdOrCtrl+U");
  await app.driver.answer(app.window, join(repository.root, "a.txt"));
  await page.see(CHIPS);
  await page.type("Fix it\n");
  await page.see({ text: /^session.create failed/, within: FAILURE });
  // A failed start must cost the user nothing: the text and the attached file are both back in the
  // box.
  await expect.poll(() => page.text(BOX)).toBe("Fix it");
  await expect.poll(() => page.texts(CHIPS)).toEqual(["a.txt"]);
  await app.screenshot("start-failed");

  await page.click({ label: /^Runs in/ });
  await page.click({ text: "New worktree" });
  await page.type("fresh\n");
  app.server.reply("Done.");
  await page.click({ label: "Send" });
  // The failed start never reached the model, so the request at index 0 belongs to the second try.
  // It carries the attachment's contents after the text.
  const sent = await app.server.request(0);
  expect(sent.firstText).toContain('Fix it\n\n<file name="a.txt">\none\n</file>');
  expect(sent.system).toContain(join(".tolvan", "worktrees", "fresh"));
});

test("the box completes commands and files, folds long pastes, and refuses what cannot be sent", async () => {
  const app = await openApp({
    files: {
      ".tolvan/agent/skills/explanation/SKILL.md":
        "---\nname: explanation\ndescription: Explains a change\n---\nExplain.",
      ".tolvan/agent/prompts/review.md": "---\ndescription: Reviews a file\nargument-hint: <file>\n---\nReview $1",
    },
  });
  const { page } = app;
  const { folder } = await app.addProject({ "src/my notes.md": "", "src/refund.ts": "", "blob.bin": "\0" });
  await page.see({ label: "Workspace: project" });
  await expect.poll(() => focused(app)).toBe("Message");
  await app.screenshots("home");

  await page.type("Typed in one go");
  // One undo removes the whole text, so typing without a pause is a single step in the history.
  await page.press("CmdOrCtrl+Z");
  await expect.poll(() => page.text(BOX)).toBe("");

  await page.type("/");
  await page.see({ selector: SUGGESTIONS, nth: 3 });
  await app.screenshots("commands");
  await page.type("plan");
  // The skill, whose name only contains the word, is listed first.
  await expect
    .poll(() => page.texts(SUGGESTIONS))
    .toEqual([expect.stringMatching(/^\/skill/), expect.stringMatching(/^\/plan/)]);
  // Tab takes /plan although /skill stands above it, so the preselected entry is not simply the
  // first in the list.
  await page.press("Tab");
  await expect.poll(() => page.text(BOX)).toMatch(/^\/plan/);

  await page.fill(BOX, "see @sr");
  // Picking a folder does not finish the completion; the list goes on with what the folder holds.
  await page.click({ text: "src/", within: SUGGESTIONS });
  await page.see({ text: "src/my notes.md" });
  await app.screenshot("files");
  await page.press("Escape");
  await page.gone(SUGGESTIONS);
  // Escape closes the list only for the moment: typing further opens it again, now for "src/my".
  await page.type("my");
  await expect.poll(() => page.texts(SUGGESTIONS)).toEqual(["src/my notes.md"]);
  await page.press("Enter");
  await page.press("CmdOrCtrl+Z");
  await expect.poll(() => page.text(BOX)).toBe("see @src/my");
  await page.press("CmdOrCtrl+Shift+Z");
  await acceptComposed(app, "tui", "退款");
  await page.click({ label: "Add" });
  await page.see(inMenu("Skills"));
  await app.screenshots("plus");
  await page.click(inMenu("Skills"));
  await page.press("Enter");
  // The skill's command goes to the front of the text and the caret follows it, so "now " lands
  // between the command and "see".
  await page.type("now ");
  // The path is quoted because it contains a space; without the quotes it would seem to end at
  // "src/my".
  await expect.poll(() => page.text(BOX)).toBe('/skill:explanation now see @"src/my notes.md" 退款');

  // Ten line breaks make eleven lines, since the empty piece after the last one counts too.
  await app.request("app.copy", { text: "line\n".repeat(10) });
  await page.press("CmdOrCtrl+V");
  await page.see({ text: "Pasted text · 11 lines" });
  // As a spreadsheet copies its cells.
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "cell\\n".repeat(12));
    clipboardData.setData("text/html", "<table><tr><td>cell</table>");
    clipboardData.items.add(new File(["x"], "image.png", { type: "image/png" }));
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector("${BOX}").dispatchEvent(paste);
  }`);
  // The clipboard also held HTML and a picture, yet the plain text wins. Its twelve line breaks
  // count as 13 lines.
  await page.see({ text: "Pasted text · 13 lines" });
  // One more than a message can carry, so that the refusal below comes from the count alone.
  const images = Array.from({ length: 21 }, (_, index) => `${index}.png`);
  writeFiles(folder, Object.fromEntries(images.map((name) => [name, Buffer.from(PIXEL.data, "base64")])));
  await page.dropFiles(
    BOX,
    ["blob.bin", ...images].map((name) => join(folder, name)),
  );
  // The file holds a single NUL character, so it does not pass as text. It is turned away by
  // itself, and the images dropped with it stay attached.
  await expect.poll(() => page.text(FAILURE)).toBe("blob.bin is neither text nor a PNG, JPEG, GIF or WebP image.");
  await app.screenshots("attachments");
  await page.press("Enter");
  await page.see({ text: "A message can carry at most 20 images." });
  // The refusal comes before a session is created, so the sidebar has no row.
  expect(await page.texts(ROWS)).toEqual([]);

  app.server.reply("Done.");
  // Taking one image away leaves 20, which is still allowed, and the same message then goes out.
  await page.click({ label: "Remove 0.png" });
  await page.press("Enter");
  expect((await app.server.request(0)).messages[0]?.images).toHaveLength(20);
});

test("the approval mode is chosen for each folder, and one that is gone takes no message", async () => {
  const app = await openApp({ settings: { approvalMode: "yolo" } });
  const { page } = app;
  await app.addProject({ ".tolvan/prompts/own.md": "Mine" }, "stranger");
  const gone = await app.addProject({}, "gone");
  // The folder is deleted only after it has become a project, so the workspace remains in the list
  // and points at nothing.
  rmSync(gone.folder, { recursive: true });
  await app.addProject({}, "known");

  async function pickWorkspace(name: string): Promise<void> {
    await page.click({ label: /^Workspace: / });
    await page.type(`${name}\n`);
    await page.see({ label: `Workspace: ${name}` });
  }

  await pickWorkspace("gone");
  await page.see({ text: /no longer exists/ });
  // This is not sent, as the folder is gone, but the text stays in the box. It goes out later from
  // "known", where the model's first request contains it.
  await page.type("Hello\n");
  await page.click({ label: /^Workspace: / });
  await page.see({ text: "untrusted" });
  await app.screenshots("workspaces");
  await page.click({ label: /^Workspace: / });
  await page.gone("[role=dialog]");

  await pickWorkspace("stranger");
  // The user's setting is "yolo", but a project that is not trusted starts with Ask, and the mode
  // kept for trusted projects is disabled in its menu.
  await page.click({ label: "Approval mode: Ask" });
  await page.see({ text: /Trusted projects only/, selector: ":disabled" });
  await page.press("Escape");

  await pickWorkspace("known");
  await page.click({ label: "Approval mode: Full access" });
  await app.screenshots("approval-menu");
  // One step up from Full access is Auto-approve. Shift+Tab then turns on plan mode, which lies
  // over the chosen mode without replacing it, as the last line shows.
  await page.press("ArrowUp", "Enter", "Shift+Tab");
  await page.see({ label: "Leave plan mode" });
  app.server.reply("Done.");
  await page.press("Enter");
  await page.see({ text: "Done." });
  expect((await app.server.request(0)).firstText).toContain("Hello");
  await page.click({ label: "Leave plan mode" });
  await page.gone({ label: "Leave plan mode" });
  await page.see({ label: "Approval mode: Auto-approve" });
});

test("what is chosen for a new session holds until the sidebar asks for one in another project", async () => {
  const app = await openApp();
  const { page } = app;
  await app.addProject({}, "ledger");
  await app.addProject({}, "shop");
  async function newSessionInShop(): Promise<void> {
    await page.hover({ text: "shop", within: ".sidebar-project" });
    await page.click({ label: "New session in shop" });
  }
  await newSessionInShop();
  await page.click({ text: "scripted-1" });
  await page.type("fast\n");
  await page.click({ label: "Workspace: shop" });
  await page.type("ledger\n");
  await page.see({ label: "Workspace: ledger" });
  // The general entry keeps both earlier choices, the fast model and the ledger project.
  await page.click({ text: /^New session/, within: "nav" });
  await page.see({ text: "scripted-fast" });
  await page.see({ label: "Workspace: ledger" });
  await newSessionInShop();
  // Asking from a project's own row starts afresh: the model is back at the default as well as the
  // project.
  await page.see({ text: "scripted-1" });
  await page.click({ label: "Workspace: shop" });
  await page.type("ledger\n");
  await page.click({ text: "Settings" });
  // A visit to the settings must not lose the choice; only the project's own button, used next,
  // replaces it.
  await page.click({ text: /Back to sessions/ });
  await page.see({ label: "Workspace: ledger" });
  await newSessionInShop();
  await page.see({ label: "Workspace: shop" });
});
