// Windows moves, replaces and removes no file that another program has open. A virus scanner or an indexer has each new
// one open for a moment.
import { setTimeout as sleep } from "node:timers/promises";
import { errorCode } from "./portable";

const LONGEST_WAIT_MS = 2000;
const STEP_MS = 20;
const CODES = ["EPERM", "EACCES", "EBUSY"];

/** Gives what decides about a failure. Elsewhere these codes name what lasts. */
function patience(platform: NodeJS.Platform): (error: unknown) => void {
  const end = performance.now() + LONGEST_WAIT_MS;
  return (error) => {
    if (platform !== "win32" || !CODES.includes(String(errorCode(error))) || performance.now() > end) throw error;
  };
}

/** Does it again while another program has the file open. */
export async function whenFree<Value>(work: () => Promise<Value>, platform = process.platform): Promise<Value> {
  const orThrow = patience(platform);
  for (;;) {
    try {
      return await work();
    } catch (error) {
      orThrow(error);
      await sleep(STEP_MS);
    }
  }
}

/** As `whenFree`, for callers that cannot wait. */
export function whenFreeSync<Value>(work: () => Value, platform = process.platform): Value {
  const orThrow = patience(platform);
  const clock = new Int32Array(new SharedArrayBuffer(4));
  for (;;) {
    try {
      return work();
    } catch (error) {
      orThrow(error);
      Atomics.wait(clock, 0, 0, STEP_MS);
    }
  }
}
