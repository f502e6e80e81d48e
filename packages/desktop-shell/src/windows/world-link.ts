// The main process's end of the shell's isolated world in a page and its frames.
import { deferred } from "../deferred";
import { Emitter } from "../emitter";
import { AUTO_ATTACH, type Session } from "../engine";
import { GoneError, logAs } from "../failures";
import worldScript from "../world/index?script";
import noWindowsScript from "../world/no-windows?script";
import { WORLD_BINDING, WORLD_NAME, type WorldCalls, type WorldNotice } from "../world-messages";

type Notices = { [Notice in WorldNotice as Notice["kind"]]: Notice };

const FROM_ANY_FRAME: readonly WorldNotice["kind"][] = ["chord", "focus-moved"];

export class WorldLink extends Emitter<Notices> {
  private document = deferred<{ session: Session; uniqueContextId: string }>();
  private greeted = false;
  private ended = false;

  install(page: Session): void {
    this.installIn(page, page.target.targetId);
    page.tell("Page.addScriptToEvaluateOnNewDocument", { source: noWindowsScript });
    page.on("Runtime.executionContextsCleared", () => this.forgetDocument());
  }

  end(): void {
    this.forgetDocument();
    this.ended = true;
    this.document.reject(new GoneError("The window has closed."));
  }

  /** In the main frame's world, once it has a document. Fails with a `GoneError` when that goes before the answer. */
  evaluate<Value>(expression: string): Promise<Value> {
    return this.inDocument((session, uniqueContextId) => session.evaluate(expression, { uniqueContextId }));
  }

  call<Name extends keyof WorldCalls>(name: Name, ...values: Parameters<WorldCalls[Name]>) {
    return this.inDocument((session, uniqueContextId) =>
      session.call<Awaited<ReturnType<WorldCalls[Name]>>>(`shellWorld.${name}`, values, { uniqueContextId }),
    );
  }

  /**
   * The engine compiles the values of a `call` and keeps that text: of frames, ten megabytes each second.
   * What is evaluated as a console's input is not kept, and is copied less often.
   */
  drawView(...values: Parameters<WorldCalls["drawView"]>): Promise<void> {
    const expression = `await shellWorld.drawView(...${JSON.stringify(values)})`;
    return this.inDocument((session, uniqueContextId) =>
      session.evaluate(expression, { uniqueContextId, replMode: true }),
    );
  }

  tell<Name extends keyof WorldCalls>(name: Name, ...values: Parameters<WorldCalls[Name]>): void {
    this.call(name, ...values).catch(logAs("Failed to update a window"));
  }

  private async inDocument<Value>(work: (session: Session, uniqueContextId: string) => Promise<Value>): Promise<Value> {
    const asked = this.document;
    const { session, uniqueContextId } = await asked.promise;
    try {
      return await work(session, uniqueContextId);
    } catch (error) {
      // This may be the first news of it; the next call must wait for the next document.
      if (error instanceof GoneError && this.document === asked) this.forgetDocument();
      throw error;
    }
  }

  private installIn(session: Session, mainFrame: string): void {
    session.onBinding(WORLD_BINDING, (context) => (payload) => {
      const notice: WorldNotice = JSON.parse(payload);
      if (context.auxData?.frameId !== mainFrame && !FROM_ANY_FRAME.includes(notice.kind)) return;
      if (notice.kind === "hello") this.greet(session, context.uniqueId);
      this.emit(notice.kind, notice);
    });
    // A frame of another site is a target of its own; workers attach too, and hang until they are let go.
    session.on("attached", (child) => {
      if (child.target.type === "iframe") this.installIn(child, mainFrame);
      child.tell("Runtime.runIfWaitingForDebugger");
    });
    session.tell("Target.setAutoAttach", AUTO_ATTACH);
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    // Else the engine notes a stack for each listener that is added, and parses the page's whole script again for it.
    session.tell("Runtime.setMaxCallStackSizeToCapture", { size: 0 });
    session.tell("Runtime.addBinding", { name: WORLD_BINDING, executionContextName: WORLD_NAME });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: worldScript, worldName: WORLD_NAME });
  }

  private greet(session: Session, uniqueContextId: string): void {
    this.forgetDocument();
    this.greeted = true;
    this.document.resolve({ session, uniqueContextId });
  }

  private forgetDocument(): void {
    if (this.greeted && !this.ended) this.document = deferred();
    this.greeted = false;
  }
}
