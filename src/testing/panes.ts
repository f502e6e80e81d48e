// A session on screen, and the ways into its side panel.

import type { PageDriver } from "desktop-shell/testing";
import { expect } from "vitest";
import type { RunningApp } from "./open-app";
import { addSession, row } from "./sidebar";
import type { Files } from "./write-files";

export async function showProjectSession(app: RunningApp, files: Files = {}) {
  const { workspaceId, folder } = await app.addProject(files);
  const sessionId = await addSession(app, workspaceId, "Refunds");
  await app.page.click(row("Refunds"));
  await app.page.see({ text: "Done." });
  return { sessionId, folder };
}

export function inPanel(text: string | RegExp) {
  return { text, within: ".panel-body" };
}

export function panelTab(text: string | RegExp) {
  return { text, within: ".panel-strip" };
}

export async function editFile(app: RunningApp, sessionId: string, path: string, text: string): Promise<void> {
  await app.request("files.open", { sessionId, path, lines: null });
  await app.page.click(".cm-content");
  await app.page.press("Control+End");
  await app.page.insertText(text);
  await app.page.see({ label: "Not saved" });
}

/** Gives the panel's own window. */
export async function popOut(app: RunningApp): Promise<PageDriver> {
  await app.page.click({ label: "Open the panel in a new window" });
  const page = await secondWindow(app);
  await page.see(".panel");
  return page;
}

export async function secondWindow(app: RunningApp): Promise<PageDriver> {
  await expect.poll(() => app.shell.windows()).toHaveLength(2);
  const [, window] = app.shell.windows();
  if (!window) throw new Error("The second window has closed.");
  return app.driver.page(window);
}
