// The page of a window: what it loads, where it may go, and its bridge.
import { engineAddress } from "../addresses";
import { type Channels, PageBridge } from "../bridge";
import { type Deferred, deferred } from "../deferred";
import { Emitter } from "../emitter";
import type { ExecutionContext, PausedRequest, Session } from "../engine";
import { logAs } from "../failures";
import { nextPageId } from "../page-ids";
import type { Site } from "../serving";
import type { AppWindow, Page, PageEvents, Sender } from "../types";
import { HeldKeys } from "./held-keys";
import { WorldLink } from "./world-link";

interface PageOptions {
  readonly site: Site;
  readonly channels: Channels;
  readonly bridgeScript: string | undefined;
  readonly window: AppWindow;
}

interface Events extends PageEvents {
  loaded: undefined;
  /** By one of its file inputs. */
  "files-wanted": { backendNodeId: number; several: boolean };
}

/**
 * "a#b" and "a" both give "a", so addresses that differ only in the fragment compare as equal.
 */
const withoutFragment = (address: string) => address.split("#", 1)[0];

/**
 * load() may be called before the engine's page exists: it then only notes the address, which
 * firstAddress() hands out or the first load event catches up on. attach() connects the engine's
 * events, which from then on keep `address` current and settle the pending load. end() is final;
 * later loads and messages do nothing.
 */
export class ShellPage extends Emitter<Events> implements Page {
  readonly id = nextPageId();
  readonly world = new WorldLink();
  /**
   * In the app's form, not the engine's. Empty until the first document arrives, which admits()
   * relies on.
   */
  address = "";
  zoom = 1;
  /** Of the main frame; the same as the id of the page's target. */
  frameId: string | undefined;
  /** Set once the first document has loaded. */
  private session: Session | undefined;
  private readonly bridge: PageBridge | undefined;
  /** The address of the engine that `load` was given last. */
  private wanted: string | undefined;
  /**
   * The load that has not ended yet; undefined while none is pending.
   */
  private loading: Deferred<void> | undefined;
  private destroyed = false;
  /**
   * Must stay below `world`, since fields are set in this order and this one takes it as an
   * argument.
   */
  private readonly heldKeys = new HeldKeys(this.world, (press) => this.emit("key", press));

  constructor(private readonly options: PageOptions) {
    super();
    const { bridgeScript: scriptFile, channels } = options;
    if (scriptFile) this.bridge = new PageBridge({ scriptFile, channels, senderOf: (from) => this.senderOf(from) });
    this.world.on("link", ({ address, apart }) => {
      if (apart) this.emit("new-window", { address: options.site.appAddress(address) });
      else if (this.mayGoTo(address, false)) this.load(address).catch(logAs("Failed to follow a link"));
    });
  }

  override on<K extends keyof Events>(event: K, listener: (value: Events[K]) => void): () => void {
    // Keys are held back from the page only once somebody listens for them. Removing the listener
    // does not undo this.
    if (event === "key") this.heldKeys.start();
    return super.on(event, listener);
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  async load(address: string): Promise<void> {
    if (this.destroyed) return;
    const url = engineAddress(address);
    // Refused before anything is changed, so a load that is already pending goes on.
    if (!this.options.site.has(url))
      throw new Error(`A window cannot show ${address}: it is not one of the app's own.`);
    const loading = deferred();
    // A load that is replaced ends as the one that replaces it.
    if (this.loading) loading.promise.then(this.loading.resolve, this.loading.reject);
    this.loading = loading;
    this.wanted = url;
    // Before the first document has loaded there is no session, and the load event in attach()
    // starts the navigation instead.
    if (this.session) this.navigate(this.session, url);
    return loading.promise;
  }

  send(channel: string, message: unknown): void {
    if (!this.destroyed) this.bridge?.send(channel, message);
  }

  /** What the window opens with. */
  firstAddress(): string {
    return this.wanted ?? this.options.site.blankAddress;
  }

  /** Takes the engine's page, which is stopped before it loads `opensWith`. */
  attach(session: Session, opensWith: string): void {
    const mainFrame = session.target.targetId;
    this.frameId = mainFrame;
    let failure: Error | undefined; // set while the engine shows its error page
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== mainFrame) return;
      this.address = this.options.site.appAddress(frame.url + (frame.urlFragment ?? ""));
      // An error page arrives like any other document. The failure is kept until its load event,
      // which rejects the load, and the next good document clears it.
      failure = frame.unreachableUrl ? new Error(`Cannot load ${frame.unreachableUrl}.`) : undefined;
      this.emit("new-document", undefined);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      // Such a move fires no load event, so only the address needs to follow.
      if (frameId === mainFrame) this.address = this.options.site.appAddress(url);
    });
    let first = true;
    session.on("Page.loadEventFired", () => {
      // True if load() named another address after the window was opened. If it opened blank and
      // "/a" was asked for meanwhile, the blank page's load event must not end that load, but
      // navigate to "/a".
      const outdated = first && this.wanted !== undefined && this.wanted !== opensWith;
      first = false;
      this.session = session;
      if (outdated) return this.navigate(session, this.firstAddress());
      this.endLoad(failure);
      // A blank first page that nobody asked for is not announced.
      if (this.wanted) this.emit("loaded", undefined);
    });
    session.on("Page.fileChooserOpened", ({ backendNodeId, mode }) => {
      if (backendNodeId !== undefined) this.emit("files-wanted", { backendNodeId, several: mode === "selectMultiple" });
    });
    session.on("Inspector.targetCrashed", () => console.error(`The page ${this.address} has crashed.`));
    this.world.install(session);
    this.heldKeys.install(session);
    this.bridge?.install(session);
    // Makes the engine send "Page.fileChooserOpened" instead of showing its own dialog.
    session.tell("Page.setInterceptFileChooserDialog", { enabled: true });
  }

  /** Decides about a document for the main frame. */
  admits({ request, redirectedRequestId }: PausedRequest): boolean {
    const url = request.url + (request.urlFragment ?? "");
    const redirect = redirectedRequestId !== undefined;
    // A pending load or the very first document needs no permission from the listeners. A redirect
    // was not asked for in this sense, even during a load.
    const askedFor = !redirect && (this.loading !== undefined || this.address === "");
    const reload = withoutFragment(url) === withoutFragment(engineAddress(this.address));
    // Everything else, also an own address that a page goes to by itself, is put to the
    // "navigation" listeners.
    if ((askedFor || reload) && this.options.site.has(url)) return true;
    return this.mayGoTo(url, redirect);
  }

  /** `failure`: why its window never opened. */
  end(failure?: unknown): void {
    this.destroyed = true;
    // Without a failure, a load that is still pending resolves, so closing a window in the middle
    // of it is no error for the caller.
    this.endLoad(failure);
    this.world.end();
    this.emit("destroyed", undefined);
  }

  private mayGoTo(url: string, redirect: boolean): boolean {
    let refused = false;
    const refuse = () => {
      refused = true;
    };
    this.emit("navigation", { address: this.options.site.appAddress(url), redirect, refuse });
    // A listener must refuse during the event, as the answer is read right after it. Addresses
    // outside the app are announced as well, but never admitted.
    return !refused && url.startsWith(this.options.site.appPrefix);
  }

  private navigate(session: Session, url: string): void {
    // Remembered to notice below whether another load has taken its place, whose outcome this
    // answer must not decide.
    const loading = this.loading;
    session.send("Page.navigate", { url }).then(
      ({ loaderId, errorText }) => {
        if (this.loading !== loading) return;
        // Every other failure brings an error page, whose arrival ends the load.
        if (errorText === "net::ERR_ABORTED") this.endLoad(new Error(`Cannot load ${url}: ${errorText}`));
        else if (loaderId === undefined) this.endLoad(); // within the same document
      },
      (error: unknown) => loading?.reject(error),
    );
  }

  private endLoad(failure?: unknown): void {
    if (failure) this.loading?.reject(failure);
    else this.loading?.resolve();
    // From here on, admits() no longer takes a document as asked for.
    this.loading = undefined;
  }

  private senderOf(context: ExecutionContext): Sender {
    const main = context.auxData?.frameId === this.frameId;
    // A message from a frame inside the page gets null here, so a receiver can tell it from the
    // page's own.
    return { page: this, window: this.options.window, frame: main ? { main, address: this.address } : null };
  }
}
