// Where a view's main frame is and where it goes: the guard, the history, and the events that tell of both.
import { BLANK, type History, type PausedRequest, type ProtocolEvents, type Session } from "../engine";
import { logAs } from "../failures";
import type { BrowseEvent } from "../types";

const ABORTED = "net::ERR_ABORTED";
/** Wanted in place of an address. */
export const RELOAD = "reload";
const NO_HISTORY: History = { currentIndex: 0, entries: [] };

interface NavigatorOptions {
  announce(event: BrowseEvent): void;
  mayGoTo(address: string, redirect: boolean): boolean;
}

/** A navigation that has begun and not yet brought its document. */
interface Departure {
  readonly session: Session;
  readonly loaderId: string;
  address: string;
  refused: boolean;
}

export class Navigator {
  address = "";
  title = "";
  loading = false;
  history = NO_HISTORY;
  departure: Departure | undefined;
  /** Why the present document is an error page. */
  failure: string | undefined;
  /** What the app has asked for last; the page has started whatever else comes. */
  wanted: string | undefined;
  private lastError = "";
  private lastRefused = "";
  private told: Promise<unknown> = Promise.resolve();
  private held = 0;

  constructor(private readonly options: NavigatorOptions) {}

  follow(session: Session): void {
    const inMainFrame =
      <Event extends { frameId: string }>(listener: (event: Event) => void) =>
      (event: Event) =>
        event.frameId === session.target.targetId && listener(event);
    session.on(
      "Page.frameStartedLoading",
      inMainFrame(() => this.setLoading(true)),
    );
    session.on(
      "Page.frameStoppedLoading",
      inMainFrame(() => this.setLoading(false)),
    );
    session.on(
      "Page.frameStartedNavigating",
      inMainFrame((started) => this.depart(session, started)),
    );
    session.on(
      "Page.navigatedWithinDocument",
      inMainFrame(({ url }) => {
        this.address = url;
        this.announce({ kind: "navigated-within", address: url }, this.readHistory(session));
      }),
    );
    session.on(
      "Page.frameNavigated",
      ({ frame }) => frame.id === session.target.targetId && this.arrive(session, frame),
    );
    session.on("Network.requestWillBeSent", ({ requestId, request, redirectResponse }) => {
      if (redirectResponse && requestId === this.departure?.loaderId)
        this.redirect(request.url + (request.urlFragment ?? ""));
    });
    session.on("Network.loadingFailed", ({ requestId, errorText }) => {
      if (requestId !== this.departure?.loaderId) return;
      const { address, refused } = this.departure;
      this.lastError = errorText.replace("net::", "");
      if (errorText !== ABORTED) return; // an error page follows
      this.departure = undefined;
      if (!refused) this.announce({ kind: "failed", address, description: this.lastError, aborted: true });
    });
  }

  /** Decides about a document for the main frame. */
  admits({ request, redirectedRequestId }: PausedRequest): boolean {
    const { departure } = this;
    const address = request.url + (request.urlFragment ?? "");
    // The request of a navigation that was stopped may still come.
    if (!departure)
      return address !== this.lastRefused && this.options.mayGoTo(address, redirectedRequestId !== undefined);
    if (redirectedRequestId !== undefined) this.redirect(address);
    return !departure.refused;
  }

  noteTitle(title: string): void {
    if (this.failure !== undefined || title === this.title) return;
    this.title = title;
    this.announce({ kind: "title", title });
  }

  /** The page's process has ended. */
  lose(description: string): void {
    this.failure = description;
    this.announce({ kind: "failed", address: this.address || BLANK, description, aborted: false });
    this.setLoading(false);
  }

  forgetHistory(): void {
    const { currentIndex, entries } = this.history;
    this.history = { currentIndex: 0, entries: entries.slice(currentIndex, currentIndex + 1) };
  }

  /** Settles when the listeners have heard all that has happened so far. */
  caughtUp(): Promise<unknown> {
    return this.told;
  }

  private setLoading(loading: boolean): void {
    if (!loading) this.departure = undefined;
    if (this.loading === loading) return;
    this.loading = loading;
    this.announce({ kind: loading ? "loading" : "loaded" });
  }

  /** The guard is asked here, before the request: what it refuses must not count as leaving. */
  private depart(
    session: Session,
    { url, loaderId, navigationType }: ProtocolEvents["Page.frameStartedNavigating"],
  ): void {
    if (/sameDocument/i.test(navigationType)) return;
    const reloads = navigationType.startsWith("reload");
    // The engine may take a reload for a load of the same address, and the other way round.
    const byPage = this.wanted !== url && !(this.wanted === RELOAD && (reloads || url === this.address));
    if (!byPage) this.wanted = undefined;
    const departure = { session, loaderId, address: url, refused: false };
    this.departure = departure;
    if (byPage && !reloads && !this.options.mayGoTo(url, false)) this.refuse(departure);
    else this.announce({ kind: "leaving", byPage });
  }

  /** Told twice where a request is made for it. */
  private redirect(address: string): void {
    const { departure } = this;
    if (!departure || departure.refused || departure.address === address) return;
    departure.address = address;
    if (!this.options.mayGoTo(address, true)) this.refuse(departure);
  }

  /** Its request is refused too; but a service worker answers without one. */
  private refuse(departure: Departure): void {
    departure.refused = true;
    this.lastRefused = departure.address;
    departure.session.tell("Page.stopLoading");
  }

  private arrive(session: Session, frame: ProtocolEvents["Page.frameNavigated"]["frame"]): void {
    if (this.departure?.loaderId === frame.loaderId) {
      if (this.departure.refused) this.turnBack(session);
      this.departure = undefined;
    }
    const address = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    const description = frame.unreachableUrl === undefined ? undefined : this.lastError || "ERR_FAILED";
    Object.assign(this, { address, title: "", failure: description, lastError: "" });
    this.announce(
      description === undefined
        ? { kind: "navigated", address }
        : { kind: "failed", address, description, aborted: false },
      this.readHistory(session),
    );
  }

  /** A service worker has been quicker than the refusal. */
  private turnBack(session: Session): void {
    this.wanted = this.address || BLANK;
    session.tell("Page.navigate", { url: this.wanted });
  }

  /** The engine refuses while it moves the page to another process, which is a matter of moments. */
  private async readHistory(session: Session): Promise<void> {
    for (let attempt = 0; attempt < 20 && !session.ended; attempt++) {
      try {
        this.history = await session.send("Page.getNavigationHistory");
        return;
      } catch (error) {
        logAs("Failed to read a page's history")(error);
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    }
  }

  /** In order; and at once where nothing is awaited, so that it keeps its place among a debugger's events. */
  private announce(event: BrowseEvent, after?: Promise<void>): void {
    if (!after && this.held === 0) {
      this.options.announce(event);
      return;
    }
    this.held++;
    this.told = Promise.all([this.told, after]).then(() => {
      this.held--;
      this.options.announce(event);
    });
  }
}
