// One run of the browser's process, with the helper in it.
import { join } from "node:path";
import { Duplex } from "node:stream";
import { errorMessage, type Program, TaskQueue } from "@tolvan-ai/base";
import { deferred } from "../deferred";
import { GoneError, logAs } from "../failures";
import type { Screen } from "../types";
import { connect, type Session } from "./connection";
import { HELPER_FILES, Helper, writeHelper } from "./helper";
import { type LaunchOptions, launch, openInUsersProfile } from "./launch";
import type { PasswordRequest, PausedRequest, ScreenInfo, TargetInfo } from "./protocol";

export interface EngineOptions extends LaunchOptions {
  readonly icon: Uint8Array;
  /** Every document, and everything under ".invalid". */
  onRequest(request: PausedRequest, browser: Session): void;
  /** For documents; each must be answered. Without this, a page that needs a password fails to load. */
  onPasswordRequest?(request: PasswordRequest, browser: Session): void;
  /** The system wants a window of it, as after a click on its icon in the macOS dock. */
  onActivated(): void;
}

/** New targets wait, before they load anything, for `Runtime.runIfWaitingForDebugger`. */
export const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

const LONGEST_START_MS = 60_000;
/** On a busy machine the browser takes seconds to store its cookies. Killed before, it would lose them. */
const LONGEST_END_MS = 10_000;

export const BLANK = "about:blank";

type WindowWish = { readonly url: string } & Readonly<Record<string, unknown>>;

export interface OpenedWindow {
  readonly windowId: number;
  readonly tabId: number;
  readonly session: Session;
}

export class Engine {
  readonly browser: Session;
  /** Settles when the process has ended, with its exit code. */
  readonly ended: Promise<number | null>;
  product = "";
  userAgent = "";
  screens: Screen[] = [];
  private readonly child: Program["child"];
  private readonly helperReady = deferred<Helper>();
  private readonly knownTargets = new Set<string>();
  /** Pages that nobody asked for, until they have closed. */
  private readonly strangers = new Set<string>();
  private readonly claims = new Set<(session: Session) => boolean>();
  private readonly opening = new TaskQueue();
  private hidden: Promise<Session> | undefined;
  private spawnFailure: Error | undefined;

  constructor(private readonly options: EngineOptions) {
    this.child = launch(options).child;
    this.ended = new Promise((resolve) => {
      this.child.once("exit", resolve);
      this.child.on("error", (error) => {
        this.spawnFailure = error;
        resolve(null);
      });
    });
    const [, , , commands, answers] = this.child.stdio;
    if (!(commands instanceof Duplex && answers instanceof Duplex)) throw new Error("The browser got no pipe.");
    this.browser = connect(commands, answers);
    this.browser.on("attached", (session) => this.welcome(session));
    this.browser.on("Fetch.requestPaused", (request) => {
      if (!this.strangers.has(request.frameId)) return options.onRequest(request, this.browser);
      this.browser.tell("Fetch.failRequest", { requestId: request.requestId, errorReason: "Aborted" });
    });
    this.browser.on("Fetch.authRequired", (request) => options.onPasswordRequest?.(request, this.browser));
    void this.ended.then(() => this.browser.end());
  }

  get helper(): Promise<Helper> {
    return this.helperReady.promise;
  }

  async start(): Promise<void> {
    const late = setTimeout(() => this.child.kill("SIGKILL"), LONGEST_START_MS);
    try {
      await this.setUp();
    } catch (error) {
      this.helperReady.reject(error);
      await this.close();
      throw new Error(this.explain(error), { cause: error });
    } finally {
      clearTimeout(late);
    }
  }

  /**
   * Opens a window without tabs or address bar. `prepare` gets its page while that is stopped before its first
   * document. One opens at a time: that is what ties a page to its request.
   */
  openWindow(wish: WindowWish, prepare: (page: Session) => Promise<void> | void): Promise<OpenedWindow> {
    return this.opening.run(async () => {
      const helper = await this.helper;
      const page = this.claim((target) => opensWith(target, wish.url), prepare);
      try {
        const [created, session] = await Promise.all([
          helper.call("windows.create", { type: "popup", ...wish }),
          page.session,
        ]);
        return { windowId: created.id, tabId: created.tabs[0].id, session };
      } finally {
        page.giveUp();
      }
    });
  }

  /** Opens an empty page in a context other than the profile's; `prepare` as above. */
  openInContext(browserContextId: string, prepare: (page: Session) => Promise<void> | void): Promise<Session> {
    return this.opening.run(async () => {
      const wanted = (target: TargetInfo) => opensWith(target, BLANK) && target.browserContextId === browserContextId;
      const page = this.claim(wanted, prepare);
      const created = this.browser.send("Target.createTarget", { url: BLANK, newWindow: true, browserContextId });
      const [session] = await Promise.all([page.session, created]).finally(page.giveUp);
      return session;
    });
  }

  /** A further session of a target, with state of its own. */
  async attachAgain({ targetId }: TargetInfo): Promise<Session> {
    const attached: Session[] = [];
    const stop = this.browser.on("attached", (session) => attached.push(session));
    const { sessionId } = await this.browser.send("Target.attachToTarget", { targetId, flatten: true }).finally(stop);
    const session = attached.find(({ id }) => id === sessionId);
    if (!session) throw new GoneError("The page has gone.");
    return session;
  }

  /** The helper's invisible page: clipboard, images, the desktop's look. */
  hiddenPage(): Promise<Session> {
    this.hidden ??= this.openHiddenPage();
    return this.hidden;
  }

  async close(): Promise<void> {
    const late = setTimeout(() => this.child.kill("SIGKILL"), LONGEST_END_MS);
    this.browser.tell("Browser.close");
    await this.ended;
    clearTimeout(late);
  }

  private async setUp(): Promise<void> {
    const { profile, title, icon, onPasswordRequest } = this.options;
    const path = join(profile, "Helper");
    const refusesPasswords = onPasswordRequest !== undefined;
    writeHelper(path, { name: title, icon, refusesPasswords });
    const worker = this.claim((target) => target.url.endsWith(`/${HELPER_FILES.worker}`));
    const [session, { product, userAgent }] = await Promise.all([
      worker.session,
      this.browser.send("Browser.getVersion"),
      this.readScreens(),
      // On the browser's own session: a page's session would miss the first document of a new window.
      this.browser.send("Fetch.enable", {
        patterns: [{ urlPattern: "https://*.invalid/*" }, { urlPattern: "*", resourceType: "Document" }],
        handleAuthRequests: refusesPasswords,
      }),
      this.browser.send("Target.setAutoAttach", {
        ...AUTO_ATTACH,
        filter: [{ type: "tab", exclude: true }, { type: "browser", exclude: true }, {}],
      }),
      this.browser.send("Extensions.loadUnpacked", { path }),
    ]);
    this.product = product;
    this.userAgent = userAgent;
    // Without the helper no window opens or closes any more; a new engine brings a new one.
    session.on("Inspector.targetCrashed", () => this.child.kill("SIGKILL"));
    const helper = new Helper(session);
    await helper.start();
    helper.on("system.display.onDisplayChanged", () => this.readScreens().catch(logAs("Failed to read the screens")));
    this.helperReady.resolve(helper);
  }

  private explain(error: unknown): string {
    const program = this.child.spawnfile;
    if (this.spawnFailure) return `The browser ${program} cannot be started: ${this.spawnFailure.message}`;
    if (error instanceof GoneError)
      return `The browser ${program} ended while it started. It may not be allowed to use the folder ${this.options.profile}: install Google Chrome, or name another browser in TOLVAN_BROWSER.`;
    if (/wasn't found/.test(errorMessage(error)))
      return `The browser ${program} is too old: install a current Chromium, Chrome or Edge.`;
    return `The browser ${program} cannot be used: ${errorMessage(error)}`;
  }

  private async readScreens(): Promise<void> {
    const { screenInfos } = await this.browser.send("Emulation.getScreenInfos");
    this.screens = screenInfos.map(toScreen).sort((a, b) => Number(b.primary) - Number(a.primary));
  }

  private async openHiddenPage(): Promise<Session> {
    const helper = await this.helper;
    const page = this.claim((target) => target.type === "other" || target.type === "background_page");
    const [session] = await Promise.all([
      page.session,
      helper.call("offscreen.createDocument", {
        url: HELPER_FILES.page,
        reasons: ["CLIPBOARD", "MATCH_MEDIA"],
        justification: "Clipboard and look of the desktop",
      }),
    ]);
    await session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
    return session;
  }

  /** Takes the next target that is `wanted`. Ask first: a target attaches before the call that made it is answered. */
  private claim(wanted: (target: TargetInfo) => boolean, prepare?: (session: Session) => Promise<void> | void) {
    const found = deferred<Session>();
    const stopWatching = this.browser.on("ended", () => found.reject(new GoneError("The browser has ended.")));
    const giveUp = () => {
      this.claims.delete(take);
      stopWatching();
    };
    const take = (session: Session) => {
      if (!wanted(session.target)) return false;
      giveUp();
      Promise.resolve(prepare?.(session))
        .then(() => found.resolve(session))
        .catch((error: unknown) => {
          found.reject(error);
          this.browser.tell("Target.closeTarget", { targetId: session.target.targetId });
        })
        .finally(() => session.tell("Runtime.runIfWaitingForDebugger"));
      return true;
    };
    this.claims.add(take);
    return { session: found.promise, giveUp };
  }

  private welcome(session: Session): void {
    const { targetId, type, openerId, url } = session.target;
    if (this.knownTargets.has(targetId)) return; // a further session, which somebody asked for
    this.knownTargets.add(targetId);
    session.on("ended", () => this.knownTargets.delete(targetId));
    if ([...this.claims].some((take) => take(session))) return;
    session.tell("Runtime.runIfWaitingForDebugger");
    // A page that the shell did not ask for: the browser's own New Window, a frame's popup.
    if (type !== "page") return;
    this.strangers.add(targetId);
    // Its session ends a moment before its request is given up.
    session.on("ended", () => setTimeout(() => this.strangers.delete(targetId), LONGEST_END_MS).unref());
    this.browser.tell("Target.closeTarget", { targetId });
    // What a page opens has an opener, or no address yet. The rest the system has meant for the user's own browser, for
    // which it may take this one.
    if (openerId) return;
    if (/^(https?|file):/.test(url)) openInUsersProfile(this.options, url);
    else if (/^\w+:\/\/newtab\b/.test(url)) this.options.onActivated();
  }
}

/** A site can make a page without an opener at any moment, but none that begins as the blank one. */
function opensWith({ type, openerId, url }: TargetInfo, address: string): boolean {
  return type === "page" && !openerId && (address !== BLANK || url === BLANK);
}

function toScreen(info: ScreenInfo): Screen {
  return {
    bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
    workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    scale: info.devicePixelRatio,
    primary: info.isPrimary,
  };
}
