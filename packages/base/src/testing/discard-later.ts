// A test's folders outlast it for a while.
import { onTestFinished } from "vitest";
import { discardFolder } from "./discard";

/** With the id of the test that has used each. */
const spent = new Map<string, string>();

/**
 * Removes a folder of the running test when a later one has ended, or with the run. A quit does not end this process as
 * it ends a user's, so work that was under way goes on for a moment, and would fail where its folder is gone.
 */
export function discardLater(folder: string): void {
  onTestFinished(({ task }) => {
    for (const [older, user] of spent) if (user !== task.id && spent.delete(older)) discardFolder(older);
    spent.set(folder, task.id);
  });
}
