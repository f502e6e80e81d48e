// The app's windows: main windows, a window for one session, and popped-out side panels.
import type { AppWindow, Point, Rect, Screen, Shell, Size } from "desktop-shell";
import type { WindowCommand, WindowState } from "../../shared/window";
import { Stream } from "../base/streams";
import type { DesktopStore } from "./store";

const BAR_COLORS = { light: "#F7F7F9", dark: "#14151B" };
/** So much of a window must lie on a screen for its saved place to count. */
const VISIBLE_PIXELS = 100;
const CASCADE_PIXELS = 28;

interface WindowKind {
  readonly size: Size;
  readonly smallest: Size;
  readonly menuBar?: "shown";
}

const MAIN: WindowKind = {
  size: { width: 1440, height: 900 },
  smallest: { width: 960, height: 640 },
  menuBar: "shown",
};
const SESSION: WindowKind = {
  size: { width: 1000, height: 780 },
  smallest: { width: 640, height: 480 },
  menuBar: "shown",
};
const PANEL: WindowKind = { size: { width: 560, height: 760 }, smallest: { width: 360, height: 400 } };

function onSomeScreen(bounds: Rect, screens: readonly Pick<Screen, "workArea">[]): boolean {
  return screens.some(({ workArea: area }) => {
    const width = Math.min(bounds.x + bounds.width, area.x + area.width) - Math.max(bounds.x, area.x);
    const height = Math.min(bounds.y + bounds.height, area.y + area.height) - Math.max(bounds.y, area.y);
    return width >= VISIBLE_PIXELS && height >= VISIBLE_PIXELS;
  });
}

/** A size from a larger screen would put the message box and the close button out of reach. */
function fitsScreens({ width, height }: Size, screens: readonly Pick<Screen, "bounds">[]): boolean {
  const span = (edges: (bounds: Rect) => number[]) => {
    const all = screens.flatMap(({ bounds }) => edges(bounds));
    return Math.max(...all) - Math.min(...all);
  };
  return width <= span((one) => [one.x, one.x + one.width]) && height <= span((one) => [one.y, one.y + one.height]);
}

/** Narrower where the step would push its close button off the screens. */
function shifted({ x, y, width, height }: Rect, screens: readonly Screen[]): Rect & { maximized: boolean } {
  const right = Math.max(x + width, ...screens.map(({ workArea }) => workArea.x + workArea.width));
  const left = x + CASCADE_PIXELS;
  return { x: left, y: y + CASCADE_PIXELS, width: Math.min(width, right - left), height, maximized: false };
}

export interface WindowsOptions {
  readonly shell: Shell;
  readonly store: DesktopStore;
  /** The file of the window bridge script. */
  readonly bridge: string;
}

/** A window shows before its page listens: what it is told until then waits. */
class Commands {
  private readonly waiting: WindowCommand[] = [];
  // Only after the subscription is answered: a page drops the events from before its snapshot.
  readonly stream = new Stream<null, WindowCommand>(
    "commands",
    null,
    () => null,
    () => queueMicrotask(() => this.deliver()),
  );

  send(command: WindowCommand): void {
    this.waiting.push(command);
    this.deliver();
  }

  private deliver(): void {
    if (!this.stream.hasSubscribers()) return;
    for (const command of this.waiting.splice(0)) this.stream.publish(command);
  }
}

interface WindowStreams {
  readonly state: Stream<WindowState>;
  readonly commands: Commands;
}

export class Windows {
  private readonly streams = new Map<number, WindowStreams>();
  private readonly panels = new Map<string, AppWindow>();
  /** By its page, the window from which a panel was popped out. */
  private readonly homes = new WeakMap<AppWindow["page"], AppWindow>();
  /** Oldest first. */
  private readonly mains = new Set<AppWindow>();

  constructor(private readonly options: WindowsOptions) {
    options.shell.on("theme-changed", () => {
      for (const window of options.shell.windows()) window.setColors(this.background());
    });
  }

  /** The newest main window that is open. */
  get main(): AppWindow | null {
    return [...this.mains].at(-1) ?? null;
  }

  streamsOf(pageId: number): WindowStreams | undefined {
    return this.streams.get(pageId);
  }

  openMainWindow(fragment = ""): AppWindow {
    const { shell, store } = this.options;
    // At the very place of an open window, the new one would look as if that had lost its session.
    const saved = this.main ? shifted(this.main.normalBounds(), shell.screens()) : store.state.window;
    const window =
      saved && onSomeScreen(saved, shell.screens()) && fitsScreens(saved, shell.screens())
        ? this.createWindow({ ...MAIN, size: { width: saved.width, height: saved.height } }, fragment, {
            x: saved.x,
            y: saved.y,
          })
        : this.createWindow(MAIN, fragment);
    if (saved?.maximized) window.maximize();
    window.on("closing", () => {
      store.update((state) => ({ ...state, window: { ...window.normalBounds(), maximized: window.isMaximized() } }));
    });
    this.mains.add(window);
    window.on("closed", () => this.mains.delete(window));
    return window;
  }

  /** Another window of the same kind as this main or session window. */
  openLike(window: AppWindow): AppWindow {
    const sessionId = this.onlySession(window);
    return sessionId === null ? this.openMainWindow() : this.openSessionWindow(sessionId);
  }

  /** The session that a window without a list of sessions was opened for; null for any other window. */
  onlySession({ page }: AppWindow): string | null {
    return new URLSearchParams(page.address.split("#")[1]).get("session");
  }

  showMainWindow(command?: WindowCommand): void {
    if (this.main) this.bringForward(this.main, command);
    else this.openMainWindow(command?.kind === "settings" ? `settings=${command.page}` : "");
  }

  openSessionWindow(sessionId: string): AppWindow {
    return this.createWindow(SESSION, `session=${encodeURIComponent(sessionId)}`);
  }

  bringForward(window: AppWindow, command?: WindowCommand): void {
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
    if (command) this.sendCommand(command, window);
  }

  /** An auxiliary window takes none. */
  sendCommand(command: WindowCommand, to: AppWindow): void {
    this.streams.get(to.page.id)?.commands.send(command);
  }

  sendToAll(command: WindowCommand): void {
    for (const { commands } of this.streams.values()) commands.send(command);
  }

  panelWindow(sessionId: string): AppWindow | undefined {
    return this.panels.get(sessionId);
  }

  isPanelWindow(window: AppWindow): boolean {
    return [...this.panels.values()].includes(window);
  }

  /** To which the panel of this page goes back. */
  panelHome(page: AppWindow["page"]): AppWindow | undefined {
    return this.homes.get(page);
  }

  /** `onClosed` gets the id that the session has by then. */
  openPanelWindow(sessionId: string, from: AppWindow, onClosed: (sessionId: string) => void): void {
    const window = this.createWindow(PANEL, `panel=${encodeURIComponent(sessionId)}`);
    this.panels.set(sessionId, window);
    this.homes.set(window.page, from);
    window.on("closed", () => {
      for (const [id, panel] of this.panels) {
        if (panel !== window) continue;
        this.panels.delete(id);
        onClosed(id);
      }
    });
  }

  sessionMoved(from: string, to: string): void {
    // The session's own stream tells it too, but its view may go with the list's entry before it has heard.
    this.sendToAll({ kind: "moved", from, to });
    const window = this.panels.get(from);
    if (!window) return;
    this.panels.delete(from);
    this.panels.set(to, window);
  }

  private background(): string {
    return BAR_COLORS[this.options.shell.theme.isDark() ? "dark" : "light"];
  }

  private createWindow(kind: WindowKind, fragment: string, position?: Point): AppWindow {
    const { shell, bridge } = this.options;
    const window = shell.createWindow({
      ...kind,
      ...(position && { position }),
      title: "Tolvan",
      background: this.background(),
      bridge,
    });
    const read = () => ({ focused: window.isFocused(), fullscreen: window.isFullScreen() });
    const state = new Stream<WindowState>("window", null, read);
    this.streams.set(window.page.id, { state, commands: new Commands() });
    for (const event of ["focus", "blur", "enter-full-screen", "leave-full-screen"] as const) {
      window.on(event, () => state.publish(read()));
    }
    window.on("closed", () => this.streams.delete(window.page.id));
    const stopWaiting = window.on("ready", () => {
      stopWaiting();
      window.show();
    });
    window.page.load(`${shell.appPrefix}index.html#${fragment}`).catch((error: unknown) => {
      if (!window.isDestroyed()) console.error("Failed to load the window", error);
    });
    return window;
  }
}
