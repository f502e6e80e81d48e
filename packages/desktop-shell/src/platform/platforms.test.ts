// What can be known of the systems on which these tests do not run.
import { expect, test } from "vitest";
import { macos } from "./macos";

const setting = { name: "sample", title: "Sample", appId: "test.sample", environment: { HOME: "/me" }, command: [] };

test("on a Mac the everyday browser draws the windows only where there is no other", () => {
  const browsers = macos(setting).browsers();
  const first = (name: string) => browsers.findIndex((path) => path.includes(`/${name}.app/`));
  expect(first("Google Chrome")).toBeGreaterThan(Math.max(first("Chromium"), first("Microsoft Edge")));
});
