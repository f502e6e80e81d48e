// The page of a view. It outlives the tabs that the browse engine makes for it.
import { errorMessage } from "@tolvan-ai/base";
import { showDeveloperTools } from "../developer-tools";
import { Emitter } from "../emitter";
import { BLANK, type Session } from "../engine";
import { GoneError, logAs } from "../failures";
import { nextPageId } from "../page-ids";
import type { ShellTexts } from "../texts";
import { answerWithin } from "../time-limit";
import type { BrowseEvent, BrowserPage, DebuggerSession, DocumentScript, PageEvents, PageView, Size } from "../types";
import { TabDebugger } from "./debugger";
import { evaluateIn, evaluateInAll } from "./frames";
import { Gestures } from "./gestures";
import { Navigator, RELOAD } from "./navigator";
import type { Metrics, Tab } from "./tab";
import { Wakefulness } from "./wakefulness";

const LONGEST_CAPTURE_MS = 15_000;
/**
 * A PNG opens with an 8-byte signature, then the length and the name of its first chunk, 4 bytes
 * each; the width follows, big-endian.
 */
const PNG_WIDTH_AT = 16;

export interface PageOptions {
  /** `prepare` gets the tab while it is stopped before its first document. */
  openTab(prepare: (tab: Tab) => void): Promise<Tab>;
  pageOf(view: PageView): ViewPage;
  shrink(png: Buffer, width: number): Promise<Buffer>;
  isDark(): boolean;
  texts(): ShellTexts;
}

interface Events extends PageEvents {
  browse: BrowseEvent;
  "tab-opened": Tab;
  /** The app is about to take it elsewhere. */
  steering: undefined;
  /** It has a new document, be that an error page. */
  committed: undefined;
  /** Its process has ended; the sentence says so. */
  lost: string;
}

/**
 * Holds what must survive a tab: scripts, metrics, address and history. The tab is made at the
 * first need by `opened` and fitted out by `adopt`; when the engine ends it is dropped, and the
 * next call that needs one makes another. Navigations of the app's go through `steer`, and what
 * comes of them returns through the navigator to `announce`.
 */
export class ViewPage extends Emitter<Events> implements BrowserPage {
  readonly id = nextPageId();
  readonly gestures = new Gestures();
  readonly wakefulness = new Wakefulness((state) => this.tab?.setState(state));
  readonly navigator = new Navigator({
    announce: (event) => this.announce(event),
    mayGoTo: (address, redirect) => this.mayGoTo(address, redirect),
  });
  /** None before the engine has made it, and after the engine has ended. */
  tab: Tab | undefined;
  /**
   * Stands in until a size is set, so that a page loaded before that is still laid out.
   */
  metrics: Metrics = { width: 1024, height: 768, scale: 1 };
  /** It shows the developer tools, which draw their own menus. */
  showsTools = false;
  /**
   * Kept for good, since each new tab has to be given them again.
   */
  private readonly scripts: DocumentScript[] = [];
  /**
   * Shared by all who ask while the tab is being made, so that there is one tab and not several.
   */
  private opening: Promise<Tab> | undefined;
  /**
   * A size set by a debugger, which goes before the view's own; null when there is none.
   */
  private viewport: Size | null = null;
  private tools: Promise<() => void> | undefined;
  private destroyed = false;

  constructor(private readonly options: PageOptions) {
    super();
  }

  get address(): string {
    return this.navigator.address;
  }

  get title(): string {
    return this.navigator.title;
  }

  readonly isDestroyed = () => this.destroyed;
  readonly isLoading = () => this.navigator.loading;
  readonly canGoBack = () => this.entryAt(-1) !== undefined;
  readonly canGoForward = () => this.entryAt(1) !== undefined;
  readonly historyAddress = (step: -1 | 1) => this.entryAt(step)?.url ?? null;
  readonly back = () => this.step(-1);
  readonly forward = () => this.step(1);
  readonly onBrowse = (listener: (event: BrowseEvent) => void) => this.on("browse", listener);

  async load(address: string): Promise<void> {
    if (this.destroyed) return;
    const url = URL.canParse(address) ? new URL(address).href : "";
    // Checked before a tab is made or the present page disturbed: a `file:` address fails here.
    if (url !== BLANK && !/^https?:/.test(url)) throw new Error(`A view cannot show ${address}: it is no web address.`);
    const { session } = await this.steer();
    // Set right before the command, so that the navigator knows the navigation as the app's and
    // does not ask the guard.
    this.navigator.wanted = url;
    const { errorText } = await session.send("Page.navigate", { url });
    // An aborted load has often been overtaken by another; waiting would then be for that one's
    // end.
    if (errorText !== "net::ERR_ABORTED") await this.stopped();
    // "navigated" is held back until the history has been read; without this a caller could go on
    // before the listeners have heard it.
    await this.navigator.caughtUp();
    const failure = errorText?.replace("net::", "") ?? this.navigator.failure;
    if (failure) throw new Error(`Cannot load ${url}: ${failure}`);
  }

  reload(): void {
    // A crashed page still has its tab. Once the engine has ended there is none, and the address
    // is loaded anew.
    if (this.tab) this.go(RELOAD, "Page.reload");
    // The failure is told as an event.
    else if (this.address) this.load(this.address).catch(() => {});
  }

  /** For a key or the menu in the view. */
  steerForUser(action: "back" | "forward" | "reload"): void {
    this.emit("browse", { kind: "user-steers" });
    this[action]();
  }

  dropEarlierHistory(): void {
    // Done here at once, not when the engine has answered, so that `canGoBack` is right straight
    // away. Only the present entry stays: what lies ahead goes too.
    this.navigator.forgetHistory();
    this.tab?.session.tell("Page.resetNavigationHistory");
  }

  async evaluateIsolated(world: number, script: string, { asUser = false } = {}): Promise<unknown> {
    const tab = await this.atWork();
    const { session } = tab;
    // Before the script runs, as a window it asks for is let through only if a gesture has been
    // noted.
    if (asUser) this.gestures.noteApp();
    return tab.unlessCrashed(evaluateIn({ session, frameId: session.target.targetId }, world, script, asUser));
  }

  async evaluateInFrames(world: number, script: string): Promise<void> {
    const tab = await this.atWork();
    await tab.unlessCrashed(evaluateInAll(tab.sessions, world, script));
  }

  addDocumentScript(script: DocumentScript): void {
    this.scripts.push(script);
    this.tab?.addScript(script);
  }

  async capture(widest = Number.POSITIVE_INFINITY): Promise<Uint8Array> {
    const tab = await this.atWork();
    // Not scaled by the engine: that would resize the page for a moment, before the user's eyes.
    const { data } = await answerWithin(
      LONGEST_CAPTURE_MS,
      tab.unlessCrashed(tab.session.send("Page.captureScreenshot")),
    );
    const png = Buffer.from(data, "base64");
    // The width is read from the image itself, so a picture that is narrow enough goes out
    // untouched.
    return png.readUInt32BE(PNG_WIDTH_AT) > widest ? this.options.shrink(png, widest) : png;
  }

  async attachDebugger(): Promise<DebuggerSession> {
    const tab = await this.opened();
    return new TabDebugger({
      tab,
      session: await tab.engine.attachAgain(tab.session.target),
      setViewport: (size) => {
        this.viewport = size;
        // An empty change sends the metrics again, now with the new viewport, or without one if it
        // was cleared.
        this.setMetrics({});
      },
      onCommand: (method) => {
        // Input sent by a debugger counts as the user's. `Input.dispatchMouseEvent` passes both
        // tests, `Runtime.evaluate` only the one below, `Runtime.enable` neither.
        if (method.startsWith("Input.dispatch")) this.gestures.noteApp();
        if (/^(Input\.|Runtime\.evaluate|Emulation\.set)/.test(method)) this.wakefulness.noteWork();
      },
    });
  }

  async openDevTools(into: PageView): Promise<void> {
    this.closeDevTools();
    const front = this.options.pageOf(into);
    front.showsTools = true;
    const tools = Promise.all([this.opened(), front.opened()]).then(([{ engine, session }, frontTab]) =>
      showDeveloperTools(engine.browser, session, frontTab.session),
    );
    // The kept promise never rejects, so closing needs no care for a failed opening; the caller
    // learns of the failure from the line below.
    this.tools = tools.catch(() => () => {});
    await tools;
  }

  closeDevTools(): void {
    void this.tools?.then((cutOff) => cutOff());
    this.tools = undefined;
  }

  close(): void {
    if (this.destroyed) return;
    // First of all, so that whatever the steps below set off is no longer announced. "destroyed"
    // is emitted directly for that reason.
    this.destroyed = true;
    this.closeDevTools();
    this.wakefulness.end();
    // One that failed to open has been told of.
    this.opening?.then(
      (tab) => tab.close(),
      () => {},
    );
    this.emit("destroyed", undefined);
  }

  setMetrics(change: Partial<Metrics>): void {
    this.metrics = { ...this.metrics, ...change };
    // The later spread wins: metrics of 500 by 400 at scale 1 under a viewport of 390 by 800 give
    // 390 by 800 at scale 1. A null viewport adds nothing.
    this.tab?.setMetrics({ ...this.metrics, ...this.viewport });
  }

  followTheme(): void {
    this.tab?.setDark(this.options.isDark());
  }

  private opened(): Promise<Tab> {
    if (this.destroyed) return Promise.reject(new GoneError("The page has closed."));
    this.opening ??= this.options
      .openTab((tab) => this.adopt(tab))
      .catch((error: unknown) => {
        // Lets the next call try again; otherwise every later one would get this same failure.
        this.opening = undefined;
        this.lose(errorMessage(error));
        throw error;
      });
    return this.opening;
  }

  private adopt(tab: Tab): void {
    // Must come before `setMetrics` and `followTheme`, which reach the tab through this field. All
    // of this happens before the first document, so that one already has the scripts and the size.
    this.tab = tab;
    for (const script of this.scripts) tab.addScript(script);
    this.navigator.follow(tab.session);
    this.setMetrics({});
    this.followTheme();
    this.wakefulness.noteLoad();
    tab.on("notice", ({ notice }) => notice.kind === "title" && this.navigator.noteTitle(notice.title));
    tab.on("window-wanted", ({ address, byUser }) => {
      // Taken even where the tab knows who asked, so the gesture is used up either way and cannot
      // let a second window through.
      const allowed = this.gestures.take("window");
      if (byUser === "unknown" ? allowed : byUser) this.emit("new-window", { address });
    });
    tab.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === tab.session.target.targetId) this.emit("committed", undefined);
    });
    tab.on("crashed", () => this.lose(this.options.texts().pageCrashed));
    tab.session.on("ended", () => {
      // Cleared before the loss is told, so a listener that reloads at once gets a new tab. The
      // address stays with the navigator for that.
      Object.assign(this, { tab: undefined, opening: undefined, viewport: null });
      this.navigator.forgetHistory();
      this.lose(this.options.texts().browserEnded);
    });
    this.emit("tab-opened", tab);
  }

  private lose(sentence: string): void {
    if (this.destroyed) return;
    this.emit("lost", sentence);
    this.navigator.lose(sentence);
  }

  /** For what looks at the page that is there: that brings none back. */
  private async atWork(): Promise<Tab> {
    // With no tab left, opening one would show an empty page in place of the lost one, so the
    // caller gets the reason for the loss instead.
    if (!this.opening && this.navigator.failure) throw new GoneError(this.navigator.failure);
    const tab = await this.opened();
    this.wakefulness.noteWork();
    // Read after `noteWork`, which may change the tab's state; the work waits until that has taken
    // effect.
    await tab.stateSet;
    return tab;
  }

  /** Clears the way for a navigation of the app's. */
  private async steer(): Promise<{ session: Session }> {
    const tab = await this.opened();
    this.gestures.allowDownload();
    this.emit("steering", undefined);
    // Until a slow server has answered, the engine would let no question through to the page.
    if (this.navigator.departure) tab.session.tell("Page.stopLoading");
    await tab.breakFree();
    return tab;
  }

  private go(wanted: string, method: string, params?: object): void {
    this.steer()
      .then(({ session }) => {
        // Not before `steer` is done: a navigation the page starts meanwhile could be taken for
        // the wanted one and clear it.
        this.navigator.wanted = wanted;
        return session.send(method, params);
      })
      .catch(logAs("Failed to navigate"));
  }

  private entryAt(step: number) {
    const { currentIndex, entries } = this.navigator.history;
    // Past either end this is undefined, as at index 0 with a step of -1; `canGoBack` and `step`
    // rely on that.
    return entries[currentIndex + step];
  }

  /** The history of a page that has just arrived is still being read. */
  private step(by: -1 | 1): void {
    void this.navigator.caughtUp().then(() => {
      const entry = this.entryAt(by);
      if (entry) this.go(entry.url, "Page.navigateToHistoryEntry", { entryId: entry.id });
    });
  }

  private stopped(): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (this.isLoading() && !this.destroyed) return;
        for (const stop of stops) stop();
        resolve();
      };
      const stops = [this.on("browse", look), this.on("destroyed", look)];
      // Loading may be over already, with no event left to come. It has to follow `stops`, which
      // `look` reads.
      look();
    });
  }

  private announce(event: BrowseEvent): void {
    if (this.destroyed) return;
    if (event.kind === "loading") this.wakefulness.noteLoad();
    // Told before the browse event, and not for an error page, which arrives as "failed".
    if (event.kind === "navigated") this.emit("new-document", undefined);
    this.emit("browse", event);
  }

  private mayGoTo(address: string, redirect: boolean): boolean {
    let refused = false;
    const refuse = () => {
      refused = true;
    };
    // A listener has to call `refuse` before this returns; later calls change nothing. With no
    // listener the navigation is allowed.
    this.emit("navigation", { address, redirect, refuse });
    return !refused;
  }
}
