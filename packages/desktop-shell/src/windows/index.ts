// The open windows, and which of them has the focus.
import { Emitter } from "../emitter";
import type { Engine, Helper, PausedRequest } from "../engine";
import { logAs } from "../failures";
import type { WindowOptions } from "../types";
import { ShellWindow, type WindowSetting } from "./window";

export type { NativeWindow } from "./window";
export { ShellWindow };

/** The engine says that no window has the focus between two windows, and as its last word about a new one. */
const FOCUS_SETTLE_MS = 50;

interface ListEvents {
  /** Also the shell's own. */
  created: ShellWindow;
  focused: ShellWindow;
  lost: ShellWindow;
  /** The app's last window has closed, and not by being lost. */
  emptied: undefined;
}

export class WindowList extends Emitter<ListEvents> {
  /** Oldest first. */
  readonly all = new Set<ShellWindow>();
  /** Auxiliary ones, and those that the shell opened for itself: its events leave them out. */
  private readonly own = new WeakSet<ShellWindow>();
  /** Without a display, where the shell keeps the focus itself: the one that has it comes last. */
  private focusOrder: ShellWindow[] = [];
  /** The latest wait for the focus to settle. */
  private settling: NodeJS.Timeout | undefined;

  constructor(private readonly setting: WindowSetting) {
    super();
  }

  ofApp(): ShellWindow[] {
    return [...this.all].filter((window) => !this.own.has(window));
  }

  create(options: WindowOptions, owner: "app" | "shell"): ShellWindow {
    const window = new ShellWindow(options, this.setting);
    this.all.add(window);
    if (owner === "shell") this.own.add(window);
    else window.on("focus", () => this.emit("focused", window));
    window.on("closed", () => this.all.delete(window));
    let lost = false;
    window.on("lost", () => {
      lost = true;
      if (owner === "app") this.emit("lost", window);
    });
    window.on("ended", () => {
      if (owner === "app" && !lost && this.ofApp().length === 0) this.emit("emptied", undefined);
    });
    if (this.setting.display) this.followFocusOf(window);
    else this.keepFocusOf(window);
    this.emit("created", window);
    return window;
  }

  /** False for a document that a window's page must not go to. */
  admits(request: PausedRequest): boolean {
    if (request.resourceType !== "Document") return true;
    return [...this.all].find(({ page }) => page.frameId === request.frameId)?.page.admits(request) ?? true;
  }

  async follow(engine: Engine): Promise<void> {
    const helper = await engine.helper;
    helper.on("windows.onBoundsChanged", ({ id }) => {
      for (const window of this.all) if (window.windowId === id) window.noteBoundsChanged();
    });
    helper.on("tabs.onZoomChange", ({ tabId, newZoomFactor }) => {
      for (const window of this.all) if (window.tabId === tabId) window.noteZoom(newZoomFactor);
    });
    if (this.setting.display) helper.on("windows.onFocusChanged", () => this.doubtFocus(helper));
  }

  private followFocusOf(window: ShellWindow): void {
    for (const notice of ["hello", "focus-moved"] as const)
      window.page.world.on(notice, () => window.later(async ({ helper }) => this.doubtFocus(helper)));
  }

  private doubtFocus(helper: Helper): void {
    clearTimeout(this.settling);
    const settling = setTimeout(() => {
      this.readFocus(helper)
        .then((window) => this.settling === settling && this.moveFocus(window))
        .catch(logAs("Failed to read the focus"));
    }, FOCUS_SETTLE_MS);
    this.settling = settling;
  }

  /** The engine goes on naming its last window while that is minimized or another program has the focus. */
  private async readFocus(helper: Helper): Promise<ShellWindow | undefined> {
    const id = (await helper.call("windows.getAll")).find(({ focused }) => focused)?.id;
    const named = [...this.all].find(({ windowId }) => id !== undefined && windowId === id);
    return (await named?.page.world.call("hasFocus")) ? named : undefined;
  }

  private moveFocus(to: ShellWindow | undefined): void {
    for (const window of this.all) if (window !== to) window.noteFocus(false);
    to?.noteFocus(true);
  }

  /** Without a display every page believes that it has the focus, and hears of no change. */
  private keepFocusOf(window: ShellWindow): void {
    const reorder = (...last: ShellWindow[]) => {
      this.focusOrder = [...this.focusOrder.filter((other) => other !== window), ...last];
      this.moveFocus(this.focusOrder.at(-1));
    };
    window.on("focus-asked", () => reorder(window));
    window.on("ended", () => reorder());
    window.on("focus", () => window.page.world.tell("announceFocus", true));
    window.on("blur", () => window.page.world.tell("announceFocus", false));
  }
}
