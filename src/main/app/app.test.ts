/*
 * Tests how the main process decides which pages it serves and listens to, and how it tracks the
 * streams they follow. The first two tests call plain functions; the last installs the channels on
 * a fake shell and sends messages through the captured listeners.
 */
import type { AppWindow, Shell } from "desktop-shell";
import { expect, test } from "vitest";
import { CHANNEL_SUBSCRIBE, CHANNEL_UNSUBSCRIBE } from "../../shared/channels";
import { Stream } from "../base/streams";
import { pageSource } from ".";
import { installChannels, senderWindow } from "./channels";

test("a development server counts only while not installed, as a whole origin with its slash", () => {
  expect(pageSource("/pages", false, "http://localhost:5173/x")).toEqual({ address: "http://localhost:5173/" });
  expect(pageSource("/pages", true, "http://localhost:5173")).toEqual({ folder: "/pages" });
  expect(pageSource("/pages", false, "")).toEqual({ folder: "/pages" });
});

// The third row is why the prefix ends in a slash: without it, port 51730 would pass as port 5173.
test.each([
  [{ main: true, address: "http://localhost:5173/index.html#" }, true],
  [{ main: false, address: "http://localhost:5173/index.html#" }, false],
  [{ main: true, address: "http://localhost:51730/index.html#" }, false],
  [null, false],
])("a message from the frame %j counts: %s", (frame, counts) => {
  const window = {} as AppWindow;
  expect(senderWindow({ window, frame }, "http://localhost:5173/")).toBe(counts ? window : null);
});

test("a page leaves the stream that it followed, also when its session is gone or was opened anew", () => {
  const listeners = new Map<string, (message: unknown, sender: unknown) => unknown>();
  // Handlers and listeners land in one map by channel, so send can call either kind.
  const listen = listeners.set.bind(listeners);
  const shell = { appPrefix: "app/", bridge: { handle: listen, listen } } as unknown as Shell;
  const sender = { window: {}, frame: { main: true, address: "app/" }, page: { id: 1, on: () => () => {} } };
  const send = (channel: string) => listeners.get(channel)?.({ stream: "session", key: "s" }, sender);
  const streams = [1, 2].map((snapshot) => new Stream("session", "s", () => snapshot));
  // Each subscription takes the next stream from this copy, as if the session had been opened anew
  // under the same key.
  const toFind = [...streams];
  installChannels(shell, { handlers: {}, t: String, findStream: () => toFind.shift(), onSessionSeen: () => {} });

  const followed = [CHANNEL_SUBSCRIBE, CHANNEL_SUBSCRIBE, CHANNEL_UNSUBSCRIBE, CHANNEL_UNSUBSCRIBE].map((channel) => {
    send(channel);
    return streams.filter((stream) => stream.hasSubscribers()).map((stream) => stream.read());
  });
  // Both subscriptions have the same address, so the first unsubscribe takes the older stream, 1,
  // and leaves 2; the second takes 2.
  expect(followed).toEqual([[1], [1, 2], [2], []]);
});
