// The shell: wires its parts, and keeps the app's life from the lock to the end.
import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import manifest from "../package.json" with { type: "json" };
import { Channels } from "./bridge";
import { Browsing } from "./browsing";
import { Desktop } from "./desktop";
import { ShellDialogs } from "./dialogs";
import { Emitter } from "./emitter";
import { browserFolder, EngineKeeper, type PausedRequest, type Session } from "./engine";
import { logAs } from "./failures";
import { HiddenPage } from "./hidden-page";
import { isLocked, lockName, takeLock } from "./lock";
import { Menus } from "./menus";
import { currentPlatform, type Platform } from "./platform";
import { Site } from "./serving";
import { DEFAULT_TEXTS, type ShellTexts } from "./texts";
import { ShellTheme } from "./theme";
import type * as Public from "./types";
import { FeedClient } from "./updates";
import { type ShellWindow, WindowList } from "./windows";

/** One Ctrl+C comes twice where npm hands it on to a program that the terminal has told already. */
const ECHO_MS = 500;
/** Whoever presses it again within this time wants the end at once. Later it is a new wish, and is asked about anew. */
const IMPATIENCE_MS = 10_000;

/**
 * The backdrop of the windows that `openOwnWindow` creates; the theme at the moment of opening
 * picks the shade.
 */
const OWN_BACKGROUND = { light: "#FFFFFF", dark: "#1B1D25" };

/**
 * Reads the flag in both spellings. The joined form wins over the separate one, and the last
 * joined one counts: `--user-data-dir=a --user-data-dir=b` gives `b`, resolved against the working
 * directory. An empty value, or a flag with nothing after it, counts as not given, so the caller
 * falls back to its default.
 */
function dataFolderArgument(given: readonly string[]): string | undefined {
  const flag = "--user-data-dir";
  const joined = given.findLast((part) => part.startsWith(`${flag}=`))?.slice(flag.length + 1);
  const folder = joined ?? (given.includes(flag) ? given[given.indexOf(flag) + 1] : undefined);
  return folder ? resolve(folder) : undefined;
}

/**
 * Owns one data folder, the lock on it and the engines that draw from it. The constructor only
 * wires the parts and hands them functions wherever a value may change later or does not exist
 * yet. An orderly end goes through `quit`, which asks listeners and waits for the engines; `exit`
 * asks nobody and waits for nothing.
 */
export class DesktopShell extends Emitter<Public.ShellEvents> implements Public.Shell {
  readonly facts: Public.Facts;
  readonly appPrefix: string;
  readonly bridge = new Channels();
  /**
   * Field initialisers run before the constructor's body, when `engines` and `windowList` are
   * still unset. The arrows here and in the next field put off reading them until the first call.
   */
  readonly theme = new ShellTheme(() => this.followTheme());
  readonly clipboard = new HiddenPage(() => this.engines.get());
  readonly dialogs: ShellDialogs;
  readonly desktop: Desktop;
  readonly loginItem: Public.LoginItem | null;
  readonly engines: EngineKeeper;
  readonly windowList: WindowList;
  readonly menus: Menus;
  readonly browsing: Browsing;
  /** What asks, or asked last, before this shell has its data folder. */
  asking: DesktopShell | undefined;
  private readonly platform: Platform;
  private readonly site: Site;
  /**
   * May change until the lock is asked for or the engine started. The closures in the constructor
   * read it at each call, so a folder that is set after construction still counts.
   */
  private folderOfData: string;
  private words: ShellTexts = DEFAULT_TEXTS;
  private lastPointer: Public.Point = { x: 0, y: 0 };
  /**
   * Keeps the promise and not its outcome, so that overlapping calls share one attempt. That it is
   * set at all also marks the data folder as fixed.
   */
  private lock: Promise<boolean> | undefined;
  /**
   * Stays undefined when the lock went to somebody else, which is how `lockDataFolder` and
   * `isTaken` tell whether this shell holds it.
   */
  private releaseLock: (() => void) | undefined;
  private starting: Promise<void> | undefined;
  /**
   * Set by the "started" listener when there is a display, and awaited by `ready`.
   */
  private lookKnown: Promise<void> | undefined;
  private updates: FeedClient | undefined;
  /**
   * `quit` moves it to "quitting" and on to "ending", or back to "running" when a listener
   * cancels. `exit` sets "ended" from any other state, and nothing leads back from there.
   */
  private life: "running" | "quitting" | "ending" | "ended" = "running";
  /** A quit has closed the windows, and none has opened since: what holds it only delays the end. */
  private leaving = false;
  /** The system is shutting down, or ends this process: it waits for no answer, and then kills what is left. */
  private terminated = false;

  constructor(private readonly options: Public.ShellOptions) {
    super();
    const { name, title, appId, icon, installed, version, appFolder, resourcesFolder } = options;
    const environment = options.environment ?? process.env;
    // The program and, if there is one, the script that it runs. `slice(1, 2)` gives an empty list
    // where the arguments hold the program alone, so no undefined gets into the command.
    const command = [process.execPath, ...process.argv.slice(1, 2)];
    const platform = currentPlatform({ name, title, appId, environment, command });
    const display = options.display !== "none" && platform.hasDisplay;
    const launch = () => ({
      programs: platform.browsers(),
      title,
      icon,
      environment,
      // After a quit has closed the windows, an activation is dropped, so the app is not prompted
      // to open one while the shell is ending.
      onActivated: () => this.leaving || this.emit("activated", undefined),
    });
    // Joins the path at each call, so the engine's and the browser's profiles follow a data folder
    // that was set after construction.
    const browserFolderOf = (part: string) =>
      browserFolder(join(this.folderOfData, part), name, { programs: platform.browsers(), environment });
    const engines = new EngineKeeper(() => ({
      ...launch(),
      profile: browserFolderOf("engine"),
      display,
      lean: options.lean ?? false,
      // The engine compiles each value that it is sent, and that cache would keep the text of every message to a page.
      flags: ["--js-flags=--no-compilation-cache"],
      // A stranger's page in a frame takes the keyboard only when the user gives it, and its loop stops no other frame.
      features: ["BlockingFocusWithoutUserActivation", "IsolateSandboxedIframes:grouping/per-document"],
      onRequest: (request, browser) => this.route(request, browser),
    }));
    const engine = () => engines.get();
    const texts = () => this.words;

    this.platform = platform;
    this.engines = engines;
    this.facts = {
      platform: process.platform,
      installed,
      version,
      appFolder,
      resourcesFolder,
      display,
      shell: `${manifest.name}/${manifest.version}`,
      // A getter, since no engine runs yet when the facts are put together. `||` lets the fallback
      // stand in for an empty product name as well.
      get engine() {
        return engines.latest?.product || "Chromium/unknown";
      },
    };
    // The command line goes before the default below the platform's "appData" folder. `askFirst`
    // relies on this: it passes arguments of its own to place its second shell elsewhere.
    this.folderOfData = dataFolderArgument(options.arguments ?? process.argv) ?? join(platform.folder("appData"), name);
    this.loginItem = installed ? platform.loginItem : null;
    this.site = new Site(options);
    this.appPrefix = this.site.appPrefix;
    this.menus = new Menus({ platform, installed, quit: () => this.quit() });
    this.dialogs = new ShellDialogs({ platform, title, texts, openWindow: (...wish) => this.openOwnWindow(...wish) });
    this.desktop = new Desktop({
      platform,
      display,
      icon,
      engine,
      texts,
      hiddenPage: this.clipboard,
      run: (item) => this.menus.run(item, this.focusedWindow()),
    });
    // Takes `site`, `dialogs` and `clipboard` as values, so these must exist by now. The theme and
    // the focused window come as functions, because they change while the app runs.
    this.browsing = new Browsing({
      site: this.site,
      dialogs: this.dialogs,
      clipboard: this.clipboard,
      launch,
      folder: () => browserFolderOf("browser"),
      appEngine: engine,
      isDark: () => this.theme.isDark(),
      focusedWindow: () => this.focusedWindow(),
      texts,
    });
    this.windowList = new WindowList({
      site: this.site,
      channels: this.bridge,
      display,
      system: display ? platform.watchWindows?.() : undefined,
      engine,
      isDark: () => this.theme.isDark(),
      popup: (window, items, at) => this.menus.popup(window, items, at),
      attach: (window, view) => this.browsing.viewOf(view).attach(window),
      detach: (window, view) => this.browsing.viewOf(view).detach(window),
    });
    // Subscribes before the constructor returns, and so before a caller can start the engine
    // through `ready`: its first "started" must be heard for `lookKnown` to be set.
    this.followEngines();
    this.followWindows();
    // A shell with an `end` of its own, such as the one in `askFirst`, does not decide over the
    // process. It leaves the signals alone, or one Ctrl+C would be handled by two shells.
    if (!options.end) this.followSignals();
  }

  get notifications(): Public.Notifications {
    return this.desktop;
  }

  get dataFolder(): string {
    return this.folderOfData;
  }

  /**
   * Even a lock attempt that ended in `false` fixes the folder, because the promise of that
   * attempt is kept.
   */
  set dataFolder(folder: string) {
    if (this.lock || this.starting)
      throw new Error(`The data folder ${this.folderOfData} is in use and cannot change.`);
    this.folderOfData = resolve(folder);
  }

  get menu(): readonly Public.MenuItem[] | null {
    return this.menus.given;
  }

  /**
   * A changed menu may change the height of the bar, so each open window gets new insets for its
   * page as well as the new bar itself.
   */
  set menu(menu: readonly Public.MenuItem[] | null) {
    this.menus.set(menu);
    for (const window of this.windowList.all) {
      window.later(async ({ session }) => this.makeRoomForBar(window, session));
      this.dress(window);
    }
  }

  get texts(): ShellTexts {
    return this.words;
  }

  set texts(texts: ShellTexts) {
    this.words = texts;
    for (const window of this.windowList.all) this.dress(window);
  }

  takeLock(): Promise<boolean> {
    this.lock ??= this.lockDataFolder();
    return this.lock;
  }

  /**
   * A lock that this shell holds itself does not count as taken. Sockets are compared, not
   * folders, because the socket is what `isLocked` goes by.
   */
  async isTaken(folder: string): Promise<boolean> {
    const socket = this.socketOf(folder);
    const ours = this.releaseLock !== undefined && socket === this.socketOf(this.folderOfData);
    return !ours && isLocked(socket);
  }

  /**
   * Asks through a second shell, whose data folder is "question" inside the current one, so this
   * shell's own lock and folder stay untouched and `dataFolder` can still be set afterwards. If
   * another process is asking there already, the lock fails and `question.cancel` is the answer,
   * without a dialog. The empty `end` lets the second shell exit while the process goes on.
   */
  async askFirst(question: Public.MessageOptions): Promise<number> {
    const folder = join(this.folderOfData, "question");
    const asking = new DesktopShell({ ...this.options, arguments: [`--user-data-dir=${folder}`], end() {} });
    this.asking = asking;
    const isOnlyOne = await asking.takeLock();
    try {
      // The `await` holds back `finally` until the user has answered. Without it the engine would
      // be closed as soon as the dialog was asked for.
      return isOnlyOne ? await asking.dialogs.message(null, question) : question.cancel;
    } finally {
      // The order matters: the engines end first, as their profiles lie in this folder, then
      // `exit` gives up the lock, and then the folder goes. A shell that did not get the lock
      // leaves the folder alone, since another one is using it. A failed removal is logged and
      // does not spoil the answer.
      await asking.closeEngines();
      asking.exit(0);
      const removed = isOnlyOne && rm(folder, { recursive: true, force: true, maxRetries: 3 });
      await Promise.resolve(removed).catch(logAs(`Failed to remove ${folder}`));
    }
  }

  /**
   * `lookKnown` is read inside `then`, as the "started" listener fills it only once there is an
   * engine. The promise is kept even if it fails, so later calls see the same outcome and start
   * nothing anew.
   */
  ready(): Promise<void> {
    this.starting ??= this.engines.get().then(() => this.lookKnown);
    return this.starting;
  }

  /**
   * A call that comes while a quit is under way returns at once, so a listener may call `quit`
   * again without asking everybody twice. When the quit is cancelled the life is "running" again,
   * and the next call asks anew.
   */
  quit(): void {
    if (this.life !== "running") return;
    this.life = "quitting";
    const agreed = this.agreesToQuit();
    if (this.life !== "quitting") return; // a listener has called `exit`
    this.life = agreed ? "ending" : "running";
    if (!agreed) return;
    // `finally` and not `then`: the installer starts only after the engines have closed, whether
    // or not that went well, and `exit` follows even if the installer failed.
    void this.closeEngines()
      .finally(() => this.updates?.startInstaller().catch(logAs("The update's installer did not start")))
      .finally(() => this.exit(0));
  }

  /**
   * Works once; later calls do nothing. Reached through `quit`, the engines have closed already.
   * Called directly, it only sets off their closing and goes on to `end` without waiting.
   */
  exit(code: number): void {
    if (this.life === "ended") return;
    this.life = "ended";
    for (const window of this.windowList.all) window.destroy();
    void this.closeEngines();
    this.desktop.close();
    this.releaseLock?.();
    (this.options.end ?? process.exit)(code);
  }

  /** Settles when their processes have ended. */
  async closeEngines(): Promise<void> {
    await Promise.all([this.browsing.close(), this.engines.close()]);
  }

  readonly folder: Public.Shell["folder"] = (name) => this.platform.folder(name);
  readonly languages = (): string[] => this.platform.languages();
  /**
   * An empty list until an engine is known.
   */
  readonly screens = (): Public.Screen[] => this.engines.latest?.screens ?? [];
  readonly answerScheme: Public.Shell["answerScheme"] = (scheme, answer) => this.site.answerScheme(scheme, answer);
  readonly createView: Public.Shell["createView"] = (options) => this.browsing.createView(options);
  readonly createDrawing: Public.Shell["createDrawing"] = (options) => this.browsing.createDrawing(options);
  readonly profile = (name: string): Public.Profile => this.browsing.profileNamed(name);
  /**
   * Hands out a copy, so a caller that changes the point does not change the shell's own. It is 0,
   * 0 until a window reports a pointer.
   */
  readonly pointer = (): Public.Point => ({ ...this.lastPointer });
  readonly createTray: Public.Shell["createTray"] = (options) => this.desktop.createTray(options);
  readonly openExternal = (address: string): void => this.desktop.openExternal(address);
  readonly openPath = (path: string): Promise<string> => this.desktop.openPath(path);
  readonly reveal = (path: string): void => this.desktop.reveal(path);
  /**
   * Resolves a relative path against the working directory before the platform sees it.
   */
  readonly trash = (path: string): Promise<void> => this.platform.trash(resolve(path));

  createWindow(options: Public.WindowOptions): ShellWindow {
    // A new window means that the app is in use again, for instance after "about-to-quit" was
    // cancelled: from here on activations are passed on once more.
    this.leaving = false;
    const window = this.windowList.create(options, options.auxiliary ? "shell" : "app");
    this.menus.serve(window);
    this.dialogs.serve(window);
    // Comes after the menus and dialogs serve the window, so a listener finds it complete. The app
    // is not told of auxiliary windows.
    if (!options.auxiliary) this.emit("page-created", window.page);
    return window;
  }

  updateClient(feed: Public.UpdateFeed): Public.UpdateClient {
    const folder = join(this.folderOfData, "updates");
    // The newest client replaces the one before, and `quit` starts the installer of that one
    // alone.
    this.updates = new FeedClient(feed, { version: this.facts.version, folder, quit: () => this.quit() });
    return this.updates;
  }

  windows(): ShellWindow[] {
    return this.windowList.ofApp();
  }

  focusedWindow(): ShellWindow | null {
    return this.windows().find((window) => window.isFocused()) ?? null;
  }

  private socketOf(folder: string): string {
    return this.platform.lockSocket(lockName(this.options.name, folder));
  }

  private async lockDataFolder(): Promise<boolean> {
    mkdirSync(this.folderOfData, { recursive: true });
    // `isQuitting` is a function because `leaving` can change back and forth for as long as the
    // lock is held.
    this.releaseLock = await takeLock(this.socketOf(this.folderOfData), {
      isQuitting: () => this.leaving,
      onSecondStart: () => this.emit("second-start", undefined),
    });
    return this.releaseLock !== undefined;
  }

  /**
   * Asks in two rounds. A cancel of "quit-asked" leaves the windows open; a cancel of
   * "about-to-quit" comes after they were told to close, so the app lives on without them. The
   * flag is read right after each round, so a listener that cancels later, say after an `await`,
   * is too late.
   */
  private agreesToQuit(): boolean {
    let cancelled = false;
    const cancel = () => {
      cancelled = true;
    };
    // After SIGTERM the first round is skipped, but "about-to-quit" still goes out and can hold
    // the end for a while.
    if (!this.terminated) this.emit("quit-asked", { cancel });
    if (cancelled) return false;
    this.leaving = true;
    // Walks over a copy, since a window that closes may leave the list during the loop.
    for (const window of [...this.windowList.all]) window.close();
    this.emit("about-to-quit", { cancel });
    return !cancelled;
  }

  /**
   * Each paused request has to be answered one way or the other, or the page would wait for it
   * without end.
   */
  private route(request: PausedRequest, browser: Session): void {
    if (this.windowList.admits(request)) void this.site.serve(request, browser);
    // "Aborted" leaves the page as it is; any other reason would show an error page.
    else browser.tell("Fetch.failRequest", { requestId: request.requestId, errorReason: "Aborted" });
  }

  private followEngines(): void {
    this.engines.on("started", (engine) => {
      this.windowList.follow(engine).catch(logAs("Failed to follow the windows"));
      // Without a display there is no look to read, and `ready` then waits for the engine alone. A
      // failure is only logged, so it cannot keep the app from starting.
      if (this.facts.display)
        this.lookKnown = this.theme.followDesktop(engine).catch(logAs("Failed to read the desktop's look"));
    });
    this.engines.on("lost", (code) => {
      // An engine that ended in good order counts as the user's wish to quit on platforms where
      // `quitsWithEngine` holds. Any other end is only reported, and the app keeps running.
      if (code === 0 && this.platform.quitsWithEngine) this.quit();
      else console.error(`The browser that draws the windows has ended (${code ?? "killed"}).`);
    });
  }

  private followWindows(): void {
    this.windowList.on("focused", (window) => this.emit("window-focused", window));
    // Losses are passed on only while the app is running. A quit closes the windows itself, and an
    // app that reacts to "no-window-left" would otherwise take that for the user's doing.
    this.windowList.on("lost", (window) => this.life === "running" && this.emit("window-lost", window));
    this.windowList.on("emptied", () => this.life === "running" && this.emit("no-window-left", undefined));
    this.windowList.on("created", (window) => {
      // The override belongs to the session that set it, so each newly attached session needs it
      // again.
      window.on("attached", (session) => this.makeRoomForBar(window, session));
      window.on("colors-changed", () => this.dress(window));
      window.page.world.on("pointer", ({ at }) => (this.lastPointer = at));
      window.page.world.on("hello", () => {
        // The room that was made for the blank page does not outlast the move to the app's own site.
        window.later(async ({ session }) => this.makeRoomForBar(window, session));
        this.dress(window);
      });
    });
  }

  /**
   * Both signals share one clock. With Ctrl+C at 0 ms the app is asked to quit; an echo at 40 ms
   * is ignored; a press at 3000 ms ends the process with code 1; a first repeat at 12000 ms would
   * ask again. The start value of minus infinity makes the first signal count as long after the
   * last.
   */
  private followSignals(): void {
    let last = Number.NEGATIVE_INFINITY;
    for (const signal of ["SIGINT", "SIGTERM"]) {
      process.on(signal, () => {
        const since = performance.now() - last;
        if (since < ECHO_MS) return;
        if (since < IMPATIENCE_MS) return this.exit(1);
        // Set anew by each signal that gets this far, so a later Ctrl+C asks the app again even
        // after an earlier SIGTERM.
        this.terminated = signal === "SIGTERM";
        this.quit();
        // Taken after `quit` returns, so time that its listeners spend does not count towards the
        // two limits.
        last = performance.now();
      });
    }
    // The terminal in which the app was started has closed. The system may tell of it more than once.
    process.on("SIGHUP", () => this.quit());
  }

  /**
   * Windows and views change first, so listeners of "theme-changed" find the shell in its new look
   * already.
   */
  private followTheme(): void {
    for (const window of this.windowList.all) window.followTheme();
    this.browsing.followTheme();
    this.emit("theme-changed", undefined);
  }

  /**
   * The page reads these insets as `env(safe-area-inset-*)` and can keep its content clear of the
   * menu bar.
   */
  private makeRoomForBar(window: ShellWindow, session: Session): void {
    session.tell("Emulation.setSafeAreaInsetsOverride", { insets: this.menus.insetsOf(window) });
  }

  /** Tells the shell's world in a window what it draws with. */
  private dress(window: ShellWindow): void {
    // Sends the whole state each time, so callers need not know which part of it has changed.
    const { background, options } = window;
    const menuBar = this.menus.barOf(window);
    const barOnCall = options.menuBar === "on-call";
    window.page.world.tell("setState", { title: options.title, background, texts: this.words, menuBar, barOnCall });
  }

  /**
   * Waits for `ready` so that the desktop's look is known before the background is chosen, and
   * shows the window only after its blank page has loaded. It goes past `createWindow` on purpose:
   * no "page-created" reaches the app, and `leaving` stays as it is.
   */
  private async openOwnWindow(title: string, size: Public.Size): Promise<ShellWindow> {
    await this.ready();
    const background = OWN_BACKGROUND[this.theme.isDark() ? "dark" : "light"];
    const window = this.windowList.create({ title, size, background }, "shell");
    await window.page.load(this.site.blankAddress);
    window.show();
    return window;
  }
}
