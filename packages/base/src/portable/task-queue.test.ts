import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { TaskQueues } from "./task-queue";

test("tasks of one key take turns, also after a failure and when added late; other keys do not wait", async () => {
  const queues = new TaskQueues();
  const log: string[] = [];
  const slow = (name: string) => async () => {
    await setImmediate();
    log.push(name);
  };
  const failed = queues.run("a", () => Promise.reject(new Error("No.")));
  void queues.run("a", slow("second"));
  await expect(failed).rejects.toThrow("No.");
  void queues.run("a", () => log.push("third"));
  void queues.run("b", () => log.push("other"));
  await queues.ended();
  expect(log).toEqual(["other", "second", "third"]);
});
