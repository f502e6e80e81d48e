/*
 * Reads this process's command line through /proc and through ps, expecting the same text.
 */
import { expect, test } from "vitest";
import { commandOf } from "./project.js";

test.runIf(process.platform === "linux")("a process is known by its command line, on a Mac too", () => {
  const command = commandOf(process.pid).trim();
  expect(command).toContain("node");
  expect(commandOf(process.pid, "darwin").trim()).toBe(command);
});
