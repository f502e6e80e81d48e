/*
 * Checks that each wait ends on time with its own kind of result, that finished work leaves no
 * listener on the signal, and that garbage collection does not disarm a time limit. One promise
 * that never settles stands for endless work, so only the wait itself can end.
 */
import { getEventListeners } from "node:events";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { limitedSignal, rejectOnAbort, unlessAborted, within } from "./waiting";

const never = new Promise<never>(() => {});

test("endless work is given up, each wait in its own way", async () => {
  const stop = new AbortController();
  const waits = Promise.allSettled([
    unlessAborted(never, stop.signal),
    rejectOnAbort(stop.signal, () => never),
    within(1, never),
  ]);
  stop.abort("stopped");
  expect(await waits).toEqual([
    { status: "fulfilled", value: undefined },
    { status: "rejected", reason: "stopped" },
    { status: "fulfilled", value: undefined },
  ]);
});

test("work that ends in time gives its value or its failure, and leaves no listener", async () => {
  const { signal } = new AbortController();
  // The signal has fired already, so the work has just the grace of a minute, and wins.
  expect(await unlessAborted(setImmediate(1), AbortSignal.abort(), 60_000)).toBe(1);
  await expect(unlessAborted(Promise.reject(new Error("No.")), signal)).rejects.toThrow("No.");
  expect(await rejectOnAbort(signal, () => setImmediate(2))).toBe(2);
  expect(getEventListeners(signal, "abort")).toEqual([]);
});

test("a signal's time limit outlasts a collection of garbage, and the signal that it joins still counts", async () => {
  // V8 gives `gc` only to contexts made after this flag is set, hence the new context below.
  setFlagsFromString("--expose-gc");
  const stop = new AbortController();
  // With ten minutes on `stopped`, only `stop` can fire it during the test.
  const [late, stopped] = [limitedSignal(stop.signal, 100), limitedSignal(stop.signal, 600_000)];
  await setImmediate();
  runInNewContext("gc")();
  await expect.poll(() => late.reason?.name).toBe("TimeoutError");
  stop.abort("stopped");
  expect(stopped.reason).toBe("stopped");
});
