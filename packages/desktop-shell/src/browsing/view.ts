// A page view: a tab of the browse engine, streamed onto a canvas over a window's page, with the user's input going back.

import { latinKey } from "../accelerators";
import { logAs } from "../failures";
import type { ShellTexts } from "../texts";
import type { PageView, Point, Rect } from "../types";
import type { ShellWindow } from "../windows";
import type { Chord, MenuEntry, Picked, ViewLook } from "../world-messages";
import type { ClipboardPassage } from "./clipboard";
import { contextMenu } from "./context-menu";
import { UserInput } from "./input";
import type { ListEntry, Spot } from "./messages";
import type { ViewPage } from "./page";
import { SiteDialogs } from "./site-dialogs";
import { FrameStream } from "./stream";
import type { Tab, TabEvents } from "./tab";

interface ViewOptions {
  readonly clipboard: ClipboardPassage;
  pickFiles(window: ShellWindow, several: boolean): Promise<string[]>;
  texts(): ShellTexts;
}

/**
 * Groups stay in the menu as disabled items, so an item's position is also its index in the
 * entries, which is what choose() expects.
 */
function toMenuEntry(entry: ListEntry): MenuEntry {
  const item = { kind: "item", label: entry.label, keys: "", submenu: null } as const;
  return entry.kind === "group"
    ? { ...item, enabled: false }
    : { ...item, enabled: entry.enabled, checked: entry.chosen };
}

/**
 * Frames go out and input comes back through whichever window is attached. follow() receives each
 * frame from the tab, keeps it in lastFrame and has draw() send it to the window's world, whose
 * "view-input" messages go to UserInput. The page outlives its stay in a window, so bounds, notice
 * and last frame are held here, and present() can restore the picture in the next window before a
 * new frame arrives.
 */
export class ShellPageView implements PageView {
  readonly input: UserInput;
  window: ShellWindow | undefined;
  /**
   * In unzoomed pixels, with a whole-numbered size; place() and inWindow() divide by the window's
   * zoom.
   */
  bounds: Rect;
  readonly dialogs: SiteDialogs;
  private stream: FrameStream | undefined;
  /** Shown at once when the view comes back. */
  private lastFrame: { readonly jpeg: string; readonly scale: number } | undefined;
  /**
   * While this is set, a frame equal to the last one is drawn again instead of skipped, because
   * that picture never reached the canvas.
   */
  private drawingFailed = false;
  private notice = "";
  private picking = false;
  private refusingToPrint = false;
  /**
   * Filled by attach() and emptied by detach(), so that a window left behind can no longer steer
   * this view.
   */
  private stopFollowing: (() => void)[] = [];
  /** For the picker that has opened last. */
  private pick = (_picked: Picked) => {};

  constructor(
    readonly page: ViewPage,
    private readonly options: ViewOptions,
  ) {
    const { clipboard, texts } = options;
    this.bounds = { x: 0, y: 0, width: page.metrics.width, height: page.metrics.height };
    this.input = new UserInput({ page, clipboard, onChord: (chord) => this.runChord(chord) });
    this.dialogs = new SiteDialogs({ viewId: page.id, window: () => this.window, texts });
    page.on("tab-opened", (tab) => this.follow(tab));
    page.on("destroyed", () => this.window && this.detach(this.window));
    page.on("lost", (sentence) => this.setNotice(`${sentence}\n${texts().pageGoneDetail}`));
    // Dialogs are allowed again only by a commit that follows a "steering" event. A commit without
    // one clears the notice but leaves the dialogs as they were.
    let steered = false;
    page.on("steering", () => {
      steered = true;
      this.dialogs.dismiss();
    });
    page.on("committed", () => {
      if (steered) this.dialogs.allowAgain();
      steered = false;
      this.setNotice("");
    });
  }

  /**
   * A size of 800.4 by 600.6 becomes 800 by 601. The engine hears of it only when it is positive
   * and differs from the current metrics, while the box in the window is placed in any case, even
   * when it is empty.
   */
  setBounds(bounds: Rect): void {
    if (this.page.isDestroyed()) return;
    const [width, height] = [Math.round(bounds.width), Math.round(bounds.height)];
    const { metrics } = this.page;
    this.bounds = { ...bounds, width, height };
    if (width > 0 && height > 0 && (width !== metrics.width || height !== metrics.height))
      this.page.setMetrics({ width, height });
    this.place();
  }

  /**
   * A view is in one window at a time: attaching it to another detaches it from the first, and
   * attaching it to the same one again does nothing.
   */
  attach(window: ShellWindow): void {
    if (this.window === window || this.page.isDestroyed()) return;
    if (this.window) this.detach(this.window);
    this.window = window;
    const { world } = window.page;
    // Unknown until the window's first "screen" message. Until then the scale comes out as 0, and
    // followScale() leaves the metrics alone.
    let pixelRatio: number | undefined;
    const followScale = () => {
      // A pixel ratio of 2 at zoom 1.25 gives 1.6, and at zoom 1.1 it gives 1.818. Three decimals
      // keep tiny differences in the division from counting as a new scale.
      const scale = Math.round(((pixelRatio ?? 0) / window.page.zoom) * 1000) / 1000;
      if (scale > 0 && scale !== this.page.metrics.scale) this.page.setMetrics({ scale });
    };
    this.stopFollowing = [
      window.on("closed", () => this.detach(window)),
      window.on("zoomed", () => {
        followScale();
        this.present();
      }),
      world.on("hello", () => this.present()),
      world.on("picked", ({ view, picked }) => view === this.page.id && this.pick(picked)),
      world.on("view-input", ({ view, input }) => view === this.page.id && this.input.take(input, window.page.zoom)),
      world.on("screen", (screen) => {
        // The scale is set before the view counts as shown, so that the stream is not asked for
        // frames at an outdated scale.
        pixelRatio = screen.pixelRatio;
        followScale();
        this.setShown(screen.visible);
      }),
    ];
    // Comes after the listeners are in place, since the "screen" answer it leads to must find one.
    this.present();
    this.dialogs.show();
  }

  /**
   * Does nothing for a window the view has already left, so a late "closed" cannot tear it out of
   * its new one.
   */
  detach(window: ShellWindow): void {
    if (this.window !== window) return;
    // Cleared first, so nothing more is shown or drawn there; the final "removeView" therefore
    // goes through the parameter.
    this.window = undefined;
    for (const stop of this.stopFollowing.splice(0)) stop();
    this.setShown(false);
    window.page.world.tell("removeView", this.page.id);
  }

  /**
   * Before the first tab opens there is no stream yet. follow() catches up by asking wakefulness
   * whether the page is shown.
   */
  private setShown(shown: boolean): void {
    this.page.wakefulness.setShown(shown);
    this.stream?.want(shown);
  }

  /** The window's world answers with its screen, and that starts the stream. */
  private present(): void {
    this.place();
    this.show({ label: this.options.texts().webPage, notice: this.notice });
    this.draw().catch(logAs("Failed to draw a page"));
  }

  private async draw(): Promise<void> {
    if (!this.lastFrame || !this.window) return;
    const { world, zoom } = this.window.page;
    await world.drawView(this.page.id, this.lastFrame.jpeg, this.lastFrame.scale * zoom);
  }

  /**
   * A box at x 100 and 800 wide lies at 80 and is 640 wide in a window zoomed to 1.25.
   */
  private place(): void {
    const { x, y, width, height } = this.bounds;
    const zoom = this.window?.page.zoom ?? 1;
    this.show({ box: { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom } });
  }

  /** In the pixels of the window's page; never outside the view. */
  private inWindow({ x, y, from }: Spot): Point {
    // Spots from the pointer are offsets from its last known position; the others count from the
    // view's top left corner.
    const origin = from === "pointer" ? this.input.pointer : { x: 0, y: 0 };
    const { bounds } = this;
    const zoom = this.window?.page.zoom ?? 1;
    // With bounds at x 100, 800 wide, and zoom 1.25, a spot at 900 is held to 800 and ends up at
    // (100 + 800) / 1.25 = 720.
    const within = (length: number, most: number) => Math.min(Math.max(length, 0), most);
    return {
      x: (bounds.x + within(origin.x + x, bounds.width)) / zoom,
      y: (bounds.y + within(origin.y + y, bounds.height)) / zoom,
    };
  }

  /**
   * Sends only the parts of the look that it is given. Without a window the call is dropped, and
   * present() sends the box and the notice again after the next attach.
   */
  private show(look: ViewLook): void {
    this.window?.page.world.tell("showView", this.page.id, look);
  }

  private setNotice(notice: string): void {
    if (this.notice === notice) return;
    this.notice = notice;
    this.show({ notice, cursor: "default", tooltip: "" });
  }

  private follow(tab: Tab): void {
    this.dialogs.follow(tab.session);
    this.stream = new FrameStream(tab.session, async (jpeg) => {
      // The engine also sends a frame when nothing has changed, and the next letter would wait behind it.
      if (!this.drawingFailed && jpeg === this.lastFrame?.jpeg && tab.scale === this.lastFrame.scale) return;
      // Remembered before drawing, so that present() has the newest frame even if this drawing
      // fails or no window is attached.
      this.lastFrame = { jpeg, scale: tab.scale };
      this.drawingFailed = false;
      await this.draw().catch((error: unknown) => {
        this.drawingFailed = true;
        throw error;
      });
    });
    this.stream.want(this.page.wakefulness.isShown());
    tab.on("notice", (heard) => this.hear(heard));
    tab.on("files-wanted", ({ several, give }) => {
      // A file dialog needs a window and recent input from the user, and a second request is
      // ignored while one is open.
      if (!this.window || !this.input.isRecent() || this.picking) return;
      this.picking = true;
      void this.options.pickFiles(this.window, several).then((files) => {
        this.picking = false;
        // An empty choice is not passed on to the page.
        if (files.length > 0) give(files);
      });
    });
  }

  private hear({ notice, choose }: TabEvents["notice"]): void {
    const { window, page } = this;
    if (!window) return;
    const { world, zoom } = window.page;
    // The only notice that is handled without recent input, since it merely changes the cursor and
    // the tooltip.
    if (notice.kind === "hover")
      this.show({ cursor: /^[\w-]+$/.test(notice.cursor) ? notice.cursor : "", tooltip: notice.tooltip });
    // The rest opens something in the window or moves its focus, which a debugger's input must not do.
    if (!this.input.isRecent()) return;
    if (notice.kind === "chord") this.input.noteLeftAlone(notice.chord);
    else if (notice.kind === "print") void this.refuseToPrint();
    else if (notice.kind === "tab-out") world.tell("leaveView", page.id, notice.backwards);
    else if (notice.kind === "caret") {
      const { x, y } = this.inWindow(notice.at);
      // The caret is relative to the view, so the view's own origin is taken off again: with x
      // 100, zoom 1.25 and a caret at 50, 120 - 80 gives 40.
      this.show({ caret: { x: x - this.bounds.x / zoom, y: y - this.bounds.y / zoom } });
    } else if (notice.kind === "list")
      world
        .call(
          "popup",
          notice.entries.map(toMenuEntry),
          this.inWindow(notice.at),
          Math.min(notice.width, this.bounds.width) / zoom,
        )
        .then((path) => path?.[0] !== undefined && choose(path[0]))
        .catch(logAs("Failed to show a list"));
    else if (notice.kind === "picker") {
      // Replaces the choice of an earlier picker; the "picked" listener in attach() calls whatever
      // is stored here.
      this.pick = choose;
      const { width, height, ...field } = notice.field;
      const size = { width: Math.min(width, this.bounds.width) / zoom, height: height / zoom };
      world.tell("pickInView", page.id, this.inWindow(notice.at), { ...field, ...size });
    } else if (notice.kind === "menu") {
      const items = contextMenu(
        notice,
        {
          page,
          edit: (command) => this.input.take({ kind: "edit", command }, zoom),
          openLink: (address) => page.emit("new-window", { address }),
          copyText: (text) => void this.options.clipboard.system.writeText(text).catch(logAs("Failed to copy a link")),
        },
        this.options.texts(),
      );
      // On a page that shows tools, the menu opens only over an editable element or a selection.
      if (!page.showsTools || notice.editable || notice.selection) window.popup(items, this.inWindow(notice.at));
    }
  }

  /** The engine's print dialog would open where nobody sees it. */
  private async refuseToPrint(): Promise<void> {
    if (!this.window || this.refusingToPrint) return;
    this.refusingToPrint = true;
    const { noPrinting: message, noPrintingDetail: detail, ok } = this.options.texts();
    const box = { title: "", message, detail, buttons: [ok], cancel: 0 };
    await this.window.page.world.call("message", box, false).catch(logAs("Failed to show a dialog"));
    // Reached after a failed call too, because the error is caught above; otherwise one failure
    // would silence all later refusals.
    this.refusingToPrint = false;
  }

  /** A browser's own keys are for the site, not for the app around it. */
  private runChord(chord: Chord): void {
    // On a page that shows tools, the print, reload and history keys are swallowed: they neither
    // act nor reach the app.
    const { page } = this;
    const key = latinKey(chord);
    const altAlone = chord.alt && !chord.control && !chord.meta && !chord.shift;
    // Shift is not looked at, so Ctrl+Shift+R reloads as well, whereas Ctrl+Shift+P is no print
    // key and is passed on to the app.
    const reloads = key === "f5" || (key === "r" && (chord.control || chord.meta) && !chord.alt);
    const prints = key === "p" && (chord.control || chord.meta) && !chord.alt && !chord.shift;
    if (key === "f6") this.window?.page.world.tell("leaveView", page.id, chord.shift);
    else if (prints) page.showsTools || void this.refuseToPrint();
    else if (reloads) page.showsTools || page.steerForUser("reload");
    else if (altAlone && key === "arrowleft") page.showsTools || page.steerForUser("back");
    else if (altAlone && key === "arrowright") page.showsTools || page.steerForUser("forward");
    else this.window?.page.world.tell("passChord", page.id, chord);
  }
}
