/*
 * Checks the two halves of a completion in turn: which trigger `findTrigger` sees before the
 * caret, and what text and caret `apply` leaves after a pick. Both tables mark the caret inside
 * the string, so input and result read the same way.
 */
import { expect, test } from "vitest";
import { DESKTOP_COMMANDS } from "../commands";
import { apply, type CompletionOption, findTrigger } from "./mentions";

/** "|" stands for the caret. */
const typed = (marked: string) => ({ text: marked.replace("|", ""), caret: marked.indexOf("|") });
/**
 * A path that ends in a slash stands for a folder, which gets no blank after it.
 */
const file = (path: string): CompletionOption => ({ kind: "file", hit: { path, folder: path.endsWith("/") } });
const compact: CompletionOption = { kind: "command", option: DESKTOP_COMMANDS[0], group: "builtin" };

test.each([
  ["/|", "command:"],
  ["/co|mp x", "command:co"],
  ["/@a|", "command:@a"],
  ["/compact |", null],
  ["see /co|", null],
  ["@|", "file:"],
  ["see\n@src/a|", "file:src/a"],
  ["@types/@x|", "file:types/@x"],
  ["ada@example|", null],
  ["请看@src/a|", "file:src/a"],
  ["サーバー@|", "file:"],
  ["对比@a.ts和@b|", "file:b"],
  ["@按钮@2|", "file:按钮@2"],
  ['修改：@"my d|', "file:my d"],
  ["|@a", null],
])("in %j the trigger is %s", (marked, expected) => {
  // Without a trigger the `&&` yields null itself, which the table expects for "see /co" and
  // "ada@example".
  const trigger = findTrigger(typed(marked));
  expect(trigger && `${trigger.kind}:${trigger.query}`).toBe(expected);
});

test.each([
  ["/co|xx  keep this", compact, "/compact |keep this"],
  ["see @a|b and", file("src/a.ts"), "see @src/a.ts |and"],
  ["@my|", file("my notes.md"), '@"my notes.md" |'],
  ["@my|", file("my dir/"), '@"my dir/|"'],
  ['@"my dir/|" next', file("my dir/a.md"), '@"my dir/a.md" |next'],
  ["@s| and", file("src/"), "@src/| and"],
  ["@s|的登录有问题，请修复", file("src/a.ts"), "@src/a.ts |的登录有问题，请修复"],
  ["/co|保留接口", compact, "/compact |保留接口"],
  ["see @a|\n\n  then", file("src/a.ts"), "see @src/a.ts |\n\n  then"],
])("a pick in %j replaces the word under the caret", (marked, option, expected) => {
  const trigger = findTrigger(typed(marked));
  // Comparing whole edits checks the caret as well as the text.
  expect(trigger && apply(typed(marked), trigger, option)).toEqual(typed(expected));
});
