// What the standard menu items do in a window.
import type { Session } from "../engine";
import type { MenuRole } from "../types";
import type { NativeWindow, ShellWindow } from "../windows";
import { openDeveloperTools } from "./developer-tools";

const EDITING: Partial<Record<MenuRole, string>> = {
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  "select-all": "selectAll",
};

const ZOOM = { step: 1.1, least: 0.5, most: 3, usual: 0 };

const openTools = new WeakMap<ShellWindow, Session>();

export function playRole(role: MenuRole, window: ShellWindow): void {
  const command = EDITING[role];
  if (command) window.later(({ session }) => edit(session, command));
  else if (role === "close-window") window.close();
  else if (role === "full-screen") window.toggleFullScreen();
  else if (role === "reload") window.later(({ session }) => session.send("Page.reload"));
  else if (role === "zoom-in") window.later((native) => zoom(native, ZOOM.step));
  else if (role === "zoom-out") window.later((native) => zoom(native, 1 / ZOOM.step));
  else if (role === "actual-size") window.later(({ helper, tabId }) => helper.call("tabs.setZoom", tabId, ZOOM.usual));
  else if (role === "developer-tools") window.later((native) => toggleTools(window, native));
}

/** As a key without a name, so that the page gets the same events as from the user's own keys. */
async function edit(session: Session, command: string): Promise<void> {
  await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Unidentified", commands: [command] });
  await session.send("Input.dispatchKeyEvent", { type: "keyUp", key: "Unidentified" });
}

async function zoom({ helper, tabId }: NativeWindow, by: number): Promise<void> {
  const factor = (await helper.call("tabs.getZoom", tabId)) * by;
  if (factor >= ZOOM.least && factor <= ZOOM.most) await helper.call("tabs.setZoom", tabId, factor);
}

async function toggleTools(window: ShellWindow, native: NativeWindow): Promise<void> {
  const open = openTools.get(window);
  if (open) return native.engine.browser.tell("Target.closeTarget", { targetId: open.target.targetId });
  const tools = await openDeveloperTools(native);
  openTools.set(window, tools);
  tools.on("ended", () => openTools.delete(window));
}
