// Runs a model's script in a thread of its own, which can be ended whatever the script does.
import { on } from "node:events";
import { Worker } from "node:worker_threads";
import { errorMessage } from "@tolvan-ai/base";

export interface ScriptLimits {
  /** The script's own work. Waiting for a tool, or for the user's approval, does not count. */
  readonly timeMs: number;
  readonly memoryBytes: number;
  readonly calls: number;
  readonly callsAtOnce: number;
  /** Its output and its calls' arguments together. */
  readonly sentCharacters: number;
}

export const SCRIPT_LIMITS: ScriptLimits = {
  timeMs: 30_000,
  memoryBytes: 256 * 1024 ** 2,
  calls: 250,
  callsAtOnce: 8,
  sentCharacters: 4_000_000,
};

export interface ScriptCall {
  readonly name: string;
  readonly json: string;
}

export interface ScriptAnswer {
  readonly text: string;
  readonly isError: boolean;
}

export type WorkerMessage =
  | { readonly kind: "started" }
  | { readonly kind: "print"; readonly text: string }
  | { readonly kind: "calls"; readonly calls: readonly ScriptCall[] }
  | { readonly kind: "end"; readonly failure: string | undefined };

export interface ScriptHost {
  readonly signal: AbortSignal;
  print(text: string): void;
  /** One answer for each call. Throwing ends the script, which cannot catch that. */
  call(calls: readonly ScriptCall[]): Promise<ScriptAnswer[]>;
}

/** A time limit whose clock can be stopped. */
function timeAllowance(totalMs: number) {
  const spent = new AbortController();
  let [leftMs, since] = [totalMs, 0];
  let timer: NodeJS.Timeout | undefined;
  return {
    signal: spent.signal,
    resume() {
      since = performance.now();
      timer = setTimeout(() => spent.abort(), Math.max(0, leftMs));
    },
    pause() {
      clearTimeout(timer);
      leftMs -= performance.now() - since;
    },
  };
}

/** Gives the sentence that says why the script failed; undefined when it ran to its end. */
export async function runScript(code: string, host: ScriptHost, limits = SCRIPT_LIMITS): Promise<string | undefined> {
  const worker = new Worker(new URL("./script.worker.js", import.meta.url), { workerData: { code, limits }, env: {} });
  // One that comes after the loop has ended would else be thrown in this thread.
  worker.on("error", () => {});
  const time = timeAllowance(limits.timeMs);
  try {
    for await (const [received] of on(worker, "message", { signal: AbortSignal.any([host.signal, time.signal]) })) {
      const message: WorkerMessage = received;
      if (message.kind === "end") return message.failure;
      if (message.kind === "print") host.print(message.text);
      if (message.kind === "started") time.resume();
      if (message.kind !== "calls") continue;
      time.pause();
      worker.postMessage(await host.call(message.calls));
      time.resume();
    }
    return "The script ended without a result.";
  } catch (error) {
    if (host.signal.aborted) return "The script was stopped.";
    return time.signal.aborted
      ? `The script computed for more than ${limits.timeMs / 1000} seconds.`
      : errorMessage(error);
  } finally {
    time.pause();
    await worker.terminate();
  }
}
