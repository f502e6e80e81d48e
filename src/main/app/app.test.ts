import type { AppWindow } from "desktop-shell";
import { expect, test } from "vitest";
import { pageSource } from ".";
import { senderWindow } from "./channels";

test("a development server counts only while not installed, as a whole origin with its slash", () => {
  expect(pageSource("/pages", false, "http://localhost:5173/x")).toEqual({ address: "http://localhost:5173/" });
  expect(pageSource("/pages", true, "http://localhost:5173")).toEqual({ folder: "/pages" });
  expect(pageSource("/pages", false, "")).toEqual({ folder: "/pages" });
});

test.each([
  [{ main: true, address: "http://localhost:5173/index.html#" }, true],
  [{ main: false, address: "http://localhost:5173/index.html#" }, false],
  [{ main: true, address: "http://localhost:51730/index.html#" }, false],
  [null, false],
])("a message from the frame %j counts: %s", (frame, counts) => {
  const window = {} as AppWindow;
  expect(senderWindow({ window, frame }, "http://localhost:5173/")).toBe(counts ? window : null);
});
