// Sessions with something in them, and the sidebar's way to them.
import { expect } from "vitest";
import type { WorkspacesSnapshot } from "../shared/workspaces";
import type { RunningApp } from "./open-app";

export const ROWS = ".sidebar-session > .cut";
export const CURRENT_ROW = ".sidebar-session[aria-current] > .cut";
/** One that comes up by itself takes no answer at first. */
export const DIALOG = "dialog:not([data-fresh])";
export const NOTICE = ".frame-notice p";

/** A saved session in which every message was answered; the first one is its title. */
export async function addSession(app: RunningApp, workspaceId: string, ...messages: string[]): Promise<string> {
  const sessionId = await app.createSession(workspaceId);
  for (const [index, text] of messages.entries()) {
    app.server.reply("Done.");
    await app.request("session.prompt", { sessionId, text, images: [] });
    await expect
      .poll(() => listedSession(app, sessionId))
      .toMatchObject({ state: "idle", messageCount: 2 * (index + 1) });
  }
  return sessionId;
}

export async function listedSession(app: RunningApp, sessionId: string) {
  return (await app.snapshot<WorkspacesSnapshot>("workspaces")).sessions.find(({ id }) => id === sessionId);
}

export function row(title: string) {
  return { text: title, selector: ROWS };
}

/** A control of the open dialog. */
export function inDialog(label: string | RegExp) {
  return { label, selector: "button, input, select, textarea", within: DIALOG };
}

export async function chooseForSession(app: RunningApp, title: string, entry: string): Promise<void> {
  await app.page.click(row(title), { button: "right" });
  await app.page.click({ text: entry, within: "[role=menu]" });
}

/** The name of what has the keyboard: its label, or the first line of its words. */
export function focused(app: Pick<RunningApp, "page">): Promise<string> {
  return app.page.evaluate(`(({ ariaLabel, labels, innerText }) =>
    (ariaLabel ?? labels?.[0]?.innerText ?? innerText).trim().split("\\n")[0])(document.activeElement)`);
}
