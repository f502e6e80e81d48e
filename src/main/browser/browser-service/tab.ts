// One tab: its page and what becomes of it, its debugger, its DevTools, and who drives it.
import { errorMessage, within } from "@tolvan-ai/base";
import type { BrowseEvent, BrowserPage, DebuggerSession, KeyPress, Navigation, PageView } from "desktop-shell";
import type { BrowserControl, BrowserTabState } from "../../../shared/browser";
import { unreachable } from "../../../shared/unreachable";
import { field } from "../../base/fields";
import { BrowserLogRecorder } from "../browser-log";
import { SECRET_WATCH } from "../page-agent";
import { isLocalPage, needsApproval, webPage } from "../site-approval";
import type { HistoryAction } from "./outcomes";

const LOAD_TIMEOUT_MS = 30_000;
const BLANK = "about:blank";

type Driver = "user" | "tolvan";

interface TabOptions {
  readonly id: string;
  readonly title: string;
  createView(use: "page" | "devtools"): PageView;
  /** Those of the workspace. */
  allowedSites(): readonly string[];
  onNewWindow(url: URL, driver: Driver): void;
  onSecretTyped(text: string): void;
  onChange(): void;
}

export class BrowserTab {
  readonly id: string;
  readonly recorder = new BrowserLogRecorder();
  /** Allowed for this tab until the run ends. */
  readonly onceSites = new Set<string>();
  /** Those that have used it and still work. In the background they outlast the run. */
  readonly subagents = new Set<string>();
  state: BrowserTabState;
  /** None until the first load. */
  view: PageView | undefined;
  devtools: PageView | undefined;
  /** What the guard refused last. */
  blocked: string | undefined;
  /** The tab that its page opened last while the agent drove it. */
  opened: string | undefined;
  /** Why the present page did not load. */
  failed: string | undefined;
  /** Why the debugger let go of the page. */
  detached: string | undefined;
  /** Another document has been asked for and has not come yet. */
  leaving = false;
  /** Whether the agent gave the page a size of its own. */
  resized = false;
  /** A page opened it while the agent drove that, so nobody has chosen its site. */
  unasked = false;
  /** An `alert` or its like holds the page until it is answered. */
  asking = false;
  dragData: unknown;
  closed = false;
  private debuggerSession: Promise<DebuggerSession> | undefined;
  /** It has gone past the blank page that it begins with. */
  private started = false;
  /** The user began the load under way, so its redirects are not the agent's doing. */
  private loadByUser = false;
  private activity = "";
  private stoppedAt: string | undefined;
  private readonly waiters = new Set<() => void>();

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

  get address(): string {
    const { page, state, failed } = this;
    // The engine's error page has an address of its own.
    return (failed === undefined ? null : state.url) ?? page.address;
  }

  /** Whether its page is one of this computer. */
  get isLocal(): boolean {
    const url = webPage(this.address);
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
        this.fail(url, errorMessage(error));
        throw error;
      });
      this.loadByUser = driver === "user";
      await page.load(url);
    };
    // A load that is refused or turns out to be a download leaves the page where it was.
    const ended = loaded().then(undefined, () => this.debuggerSession && this.noteHistory());
    return (
      (await within(
        LOAD_TIMEOUT_MS,
        ended.then(() => true),
      )) ?? false
    );
  }

  go(action: HistoryAction, driver: Driver): void {
    this.loadByUser = driver === "user";
    // A page that never came, or whose process has ended, takes longer to begin loading than anybody would wait.
    const absent = !this.started || (this.failed !== undefined && this.detached !== undefined);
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

  /** The first step of every operation of the agent. It waits for as long as the user holds the tab. */
  async take(activity: string, signal: AbortSignal): Promise<void> {
    while (this.state.control.kind === "taken-over" && !this.closed) {
      if (signal.aborted) throw new Error("The run was stopped while the user had the tab.");
      await this.nextChange(signal);
    }
    if (this.closed) throw new Error(`The user closed browser tab ${this.id}.`);
    // Nothing would give the tab back after the run.
    if (signal.aborted) throw new Error("The run was stopped.");
    this.activity = activity;
    this.set({ control: { kind: "tolvan", activity }, signIn: false });
  }

  /** Says what the agent just did, unless the tab is no longer the agent's. */
  showActivity(activity: string): void {
    this.pass("tolvan", { kind: "tolvan", activity });
  }

  takeOver(): void {
    this.pass("tolvan", { kind: "taken-over" });
  }

  handBack(): void {
    this.pass("taken-over", { kind: "tolvan", activity: this.activity });
  }

  /** Gives a sign-in page to the user, once for each address: they can tell the agent to go on past it. */
  stopAtSignIn(url: string, signIn: boolean): boolean {
    if (!signIn || this.stoppedAt === url) return false;
    this.stoppedAt = url;
    this.set({ control: { kind: "user" }, signIn: true });
    return true;
  }

  runEnded(): void {
    this.onceSites.clear();
    this.set({ control: { kind: "user" } });
    if (!this.resized) return;
    this.resized = false;
    // A debugger that has let go of its page took the size with it.
    this.debuggerSession?.then((session) => session.send("Emulation.clearDeviceMetricsOverride")).catch(() => {});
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
    this.wake();
  }

  private set(change: Partial<BrowserTabState>): void {
    const state = { ...this.state, ...change };
    if (this.closed || JSON.stringify(state) === JSON.stringify(this.state)) return;
    this.state = state;
    this.options.onChange();
    this.wake();
  }

  private pass(from: BrowserControl["kind"], control: BrowserControl): void {
    if (this.state.control.kind === from) this.set({ control });
  }

  /** Until the signal fires at the latest. */
  nextChange(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const finish = () => {
        this.waiters.delete(finish);
        signal.removeEventListener("abort", finish);
        resolve();
      };
      this.waiters.add(finish);
      signal.addEventListener("abort", finish);
    });
  }

  private wake(): void {
    for (const finish of [...this.waiters]) finish();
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
      if (url) this.options.onNewWindow(url, this.state.control.kind === "tolvan" ? "tolvan" : "user");
    });
    return view;
  }

  private async startDebugger(page: BrowserPage): Promise<DebuggerSession> {
    const session = await page.attachDebugger("1.3");
    session.onDetached((reason) => {
      this.detached = reason;
    });
    session.onEvent((method, params) => {
      if (method === "Input.dragIntercepted") this.dragData = field(params, "data");
      else if (method.startsWith("Page.javascriptDialog")) this.asking = method === "Page.javascriptDialogOpening";
      else this.recorder.handle(method, params);
    });
    await Promise.all(["Runtime", "Log", "Network", "Page"].map((domain) => session.send(`${domain}.enable`)));
    return session;
  }

  private follow(event: BrowseEvent): void {
    switch (event.kind) {
      case "loading":
        this.set({ loading: true });
        break;
      case "loaded":
        if (this.leaving) this.recorder.restore();
        this.leaving = false;
        this.noteHistory();
        break;
      case "user-steers":
        this.loadByUser = true;
        break;
      case "leaving":
        this.leaving = true;
        if (event.byPage) this.loadByUser = false;
        this.recorder.clear();
        this.set({ signIn: false });
        break;
      case "navigated":
        if (event.address === BLANK && !(this.started && this.leaving)) break;
        this.failed = undefined;
        this.arrive();
        this.noteHistory({ title: this.view?.page.title || event.address });
        break;
      case "navigated-within":
        if (!this.leaving) this.loadByUser = false;
        this.noteHistory();
        this.wake(); // a step to an entry of the same address may change nothing else
        break;
      case "title":
        if (this.started) this.set({ title: event.title || (this.state.url ?? "") });
        break;
      case "failed":
        if (event.aborted) break;
        this.arrive();
        this.fail(event.address, event.description);
        break;
      default:
        unreachable(event);
    }
  }

  /** A document has come, be that an error page. */
  private arrive(): void {
    this.leaving = false;
    this.loadByUser = false;
    // A page begins blank, also one that is brought back after the browser has ended.
    if (this.page.historyAddress(-1) === BLANK) this.page.dropEarlierHistory();
    this.started = true;
  }

  private fail(url: string, description: string): void {
    this.failed = description;
    this.noteHistory({ url, title: description, loading: false });
  }

  private noteHistory(change: Partial<BrowserTabState> = {}): void {
    const { page } = this;
    const { started } = this;
    const history = started && { url: page.address, canGoBack: page.canGoBack(), canGoForward: page.canGoForward() };
    this.set({ loading: page.isLoading(), ...history, ...change });
  }

  /** While the agent drives, the page cannot take it to a site that the user has not allowed. */
  private guard({ address, redirect, refuse }: Navigation): void {
    const url = webPage(address);
    if (this.state.control.kind !== "tolvan" || !url || (redirect && this.loadByUser)) return;
    if (!needsApproval(url, [...this.options.allowedSites(), ...this.onceSites])) return;
    this.blocked = url.href;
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

function devtoolsKey({ type, repeat, key, code, shift, control, alt, meta }: KeyPress): boolean {
  if (type !== "down" || repeat) return false;
  const held = process.platform === "darwin" ? meta && alt && !control : control && shift && !alt && !meta;
  return key === "F12" || (code === "KeyI" && held);
}
