// An engine: the installed browser, as it draws the app's windows or shows web pages. Started at need, and again after it has ended.
import { Emitter } from "../emitter";
import { GoneError } from "../failures";
import { Engine, type EngineOptions } from "./engine";
import { chooseProfile } from "./profile";

export { describeException, type Session } from "./connection";
export { AUTO_ATTACH, BLANK, type Engine, type EngineOptions, type OpenedWindow } from "./engine";
export { HELPER_FILES, type Helper } from "./helper";
export { browserFolder } from "./launch";
export type {
  ExecutionContext,
  FrameTree,
  History,
  PageDialog,
  PasswordRequest,
  PausedRequest,
  ProtocolEvents,
  WindowBounds,
  WindowState,
} from "./protocol";

const MOST_ENDS = 3;
const WITHIN_MS = 60_000;

interface KeeperEvents {
  started: Engine;
  /** It has ended without being asked to, with this exit code. */
  lost: number | null;
}

export class EngineKeeper extends Emitter<KeeperEvents> {
  /** The one that runs or ran last. */
  latest: Engine | undefined;
  private running: Promise<Engine> | undefined;
  private endTimes: number[] = [];
  private closed = false;

  constructor(private readonly options: () => EngineOptions) {
    super();
  }

  get(): Promise<Engine> {
    if (this.closed) return Promise.reject(new GoneError("The app has ended."));
    this.running ??= this.start().catch((error: unknown) => {
      this.running = undefined;
      throw this.closed ? new GoneError("The app has ended.") : error;
    });
    return this.running;
  }

  async close(): Promise<void> {
    this.closed = true;
    await this.latest?.close();
  }

  private async start(): Promise<Engine> {
    const options = this.options();
    this.endTimes = this.endTimes.filter((time) => Date.now() - time < WITHIN_MS);
    if (this.endTimes.length >= MOST_ENDS)
      throw new Error(`${options.title} failed to start: its browser has ended ${MOST_ENDS} times within a minute.`);
    // Two processes must never share the profile.
    if (this.latest) await this.latest.close();
    if (this.closed) throw new GoneError("The app has ended.");
    const profile = chooseProfile(options.profile, options.environment);
    const engine = new Engine({ ...options, profile: profile.folder });
    void engine.ended.then(profile.release);
    this.latest = engine;
    await engine.start();
    engine.browser.on("ended", () => this.lose(engine));
    this.emit("started", engine);
    return engine;
  }

  private lose(engine: Engine): void {
    if (this.closed) return;
    this.running = undefined;
    this.endTimes.push(Date.now());
    void engine.ended.then((code) => this.emit("lost", code));
  }
}
