/*
 * Checks with plain data how slash commands are ranked, parsed and described. The ranking cases
 * share one mixed list of options, and each result is flattened to "group name" pairs, so one
 * string shows both grouping and order. Nothing here sends a request.
 */
import { expect, test } from "vitest";
import type { SlashCommand } from "../../shared/session";
import { translate } from "../../shared/strings";
import {
  aboutCommand,
  type CommandOption,
  DESKTOP_COMMANDS,
  desktopCommand,
  matchCommands,
  optionName,
} from "./commands";

function own(source: SlashCommand["source"], name: string): CommandOption {
  return { kind: "session", command: { name, source, description: null, hint: null } };
}

/**
 * Goal stands before plan, and decode before Commit, so that a result in another order must come
 * from the ranking.
 */
const OPTIONS = [
  ...DESKTOP_COMMANDS.slice(0, 4),
  own("extension", "goal"),
  own("extension", "plan"),
  own("prompt", "decode"),
  own("prompt", "Commit"),
  own("skill", "skill:cook"),
];

// An empty query matches at index 0 everywhere, so list order stays within a group, except that
// recommended names follow their own order. "CO" is found at 0 in Commit but at 2 in decode, which
// puts Commit first.
test.each([
  [
    "",
    "recommended plan, recommended goal, recommended compact, builtin fork, builtin clone, builtin copy, skill skill:cook, prompt decode, prompt Commit",
  ],
  ["CO", "builtin compact, builtin copy, skill skill:cook, prompt Commit, prompt decode"],
  ["zz", ""],
])("the query %j ranks the commands", (query, expected) => {
  expect(
    matchCommands(OPTIONS, query)
      .map(({ group, option }) => `${group} ${optionName(option)}`)
      .join(", "),
  ).toBe(expected);
});

test.each([
  [" /name  My work \n", { name: "name", args: "My work" }],
  ["/compact\nkeep\nthis", { name: "compact", args: "keep\nthis" }],
  ["/new", { name: "new", args: "" }],
  ["/Compact", null],
  ["/compactnow", null],
  ["say /new", null],
])("%j as a command of the desktop", (text, expected) => {
  expect(desktopCommand(text)).toEqual(expected);
});

test("the agent's own commands are described in the user's language, others in their own words", () => {
  const about = (description: string) =>
    aboutCommand({ kind: "session", command: { name: "dream", source: "extension", description, hint: null } }, (key) =>
      translate("zh-CN", key),
    );
  // The description is what is recognised, not the name: both calls use "dream".
  expect(about("Merge and prune this project's memories now")).toBe("立即合并并精简此项目的记忆");
  expect(about("Sleep on it")).toBe("Sleep on it");
});
