/*
 * Checks that only the newest choice moves the window, with requests that stay open until the test
 * answers them.
 */
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { HOME, type ShellView } from "../history";
import { createWindowActions } from "./window-actions";

test("a session that opens late does not replace what was chosen after it", async () => {
  const answers: ((response: unknown) => void)[] = [];
  vi.stubGlobal("window", { tolvan: { request: () => new Promise((answer) => answers.push(answer)) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const shown: ShellView[] = [];
  const actions = createWindowActions({
    navigate: (view) => shown.push(view),
    setOverlay: vi.fn(),
    report: vi.fn(),
    now: () => ({ snapshot: null, shown: null, t: (key) => key }),
  });
  // Answers the newest open request first, then waits a turn of the event loop so that the promise
  // chains in the actions have run.
  async function answerNewest(): Promise<void> {
    answers.pop()?.({ kind: "ok", value: { kind: "opened" } });
    await setImmediate();
  }

  // "short" is answered first and shows; "long" then comes too late, so neither it nor its tree
  // appears.
  actions.openTree("long");
  actions.openSession("short");
  await answerNewest();
  await answerNewest();
  actions.openSession("long");
  actions.navigate(HOME);
  await answerNewest();
  expect(shown).toEqual([{ kind: "session", sessionId: "short" }, HOME]);
});
