// Goals and loops as the desktop sees them: the agent's extensions run both, and report a goal in a status line.
import { DEFAULT_GOAL_TOKENS, type GoalCommand, oneLine } from "@tolvan-ai/cli/goal-command";

export { GOAL_STATUS, type GoalCommand, goalTokens, readGoalCommand } from "@tolvan-ai/cli/goal-command";

export type GoalStatus = "active" | "checking" | "paused" | "blocked" | "usage-limited" | "complete";

export type GoalState =
  | { readonly kind: "none" }
  | {
      readonly kind: "goal";
      readonly status: GoalStatus;
      readonly meters: string;
      /** Null when the desktop did not see the goal being set. */
      readonly objective: string | null;
    };

/** Null stands for no limit. */
export interface GoalBudgets {
  readonly tokens: number | null;
  readonly turns: number | null;
  readonly minutes: number | null;
}

export type LoopsState =
  | { readonly kind: "off"; readonly reason: "extension" | "setting" }
  /** A `maxAgeDays` of 0 means that a recurring loop never expires. */
  | { readonly kind: "on"; readonly maxAgeDays: number; readonly scheduled: boolean };

interface GoalSettings {
  readonly tokenBudget?: number | undefined;
  readonly maxTurns?: number | undefined;
  readonly maxActiveMinutes?: number | undefined;
}

export const NO_GOAL: GoalState = { kind: "none" };

const LABELS: readonly (readonly [label: string, status: GoalStatus])[] = [
  ["◎ goal active", "active"],
  ["○ goal checking", "checking"],
  ["! goal paused", "paused"],
  ["✕ goal blocked", "blocked"],
  ["! goal usage limited", "usage-limited"],
];
const SEPARATOR = " · ";
const NO_LIMIT = -1;

export function goalWorks(status: GoalStatus | null): boolean {
  return status === "active" || status === "checking";
}

export function goalStatus(goal: GoalState): GoalStatus | null {
  return goal.kind === "goal" ? goal.status : null;
}

export function goalFromStatus(line: string | null, previous: GoalState, objective: string | null): GoalState {
  if (line === null) {
    // The extension has no label for success: it takes the line away after a check.
    const met = previous.kind === "goal" && previous.status === "checking";
    return met ? { ...previous, status: "complete", meters: "" } : NO_GOAL;
  }
  const known = LABELS.find(([label]) => line === label || line.startsWith(label + SEPARATOR));
  if (!known) return NO_GOAL;
  const [label, status] = known;
  return { kind: "goal", status, meters: line.slice(label.length + SEPARATOR.length), objective };
}

export function goalMessage(command: GoalCommand): string {
  if (command.kind === "set" || command.kind === "edit") return `/goal ${command.kind} ${oneLine(command.objective)}`;
  return command.kind === "status" ? "/goal" : `/goal ${command.kind}`;
}

export function goalBudgets(settings: GoalSettings = {}): GoalBudgets {
  const budget = (value: number) => (value === NO_LIMIT ? null : value);
  return {
    tokens: budget(settings.tokenBudget ?? DEFAULT_GOAL_TOKENS),
    turns: budget(settings.maxTurns ?? NO_LIMIT),
    minutes: budget(settings.maxActiveMinutes ?? NO_LIMIT),
  };
}
