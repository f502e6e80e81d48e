// The "/goal" command, and a goal as an interface shows it. The page shares this module, so it imports nothing.

export type GoalStatus = "active" | "checking" | "paused" | "blocked" | "usage-limited" | "complete";

/** Null stands for no limit. */
export interface GoalBudgets {
  readonly tokens: number | null;
  readonly turns: number | null;
  readonly minutes: number | null;
}

export interface GoalFacts {
  readonly status: GoalStatus;
  readonly objective: string;
  readonly used: { readonly tokens: number; readonly turns: number; readonly minutes: number };
  readonly limits: GoalBudgets;
}

export type GoalCommand =
  | { readonly kind: "set" | "edit"; readonly objective: string }
  | { readonly kind: "pause" | "resume" | "clear" | "status" };

export const CLEAR_WORDS: readonly string[] = ["clear", "stop", "off", "reset", "none", "cancel"];
/** The custom entries that hold the session's goal, the last of them as it is. */
export const GOAL_ENTRY = "tolvan.goal";
/** The key of the goal's status line. */
export const GOAL_STATUS = "goal";

/** Puts a text on one line. Each line break, with the white space around it, becomes one space. */
export function oneLine(text: string): string {
  return text.trim().replace(/\s+/g, (space) => (/[\r\n]/.test(space) ? " " : space));
}

/**
 * Reads what a "/goal" message asks for. Null when the message is no "/goal" command, or one that lacks its objective.
 */
export function readGoalCommand(message: string): GoalCommand | null {
  const text = message.trim();
  if (!/^\/goal(\s|$)/.test(text)) return null;
  const argument = text.slice("/goal".length).trim();
  if (argument === "") return { kind: "status" };

  const [word = ""] = argument.split(/\s/, 1);
  const keyword = word.toLowerCase();
  const rest = oneLine(argument.slice(word.length));
  if (keyword === "set" || keyword === "edit") return rest === "" ? null : { kind: keyword, objective: rest };
  if (rest === "" && (keyword === "pause" || keyword === "resume")) return { kind: keyword };
  if (rest === "" && CLEAR_WORDS.includes(keyword)) return { kind: "clear" };
  return { kind: "set", objective: oneLine(argument) };
}

/** Writes a count of tokens briefly: "950", "12.5k", "30.0m". */
export function goalTokens(count: number): string {
  if (count < 1_000) return String(count);
  return count < 1_000_000 ? `${(count / 1_000).toFixed(1)}k` : `${(count / 1_000_000).toFixed(1)}m`;
}

type Unit = "tokens" | "turn" | "turns" | "min";

/** What a goal has used of its budgets: "1.2m / 30.0m tokens · 4 turns". */
export function goalMeters(
  { used, limits }: Pick<GoalFacts, "used" | "limits">,
  nameOf: (unit: Unit) => string = (unit) => unit,
): string {
  const of = (limit: number | null, show: (count: number) => string = String) =>
    limit === null ? "" : ` / ${show(limit)}`;
  const parts = [
    `${goalTokens(used.tokens)}${of(limits.tokens, goalTokens)} ${nameOf("tokens")}`,
    `${used.turns}${of(limits.turns)} ${nameOf((limits.turns ?? used.turns) === 1 ? "turn" : "turns")}`,
  ];
  if (limits.minutes !== null) parts.push(`${Math.floor(used.minutes)}${of(limits.minutes)} ${nameOf("min")}`);
  return parts.join(" · ");
}
