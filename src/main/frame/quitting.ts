// Quitting: a question while work goes on, then a hold until the sessions have stopped.
import { setTimeout as sleep } from "node:timers/promises";
import type { Shell } from "desktop-shell";
import type { QuitQuestion } from "../../shared/app-shell";
import type { Translate } from "../../shared/strings";

/** Past this, a process without a window would only keep the lock from the next start. */
const STOP_TIMEOUT_MS = 15_000;

type Quitter = Pick<Shell, "on" | "quit">;

export interface QuitGuardOptions {
  /** Null when nothing goes on. */
  question(): QuitQuestion | null;
  confirm(question: QuitQuestion): Promise<boolean>;
  /** The user keeps the app running. */
  onKept(): void;
}

export interface QuitGuard {
  /** Whether quitting may go ahead. After a yes from the user, no quit asks again. */
  ask(): Promise<boolean>;
}

/** Holds every quit while something goes on, and asks once however many come meanwhile. */
export function guardQuit(shell: Quitter, { question, confirm, onKept }: QuitGuardOptions): QuitGuard {
  let allowed = false;
  let asking: Promise<boolean> | undefined;

  async function putQuestion(work: QuitQuestion): Promise<boolean> {
    allowed = await confirm(work);
    if (!allowed) onKept();
    return allowed;
  }

  async function ask(): Promise<boolean> {
    const work = allowed ? null : question();
    if (!work) return true;
    asking ??= putQuestion(work).finally(() => {
      asking = undefined;
    });
    return asking;
  }

  shell.on("quit-asked", (quit) => {
    if (allowed || !question()) return;
    quit.cancel();
    // Whoever asked first quits on a yes.
    if (asking !== undefined) return;
    ask().then(
      (agreed) => agreed && shell.quit(),
      (error: unknown) => console.error("The quit question failed", error),
    );
  });
  return { ask };
}

export function quitDetail({ running, goals, loops, editors }: QuitQuestion, t: Translate): string {
  const lines = [
    [running.length === 1 ? "quit.runningOne" : "quit.runningMany", running],
    ["quit.goals", goals],
    ["quit.loops", loops],
    ["quit.editors", editors],
  ] as const;
  return lines
    .filter(([, titles]) => titles.length > 0)
    .map(([key, titles]) =>
      t(key, {
        count: String(titles.length),
        titles: titles.map((title) => title ?? t("session.untitled")).join(t("common.comma")),
      }),
    )
    .join("\n");
}

/** Holds every quit until `stopSessions`, which runs once, has settled or has had its time. */
export function stopSessionsBeforeQuit(
  shell: Quitter,
  stopSessions: () => Promise<void>,
  timeoutMs = STOP_TIMEOUT_MS,
): void {
  let state: "running" | "stopping" | "stopped" = "running";

  async function stop(): Promise<void> {
    state = "stopping";
    const late = sleep(timeoutMs, undefined, { ref: false }).then(() => {
      throw new Error(`They were still stopping after ${timeoutMs / 1000} s.`);
    });
    try {
      await Promise.race([stopSessions(), late]);
    } catch (error) {
      console.error("Failed to stop the sessions", error);
    }
    state = "stopped";
    setImmediate(() => shell.quit());
  }

  shell.on("about-to-quit", (quit) => {
    if (state === "stopped") return;
    quit.cancel();
    if (state === "running") void stop();
  });
}
