// Matching a pattern that someone else wrote. Sixteen wildcards or "(a+)+" can keep a regular expression busy for years.
import { type Context, createContext, Script } from "node:vm";

/** All the time that one pattern may hold the event loop in slow matches. */
const BUDGET_MS = 500;
/** Quicker matches cost nothing, so that a sound pattern can be used for ever. */
const SLOW_MS = 10;

export const TOO_SLOW = Symbol("too slow");

const call = new Script("work()");
let context: Context | undefined;

/** The time-out of a script is the one thing that interrupts a regular expression. */
function interruptAfter<T>(timeout: number, work: () => T): T | typeof TOO_SLOW {
  context ??= createContext();
  context["work"] = work;
  try {
    return call.runInContext(context, { timeout, displayErrors: false });
  } catch (error) {
    // This error is of the other context, and so no instance of our Error.
    if (Object(error).code === "ERR_SCRIPT_EXECUTION_TIMEOUT") return TOO_SLOW;
    throw error;
  } finally {
    context["work"] = undefined;
  }
}

/**
 * Bounds a function that matches an outside pattern. Once its slow calls have taken half a second together, it is
 * interrupted and gives `TOO_SLOW` from then on. It must have no effects, since it can be cut off and called again.
 * Each call starts a thread for its timer: give it many subjects at once.
 */
export function boundedMatcher<Subject, Result>(
  match: (subject: Subject) => Result,
): (subject: Subject) => Result | typeof TOO_SLOW {
  let leftMs = BUDGET_MS;
  return (subject) => {
    while (leftMs > SLOW_MS) {
      const [started, usage] = [performance.now(), process.cpuUsage()];
      const result = interruptAfter(Math.ceil(leftMs), () => match(subject));
      // Time in which a busy or sleeping machine did not run us is not the pattern's fault.
      const { user, system } = process.cpuUsage(usage);
      const tookMs = Math.min(performance.now() - started, (user + system) / 1000);
      if (tookMs > SLOW_MS || result === TOO_SLOW) leftMs -= Math.max(tookMs, SLOW_MS);
      if (result !== TOO_SLOW) return result;
    }
    return TOO_SLOW;
  };
}
