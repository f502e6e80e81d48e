import { expect, test } from "vitest";
import type { SlashCommand } from "../../shared/session";
import { type CommandOption, DESKTOP_COMMANDS, desktopCommand, matchCommands, optionName } from "./commands";

function own(source: SlashCommand["source"], name: string): CommandOption {
  return { kind: "session", command: { name, source, description: null, hint: null } };
}

const OPTIONS = [
  ...DESKTOP_COMMANDS.slice(0, 4),
  own("extension", "goal"),
  own("extension", "plan"),
  own("prompt", "decode"),
  own("prompt", "Commit"),
  own("skill", "skill:cook"),
];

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
