// A session of the DevTools protocol for the app, apart from the shell's own.

import { errorMessage } from "@tolvan-ai/base";
import { Emitter } from "../emitter";
import type { Session } from "../engine";
import type { DebuggerSession, Size } from "../types";
import type { Tab } from "./tab";

interface DebuggerOptions {
  readonly tab: Tab;
  readonly session: Session;
  /** Null: back to the view's bounds. */
  setViewport(size: Size | null): void;
  onCommand(method: string): void;
}

const isNumber = (value: unknown) => typeof value === "number";

export class TabDebugger implements DebuggerSession {
  private readonly events = new Emitter<{ detached: string }>();
  /**
   * The reason of the first detachment. Once it is set, `send` refuses every command.
   */
  private detached: string | undefined;

  constructor(private readonly options: DebuggerOptions) {
    const { tab, session } = options;
    // The tab's listener is removed when the session ends, so that a later crash does not reach a
    // debugger that is already gone.
    const stop = tab.on("crashed", () => this.detach("the page crashed"));
    session.on("ended", () => {
      stop();
      this.detach(tab.engine.browser.ended ? "the browser ended" : "target closed");
    });
  }

  async send(method: string, params: object = {}): Promise<unknown> {
    if (this.detached) throw new Error(`The debugger has let go of the page (${this.detached}).`);
    const { tab, session, onCommand } = this.options;
    // Told before anything is sent, so it also hears of commands that are answered here or fail.
    onCommand(method);
    // These commands do not go to the engine: the view itself is resized. The clearing one
    // normally carries no size, which leads to null below.
    if (/^Emulation\.(set|clear)DeviceMetricsOverride$/.test(method)) return this.setViewport(params);
    try {
      return await tab.unlessCrashed(
        session.send(method, method.startsWith("Input.") ? this.onScreen(params) : params),
      );
    } catch (error) {
      // The error reads as the engine's own words: "Page.navigate: Not allowed" becomes "Not
      // allowed". The full error stays as the cause.
      throw new Error(errorMessage(error).replace(`${method}: `, ""), { cause: error });
    }
  }

  onEvent(listener: (method: string, params: unknown) => void): () => void {
    return this.options.session.on("event", ({ method, params }) => listener(method, params));
  }

  onDetached(listener: (reason: string) => void): () => void {
    return this.events.on("detached", listener);
  }

  private setViewport({ width, height }: Partial<Size>): object {
    // A width or height of 0 counts as no size too.
    this.options.setViewport(width && height ? { width, height } : null);
    return {};
  }

  private onScreen(params: { x?: unknown; y?: unknown }): object {
    const { x, y } = params;
    // Key events carry no position and pass unchanged; for the others the tab converts the point.
    return isNumber(x) && isNumber(y) ? { ...params, ...this.options.tab.toInput({ x, y }) } : params;
  }

  private detach(reason: string): void {
    // A crash may be followed by the end of the session. The first reason stands, and listeners
    // hear of it once.
    if (this.detached) return;
    this.detached = reason;
    const { tab, session } = this.options;
    if (!session.ended) tab.engine.browser.tell("Target.detachFromTarget", { sessionId: session.id });
    this.events.emit("detached", reason);
  }
}
