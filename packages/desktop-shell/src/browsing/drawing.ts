// A page that is drawn only to be captured or printed. It lives outside the profile and reaches the app's schemes alone.
import { engineAddress } from "../addresses";
import { type Deferred, deferred } from "../deferred";
import { Emitter } from "../emitter";
import type { PausedRequest, Session } from "../engine";
import { GoneError, logAs } from "../failures";
import { nextPageId } from "../page-ids";
import type { Site } from "../serving";
import { answerWithin } from "../time-limit";
import type { Drawing, DrawingPage, PageEvents, Size } from "../types";
import type { BlankPage } from "./blank-pages";
import { unlessCrashed } from "./crashes";

const LONGEST_SCRIPT_MS = 5000;
/** The largest picture takes seconds on an idle machine. */
const LONGEST_DRAWING_MS = 60_000;
const NO_MARGINS = { marginTop: 0, marginRight: 0, marginBottom: 0, marginLeft: 0 };

const SETTLE = `(async () => {
  await document.fonts.ready;
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
})()`;

export interface DrawingOptions {
  readonly site: Site;
  readonly size: Size;
  readonly scale: number;
  /** `prepare` gets the page while it is still blank. */
  open(prepare: (session: Session) => void): Promise<BlankPage>;
}

export class ShellDrawing extends Emitter<PageEvents> implements Drawing, DrawingPage {
  readonly page = this;
  readonly id = nextPageId();
  address = "";
  private readonly opened: ReturnType<DrawingOptions["open"]>;
  private size: Size;
  private wanted: string | undefined;
  private loading: Deferred<void> | undefined;
  private crashed = false;
  private destroyed = false;
  /** The page tells of each before it answers a script, however late the request itself comes here. */
  private readonly requests = new Set<string>();

  constructor(private readonly options: DrawingOptions) {
    super();
    this.size = options.size;
    this.opened = options.open((session) => this.prepare(session));
    this.opened.catch(() => {}); // each use of the page fails with it
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  setSize(size: Size): void {
    this.size = size;
    this.use(async (session) => this.applySize(session)).catch(() => {}); // and so does the next use
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.opened.then(
      ({ close }) => close(),
      () => {},
    );
    this.emit("destroyed", undefined);
  }

  async load(address: string): Promise<void> {
    const url = engineAddress(address);
    if (!this.options.site.isOfScheme(url))
      throw new Error(`A drawing cannot show ${address}: it is not the app's own.`);
    await this.use(async (session) => {
      this.wanted = new URL(url).href;
      const loading = deferred();
      this.loading?.resolve();
      this.loading = loading;
      const { errorText, loaderId } = await session.send("Page.navigate", { url });
      if (errorText) throw new Error(`Cannot load ${address}: ${errorText}`);
      if (loaderId !== undefined) await loading.promise;
    });
  }

  evaluate(script: string): Promise<unknown> {
    return this.use((session) => answerWithin(LONGEST_SCRIPT_MS, session.evaluate(script)));
  }

  settled(): Promise<void> {
    return this.settle().catch(() => {});
  }

  capture(): Promise<Uint8Array> {
    return this.draw("Page.captureScreenshot", {});
  }

  pdf({ page }: { page: "css" | Size }): Promise<Uint8Array> {
    const paper = page === "css" ? { preferCSSPageSize: true } : { paperWidth: page.width, paperHeight: page.height };
    return this.draw("Page.printToPDF", { printBackground: true, ...NO_MARGINS, ...paper });
  }

  /** What comes after the load, such as a style sheet, may lead to more. */
  private async settle(): Promise<void> {
    const deadline = performance.now() + LONGEST_SCRIPT_MS;
    do await this.evaluate(SETTLE);
    while (this.requests.size > 0 && performance.now() < deadline);
  }

  /** A short question first: a page that loops must not get the time of a large picture. */
  private async draw(method: "Page.captureScreenshot" | "Page.printToPDF", params: object): Promise<Uint8Array> {
    await this.evaluate("0");
    const { data } = await this.use((session) => answerWithin(LONGEST_DRAWING_MS, session.send(method, params)));
    return Buffer.from(data, "base64");
  }

  private async use<Value>(work: (session: Session) => Promise<Value>): Promise<Value> {
    const { session } = await this.opened;
    if (this.destroyed) throw new GoneError("The drawing was destroyed.");
    return unlessCrashed(session, this.crashed, work(session));
  }

  private prepare(session: Session): void {
    const { targetId } = session.target;
    session.on("Inspector.targetCrashed", () => (this.crashed = true));
    session.on("ended", () => this.loading?.reject(new GoneError("The drawing has ended.")));
    session.on("Fetch.requestPaused", (request) => this.answer(session, request));
    let arrived: Deferred<void> | undefined;
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== targetId || !this.options.site.isOfScheme(frame.url)) return;
      arrived = this.loading;
      this.address = this.options.site.appAddress(frame.url + (frame.urlFragment ?? ""));
      this.emit("new-document", undefined);
    });
    // Not the load event: a page that tries to leave while it loads has none.
    session.on("Page.frameStoppedLoading", ({ frameId }) => frameId === targetId && arrived?.resolve());
    session.on("Page.windowOpen", ({ url }) => this.emit("new-window", { address: url }));
    session.on("Page.javascriptDialogOpening", () => session.tell("Page.handleJavaScriptDialog", { accept: false }));
    session.on("Network.requestWillBeSent", ({ requestId, request, type }) => {
      // A sound or a film is fetched as it plays, and of a worker's script, which is a blob, no end is told here.
      if (type !== "Media" && this.options.site.isOfScheme(request.url)) this.requests.add(requestId);
    });
    session.on("Network.loadingFinished", ({ requestId }) => this.requests.delete(requestId));
    session.on("Network.loadingFailed", ({ requestId }) => this.requests.delete(requestId));
    session.tell("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1, maxPostDataSize: 1 });
    session.tell("Page.enable");
    // On this session: no other page of the engine is answered.
    session.tell("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
    session.tell("Emulation.setScrollbarsHidden", { hidden: true });
    this.applySize(session);
  }

  private applySize(session: Session): void {
    const [width, height] = [Math.round(this.size.width), Math.round(this.size.height)];
    session.tell("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: this.options.scale,
      mobile: false,
    });
  }

  private answer(session: Session, paused: PausedRequest): void {
    const { site } = this.options;
    const { requestId, request, frameId, resourceType, redirectedRequestId } = paused;
    const url = request.url + (request.urlFragment ?? "");
    let refused = !site.isOfScheme(url);
    if (resourceType === "Document" && frameId === session.target.targetId && url !== this.wanted) {
      const refuse = () => {
        refused = true;
      };
      this.emit("navigation", { address: site.appAddress(url), redirect: redirectedRequestId !== undefined, refuse });
    }
    if (refused) {
      session.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    site.serve(paused, session).catch(logAs("Failed to answer a drawing"));
  }
}
