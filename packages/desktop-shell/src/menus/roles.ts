// What the standard menu items do in a window.
import { showDeveloperTools } from "../developer-tools";
import { BLANK, type Session } from "../engine";
import { edit } from "../key-events";
import type { MenuRole } from "../types";
import type { NativeWindow, ShellWindow } from "../windows";
import type { EditCommand } from "../world-messages";

const EDITING: Partial<Record<MenuRole, EditCommand>> = {
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  "select-all": "selectAll",
};

/**
 * `least` and `most` bound the stepwise zoom. `usual` goes straight to `tabs.setZoom`, where 0
 * means the default zoom and not a factor, so it is not held to those bounds.
 */
const ZOOM = { step: 1.1, least: 0.5, most: 3, usual: 0 };

/**
 * The developer tools now open for each window. An entry goes when its tools end, and the weak
 * keys do not keep a closed window in memory.
 */
const openTools = new WeakMap<ShellWindow, Session>();

export function playRole(role: MenuRole, window: ShellWindow): void {
  const command = EDITING[role];
  if (command)
    window.later(
      async ({ session }) => (await window.page.world.call("editInView", command)) || edit(session, command),
    );
  else if (role === "close-window") window.close();
  else if (role === "full-screen") window.toggleFullScreen();
  else if (role === "reload") window.later(({ session }) => session.send("Page.reload"));
  else if (role === "zoom-in") window.later((native) => zoom(native, ZOOM.step));
  else if (role === "zoom-out") window.later((native) => zoom(native, 1 / ZOOM.step));
  else if (role === "actual-size") window.later(({ helper, tabId }) => helper.call("tabs.setZoom", tabId, ZOOM.usual));
  else if (role === "developer-tools") window.later((native) => toggleTools(window, native));
}

async function zoom({ helper, tabId }: NativeWindow, by: number): Promise<void> {
  const factor = (await helper.call("tabs.getZoom", tabId)) * by;
  // A step that would pass a bound is dropped, not shortened: from 2.85, zooming in would give
  // about 3.14, so the zoom stays at 2.85.
  if (factor >= ZOOM.least && factor <= ZOOM.most) await helper.call("tabs.setZoom", tabId, factor);
}

async function toggleTools(window: ShellWindow, native: NativeWindow): Promise<void> {
  const open = openTools.get(window);
  if (open) return native.engine.browser.tell("Target.closeTarget", { targetId: open.target.targetId });
  const { engine, session: page } = native;
  const { session: tools } = await engine.openWindow({ url: BLANK, width: 1000, height: 700 }, () => {});
  // Noted before the tools have loaded, so that choosing the item again in the meantime closes
  // them.
  openTools.set(window, tools);
  // The tools close with the page that they inspect. If they end first, `stop` takes this listener
  // off the page again.
  const stop = page.on("ended", () => engine.browser.tell("Target.closeTarget", { targetId: tools.target.targetId }));
  tools.on("ended", () => {
    stop();
    openTools.delete(window);
  });
  await showDeveloperTools(engine.browser, page, tools);
}
