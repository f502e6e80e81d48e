// The browse engine and all that lives in it: page views, drawings and the profile. It is a second run of the browser,
// always without a display, so that no site shares anything with the app's windows. It starts at the first need.
import { join } from "node:path";
import { deferred } from "../deferred";
import type { ShellDialogs } from "../dialogs";
import {
  BLANK,
  type Engine,
  EngineKeeper,
  type EngineOptions,
  type PasswordRequest,
  type PausedRequest,
  type Session,
} from "../engine";
import { logAs } from "../failures";
import { HiddenPage } from "../hidden-page";
import { BROWSERS_OWN, type Site } from "../serving";
import { fillName, type ShellTexts } from "../texts";
import type { Drawing, PageView, Profile, Size } from "../types";
import type { ShellWindow } from "../windows";
import { type BlankPage, BlankPages } from "./blank-pages";
import { ClipboardPassage } from "./clipboard";
import { serveDownloads } from "./downloads";
import { ShellDrawing } from "./drawing";
import { ViewPage } from "./page";
import { BrowserProfile } from "./profile";
import { Tab } from "./tab";
import { ShellPageView } from "./view";

export type { ShellPageView };

interface BrowsingOptions {
  readonly site: Site;
  readonly dialogs: ShellDialogs;
  /** The system's. */
  readonly clipboard: HiddenPage;
  launch(): Pick<EngineOptions, "programs" | "title" | "icon" | "environment" | "onActivated">;
  folder(): string;
  appEngine(): Promise<Engine>;
  isDark(): boolean;
  focusedWindow(): ShellWindow | null;
  texts(): ShellTexts;
}

/** A site gets a process of its own, which is handed only those commands that the blank page's has confirmed. */
function confirmed(session: Session): Promise<unknown> {
  // The script's value is of no interest: its answer shows that the process has worked through the
  // commands sent before it.
  return session.evaluate("0");
}

/**
 * Hands out views, drawings and the one profile, and keeps what they share: the engine, the
 * clipboard passage and the stock of blank pages. Whatever needs a running engine goes through
 * engine(), which starts it and finishes its set-up first.
 */
export class Browsing {
  readonly views = new Set<ShellPageView>();
  private readonly engines: EngineKeeper;
  private readonly profile: BrowserProfile;
  /**
   * Lives in the browse engine, unlike options.clipboard, which is handed in for the system's
   * side.
   */
  private readonly hiddenPage = new HiddenPage(() => this.engine());
  private readonly clipboard: ClipboardPassage;
  private readonly blankPages = new BlankPages(() => this.openBlankPage());
  /**
   * Keyed by engine, so that one started after a loss is set up anew, while the weak keys let the
   * old one go.
   */
  private readonly setUps = new WeakMap<Engine, Promise<unknown>>();
  private readonly throwAwayContexts = new WeakMap<Engine, Promise<string>>();
  /**
   * Fixed by the first call of profileNamed; from then on no other name is accepted.
   */
  private profileName: string | undefined;
  /** What it takes over from the app's engine, once. */
  private likeness: { readonly userAgent: string; readonly scale: number } | undefined;

  constructor(private readonly options: BrowsingOptions) {
    // Called when an engine is to be started, not here. The flags read the likeness, so engine()
    // must have filled it before it asks the keeper for an engine.
    this.engines = new EngineKeeper(() => ({
      ...options.launch(),
      profile: options.folder(),
      display: false,
      flags: [
        `--user-agent=${this.likeness?.userAgent}`,
        `--force-device-scale-factor=${this.likeness?.scale}`,
        `--disk-cache-dir=${options.folder()}`, // else it lies apart, where the system keeps caches
        "--disable-auto-reload", // of an error page: a failure stands until somebody asks again
        "--disable-print-preview", // it would open where nobody sees it, and hold the page for ever
      ],
      onRequest: (request, browser) => this.guard(request, browser),
      onPasswordRequest: (request, browser) => void this.askForPassword(request, browser),
    }));
    // The callback reads the field only when an engine is lost, by which time the next line has
    // set it.
    this.engines.on("lost", () => this.clipboard.stop());
    this.clipboard = new ClipboardPassage(options.clipboard, this.hiddenPage);
    this.profile = new BrowserProfile({
      folder: options.folder,
      engine: () => this.engine(),
      running: () => this.engines.latest,
    });
  }

  profileNamed(name: string): Profile {
    // After "persist:a", asking for "persist:a" again gives the same profile, while "persist:b"
    // throws, as does a name without the prefix at any time.
    if (!name.startsWith("persist:") || name !== (this.profileName ?? name))
      throw new Error(
        `There can be no profile "${name}": the browse engine has one, whose name begins with "persist:".`,
      );
    this.profileName = name;
    return this.profile;
  }

  createView({ profile }: { profile: string | null }): PageView {
    // Called for its check: a wrong name throws before a page is made.
    if (profile !== null) this.profileNamed(profile);
    const { dialogs, isDark, texts } = this.options;
    const page = new ViewPage({
      // Without a profile the tab opens in the engine's throw-away context, which the views
      // without a profile and the drawings share.
      openTab: (prepare) => this.openTab(profile !== null, prepare),
      pageOf: (view) => this.viewOf(view).page,
      shrink: (png, width) => this.hiddenPage.shrink(png, width),
      isDark,
      texts,
    });
    const pickFiles = (window: ShellWindow, several: boolean) => dialogs.pickForInput(window, several);
    const view = new ShellPageView(page, { clipboard: this.clipboard, pickFiles, texts });
    this.views.add(view);
    // The set is what requests, passwords and downloads are matched against, so a destroyed page
    // must leave it.
    page.on("destroyed", () => this.views.delete(view));
    return view;
  }

  createDrawing({ size, scale }: { size: Size; scale: number }): Drawing {
    // The order matters: the page is prepared while blank, and the drawing gets it only once those
    // commands are confirmed, so no navigation can overtake them.
    const open = async (prepare: (session: Session) => void) => {
      const page = await this.blankPages.take();
      prepare(page.session);
      await confirmed(page.session);
      return page;
    };
    return new ShellDrawing({ site: this.options.site, size, scale, open });
  }

  viewOf(view: PageView): ShellPageView {
    // Code that works with the interface may hold another implementation, which lacks the page and
    // window needed here.
    if (!(view instanceof ShellPageView)) throw new Error("Only a view of the shell can be used here.");
    return view;
  }

  followTheme(): void {
    for (const { page } of this.views) page.followTheme();
  }

  close(): Promise<void> {
    for (const { page } of this.views) page.close();
    this.clipboard.stop();
    return this.engines.close();
  }

  private async engine(): Promise<Engine> {
    // Two first callers may both get past this check while the app's engine is awaited; the ??=
    // below keeps the result of whichever comes first.
    if (!this.likeness) {
      const { userAgent, screens } = await this.options.appEngine();
      // The largest scale among the screens, and never below 1: screens of 1 and 2 give 2, and no
      // screens at all give 1.
      const scale = Math.max(1, ...screens.map((screen) => screen.scale));
      // Sites are told the name of an ordinary browser: "HeadlessChrome/1.0" becomes "Chrome/1.0",
      // with the rest of the string unchanged.
      this.likeness ??= { userAgent: userAgent.replace("HeadlessChrome/", "Chrome/"), scale };
    }
    const engine = await this.engines.get();
    // Nothing is awaited between the look-up and the entry, so callers at the same time share one
    // set-up and its outcome. It must not call engine() itself, or it would wait for its own end.
    if (!this.setUps.has(engine)) this.setUps.set(engine, this.setUp(engine));
    await this.setUps.get(engine);
    return engine;
  }

  private async setUp(engine: Engine): Promise<void> {
    const helper = await engine.helper;
    // The wheel with Ctrl would zoom a site for good, unseen by whoever counts in its pixels.
    helper.on("tabs.onZoomChange", ({ tabId, newZoomFactor }) => {
      // Zoom 0 stands for the default in the tabs interface. A factor of 1 is left alone, so the
      // event that the reset causes does not lead to another reset.
      if (newZoomFactor !== 1) helper.call("tabs.setZoom", tabId, 0).catch(logAs("Failed to undo a zoom"));
    });
    await helper.refusePasswords();
    // This and the download handling are awaited before engine() returns, so they are in place
    // before a page is opened through it.
    await this.profile.grant(engine);
    await serveDownloads(engine.browser, {
      folder: join(this.options.folder(), "Unfinished downloads"),
      askWhere: (frameId, name) => this.askWhere(frameId, name),
      onFailure: (name, detail) => this.tellOfFailedDownload(name, detail),
    });
  }

  /** It keeps nothing on the disk, and ends with its engine. */
  private throwAwayContext(engine: Engine): Promise<string> {
    const make = async () => {
      const { browserContextId } = await engine.browser.send("Target.createBrowserContext");
      // Downloads are denied before the context's id is given out, so no page can open in it
      // earlier.
      await engine.browser.send("Browser.setDownloadBehavior", { behavior: "deny", browserContextId });
      return browserContextId;
    };
    const context = this.throwAwayContexts.get(engine) ?? make();
    // The promise is stored, not the id, so that a second caller during the making does not create
    // another context.
    this.throwAwayContexts.set(engine, context);
    return context;
  }

  private async openBlankPage(): Promise<BlankPage> {
    const engine = await this.engine();
    // The callback has nothing to do, because whoever takes the page from the stock prepares it
    // later.
    const session = await engine.openInContext(await this.throwAwayContext(engine), () => {});
    return { session, close: () => engine.browser.tell("Target.closeTarget", { targetId: session.target.targetId }) };
  }

  private async openTab(inProfile: boolean, prepare: (tab: Tab) => void): Promise<Tab> {
    const engine = await this.engine();
    const made = deferred<Tab>();
    // Runs when the engine hands over the new session, so the tab is prepared there and passed on
    // through the deferred.
    const adopt = (session: Session) => {
      const tab = new Tab(engine, session, this.likeness?.scale ?? 1);
      prepare(tab);
      made.resolve(tab);
    };
    if (inProfile) await engine.openWindow({ url: BLANK }, adopt);
    else await engine.openInContext(await this.throwAwayContext(engine), adopt);
    const tab = await made.promise;
    // The caller gets the tab only after its blank page has answered, so that it cannot navigate
    // before the preparation has taken hold.
    await confirmed(tab.session);
    return tab;
  }

  /** Nothing of the app's is answered here, and no document comes from anywhere but the web. */
  private guard(paused: PausedRequest, browser: Session): void {
    const { requestId, request, frameId, resourceType } = paused;
    // A tab's main frame has the id of its target, so a page is found for main-frame requests
    // only. Those of inner frames find none.
    const page = [...this.views].find(({ page }) => page.tab?.session.target.targetId === frameId)?.page;
    const { protocol, hostname } = new URL(request.url);
    const onTheWeb = /^https?:$/.test(protocol) && !hostname.endsWith(".invalid");
    // The navigator decides on documents of a view's main frame; scripts, images and inner frames
    // pass this step unasked.
    const admitted = resourceType !== "Document" || (page?.navigator.admits(paused) ?? true);
    // "Aborted" leaves the page as it is.
    if (!admitted) browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    else if (onTheWeb || BROWSERS_OWN.test(request.url)) browser.tell("Fetch.continueRequest", { requestId });
    else
      browser.tell("Fetch.failRequest", {
        requestId,
        errorReason: protocol === "file:" ? "AccessDenied" : "NameNotResolved",
      });
  }

  /** Without an answer the server's own page shows, as in any browser. */
  private async askForPassword(
    { requestId, frameId, authChallenge }: PasswordRequest,
    browser: Session,
  ): Promise<void> {
    // Looks among all frames of a tab, since an inner frame can ask for a password too.
    const view = this.viewWith(frameId);
    const answer = await view?.dialogs.askForPassword(authChallenge.origin);
    if (answer) view?.page.emit("credentials", answer);
    const authChallengeResponse = answer ? { response: "ProvideCredentials", ...answer } : { response: "CancelAuth" };
    // The page may have been taken elsewhere meanwhile.
    browser.send("Fetch.continueWithAuth", { requestId, authChallengeResponse }).catch(() => {});
  }

  private viewWith(frameId: string): ShellPageView | undefined {
    // Matches inner frames as well, unlike the search in guard, which compares with the main frame
    // alone.
    return [...this.views].find(({ page }) => page.tab?.frames.has(frameId));
  }

  private async askWhere(frameId: string, name: string): Promise<string | null> {
    const view = this.viewWith(frameId);
    const { propose } = this.profile;
    // The order counts: take() spends the permission, so it is not asked while there is no way to
    // propose a path. A second download without a new click or key gets null, and no dialog opens.
    if (!propose || !view?.page.gestures.take("download")) return null;
    // A view that is in no window borrows the focused one, which may be null too.
    const window = view.window ?? this.options.focusedWindow();
    return this.options.dialogs.saveFile(window, { path: propose(name), unasked: true });
  }

  private tellOfFailedDownload(name: string, detail: string): void {
    const texts = this.options.texts();
    const { title } = this.options.launch();
    const box = { title, message: fillName(texts.downloadFailed, name), detail, buttons: [texts.ok], cancel: 0 };
    this.options.dialogs.message(this.options.focusedWindow(), box).catch(logAs("Failed to show a dialog"));
  }
}
