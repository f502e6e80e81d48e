// Waiting for a condition, never for a time.
import { setTimeout as sleep } from "node:timers/promises";

/** Generous, for a machine under load; a test that passes never waits this long. */
const PATIENCE_MS = Number(process.env["TOLVAN_TEST_PATIENCE_MS"] ?? 40_000);

/** Tries until `attempt` stops throwing; when patience ends, fails with `what` and the last reason. */
export async function insist<Value>(what: string, attempt: () => Promise<Value>, ms = PATIENCE_MS): Promise<Value> {
  const failure = new Error(); // made here, its stack still leads to the test
  const deadline = performance.now() + ms;
  for (let pause = 5; ; pause = Math.min(pause * 2, 50)) {
    try {
      return await attempt();
    } catch (error) {
      if (error instanceof Hopeless || performance.now() > deadline) {
        failure.message = `${what}: ${error instanceof Error ? error.message : error}`;
        throw failure;
      }
    }
    await sleep(pause);
  }
}

/** Ends the trying at once. */
export class Hopeless extends Error {}
