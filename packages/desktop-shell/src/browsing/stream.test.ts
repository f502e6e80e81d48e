import { expect, onTestFinished, test, vi } from "vitest";
import { Session } from "../engine/connection";
import { FrameStream } from "./stream";

test("a frame that was overtaken is not drawn, and a clock that is set back does not freeze the view", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [sent, drawn]: [string[], string[]] = [[], []];
  const session = new Session((method) => sent.push(method), "tab", { targetId: "tab", type: "page", url: "" });
  new FrameStream(session, async (jpeg) => void drawn.push(jpeg)).want(true);
  /** Gives the commands that follow those frames, each named by its time. */
  const arrive = async (...times: number[]) => {
    sent.length = 0;
    for (const timestamp of times)
      session.emit("Page.screencastFrame", { data: String(timestamp), metadata: { timestamp }, sessionId: 1 });
    await vi.runAllTimersAsync();
    return sent.map((method) => method.replace(/^Page\.|screencast/gi, ""));
  };

  expect(await arrive(12, 11, 13)).toEqual(["FrameAck", "FrameAck", "FrameAck"]);
  expect(await arrive(1)).toEqual(["FrameAck", "stop", "start"]);
  await arrive(2);
  expect(drawn).toEqual(["12", "13", "2"]);
});
