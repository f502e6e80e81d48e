// The "hooks" setting of one file as rows. What is wrong in it becomes a warning and costs only its own hook.
import { boundedMatcher, isRecord, TOO_SLOW } from "@tolvan-ai/base";

export const HOOK_EVENTS = [
  "PreToolUse",
  "PostToolUse",
  "PostToolUseFailure",
  "UserPromptSubmit",
  "SessionStart",
  "SessionEnd",
  "Stop",
  "StopFailure",
  "SubagentStart",
  "SubagentStop",
  "PreCompact",
  "PostCompact",
  "FileChanged",
] as const;
export type HookEvent = (typeof HOOK_EVENTS)[number];

/**
 * Known names that get a warning of their own, so that a user can tell an event without support
 * from a misspelt one.
 */
const UNSUPPORTED_EVENTS = [
  "PostToolBatch",
  "UserPromptExpansion",
  "SessionDelete",
  "MessageDisplay",
  "Notification",
  "PermissionRequest",
  "PermissionDenied",
  "TodoCreated",
  "TodoCompleted",
  "InstructionsLoaded",
];

/**
 * The types of hook, each with the field that holds what it runs. The warning about an absent
 * target names the same field: an http hook lacks its "url".
 */
const TARGET_FIELDS = { command: "command", http: "url", prompt: "prompt" } as const;

export interface HookRow {
  event: HookEvent;
  /**
   * Null takes every subject, as matches() has it.
   */
  matcher: string | null;
  sequential: boolean;
  type: keyof typeof TARGET_FIELDS;
  target: string;
  name: string | null;
  statusMessage: string | null;
  /**
   * In seconds for each type, whatever unit the setting used; null if none was given or it was
   * unusable.
   */
  timeoutSeconds: number | null;
  async: boolean;
  once: boolean;
  model: string | null;
  scope: "user" | "project";
}

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);

/**
 * Rows keep the order of the setting. Warnings are added to the caller's array, so one array can
 * collect those of several calls. An absent setting gives no rows and no warning.
 */
export function parseHooks(value: unknown, scope: HookRow["scope"], warnings: string[]): HookRow[] {
  if (value === undefined) return [];
  if (!isRecord(value)) return skip(warnings, 'The "hooks" setting must be an object of event names.');
  return Object.entries(value).flatMap(([name, groups]) => {
    const event = HOOK_EVENTS.find((known) => known === name);
    // Must come before the next check, which would call these names invalid: they are not in
    // HOOK_EVENTS either.
    if (UNSUPPORTED_EVENTS.includes(name)) {
      return skip(warnings, `Hook event "${name}" is not supported by tolvan; its hooks are ignored.`);
    }
    if (!event) return skip(warnings, `Invalid hook event name: ${name}`);
    if (!Array.isArray(groups)) return skip(warnings, `Hooks for ${event} must be an array of matcher groups.`);
    return groups.flatMap((group) => parseGroup(group, event, scope, warnings));
  });
}

/**
 * The empty array lets a caller warn and return in one step; inside flatMap it adds no row, and
 * the neighbours are still read.
 */
function skip(warnings: string[], warning: string): [] {
  warnings.push(warning);
  return [];
}

/**
 * The matcher and "sequential" belong to the group and are copied into each of its rows. A bad
 * entry costs only itself, a group without a hooks array all of its rows.
 */
function parseGroup(group: unknown, event: HookEvent, scope: HookRow["scope"], warnings: string[]): HookRow[] {
  if (!isRecord(group) || !Array.isArray(group["hooks"])) {
    return skip(warnings, `A ${event} hook group without a "hooks" array was skipped.`);
  }
  return group["hooks"].flatMap((entry: unknown): HookRow[] => {
    if (!isRecord(entry)) return skip(warnings, `A ${event} hook that is not an object was skipped.`);
    const { type } = entry;
    if (type !== "command" && type !== "http" && type !== "prompt") {
      return skip(warnings, `A ${event} hook with unknown type "${String(type)}" was skipped.`);
    }
    const target = textOrNull(entry[TARGET_FIELDS[type]]);
    // A target of mere blanks counts as absent; any other is kept untrimmed.
    if (!target?.trim())
      return skip(warnings, `A ${event} ${type} hook without its ${TARGET_FIELDS[type]} was skipped.`);
    return [
      {
        event,
        matcher: textOrNull(group["matcher"]),
        sequential: group["sequential"] === true,
        type,
        target,
        name: textOrNull(entry["name"]),
        statusMessage: textOrNull(entry["statusMessage"]),
        timeoutSeconds: timeoutOf(entry["timeout"], type),
        async: type === "command" && entry["async"] === true,
        once: type === "http" && entry["once"] === true,
        model: type === "prompt" ? textOrNull(entry["model"]) : null,
        scope,
      },
    ];
  });
}

/** A command's time-out of 1000 or more is meant in milliseconds. */
function timeoutOf(value: unknown, type: HookRow["type"]): number | null {
  // Number() ignores blanks around the digits, so a command's " 1500 " becomes 1500. An http
  // hook's "30" stays a string and ends as null.
  const amount = type === "command" && typeof value === "string" ? Number(value) : value;
  // Also catches what Number() makes of odd strings: "soon" is NaN and "" is 0.
  if (typeof amount !== "number" || !Number.isFinite(amount) || amount <= 0) return null;
  // For a command 999 stays 999 seconds while 1000 becomes 1. An http or prompt hook's 5000 stays
  // 5000 seconds.
  return type === "command" && amount >= 1000 ? amount / 1000 : amount;
}

/**
 * Whether a hook applies. A matcher is a regular expression for the whole subject, in any letter case; none, "" and "*"
 * take everything.
 */
export function matches(matcher: string | null, subject: string | undefined): boolean {
  // Without a subject there is nothing to compare, so the hook applies whatever its matcher says.
  if (!matcher?.trim() || matcher === "*" || subject === undefined) return true;
  // A matcher that is no valid pattern is compared as plain text, then with regard to case. The
  // fallback needs "??": a false from test() is an answer and must stand.
  const matched = boundedMatcher((text: string) => patternOf(matcher)?.test(text) ?? matcher === text)(subject);
  // A hook may be a guard, which a subject chosen to be slow must not get past.
  return matched === TOO_SLOW || matched;
}

export function patternOf(matcher: string): RegExp | undefined {
  try {
    // The group makes both anchors hold for each alternative. Without it "write|edit" would mean
    // "^write" or "edit$" and take "write_file" too.
    return new RegExp(`^(?:${matcher.trim()})$`, "i");
  } catch {
    // For instance "mcp__(" with its open bracket, for which the constructor throws.
    return undefined;
  }
}
