// A view's page as the browse engine has it: its frames, its size, and whether it is drawn at all.
import { Emitter } from "../emitter";
import { AUTO_ATTACH, type Engine, type Session } from "../engine";
import { logAs } from "../failures";
import { settlesWithin } from "../time-limit";
import type { DocumentScript, Point, Size } from "../types";
import { type Picked, WORLD_BINDING, WORLD_NAME } from "../world-messages";
import { unlessCrashed } from "./crashes";
import { runInDocuments } from "./frames";
import { CHOOSE, PICK, type TabNotice } from "./messages";
import type { TabState } from "./wakefulness";
import worldScript from "./world/index?script";
import refusedWindowsScript from "./world/refused-windows?script";

const LONGEST_SILENCE_MS = 2000;
const LONGEST_CRASH_MS = 10_000;

export interface Metrics extends Size {
  /** Pixels of the screen for one of the page. */
  readonly scale: number;
}

export interface TabEvents {
  /** `choose` answers a list with an index, and a picker. */
  notice: { readonly notice: TabNotice; choose(choice: number | Picked): void };
  /** By one of its file inputs. */
  "files-wanted": { readonly several: boolean; give(files: string[]): void };
  "window-wanted": { readonly address: string; readonly byUser: boolean | "unknown" };
  /** Of the page's own accord. */
  crashed: undefined;
}

export class Tab extends Emitter<TabEvents> {
  /** The ids of all its frames. */
  readonly frames = new Set<string>();
  /** Its own, and that of each frame that lives in another process. */
  readonly sessions = new Set<Session>();
  crashed = false;
  /** Pixels of a frame for one of the page. */
  scale = 1;
  /** Settles when the last `setState` has taken effect. */
  stateSet: Promise<unknown> = Promise.resolve();
  private readonly scripts: DocumentScript[] = [];
  private crashWanted = false;
  private state: TabState = "awake";
  private readonly windowId: Promise<number>;

  /** `session` is still stopped before its first document. */
  constructor(
    readonly engine: Engine,
    readonly session: Session,
    private readonly engineScale: number,
  ) {
    super();
    const { targetId } = session.target;
    this.windowId = engine.browser.send("Browser.getWindowForTarget", { targetId }).then(({ windowId }) => windowId);
    this.windowId.catch(logAs("Failed to find a tab's window"));
    this.install(session);
    session.tell("Emulation.setFocusEmulationEnabled", { enabled: true });
    // For redirects and the reason of a failed load alone: no content is kept.
    session.tell("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1, maxPostDataSize: 1 });
    session.on("Inspector.targetCrashed", () => {
      this.crashed = true;
      if (!this.crashWanted) this.emit("crashed", undefined);
      this.crashWanted = false;
    });
    session.on("Inspector.targetReloadedAfterCrash", () => (this.crashed = false));
  }

  /** The engine's frames are as fine as the finest screen at its start; for a finer one the page is enlarged. */
  setMetrics({ width, height, scale: wanted }: Metrics): void {
    this.scale = Math.max(wanted, this.engineScale);
    const scale = this.enlargement;
    const metrics = { width, height, deviceScaleFactor: this.scale, scale, mobile: false, dontSetVisibleSize: true };
    this.session.tell("Emulation.setDeviceMetricsOverride", metrics);
    this.session.tell("Emulation.setVisibleSize", {
      width: Math.round(width * scale),
      height: Math.round(height * scale),
    });
  }

  /** From the page's pixels to those in which the engine takes input. */
  toInput({ x, y }: Point): Point {
    return { x: x * this.enlargement, y: y * this.enlargement };
  }

  setDark(dark: boolean): void {
    const features = [{ name: "prefers-color-scheme", value: dark ? "dark" : "light" }];
    this.session.tell("Emulation.setEmulatedMedia", { features });
  }

  /**
   * Asleep it is a hidden page, as a browser's tab in the background: no animations, no frames. While it is shown the
   * stream keeps it drawing, and its own window, which would draw each frame a second time for nobody, is put away too.
   */
  setState(state: TabState): void {
    if (this.state === state) return;
    this.state = state;
    this.session.tell("Emulation.setFocusEmulationEnabled", { enabled: state !== "asleep" });
    const bounds = { windowState: state === "awake" ? "normal" : "minimized" };
    this.stateSet = this.windowId
      .then((windowId) => this.engine.browser.send("Browser.setWindowBounds", { windowId, bounds }))
      .catch(logAs("Failed to show or hide a tab"));
  }

  /** Ends the page's process when a script holds it: the next document would wait for that process for ever. */
  async breakFree(): Promise<void> {
    if (this.crashed || (await settlesWithin(LONGEST_SILENCE_MS, this.session.evaluate("0")))) return;
    this.crashWanted = true;
    // It is answered only by the crash.
    await settlesWithin(LONGEST_CRASH_MS, this.unlessCrashed(this.session.send("Page.crash")));
  }

  addScript(script: DocumentScript): void {
    this.scripts.push(script);
    for (const session of this.sessions) runInDocuments(session, script);
  }

  unlessCrashed<Value>(work: Promise<Value>): Promise<Value> {
    return unlessCrashed(this.session, this.crashed, work);
  }

  close(): void {
    this.engine.browser.tell("Target.closeTarget", { targetId: this.session.target.targetId });
  }

  /** Left open, it would take the next keys. Only it hears this one. */
  private closePicker(): void {
    const key = { key: "Escape", code: "Escape", windowsVirtualKeyCode: 27 };
    this.session.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
  }

  private get enlargement(): number {
    return this.scale / this.engineScale;
  }

  private install(session: Session): void {
    this.sessions.add(session);
    for (const end of ["ended", "Inspector.targetCrashed"] as const)
      session.on(end, () => this.sessions.delete(session));
    session.on("Inspector.targetReloadedAfterCrash", () => this.sessions.add(session));
    this.frames.add(session.target.targetId);
    session.on("Page.frameAttached", ({ frameId }) => this.frames.add(frameId));
    session.on("Page.frameDetached", ({ frameId, reason }) => reason === "remove" && this.frames.delete(frameId));
    session.onBinding(WORLD_BINDING, ({ uniqueId: uniqueContextId }) => {
      const choose = (choice: number | Picked) =>
        void session
          .call(typeof choice === "number" ? CHOOSE : PICK, [choice], { uniqueContextId, userGesture: true })
          .catch(logAs("Failed to choose an option"));
      return (payload) => {
        const notice: TabNotice = JSON.parse(payload);
        if (notice.kind === "unseen") this.closePicker();
        this.emit("notice", { notice, choose });
      };
    });
    session.on("Page.fileChooserOpened", ({ backendNodeId, mode }) => {
      const give = (files: string[]) => session.tell("DOM.setFileInputFiles", { backendNodeId, files });
      if (backendNodeId !== undefined) this.emit("files-wanted", { several: mode === "selectMultiple", give });
    });
    session.on("Page.windowOpen", ({ url, userGesture }) =>
      this.emit("window-wanted", { address: url, byUser: userGesture }),
    );
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (disposition.startsWith("new")) this.emit("window-wanted", { address: url, byUser: "unknown" });
    });
    // A frame of another site is a target of its own; workers attach too, and hang until they are let go.
    session.on("attached", (child) => {
      if (child.target.type === "iframe") this.install(child);
      child.tell("Runtime.runIfWaitingForDebugger");
    });
    session.tell("Target.setAutoAttach", AUTO_ATTACH);
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: WORLD_BINDING, executionContextName: WORLD_NAME });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: worldScript, worldName: WORLD_NAME });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: refusedWindowsScript });
    for (const script of this.scripts) runInDocuments(session, script);
    session.tell("Page.setInterceptFileChooserDialog", { enabled: true });
  }
}
