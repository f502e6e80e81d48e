/*
 * Checks that `resume` opens the session it is told of only while the draft of a new task stays
 * untouched.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { clearDraft, updateDraft } from "../composer/drafts";
import { resume } from "./resume";

test.each([
  ["window.resume", 0],
  ["session.open", 0],
  ["nothing", 1],
])("a session from before opens by itself, but for whoever has begun a new task during %s", async (during, times) => {
  const answers: Record<string, unknown> = { "window.resume": { drafts: [], notices: [], sessionId: "before" } };
  async function request(name: string) {
    // Types before the answer arrives, so the two cases meet the two places where `resume` reads
    // the draft; "nothing" names no request and leaves it empty.
    if (name === during) updateDraft(null, (draft) => ({ ...draft, text: "A new" }));
    return { kind: "ok", value: answers[name] ?? null };
  }
  vi.stubGlobal("window", { tolvan: { request } });
  onTestFinished(() => {
    clearDraft(null);
    vi.unstubAllGlobals();
  });
  const openSession = vi.fn();
  await resume({ openSession, report: vi.fn() });
  expect(openSession).toHaveBeenCalledTimes(times);
});
