// Menus, dialogs and tooltips under a real keyboard and mouse.
import { rmSync } from "node:fs";
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { addSession, chooseForSession, DIALOG, focused, NOTICE, row } from "../src/testing/sidebar";

/**
 * Presses all keys in turn and reads the name of the focused element once, after the last. What
 * had the focus in between is not checked.
 */
async function focusAfter(app: RunningApp, ...keys: string[]): Promise<string> {
  await app.page.press(...keys);
  return focused(app);
}

test("a menu takes the focus, steps over what is disabled, wraps around, finds names and gives the focus back", async () => {
  const app = await openApp();
  const { page } = app;
  const { folder } = await app.addProject();
  // With its folder gone the project has entries in its menu that cannot be used, which the arrows
  // have to step over.
  rmSync(folder, { recursive: true });
  await app.addProject({}, "other");
  await page.see({ text: "folder missing" });

  // The click puts the focus on the project's row, from which Tab leads to its menu button.
  await page.click({ text: "project", within: "nav" });
  expect(await focusAfter(app, "Tab")).toBe("Project menu for project");
  await page.see({ selector: "[role=tooltip]", text: "Project menu for project" });
  expect(await focusAfter(app, "Enter")).toBe("Pin project");
  await page.gone("[role=tooltip]");
  expect(await focusAfter(app, "ArrowUp")).toBe("Remove from list");
  // The first step wraps from the last entry to "Pin project", and two more lead to "Files".
  expect(await focusAfter(app, "ArrowDown", "ArrowDown", "ArrowDown")).toBe("Files");
  expect(await focusAfter(app, "ArrowDown")).toBe("Edit project…");
  expect(await focusAfter(app, "End")).toBe("Remove from list");
  expect(await focusAfter(app, "Home")).toBe("Pin project");
  expect(await focusAfter(app, "f")).toBe("Files");
  // Letters pressed in quick succession form one search, so "e" and "d" look for a name that
  // begins with "ed".
  expect(await focusAfter(app, "End", "e", "d")).toBe("Edit project…");
  await app.screenshots("project-menu");
  expect(await focusAfter(app, "Escape")).toBe("Project menu for project");
  await page.gone("[role=menu]");

  await page.press("Enter");
  await page.see("[role=menu]");
  await page.click({ x: 700, y: 400 });
  await page.gone("[role=menu]");

  await page.click({ text: "project", within: "nav" }, { button: "right" });
  await page.see("[role=menu]");
  // A change of the window's size closes the menu as well.
  await page.resize(1000, 700);
  await page.gone("[role=menu]");
});

test("a dialog holds the keyboard, and closes only on Escape or a press that begins outside it", async () => {
  const app = await openApp();
  const { page } = app;
  await addSession(app, (await app.addProject()).workspaceId, "Refunds");
  await page.click(row("Refunds"), { button: "right" });
  await page.click({ text: "Export…" });

  expect(await focused(app)).toBe("HTML viewer");
  expect(await focusAfter(app, "ArrowDown")).toBe("JSONL");
  expect(await focusAfter(app, "Shift+Tab")).toBe("Save as…");
  // Tab wraps from the last button to the chosen option, JSONL, and not to the first of the group.
  expect(await focusAfter(app, "Tab")).toBe("JSONL");

  // The press begins on the dialog's title and ends outside, which must leave the dialog open.
  await page.drag({ text: "Export session" }, { x: 30, y: 500 });
  await page.evaluate(`document.addEventListener("keydown", (event) => { window.heard = event.key })`);
  expect(await focusAfter(app, "Escape")).toBe("Refunds");
  // The listener sits on the document, behind the dialog. That it heard nothing shows that the
  // dialog kept the Escape to itself.
  expect(await page.evaluate("window.heard ?? null")).toBeNull();

  // The key acts on the focused row, so this also needs the focus that the closed dialog gave
  // back.
  await page.press("F2");
  await page.see(DIALOG);
  await page.click({ x: 30, y: 500 });
  await page.gone(DIALOG);
  expect(await focused(app)).toBe("Refunds");

  const { x, y } = await page.box({ label: "Search", selector: "button", within: "nav" });
  // The place is measured beforehand because the first click already opens the dialog. The second
  // then falls outside it, and may not close it again.
  await page.click({ x: x + 5, y: y + 5 }, { count: 2 });
  await page.see(DIALOG);
});

test("the page behind a dialog takes no focus, while the error notice works over it", async () => {
  const app = await openApp();
  const { page } = app;
  const sessionId = await addSession(app, (await app.addProject()).workspaceId, "Refunds");
  const hold = createHold();
  app.server.reply({ text: "Later.", hold });
  await app.request("session.prompt", { sessionId, text: "More", images: [] });
  // The run must really be under way, since deleting is refused only while it lasts.
  await hold.reached;
  allowRefusal("session.delete", "Stop the run");
  await chooseForSession(app, "Refunds", "Delete…");
  await page.click({ label: "Delete", within: DIALOG });
  await page.see(NOTICE);
  await page.gone(DIALOG);
  hold.release();

  await chooseForSession(app, "Refunds", "Export…");
  await page.evaluate(`document.querySelector("nav button").focus()`);
  // The script tried to focus a button behind the dialog, and the focus stayed where it was.
  expect(await focused(app)).toBe("HTML viewer");
  // The notice is part of the dialog's round: going back from the first option leads to its
  // button.
  expect(await focusAfter(app, "Shift+Tab")).toBe("Dismiss");
  await app.screenshots("notice-over-dialog");
  await page.press("Tab");
  await page.click({ label: "Dismiss" });
  await page.gone(NOTICE);
  expect(await focused(app)).toBe("HTML viewer");
});
