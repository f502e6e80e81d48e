// The slash commands that the message box offers: the desktop's own, and those of the agent.
import type { CompletionHit } from "../../shared/files";
import type { RequestParams } from "../../shared/ipc";
import type { SlashCommand } from "../../shared/session";
import { type StringKey, type Translate, translate } from "../../shared/strings";
import { request } from "../request";

export const DESKTOP_COMMANDS = [
  { kind: "desktop", name: "compact", description: "command.compact", hint: "[instructions]" },
  { kind: "desktop", name: "fork", description: "command.fork", hint: null },
  { kind: "desktop", name: "clone", description: "command.clone", hint: null },
  { kind: "desktop", name: "copy", description: "command.copy", hint: null },
  { kind: "desktop", name: "name", description: "command.name", hint: "<name>" },
  { kind: "desktop", name: "export", description: "command.export", hint: null },
  { kind: "desktop", name: "session", description: "command.session", hint: null },
  { kind: "desktop", name: "new", description: "command.new", hint: null },
] as const;

export type DesktopCommandName = (typeof DESKTOP_COMMANDS)[number]["name"];

export type CommandOption =
  (typeof DESKTOP_COMMANDS)[number] | { readonly kind: "session"; readonly command: SlashCommand };

export interface CompletionSource {
  readonly commands: () => Promise<readonly CommandOption[]>;
  readonly files: (query: string) => Promise<readonly CompletionHit[]>;
}

export type CommandGroup = "recommended" | "builtin" | SlashCommand["source"];

export interface RankedCommand {
  readonly kind: "command";
  readonly option: CommandOption;
  readonly group: CommandGroup;
}

/** In the order of the list, with their titles. */
export const GROUPS: ReadonlyMap<CommandGroup, StringKey> = new Map<CommandGroup, StringKey>([
  ["recommended", "composer.groupRecommended"],
  ["builtin", "composer.groupBuiltin"],
  ["skill", "composer.groupSkills"],
  ["prompt", "composer.groupPrompts"],
  ["extension", "composer.groupExtensions"],
]);

/** The commands of the agent's own extensions, which describe themselves in English. */
const AGENT_COMMANDS: readonly StringKey[] = [
  "command.plan",
  "command.goal",
  "command.loop",
  "command.mcp",
  "command.memory",
  "command.remember",
  "command.forget",
  "command.dream",
  "command.reload",
];

const RECOMMENDED = ["plan", "goal", "compact"];

/** What is typed after the slash. */
export function optionName(option: CommandOption): string {
  return option.kind === "desktop" ? option.name : option.command.name;
}

/** What the command does, in the user's language where that is known. */
export function aboutCommand(option: CommandOption, t: Translate): string | null {
  if (option.kind === "desktop") return t(option.description);
  const { description } = option.command;
  // An extension of the user may have taken the name; it keeps its words.
  const own = AGENT_COMMANDS.find((key) => translate("en", key) === description);
  return own ? t(own) : description;
}

function groupOf(option: CommandOption): CommandGroup {
  return option.kind === "desktop" ? "builtin" : option.command.source;
}

/** By group; within one, names that begin with the query come before those that only contain it. */
export function matchCommands(options: readonly CommandOption[], query: string): RankedCommand[] {
  const place = (option: CommandOption) => optionName(option).toLowerCase().indexOf(query.toLowerCase());
  const matches = [
    ...options.filter((option) => place(option) === 0),
    ...options.filter((option) => place(option) > 0),
  ];
  const recommended = query
    ? []
    : RECOMMENDED.flatMap((name) => matches.filter((option) => optionName(option) === name));
  const others = matches.filter((option) => !recommended.includes(option));
  return [...GROUPS.keys()].flatMap((group) => {
    const members = group === "recommended" ? recommended : others.filter((option) => groupOf(option) === group);
    return members.map((option): RankedCommand => ({ kind: "command", option, group }));
  });
}

/** Reads a message as one of the desktop's own commands; null for one that goes to the agent. */
export function desktopCommand(text: string): { readonly name: DesktopCommandName; readonly args: string } | null {
  const [, typed, args = ""] = /^\/(\S+)\s*(.*)$/s.exec(text.trim()) ?? [];
  const command = DESKTOP_COMMANDS.find(({ name }) => name === typed);
  return command ? { name: command.name, args } : null;
}

export function sessionCompletion(sessionId: string): CompletionSource {
  return {
    commands: async () => [...DESKTOP_COMMANDS, ...offered(await request("session.commands", { sessionId }))],
    files: filesOf({ kind: "session", sessionId }),
  };
}

/** What completes before a session exists, without the desktop's commands, which would have nothing to act on. */
export function workspaceCompletion(workspaceId: string): CompletionSource {
  return {
    commands: async () => offered(await request("workspace.commands", { workspaceId })),
    files: filesOf({ kind: "workspace", workspaceId }),
  };
}

function offered(commands: readonly SlashCommand[]): CommandOption[] {
  return commands.map((command) => ({ kind: "session", command }));
}

function filesOf(scope: RequestParams<"files.complete">["scope"]): CompletionSource["files"] {
  return (query) => request("files.complete", { scope, query });
}
