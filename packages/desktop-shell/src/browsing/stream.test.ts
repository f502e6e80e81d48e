/*
 * Feeds hand-made frames to a `FrameStream` and checks which commands it sends back and what it
 * draws. The session hands its commands to an array, and fake timers let the waits for a still
 * page pass at once.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { Session } from "../engine/connection";
import { FrameStream } from "./stream";

test("a frame that was overtaken is not drawn, and neither a lost one nor a clock that is set back freezes the view", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [sent, drawn]: [string[], string[]] = [[], []];
  const session = new Session((method) => sent.push(method), "tab", { targetId: "tab", type: "page", url: "" });
  new FrameStream(session, async (jpeg) => void drawn.push(jpeg)).want(true);
  /** Gives the commands that follow those frames, each named by its time. */
  const arrive = async (...times: number[]) => {
    // Drops what was sent before, such as the first start, so the result belongs to these frames
    // alone.
    sent.length = 0;
    for (const timestamp of times)
      session.emit("Page.screencastFrame", { data: String(timestamp), metadata: { timestamp }, sessionId: 1 });
    await vi.runAllTimersAsync();
    return sent.map((method) => method.replace(/^Page\.|screencast/gi, ""));
  };

  // 11 comes after 12 and 1 after 13, so neither is drawn, yet both are acknowledged. The restart
  // then sets the newest time to 0, which lets 2 in below.
  expect(await arrive(12, 11, 13, 1)).toEqual(["FrameAck", "FrameAck", "FrameAck", "FrameAck", "stop", "start"]);
  expect(await arrive(2)).toEqual(["FrameAck", "stop", "start"]);
  expect(await arrive(2)).toEqual(["FrameAck"]); // nothing has changed
  expect(drawn).toEqual(["12", "13", "2", "2"]);
});

test("a window that draws nothing for a while is not sent ever more frames", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sent: string[] = [];
  const session = new Session((method) => sent.push(method), "tab", { targetId: "tab", type: "page", url: "" });
  new FrameStream(session, () => new Promise(() => {})).want(true);
  session.emit("Page.screencastFrame", { data: "1", metadata: { timestamp: 1 }, sessionId: 1 });
  await vi.runAllTimersAsync();
  // An acknowledgement waits for `draw`, which never settles here.
  expect(sent).toEqual(["Page.startScreencast"]);
});
