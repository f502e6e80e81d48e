// What can be known of the systems on which these tests do not run.
import { expect, test } from "vitest";
import { macos } from "./macos";
import { folderIn } from "./windows";

/**
 * macos needs a whole setting, but the test reads nothing except the list of browser paths.
 */
const setting = { name: "sample", title: "Sample", appId: "test.sample", environment: { HOME: "/me" }, command: [] };

test("on a Mac the everyday browser draws the windows only where there is no other", () => {
  const browsers = macos(setting).browsers();
  const first = (name: string) => browsers.findIndex((path) => path.includes(`/${name}.app/`));
  // A browser missing from the list has index -1, so Chrome passes only when it is listed, and
  // after both of the others.
  expect(first("Google Chrome")).toBeGreaterThan(Math.max(first("Chromium"), first("Microsoft Edge")));
});

test("on Windows the user's folders are where the user has moved them", () => {
  // Backslashes are doubled in the export, as reg.exe writes them. There is no line for downloads,
  // so that lookup yields undefined and the caller can fall back.
  const exported = `Windows Registry Editor Version 5.00\r\n\r\n[HKEY_CURRENT_USER\\Shell Folders]\r\n"Personal"="D:\\\\云\\\\文档"\r\n`;
  expect([folderIn(exported, "documents"), folderIn(exported, "downloads")]).toEqual(["D:\\云\\文档", undefined]);
});
