// Waits that other people's code cannot make endless. Each ends only the wait: the work itself goes on, unless it heeds
// a `limitedSignal`.

/** A timer that is set for longer fires at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** The work's value, or undefined once the signal has fired and the grace has passed. */
export function unlessAborted<Value>(
  work: Promise<Value>,
  signal: AbortSignal,
  graceMs = 0,
): Promise<Value | undefined> {
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const giveUp = () => {
      timer = setTimeout(() => resolve(undefined), graceMs);
    };
    if (signal.aborted) giveUp();
    else signal.addEventListener("abort", giveUp, { once: true });
    work.then(resolve, reject).finally(() => {
      clearTimeout(timer);
      signal.removeEventListener("abort", giveUp);
    });
  });
}

/** The work's value, or undefined when it takes longer. */
export function within<Value>(ms: number, work: Promise<Value>): Promise<Value | undefined> {
  return unlessAborted(work, AbortSignal.abort(), ms);
}

/** For work that heeds a signal and so ends itself: fires with the given one, or after so many milliseconds. */
export function limitedSignal(signal: AbortSignal, ms: number): AbortSignal {
  const late = AbortSignal.timeout(ms);
  // `any` does not hold what it joins, and a time-out that is collected never fires. One that is listened to stays.
  late.addEventListener("abort", () => {});
  return AbortSignal.any([signal, late]);
}

/** The work's value; fails with the signal's reason as soon as that fires. After it has, the work is not begun. */
export async function rejectOnAbort<Result>(
  signal: AbortSignal | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!signal) return work();
  signal.throwIfAborted();
  let stop = () => {};
  const aborted = new Promise<never>((_resolve, reject) => {
    stop = () => reject(signal.reason);
  });
  signal.addEventListener("abort", stop);
  try {
    return await Promise.race([aborted, work()]);
  } finally {
    signal.removeEventListener("abort", stop);
  }
}
