// Time-outs of a computer that sleeps: as it wakes they fire at once, while the answers still lie unread.

const LATE_MS = 1_000;
/** For those answers to be read, and what the server sends again to arrive. */
const WAKE_MS = 10_000;

/** Whether a timer that was due then, by `performance.now()`, has fired so late that we must have slept. */
export function isLate(due: number): boolean {
  return performance.now() - due > LATE_MS;
}

/** Calls back after some time awake. Gives the means to call it off. */
export function afterAwake(ms: number, callback: () => void): () => void {
  const due = performance.now() + ms;
  let timer = setTimeout(() => {
    if (isLate(due)) timer = setTimeout(callback, Math.min(ms, WAKE_MS));
    else callback();
  }, ms);
  return () => clearTimeout(timer);
}
