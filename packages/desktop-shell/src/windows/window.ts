// One window: its place, its state and its end.

import { TaskQueue, within } from "@tolvan-ai/base";
import type { Channels } from "../bridge";
import { deferred } from "../deferred";
import { Emitter } from "../emitter";
import type { Engine, Helper, OpenedWindow, Session, WindowBounds, WindowState } from "../engine";
import { GoneError, logAs } from "../failures";
import type { SystemWindow, SystemWindows } from "../platform";
import type { Site } from "../serving";
import type { AppWindow, MenuItem, PageView, Point, Rect, WindowEvent, WindowOptions } from "../types";
import { atLeast, centred, corner, inset, parkingPlace, toColor, toEngine } from "./geometry";
import { ShellPage } from "./page";

/** What a window needs of the shell around it. */
export interface WindowSetting {
  readonly site: Site;
  readonly channels: Channels;
  readonly display: boolean;
  readonly system: SystemWindows | undefined;
  engine(): Promise<Engine>;
  isDark(): boolean;
  popup(window: ShellWindow, items: readonly MenuItem[], at: Point): void;
  attach(window: ShellWindow, view: PageView): void;
  detach(window: ShellWindow, view: PageView): void;
}

/** A window as the engine has it. */
export interface NativeWindow extends OpenedWindow {
  readonly engine: Engine;
  readonly helper: Helper;
}

/** The event's own state lags one step, and a drag raises many: ask once they have stopped. */
const BOUNDS_SETTLE_MS = 100;

/** How long the engine may go on naming the old state, until the window manager has given the new one. */
const STATE_MS = 1000;

/** So often, over some seconds, is a window made larger that comes back to the same size. */
const MOST_REFUSALS = 50;

/** A page that is busy, or has not loaded, does not keep its window hidden for longer. */
const DRAWING_MS = 1000;

type Events = Record<WindowEvent | "focus-asked" | "colors-changed" | "zoomed" | "lost" | "ended", undefined> & {
  attached: Session;
};

export class ShellWindow extends Emitter<Events> implements AppWindow {
  readonly page: ShellPage;
  background: string;
  /** The engine's id, once it has opened. */
  windowId: number | undefined;
  tabId: number | undefined;
  private readonly opened = deferred<NativeWindow>();
  private readonly tasks = new TaskQueue();
  private system: SystemWindow | undefined;
  private bounds: Rect;
  private state: WindowState = "normal";
  private maximized = false;
  private stateDue = 0;
  /** The size from which the window was last made larger; "" once it is large enough. */
  private tooSmall = "";
  private refusals = 0;
  private shown = false;
  private placed = false;
  private focused = false;
  private life: "open" | "closing" | "closed" = "open";
  private settling: NodeJS.Timeout | undefined;

  constructor(
    readonly options: WindowOptions,
    private readonly setting: WindowSetting,
  ) {
    super();
    this.background = options.background;
    this.bounds = { x: 0, y: 0, ...options.position, ...atLeast(options.size, options.smallest) };
    // The engine fills the screen that the window is on.
    if (options.fullScreen) this.bounds = centred(inset(options.size), options.fullScreen);
    const { site, channels } = setting;
    this.page = new ShellPage({ site, channels, bridgeScript: options.bridge, window: this });
    const stop = this.page.on("loaded", () => {
      stop();
      this.emit("ready", undefined);
    });
    // The engine remembers a site's zoom, and tells only of changes.
    this.page.on("new-document", () =>
      this.later(async ({ helper, tabId }) => this.noteZoom(await helper.call("tabs.getZoom", tabId))),
    );
    // By then the page has been given its address.
    setImmediate(() => this.open().then(this.opened.resolve, (error: unknown) => this.fail(error)));
  }

  show(): void {
    if (this.life !== "open") return;
    if (!this.shown) {
      this.shown = true;
      this.later(async (native) => {
        this.system?.list();
        if (this.setting.display) await this.growParked(native);
        await setBounds(native, toEngine(this.bounds));
        this.placed = true;
      });
      if (this.options.fullScreen) this.changeState("fullscreen");
      else if (this.maximized) this.changeState("maximized");
    }
    this.focus();
  }

  focus(): void {
    if (!this.shown || this.life !== "open") return;
    this.later(({ helper, windowId }) => helper.call("windows.update", windowId, { focused: true }));
    this.emit("focus-asked", undefined);
  }

  restore(): void {
    if (!this.shown || this.life !== "open") return;
    // A minimized window gets back the state it had before.
    this.noteState(this.state === "minimized" && this.maximized ? "maximized" : "normal");
    this.later((native) => this.askForState(native, "normal"));
  }

  maximize(): void {
    if (this.life !== "open") return;
    this.maximized = true;
    if (this.shown) this.changeState("maximized");
  }

  toggleFullScreen(): void {
    const before = this.maximized ? "maximized" : "normal";
    this.changeState(this.isFullScreen() ? before : "fullscreen");
  }

  close(): void {
    if (this.life !== "open") return;
    this.life = "closing";
    this.emit("closing", undefined);
    this.destroy();
  }

  destroy(): void {
    this.end();
  }

  setColors(background: string): void {
    if (this.life !== "open") return;
    this.background = background;
    this.system?.setBackground(background);
    this.later(async ({ session }) => this.paint(session));
    this.emit("colors-changed", undefined);
  }

  normalBounds(): Rect {
    return { ...this.bounds };
  }

  isFocused(): boolean {
    return this.focused;
  }

  isMinimized(): boolean {
    return this.state === "minimized";
  }

  isMaximized(): boolean {
    return this.maximized;
  }

  isFullScreen(): boolean {
    return this.state === "fullscreen";
  }

  isDestroyed(): boolean {
    return this.life === "closed";
  }

  popup(items: readonly MenuItem[], at: Point): void {
    if (this.life === "open") this.setting.popup(this, items, at);
  }

  attach(view: PageView): void {
    if (this.life === "open") this.setting.attach(this, view);
  }

  detach(view: PageView): void {
    this.setting.detach(this, view);
  }

  /** Runs once the window has opened and what was asked before is done. */
  whenOpen<Value>(work: (native: NativeWindow) => Promise<Value>): Promise<Value> {
    return this.tasks.run(async () => {
      const native = await this.opened.promise;
      if (this.isDestroyed()) throw new GoneError("The window has closed.");
      return work(native);
    });
  }

  later(work: (native: NativeWindow) => Promise<unknown>): void {
    this.whenOpen(work).catch(logAs("Failed to change a window"));
  }

  followTheme(): void {
    this.later(async ({ session }) => this.paint(session));
  }

  noteFocus(focused: boolean): void {
    if (this.focused === focused || this.isDestroyed()) return;
    this.focused = focused;
    this.emit(focused ? "focus" : "blur", undefined);
    this.noteBoundsChanged(); // being minimized moves nothing, but takes the focus
  }

  noteZoom(zoom: number): void {
    if (this.page.zoom === zoom) return;
    this.page.zoom = zoom;
    this.emit("zoomed", undefined);
  }

  noteBoundsChanged(): void {
    clearTimeout(this.settling);
    if (this.isDestroyed()) return;
    this.settling = setTimeout(() => this.later((native) => this.readBounds(native)), BOUNDS_SETTLE_MS);
  }

  private async open(): Promise<NativeWindow> {
    const engine = await this.setting.engine();
    if (this.isDestroyed()) throw new GoneError("The window has closed.");
    const [screen] = engine.screens;
    const middle = screen ? centred(this.bounds, screen) : this.bounds;
    if (!this.options.position && !this.options.fullScreen)
      this.bounds = { ...middle, ...atLeast(middle, this.options.smallest) };
    const url = this.page.firstAddress();
    const first = screen && this.setting.display ? corner(screen) : middle;
    this.system = this.setting.system?.expect(this.background);
    const opened = await engine.openWindow({ url, focused: false, ...toEngine(first) }, async (session) => {
      session.on("ended", () => (engine.browser.ended ? this.lose() : this.close()));
      session.on("Inspector.targetCrashed", () => this.lose());
      this.page.attach(session, url);
      this.paint(session);
      this.emit("attached", session);
      await this.park(engine, session);
    });
    this.windowId = opened.windowId;
    this.tabId = opened.tabId;
    return { ...opened, engine, helper: await engine.helper };
  }

  private async park(engine: Engine, session: Session): Promise<void> {
    const { windowId } = await engine.browser.send("Browser.getWindowForTarget", { targetId: session.target.targetId });
    const place = this.setting.display ? parkingPlace(this.bounds, engine.screens) : this.bounds;
    engine.browser.tell("Browser.setWindowBounds", { windowId, bounds: toEngine(place) });
    if (!this.setting.display) return;
    // Parked, it is flat; but what a page measures as it loads, such as a terminal's rows, must be true.
    const { width, height } = toEngine(this.bounds);
    const metrics = { width, height, deviceScaleFactor: 0, mobile: false, dontSetVisibleSize: true };
    session.tell("Emulation.setDeviceMetricsOverride", metrics);
  }

  /** Where a window has grown, the engine shows its own light ground until the page has been drawn there. */
  private async growParked(native: NativeWindow): Promise<void> {
    const { height } = this.bounds;
    await setBounds(native, toEngine({ ...parkingPlace(this.bounds, native.engine.screens), height }));
    await within(DRAWING_MS, this.page.world.call("drawn", height).catch(logAs("Failed to wait for a window")));
    native.session.tell("Emulation.clearDeviceMetricsOverride");
  }

  private paint(session: Session): void {
    const value = this.setting.isDark() ? "dark" : "light";
    session.tell("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
    session.tell("Emulation.setDefaultBackgroundColorOverride", { color: toColor(this.background) });
  }

  private changeState(windowState: WindowState): void {
    // The engine leads from one special state to another only by way of "normal".
    const detour = this.state !== "normal" && this.state !== windowState;
    this.noteState(windowState);
    this.later(async (native) => {
      if (detour) await setBounds(native, { windowState: "normal" });
      await this.askForState(native, windowState);
    });
  }

  private async askForState(native: NativeWindow, windowState: WindowState): Promise<void> {
    await setBounds(native, { windowState });
    this.stateDue = performance.now() + STATE_MS;
  }

  private noteState(state: WindowState): void {
    const wasFullScreen = this.isFullScreen();
    this.state = state;
    if (state === "normal" || state === "maximized") this.maximized = state === "maximized";
    if (wasFullScreen !== this.isFullScreen())
      this.emit(wasFullScreen ? "leave-full-screen" : "enter-full-screen", undefined);
  }

  private async readBounds(native: NativeWindow): Promise<void> {
    const believed = this.state;
    const { bounds } = await native.engine.browser.send("Browser.getWindowBounds", { windowId: native.windowId });
    if (!this.placed || this.isDestroyed() || this.state !== believed) return;
    // Only the user minimizes a window.
    const due = ![believed, "minimized"].includes(bounds.windowState);
    if (due && performance.now() < this.stateDue) {
      this.noteBoundsChanged();
      return;
    }
    this.noteState(bounds.windowState);
    if (bounds.windowState !== "normal") return;
    // The engine lets a window shrink to anything.
    const size = atLeast(bounds, this.options.smallest);
    this.bounds = { x: bounds.left, y: bounds.top, ...size };
    const fits = size.width === bounds.width && size.height === bounds.height;
    const tooSmall = fits ? "" : `${bounds.width} × ${bounds.height}`;
    this.refusals = tooSmall === this.tooSmall ? this.refusals + 1 : 0;
    this.tooSmall = tooSmall;
    // A window manager may refuse while the user still holds the edge. One that tiles always does, and is not argued
    // with for ever.
    if (!fits && this.refusals < MOST_REFUSALS) await setBounds(native, size);
  }

  private lose(): void {
    if (this.life === "open") this.emit("lost", undefined);
    this.close();
  }

  private fail(error: unknown): void {
    this.opened.reject(new GoneError("The window did not open.", { cause: error }));
    if (!this.isDestroyed()) logAs("Failed to open a window")(error);
    this.end(error);
  }

  private end(failure?: unknown): void {
    if (this.isDestroyed()) return;
    this.life = "closed";
    clearTimeout(this.settling);
    this.system?.forget();
    this.opened.promise
      .then(({ helper, windowId }) => helper.call("windows.remove", windowId))
      .catch(logAs("Failed to close a window"));
    this.emit("closed", undefined);
    this.page.end(failure);
    this.emit("ended", undefined);
  }
}

function setBounds({ engine, windowId }: NativeWindow, bounds: Partial<WindowBounds>): Promise<unknown> {
  return engine.browser.send("Browser.setWindowBounds", { windowId, bounds });
}
