/*
 * Checks how the "hooks" setting is turned into rows and warnings, and which names a matcher
 * takes. The parser is given raw settings and an array that collects its warnings, so both results
 * can be compared. No hook is run here.
 */
import { expect, test } from "vitest";
import { matches, parseHooks } from "./config";

test("what is wrong becomes a warning, and the rest is read", () => {
  const warnings: string[] = [];
  // Only the last entry is valid. Its "once" comes out false, since that flag counts for http
  // hooks alone.
  const entries = [7, {}, { type: "http" }, { type: "command", command: "ok", async: true, once: true }];
  const rows = parseHooks(
    { Notification: [], Start: [], Stop: {}, PreToolUse: [{}, { matcher: "bash", hooks: entries }] },
    "user",
    warnings,
  );
  expect(rows).toMatchObject([{ event: "PreToolUse", matcher: "bash", target: "ok", async: true, once: false }]);
  expect(warnings).toEqual([
    'Hook event "Notification" is not supported by tolvan; its hooks are ignored.',
    "Invalid hook event name: Start",
    "Hooks for Stop must be an array of matcher groups.",
    'A PreToolUse hook group without a "hooks" array was skipped.',
    "A PreToolUse hook that is not an object was skipped.",
    'A PreToolUse hook with unknown type "undefined" was skipped.',
    "A PreToolUse http hook without its url was skipped.",
  ]);
});

test.each([
  ["command", 30, 30],
  ["command", " 1500 ", 1.5],
  ["command", "soon", null],
  ["command", 0, null],
  ["http", 5000, 5000],
  ["http", "30", null],
])("a %s hook's time-out %j is %j seconds", (type, timeout, seconds) => {
  // Both command and url are given, so the same entry is valid for either type and only the
  // time-out varies.
  const [row] = parseHooks({ Stop: [{ hooks: [{ type, command: "x", url: "x", timeout }] }] }, "user", []);
  expect(row?.timeoutSeconds).toBe(seconds);
});

test("a matcher takes whole names", () => {
  // "bash_output" begins with a name in the matcher but must not be taken.
  const names = ["bash", "bash_output", "edit", "mcp__git__log"];
  expect(names.filter((name) => matches("Bash|mcp__git__.*", name))).toEqual(["bash", "mcp__git__log"]);
  expect(names.filter((name) => matches("*", name))).toEqual(names);
});

test("a matcher that would take for ever lets its hook run", () => {
  // The nested repeat backtracks exponentially on 60 letters with a "!" behind them. A plain test
  // would say false, in the end.
  expect(matches("(a+)+", `${"a".repeat(60)}!`)).toBe(true);
});
