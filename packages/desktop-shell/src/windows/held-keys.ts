// The keys of a window's page while the app listens to them. An event cannot wait for the main process, so the
// shell's world stops each one, and those that nobody keeps are sent to the page again.
import { TaskQueue } from "@tolvan-ai/base";
import type { Session } from "../engine";
import { logAs } from "../failures";
import { isKept, keyEvent } from "../key-events";
import { settlesWithin } from "../time-limit";
import type { KeyPress } from "../types";
import { HOLDS_KEYS, WORLD_NAME } from "../world-messages";
import type { WorldLink } from "./world-link";

const LONGEST_SCRIPT_MS = 3000;

export class HeldKeys {
  private readonly queue = new TaskQueue();
  private session: Session | undefined;
  private started = false;

  constructor(
    private readonly world: WorldLink,
    private readonly announce: (press: KeyPress) => void,
  ) {}

  start(): void {
    if (this.started) return;
    this.started = true;
    if (this.session) this.hold(this.session);
  }

  install(session: Session): void {
    this.session = session;
    if (this.started) this.hold(session);
  }

  private hold(session: Session): void {
    const source = `globalThis.${HOLDS_KEYS} = true`;
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD_NAME, runImmediately: true });
    this.world.on("key", ({ stroke }) => {
      if (isKept(stroke, this.announce)) return;
      // Sent at once, the key would overtake its pass and come round again.
      this.queue
        .run(async () => {
          await this.world.call("passKey", stroke);
          await session.send("Input.dispatchKeyEvent", keyEvent(stroke));
        })
        .catch(logAs("Failed to pass a key on"));
    });
    breakLoops(session);
  }
}

/** A script that loops for ever would keep every key, also the one that closes a window which fills the screen. */
function breakLoops(session: Session): void {
  const timer = setInterval(async () => {
    if (!(await settlesWithin(LONGEST_SCRIPT_MS, session.evaluate("0")))) session.tell("Runtime.terminateExecution");
  }, LONGEST_SCRIPT_MS).unref();
  session.on("ended", () => clearInterval(timer));
}
