// The shell as the app sees it. Throughout:
// - objects are made at once and the engine follows; what is called meanwhile is carried out in order;
// - getters answer from memory;
// - `on` gives back a function that stops listening; a listener that throws is logged and does not stop the others;
// - on a destroyed object every operation does nothing and every getter gives its last value.
import type { ShellTexts } from "./texts";

export interface ShellOptions {
  /** Names the data folder and the lock. */
  name: string;
  /** Names the class of the windows, the notifications and the message boxes. */
  title: string;
  /** Names the desktop entry on Linux and the launch agent on macOS. */
  appId: string;
  version: string;
  /** False: run from the sources. */
  installed: boolean;
  appFolder: string;
  resourcesFolder: string;
  /** PNG, 128 × 128 or more. */
  icon: Uint8Array;
  /** The built interface pages, or the development server. */
  pages: { folder: string } | { address: string };
  schemes: readonly string[];
  /** Default: this process's. "--user-data-dir" is read. */
  arguments?: readonly string[];
  /** Default: this process's. */
  environment?: NodeJS.ProcessEnv;
  /** "none": windows exist but are drawn nowhere. */
  display?: "auto" | "none";
  /**
   * For tests that start an app by the hundred: the windows' engine runs its services in its main process, where they
   * have no sandbox. Pages keep their own processes.
   */
  lean?: boolean;
  /** Default: `process.exit`. Whoever gives one keeps the process, and with it the handling of its signals. */
  end?: (code: number) => void;
}

export interface Shell {
  readonly facts: Facts;
  /** May be set until the lock is asked for. */
  dataFolder: string;
  /** False: another process has this data folder; it was told. One whose quit has closed its windows is waited for. */
  takeLock(): Promise<boolean>;
  /** Has another process the lock of that data folder? */
  isTaken(folder: string): Promise<boolean>;
  /**
   * Asks what must be known before the data folder is, in a window and a browser that end with the answer. Another
   * start that asks already is told, and this one gives `cancel`.
   */
  askFirst(question: MessageOptions): Promise<number>;
  /** Starts the engine; the same pending value on every call. Call it as soon as the lock is held. */
  ready(): Promise<void>;
  /** Ends the app in this order: "quit-asked", the windows close, "about-to-quit", the end. */
  quit(): void;
  /** Ends the app at once, and asks nobody. */
  exit(code: number): void;
  on<K extends keyof ShellEvents>(event: K, listener: (value: ShellEvents[K]) => void): () => void;
  folder(name: FolderName): string;
  /** The user's languages in their order, read anew at each call. There may be none. */
  languages(): string[];

  /** What every address of the app's own pages begins with; ends in a slash. */
  readonly appPrefix: string;
  createWindow(options: WindowOptions): AppWindow;
  /** The app's open windows, oldest first. */
  windows(): AppWindow[];
  focusedWindow(): AppWindow | null;
  readonly bridge: Bridge;
  answerScheme(scheme: string, answer: SchemeAnswer): void;

  /** A web page in the browse engine, which starts with the first of these. Null: outside every profile. */
  createView(options: { profile: string | null }): PageView;
  /** A page that is shown nowhere. It loads addresses of the registered schemes, and nothing else. */
  createDrawing(options: { size: Size; scale: number }): Drawing;
  /** The browse engine's one profile, which lasts; its name begins with "persist:". Asking for it starts nothing. */
  profile(name: string): Profile;

  /** The application menu; setting replaces it whole. */
  menu: readonly MenuItem[] | null;
  /** The words of the shell's own dialogs and menus; English until set. */
  texts: ShellTexts;
  createTray(options: TrayOptions): Tray;
  readonly notifications: Notifications;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  /** Opens the address in the default browser; the caller checks the scheme. */
  openExternal(address: string): void;
  /** Opens a file or folder with its default program. Gives the error's text, "" when it worked. */
  openPath(path: string): Promise<string>;
  /** Shows the file selected in the file manager. */
  reveal(path: string): void;
  /** Moves a file or folder to the trash. Fails where that cannot be done; never deletes. */
  trash(path: string): Promise<void>;
  readonly theme: Theme;
  /** The screens, the primary one first. There are none before `ready()`. */
  screens(): Screen[];
  /** Where the pointer was last pressed in a window; after a key, the middle of that window. */
  pointer(): Point;
  /** Null: not an installed app. */
  readonly loginItem: LoginItem | null;
  /** What the client downloads is installed when the app next quits. */
  updateClient(feed: UpdateFeed): UpdateClient;
}

export interface UpdateFeed {
  /** The address of the folder that holds "latest.json". */
  readonly address: string;
  /** Ed25519, as PEM. Nothing of the feed is believed without its signature. */
  readonly publicKey: string;
  readonly fetch: typeof fetch;
}

export interface FoundUpdate {
  readonly version: string;
  readonly notes: string | { version: string; note: string | null }[] | null;
  /** May be empty. */
  readonly date: string;
}

export interface UpdateClient {
  /** Null: the running version is the newest. */
  check(): Promise<FoundUpdate | null>;
  /** Fetches what the last check found; fails unless it has the promised size and hash. */
  download(progress: (percent: number) => void): Promise<void>;
  /** Quits, and has the installer start the app again. */
  install(): void;
}

export type FolderName = "appData" | "home" | "documents" | "downloads" | "temp";

export interface Facts {
  readonly platform: NodeJS.Platform;
  readonly installed: boolean;
  readonly version: string;
  readonly appFolder: string;
  readonly resourcesFolder: string;
  /** "name/version" */
  readonly shell: string;
  /** "name/version"; the version is "unknown" until the engine runs. */
  readonly engine: string;
  /** False: nothing is drawn. */
  readonly display: boolean;
}

export interface ShellEvents {
  "second-start": undefined;
  /** The app's icon in the dock of macOS was clicked while there was no window to bring forward. */
  activated: undefined;
  /** One of the app's own windows has a page, which has not loaded yet. */
  "page-created": Page;
  "window-focused": AppWindow;
  /** The window's page has crashed, or the engine has died. The window closes next, and no "no-window-left" follows. */
  "window-lost": AppWindow;
  /** The app goes on unless a listener quits. */
  "no-window-left": undefined;
  /** A quit begins. The windows are still open. */
  "quit-asked": Cancellable;
  /** A quit has closed the windows. */
  "about-to-quit": Cancellable;
  /** `theme.isDark()` has changed. */
  "theme-changed": undefined;
}

export interface Cancellable {
  cancel(): void;
}

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** A place and its size, in device-independent pixels. */
export type Rect = Point & Size;

export interface Screen {
  bounds: Rect;
  workArea: Rect;
  scale: number;
  primary: boolean;
}

export interface WindowOptions {
  title: string;
  size: Size;
  /** Absent: the window is centred on the primary screen. */
  position?: Point;
  smallest?: Size;
  /** "#rrggbb" */
  background: string;
  /** The file of the bridge script, a plain script with the free name `shellPort`. Absent: the page gets no bridge. */
  bridge?: string;
  /**
   * Draws the application menu above the page, but on Windows, where the page has buttons for it. "on-call": only
   * after Alt or F10.
   */
  menuBar?: "shown" | "on-call";
  /** The window fills that screen once it is shown. */
  fullScreen?: Screen;
  /** Not one of the app's own windows: `windows()`, `focusedWindow()` and the shell's events leave it out. */
  auxiliary?: boolean;
}

export type WindowEvent = "ready" | "focus" | "blur" | "enter-full-screen" | "leave-full-screen" | "closing" | "closed";

export interface AppWindow {
  readonly page: Page;
  /** A window is created hidden. */
  show(): void;
  focus(): void;
  restore(): void;
  /** A hidden window is maximized when it is shown. */
  maximize(): void;
  /** Raises "closing", then "closed". */
  close(): void;
  /** Raises only "closed". */
  destroy(): void;
  setColors(background: string): void;
  /** The window's place while neither maximized nor full screen; still readable in "closing". */
  normalBounds(): Rect;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  isDestroyed(): boolean;
  /** Opens a menu; `at` is in the page's pixels. */
  popup(items: readonly MenuItem[], at: Point): void;
  /** Shows the view over the window's page, and takes it from any other window. */
  attach(view: PageView): void;
  detach(view: PageView): void;
  on(event: WindowEvent, listener: () => void): () => void;
}

/** What the pages of windows, views and drawings have in common. */
export interface WebPage {
  /** The number stays the same for the page's life, and is never given again. */
  readonly id: number;
  readonly address: string;
  isDestroyed(): boolean;
  /** Settles when the page has loaded; fails when it cannot load. */
  load(address: string): Promise<void>;
  on<K extends keyof PageEvents>(event: K, listener: (value: PageEvents[K]) => void): () => void;
}

/** The page of a window. */
export interface Page extends WebPage {
  /** 1 is 100 %. */
  readonly zoom: number;
  /** Sends one way and in order. What comes after the page's end is dropped. */
  send(channel: string, message: unknown): void;
}

export interface PageEvents {
  /** The page has ended. Comes exactly once. */
  destroyed: undefined;
  /** The main frame got another document, as by a reload; before any message of that one. */
  "new-document": undefined;
  /** The page asks for a new window. None is ever opened. */
  "new-window": { address: string };
  /** The user has answered a server's question for them. */
  credentials: Credentials;
  /** The main frame is about to go elsewhere: the page has started that, or a server redirects it. */
  navigation: Navigation;
  /** The user has pressed or released a key, and the page has not seen it yet. */
  key: KeyPress;
}

export interface Credentials {
  readonly username: string;
  readonly password: string;
}

export interface KeyPress {
  type: "down" | "up";
  repeat: boolean;
  key: string;
  code: string;
  shift: boolean;
  control: boolean;
  alt: boolean;
  meta: boolean;
  /** Keeps the key from the page. */
  keep(): void;
}

export interface Navigation {
  address: string;
  redirect: boolean;
  refuse(): void;
}

export interface PageView {
  readonly page: BrowserPage;
  /** The bounds are in the window's pixels: its page's times that page's zoom. The size holds while detached, too. */
  setBounds(bounds: Rect): void;
}

/**
 * A page that outlives a crash and the end of the browse engine: both are a "failed" event and detach its debugger
 * sessions, and the next `load` or `reload` brings it back. `load` takes http, https and "about:blank"; like `reload`
 * and the steps in the history it also gets away from a page that loops for ever.
 */
export interface BrowserPage extends WebPage {
  /** "" while the document has none. */
  readonly title: string;
  isLoading(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  historyAddress(step: -1 | 1): string | null;
  back(): void;
  forward(): void;
  reload(): void;
  close(): void;
  /** Leaves the present entry alone in the history. */
  dropEarlierHistory(): void;
  /**
   * Runs the script in the same document, with globals of its own. Gives plain data, awaited, and has no time limit.
   * `asUser`: it counts as the user's click, after which the page may ask for one new window and one download.
   */
  evaluateIsolated(world: number, script: string, options?: { asUser?: boolean }): Promise<unknown>;
  /** Runs the script in every frame inside the page, those of other sites too. One that goes meanwhile is left out. */
  evaluateInFrames(world: number, script: string): Promise<void>;
  /** Runs the script in every document from now on, also in the frames of other sites. */
  addDocumentScript(script: DocumentScript): void;
  /** A PNG of what shows, scaled down to `widest`; also while detached. Fails when the page does not answer. */
  capture(widest?: number): Promise<Uint8Array>;
  attachDebugger(version: "1.3"): Promise<DebuggerSession>;
  /** `into` is a view outside every profile that has loaded nothing. */
  openDevTools(into: PageView): Promise<void>;
  closeDevTools(): void;
  /** The getters are up to date when an event comes. */
  onBrowse(listener: (event: BrowseEvent) => void): () => void;
}

/** A script that runs before the site's own, in a world of its own, where the function `binding` calls `hear`. */
export interface DocumentScript {
  readonly source: string;
  readonly worldName: string;
  readonly binding: string;
  hear(payload: string): void;
}

export type BrowseEvent =
  | { readonly kind: "loading" | "loaded" }
  /** By a key or the menu in the view, the user reloads or takes a step in the history. */
  | { readonly kind: "user-steers" }
  /** The main frame goes to another document. `byPage`: not by `load`, `reload`, `back` or `forward`. */
  | { readonly kind: "leaving"; readonly byPage: boolean }
  | { readonly kind: "navigated" | "navigated-within"; readonly address: string }
  | { readonly kind: "title"; readonly title: string }
  /** The main frame did not load; in place of "navigated". `aborted`: the page has stayed as it was. */
  | { readonly kind: "failed"; readonly address: string; readonly description: string; readonly aborted: boolean };

/** The DevTools protocol. A viewport that is set here holds over the view's bounds until it is cleared. */
export interface DebuggerSession {
  /** Fails with the protocol's message. */
  send(method: string, params?: object): Promise<unknown>;
  onEvent(listener: (method: string, params: unknown) => void): () => void;
  onDetached(listener: (reason: string) => void): () => void;
}

/** Sites see the user agent of the engine, without any name of ours. */
export interface Profile {
  /** Allows permissions such as "clipboard-sanitized-write". All others are refused without a question. */
  allowPermissions(names: readonly string[]): void;
  /** Each download begins with the save dialog, at the path that `propose` gives. Until then, none is made. */
  askWhereToSave(propose: (suggestedName: string) => string): void;
  cookies(): Promise<{ domain: string }[]>;
  /** The size in bytes. */
  cacheSize(): Promise<number>;
  clearStorage(): Promise<void>;
  clearCache(): Promise<void>;
}

export interface Drawing {
  readonly page: DrawingPage;
  setSize(size: Size): void;
  /** What is still awaited of its page fails. */
  destroy(): void;
}

/** Only `load` waits without a limit; the others end by themselves when the page loops for ever or crashes. */
export interface DrawingPage extends WebPage {
  /** Gives plain data, awaited. */
  evaluate(script: string): Promise<unknown>;
  /** Fonts are ready and two frames are drawn at the present size. Never fails. */
  settled(): Promise<void>;
  /** A PNG of its size times its scale. */
  capture(): Promise<Uint8Array>;
  /** A PDF with backgrounds and without margins; its size is in inches, or as the page's style says. */
  pdf(options: { page: "css" | Size }): Promise<Uint8Array>;
}

export interface Bridge {
  /** A failure reaches the page with its message. */
  handle(channel: string, answer: (message: unknown, sender: Sender) => unknown): void;
  listen(channel: string, listener: (message: unknown, sender: Sender) => void): void;
}

export interface Sender {
  page: Page;
  window: AppWindow | null;
  frame: { main: boolean; address: string } | null;
}

/** The free name `shellPort` inside the bridge script. */
export interface ShellPort {
  platform: string;
  request(channel: string, message: unknown): Promise<unknown>;
  send(channel: string, message: unknown): void;
  listen(channel: string, listener: (message: unknown) => void): () => void;
  /** Gives the page this object under a name, frozen and in the main frame only. */
  expose(name: string, value: object): void;
}

export type SchemeAnswer = (address: string) => SchemeResponse | Promise<SchemeResponse>;

export interface SchemeResponse {
  status: number;
  headers: Record<string, string>;
  body: string | Uint8Array;
}

export type MenuRole =
  | "hide"
  | "hide-others"
  | "show-all"
  | "quit"
  | "close-window"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "select-all"
  | "reload"
  | "developer-tools"
  | "actual-size"
  | "zoom-in"
  | "zoom-out"
  | "full-screen"
  | "window-menu";

export interface MenuItem {
  /** An item with a role and no label has the role's English name. */
  label?: string;
  id?: string;
  role?: MenuRole;
  separator?: true;
  enabled?: boolean;
  submenu?: readonly MenuItem[];
  /** "CmdOrCtrl+Shift+N"; it needs Ctrl or Cmd, or must be a function key. */
  accelerator?: string;
  /** The accelerator is printed, not registered. */
  shownOnly?: boolean;
  /** Gets the window whose menu or keys have chosen the item; null after the tray's, where no window has the focus. */
  click?: (window: AppWindow | null) => void;
}

export interface TrayOptions {
  images: { scale: 1 | 2; png: Uint8Array }[];
  /** The images are masks that the system colours (macOS). */
  tinted: boolean;
  tooltip: string;
  onClick?: () => void;
}

export interface Tray {
  /** Does nothing after `destroy`. */
  setMenu(items: readonly MenuItem[]): void;
  destroy(): void;
}

export interface Notifications {
  supported(): boolean;
  show(notice: { title: string; body: string }): Notice;
}

export interface Notice {
  on(event: "clicked" | "closed", listener: () => void): void;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface MessageOptions {
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  /** The button that has the focus, and that Escape and closing give. */
  cancel: number;
}

/** A cancelled dialog gives null. Without a window, a small one of the shell's own holds the dialog. */
export interface Dialogs {
  pickFolder(window: AppWindow | null, options?: { create?: boolean; folder?: string }): Promise<string | null>;
  pickFile(
    window: AppWindow | null,
    options?: { folder?: string; hidden?: boolean; filter?: FileFilter },
  ): Promise<string | null>;
  /** `path` is a name or a full path. Asks before replacing. */
  saveFile(window: AppWindow | null, options: { path: string }): Promise<string | null>;
  message(window: AppWindow | null, options: MessageOptions): Promise<number>;
}

export interface Clipboard {
  writeText(text: string): Promise<void>;
  /** False: the image cannot be read. */
  writeImage(bytes: Uint8Array, mimeType: string): Promise<boolean>;
}

export interface Theme {
  source: "system" | "light" | "dark";
  isDark(): boolean;
}

export interface LoginItem {
  get(): boolean;
  set(on: boolean): void;
}
