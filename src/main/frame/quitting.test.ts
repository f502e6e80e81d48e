import { EventEmitter } from "node:events";
import { setImmediate as turn } from "node:timers/promises";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test, vi } from "vitest";
import { translate } from "../../shared/strings";
import { guardQuit, quitDetail, stopSessionsBeforeQuit } from "./quitting";

/** The two stages of a quit, and how often it went through both. */
function quitter() {
  const events = new EventEmitter();
  // Listeners run within `emit`, so a guard has to cancel before it awaits anything; a later
  // cancel would not count.
  const passes = (stage: string) => {
    const cancel = vi.fn();
    events.emit(stage, { cancel });
    return cancel.mock.calls.length === 0;
  };
  const shell = {
    ended: 0,
    on(event: string, listener: (value: never) => void) {
      events.on(event, listener as () => void);
      return () => {};
    },
    quit() {
      // A quit cancelled at the first stage never reaches the second, and a stage without
      // listeners lets it through.
      if (passes("quit-asked") && passes("about-to-quit")) shell.ended += 1;
    },
  };
  return shell;
}

test("quits during one question share it; keeping the app asks again next time", async () => {
  const shell = quitter();
  const answers: ((quit: boolean) => void)[] = [];
  const onKept = vi.fn();
  guardQuit(shell, {
    question: () => ({ running: ["a"], goals: [], loops: [], editors: [] }),
    confirm: () => new Promise((answer) => answers.push(answer)),
    onKept,
  });
  shell.quit();
  shell.quit();
  expect(answers).toHaveLength(1);
  answers[0]?.(false);
  // Lets the promise chain finish, which clears the shared question. Otherwise the next quit would
  // join the old one.
  await turn();
  expect([shell.ended, onKept.mock.calls.length]).toEqual([0, 1]);

  shell.quit();
  // On a yes the guard quits again by itself, and that quit passes without a question.
  answers[1]?.(true);
  await turn();
  expect(shell.ended).toBe(1);
});

test("a second quit waits for the first one's stop", async () => {
  const shell = quitter();
  const stops: (() => void)[] = [];
  stopSessionsBeforeQuit(shell, () => new Promise((stopped) => stops.push(stopped)));
  shell.quit();
  shell.quit();
  await turn();
  expect([shell.ended, stops.length]).toEqual([0, 1]);
  stops[0]?.();
  // Polled, because the guard quits in a later turn, once the stop has settled.
  await expect.poll(() => shell.ended).toBe(1);
});

test("sessions that never stop do not hold the quit for ever", async () => {
  const log = allowErrors(/^Failed to stop the sessions/);
  const shell = quitter();
  // The stop never settles, so the 10 ms limit ends the wait; it is logged as a failure and the
  // quit goes on.
  stopSessionsBeforeQuit(shell, () => new Promise(() => {}), 10);
  shell.quit();
  await expect.poll(() => shell.ended).toBe(1);
  expect(log).toHaveLength(1);
});

test("the question names what would stop", () => {
  // The session without a title still counts, which makes two running, and the empty goals give no
  // line.
  const question = { running: [null, "Fix"], goals: [], loops: ["Watch"], editors: ["Fix"] };
  const detail = quitDetail(question, (key, values) => translate("en", key, values));
  expect(detail.split("\n")).toEqual([
    "2 sessions are running (New session, Fix); quitting stops them.",
    "Loops in Watch end and do not come back: they live only while the session is open.",
    "An editor or another full-screen program runs in a terminal of Fix; quitting ends it, and any unsaved work in it would be lost.",
  ]);
});
