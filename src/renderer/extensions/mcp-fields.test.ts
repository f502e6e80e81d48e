/*
 * Checks that `fieldsOf` and `specOf` undo each other for awkward words (empty, with spaces, with
 * both kinds of quotes), and that `specOf` answers the right string key for bad fields.
 */
import { expect, test } from "vitest";
import type { McpServerSpec } from "../../shared/extensions";
import { fieldsOf, specOf } from "./mcp-fields";

test.each<McpServerSpec>([
  {
    kind: "stdio",
    command: "C:\\My Tools\\run.exe",
    args: ["", '{"a": 1}', `it's "both"`],
    env: { KEY: "a=b c", EMPTY: "" },
  },
  { kind: "http", url: "https://docs.test/mcp", headers: { Authorization: "Bearer it's" } },
])("a $kind server that is opened and saved stays as it was", (spec) => {
  expect(specOf("docs", fieldsOf(spec))).toEqual(spec);
});

// In "A=1 =2" the second word has no key before its "=". An http server's env is ignored, so the
// last case fails on its URL alone.
test.each([
  ["x".repeat(65), { command: "run" }, "mcp.badName"],
  ["docs", { command: "run", env: "A=1 =2" }, "mcp.badEnv"],
  ["docs", { command: ' "" ' }, "mcp.noCommand"],
  ["docs", { kind: "http", url: "https://a.test", headers: "Authorization: Bearer" }, "mcp.badHeaders"],
  ["docs", { kind: "http", url: "ws://a.test", env: "not looked at" }, "mcp.badUrl"],
] as const)("%s with %o is refused", (name, fields, problem) => {
  expect(specOf(name, { ...fieldsOf(undefined), ...fields })).toBe(problem);
});
