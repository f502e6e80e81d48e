/*
 * Drives the updater with a fake client that never finds an update, so a check that runs ends as
 * idle, not ready.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { Updater } from "./updater";

const client = () => ({ check: vi.fn(async () => null), download: vi.fn(), install: vi.fn() });

test("each tick asks the setting anew, until the ticks are stopped", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const feed = client();
  const updater = new Updater(feed);
  // Read at 0, 1000 and 2000 ms, these give a check, none, and a check. Once they run out the
  // answer is true, so a tick after the stop would raise the count.
  const settings = [true, false, true];
  updater.startAutomatic(() => settings.shift() ?? true, 1000);
  await vi.advanceTimersByTimeAsync(2000);
  updater.stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(feed.check).toHaveBeenCalledTimes(2);
});

test("a second check is dropped, and nobody is asked to quit for an update that is not ready", async () => {
  const feed = client();
  const updater = new Updater(feed);
  // The first call sets the state to checking before it awaits anything, so the second returns at
  // once.
  await Promise.all([updater.check(), updater.check()]);
  expect(feed.check).toHaveBeenCalledOnce();
  const mayQuit = vi.fn();
  await expect(updater.install(mayQuit)).rejects.toThrow("No update is ready to install.");
  expect(mayQuit).not.toHaveBeenCalled();
});
