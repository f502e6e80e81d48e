// One tab: its page and what becomes of it, its debugger and its DevTools.
import { EventEmitter, once } from "node:events";
import { isDeepStrictEqual } from "node:util";
import { errorMessage, within } from "@tolvan-ai/base";
import type { BrowseEvent, BrowserPage, DebuggerSession, KeyPress, Navigation, PageView } from "desktop-shell";
import type { BrowserTabState } from "../../../shared/browser";
import { unreachable } from "../../../shared/unreachable";
import { field, stringField } from "../../base/fields";
import { BrowserLogRecorder } from "../browser-log";
import { SECRET_WATCH } from "../page-agent";
import { isLocalPage, needsApproval, webPage, withoutUser } from "../site-approval";
import { TabControl } from "./control";
import type { CancelledDialog, HistoryAction } from "./outcomes";

const LOAD_TIMEOUT_MS = 30_000;
const BLANK = "about:blank";
const DIALOG_LIMIT = 1_000;

type Driver = "user" | "tolvan";

/** A page begins blank. "error" is the engine's own page, in place of one that did not load or has ended. */
type Place = { readonly kind: "blank" | "page" } | { readonly kind: "error"; readonly reason: string };
/** The next document may never come: at a download the page stays where it was. */
type TabNavigation = Place | { readonly kind: "leaving"; readonly from: Place };

interface TabOptions {
  readonly id: string;
  readonly title: string;
  createView(use: "page" | "devtools"): PageView;
  /** Whether the user sees its page. */
  isShown(): boolean;
  /** Those of the workspace. */
  allowedSites(): readonly string[];
  onNewWindow(url: URL, driver: Driver): void;
  onSecretTyped(text: string): void;
  onChange(): void;
}

export class BrowserTab {
  readonly id: string;
  readonly recorder = new BrowserLogRecorder();
  readonly control = new TabControl(this);
  state: BrowserTabState;
  /** None until the first load. */
  view: PageView | undefined;
  devtools: PageView | undefined;
  navigation: TabNavigation = { kind: "blank" };
  /** Since the agent was told last: what the guard refused, the tab that the page opened, its dialog without an OK. */
  news: { blocked?: string; opened?: string; cancelled?: CancelledDialog } = {};
  /** Why the debugger let go of the page. */
  detached: string | undefined;
  /** Whether the agent gave the page a size of its own. */
  resized = false;
  /** A page opened it while the agent drove that, so nobody has chosen its site. */
  unasked = false;
  /** The text of an `alert` or its like, which holds the page until it is answered. */
  asking: string | undefined;
  closed = false;
  private debuggerSession: Promise<DebuggerSession> | undefined;
  /** The user began the load under way, so its redirects are not the agent's doing. */
  private loadByUser = false;
  private readonly changes = new EventEmitter().setMaxListeners(0);

  constructor(private readonly options: TabOptions) {
    const { id, title } = options;
    this.id = id;
    this.state = {
      id,
      url: null,
      title,
      loading: false,
      canGoBack: false,
      canGoForward: false,
      control: { kind: "user" },
      signIn: false,
      devtools: false,
    };
  }

  get page(): BrowserPage {
    if (!this.view || this.state.url === null)
      throw new Error(`Browser tab ${this.id} shows no page yet. Open one with browser_open.`);
    return this.view.page;
  }

  /** Whether its page is one of this computer. */
  get isLocal(): boolean {
    const url = webPage(this.page.address);
    return url !== undefined && isLocalPage(url);
  }

  /** Gives false when the page still loads after the time limit. A failure shows in the tab, not here. */
  async load(url: string, driver: Driver): Promise<boolean> {
    this.view ??= this.createView();
    const { page } = this.view;
    if (driver === "user") this.unasked = false;
    this.set({ url, loading: true });
    const loaded = async () => {
      await this.debugger().catch((error: unknown) => {
        this.debuggerSession = undefined;
        this.showFailure(url, errorMessage(error));
        throw error;
      });
      this.loadByUser = driver === "user";
      await page.load(url);
    };
    // A load that is refused or turns out to be a download leaves the page where it was.
    const stayed = () => this.debuggerSession && this.noteHistory();
    const ended = loaded().then(undefined, stayed);
    return (await within(LOAD_TIMEOUT_MS, Promise.all([ended]))) !== undefined;
  }

  go(action: HistoryAction, driver: Driver): void {
    this.loadByUser = driver === "user";
    // A page that never came, or whose process has ended, takes longer to begin loading than anybody would wait.
    const { kind } = this.place;
    const absent = kind === "blank" || !this.debuggerSession || (kind === "error" && this.detached !== undefined);
    if (action === "reload" && absent && this.state.url !== null) void this.load(this.state.url, driver);
    else this.view?.page[action]();
  }

  /** Fails only when the browser cannot start. */
  debugger(): Promise<DebuggerSession> {
    this.debuggerSession ??= this.startDebugger(this.page);
    return this.debuggerSession;
  }

  async toggleDevtools(): Promise<void> {
    if (this.devtools) return this.closeDevtools();
    const { page } = this;
    const view = this.options.createView("devtools");
    view.page.on("key", (key) => this.onKey(key));
    this.devtools = view;
    this.set({ devtools: true });
    await page.openDevTools(view).catch((error: unknown) => {
      // Otherwise they were closed before they had opened.
      if (this.devtools !== view) return;
      this.closeDevtools();
      throw error;
    });
  }

  runEnded(): void {
    this.control.runEnded();
    if (!this.resized) return;
    this.resized = false;
    // A debugger that has let go of its page took the size with it.
    this.debuggerSession?.then((session) => session.send("Emulation.clearDeviceMetricsOverride")).catch(() => {});
  }

  get leaving(): boolean {
    return this.navigation.kind === "leaving";
  }

  /** Its dialog waits for the user. One that nobody sees is cancelled in a moment. */
  get standsStill(): boolean {
    return this.asking !== undefined && this.options.isShown();
  }

  /** It loads, or is about to: the engine tells of the one a moment after the other. */
  get busy(): boolean {
    return this.leaving || this.state.loading;
  }

  async loadingStopped(ms: number): Promise<boolean> {
    const deadline = AbortSignal.timeout(ms);
    while (this.busy && !this.closed && !deadline.aborted) await this.nextChange(deadline);
    return !this.busy;
  }

  destroy(): void {
    this.closed = true;
    this.closeDevtools();
    this.view?.page.close();
    this.changes.emit("changed");
  }

  set(change: Partial<BrowserTabState>): void {
    const state = { ...this.state, ...change, ...(change.url && { url: withoutUser(change.url) }) };
    if (this.closed || isDeepStrictEqual(state, this.state)) return;
    this.state = state;
    this.options.onChange();
    this.changes.emit("changed");
  }

  /** Until the signal fires at the latest. */
  async nextChange(signal: AbortSignal): Promise<void> {
    await once(this.changes, "changed", { signal }).catch(() => {});
  }

  private createView(): PageView {
    const view = this.options.createView("page");
    view.page.addDocumentScript({ ...SECRET_WATCH, hear: this.options.onSecretTyped });
    view.page.onBrowse((event) => this.follow(event));
    view.page.on("navigation", (navigation) => this.guard(navigation));
    view.page.on("key", (key) => this.onKey(key));
    view.page.on("credentials", ({ username, password }) => {
      // A page may also show them in the form in which they were sent.
      const sent = Buffer.from(`${username}:${password}`).toString("base64");
      for (const secret of [sent, password]) this.options.onSecretTyped(secret);
    });
    view.page.on("new-window", ({ address }) => {
      const url = webPage(address);
      if (url) this.options.onNewWindow(url, this.control.kind === "tolvan" ? "tolvan" : "user");
    });
    return view;
  }

  private async startDebugger(page: BrowserPage): Promise<DebuggerSession> {
    const session = await page.attachDebugger("1.3");
    session.onDetached((reason) => {
      this.detached = reason;
      this.asking = undefined;
    });
    session.onEvent((method, params) => {
      if (method === "Page.javascriptDialogOpening") this.asking = dialogText(params);
      else if (method === "Page.javascriptDialogClosed") this.noteAnswer(field(params, "result") === true);
      else this.recorder.handle(method, params);
    });
    await Promise.all(["Runtime", "Log", "Network", "Page"].map((domain) => session.send(`${domain}.enable`)));
    return session;
  }

  /** The page's process or the whole browser had ended, and is back. */
  private attachAgain(): void {
    this.detached = undefined;
    this.debuggerSession = this.startDebugger(this.page);
    this.debuggerSession.catch((error: unknown) => {
      this.detached = errorMessage(error);
    });
  }

  private noteAnswer(confirmed: boolean): void {
    const { asking } = this;
    if (asking && !confirmed) this.news.cancelled = { message: asking, seen: this.options.isShown() };
    this.asking = undefined;
  }

  private follow(event: BrowseEvent): void {
    switch (event.kind) {
      case "loading":
        this.set({ loading: true });
        break;
      case "loaded":
        if (this.leaving) this.recorder.restore();
        this.navigation = this.place;
        this.noteHistory();
        break;
      case "user-steers":
        this.loadByUser = true;
        break;
      case "leaving":
        this.navigation = { kind: "leaving", from: this.place };
        if (event.byPage) this.loadByUser = false;
        this.recorder.clear();
        this.set({ signIn: false });
        break;
      case "navigated":
        if (event.address === BLANK && !(this.leaving && this.place.kind !== "blank")) break;
        this.arrive();
        this.navigation = { kind: "page" };
        if (this.detached !== undefined) this.attachAgain();
        this.noteHistory({ title: this.view?.page.title || event.address });
        break;
      case "navigated-within":
        if (!this.leaving) this.loadByUser = false;
        this.noteHistory();
        this.changes.emit("changed"); // a step to an entry of the same address may change nothing else
        break;
      case "title":
        if (this.place.kind !== "blank") this.set({ title: event.title || (this.state.url ?? "") });
        break;
      case "failed":
        if (event.aborted) break;
        this.arrive();
        this.showFailure(event.address, event.description);
        break;
      default:
        unreachable(event);
    }
  }

  private get place(): Place {
    return this.navigation.kind === "leaving" ? this.navigation.from : this.navigation;
  }

  /** A document has come, be that an error page. */
  private arrive(): void {
    this.loadByUser = false;
    // A page begins blank, also one that is brought back after the browser has ended.
    if (this.page.historyAddress(-1) === BLANK) this.page.dropEarlierHistory();
  }

  private showFailure(url: string, reason: string): void {
    this.navigation = { kind: "error", reason };
    this.noteHistory({ url, title: reason, loading: false });
  }

  private noteHistory(change: Partial<BrowserTabState> = {}): void {
    const { page, place } = this;
    const history = { url: page.address, canGoBack: page.canGoBack(), canGoForward: page.canGoForward() };
    this.set({ loading: page.isLoading(), ...(place.kind !== "blank" && history), ...change });
  }

  /** While the agent drives, the page cannot take it to a site that the user has not allowed. */
  private guard({ address, redirect, refuse }: Navigation): void {
    const url = webPage(address);
    if (this.control.kind !== "tolvan" || !url || (redirect && this.loadByUser)) return;
    if (!needsApproval(url, [...this.options.allowedSites(), ...this.control.onceSites])) return;
    this.news.blocked = url.href;
    refuse();
  }

  private onKey(key: KeyPress): void {
    if (!devtoolsKey(key)) return;
    key.keep();
    this.toggleDevtools().catch((error: unknown) => console.error(`Could not open DevTools for ${this.id}`, error));
  }

  private closeDevtools(): void {
    const view = this.devtools;
    if (!view) return;
    this.devtools = undefined;
    this.set({ devtools: false });
    this.view?.page.closeDevTools();
    view.page.close();
  }
}

/** The question before a page with unsaved work is left comes without a text. */
function dialogText(dialog: unknown): string {
  if (field(dialog, "type") === "beforeunload") return "Leave this page?";
  return (stringField(dialog, "message") ?? "").slice(0, DIALOG_LIMIT);
}

function devtoolsKey({ type, repeat, key, code, shift, control, alt, meta }: KeyPress): boolean {
  if (type !== "down" || repeat) return false;
  const held = process.platform === "darwin" ? meta && alt && !control : control && shift && !alt && !meta;
  return key === "F12" || (code === "KeyI" && held);
}
