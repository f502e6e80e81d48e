/*
 * Checks that ids are decoded, that "mcp" leads to its tab, and that an empty, unknown or wrongly
 * capitalised fragment gives the main window without a start view.
 */
import { expect, test } from "vitest";
import { windowKind } from "./window-kind";

test.each([
  ["#session=a%2Fb", { kind: "session", sessionId: "a/b" }],
  ["#panel=7", { kind: "panel", sessionId: "7" }],
  ["#settings=mcp", { kind: "main", start: { kind: "extensions", tab: "mcp" } }],
  ["#settings=models", { kind: "main", start: { kind: "settings", page: "models" } }],
  ...["", "#panel=", "#settings=Models", "#other=models"].map((fragment): [string, object] => [
    fragment,
    { kind: "main", start: null },
  ]),
])("the fragment '%s'", (fragment, route) => {
  expect(windowKind(fragment)).toEqual(route);
});
