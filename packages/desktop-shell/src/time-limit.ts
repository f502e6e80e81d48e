// For what a stranger's page may never answer. The work itself goes on.
import { within } from "@tolvan-ai/base";

/** Whether it has settled, either way, within that time. */
export async function settlesWithin(ms: number, work: Promise<unknown>): Promise<boolean> {
  return (await within(ms, Promise.allSettled([work]))) !== undefined;
}

export async function answerWithin<Value>(ms: number, work: Promise<Value>): Promise<Value> {
  if (await settlesWithin(ms, work)) return work;
  throw new Error(`The page did not answer within ${ms / 1000} seconds.`);
}
