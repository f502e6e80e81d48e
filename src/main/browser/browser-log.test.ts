/*
 * Feeds a `BrowserLogRecorder` debugger events by hand and reads back its lists. One test follows
 * requests through a redirect, a cleared log and its return; the other checks the limits on the
 * number and length of console lines.
 */
import { expect, test } from "vitest";
import { BrowserLogRecorder } from "./browser-log";

test("each hop of a redirect is a request, and what began before a new page is not recorded again", () => {
  const recorder = new BrowserLogRecorder();
  const start = (requestId: string, url: string, timestamp: number, redirectResponse?: object) =>
    recorder.handle("Network.requestWillBeSent", { requestId, request: { url }, timestamp, redirectResponse });
  start("old", "http://a/old", 0);
  recorder.clear();
  start("1", "http://a/one", 1);
  start("2", "data:text/plain,x", 1);
  // The same request id with a `redirectResponse` ends the first hop and starts the next: (1.25 -
  // 1) s is 250 ms, and the second fails after (2 - 1.25) s, 750 ms.
  start("1", "http://a/two", 1.25, { status: 302 });
  for (const requestId of ["old", "1", "2"])
    recorder.handle("Network.loadingFailed", {
      requestId,
      timestamp: 2,
      canceled: true,
      errorText: "net::ERR_ABORTED",
    });
  // The ids start at 2 because the cleared request took 1; the `data:` address is not listed and
  // takes none.
  expect(recorder.current().network).toMatchObject([
    { id: 2, url: "http://a/one", method: "GET", status: 302, failed: null, ms: 250 },
    { id: 3, url: "http://a/two", status: null, failed: "canceled", ms: 750 },
  ]);
  recorder.restore();
  expect(recorder.current().network.map(({ url }) => url)).toEqual(["http://a/old", "http://a/one", "http://a/two"]);
});

test("a flood leaves the latest 500 lines, each of bounded length, and a list that was handed out stays", () => {
  const recorder = new BrowserLogRecorder();
  const log = (value: unknown) => recorder.handle("Runtime.consoleAPICalled", { type: "table", args: [{ value }] });
  log("x".repeat(1_000_000));
  const early = recorder.current().console;
  for (let line = 1; line <= 1_000; line++) log(line);
  // Read after the flood, yet still one line: the list handed out earlier did not grow.
  expect(early.map(({ text }) => text.length)).toEqual([4_001]);
  const { console: lines } = recorder.current();
  // In all 1,001 lines were logged, so the last 500 begin with id 502. The long line took id 1,
  // which is why its text is 501.
  expect([lines.length, lines[0]]).toEqual([500, { id: 502, level: "log", text: "501", source: null }]);
});
