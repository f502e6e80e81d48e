// A goal as it is stored, its budgets and its status line.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { type InWords, inEnglish } from "@tolvan-ai/base";
import type { SessionEntry } from "../../session-manager";
import type { Settings } from "../../settings";
import { GOAL_ENTRY, goalMeters } from "../../shared/goal-command";

const LABELS = {
  active: "◎ goal active",
  checking: "○ goal checking",
  paused: "! goal paused",
  blocked: "✕ goal blocked",
  "usage-limited": "! goal usage limited",
};

const STATUS_KEYS = {
  active: "goal.active",
  checking: "goal.checking",
  paused: "goal.paused",
  blocked: "goal.blocked",
  "usage-limited": "goal.budgetUsed",
} as const;

const Limit = Type.Union([Type.Number(), Type.Null()]);
const Goal = Type.Object({
  objective: Type.String(),
  status: Type.Union([
    Type.Literal("active"),
    Type.Literal("checking"),
    Type.Literal("paused"),
    Type.Literal("blocked"),
    Type.Literal("usage-limited"),
  ]),
  used: Type.Object({ tokens: Type.Number(), turns: Type.Number(), minutes: Type.Number() }),
  limits: Type.Object({ tokens: Limit, turns: Limit, minutes: Limit }),
  /** The agent's claim that the objective is met, until the checker has judged it. */
  evidence: Type.Union([Type.String(), Type.Null()]),
  /** Why the checker refused the last claim. */
  objection: Type.Union([Type.String(), Type.Null()]),
});
export type Goal = Static<typeof Goal>;

const DEFAULT_TOKENS = 30_000_000;
const METERS = ["tokens", "turns", "minutes"] as const;

/** The entry of a goal that was met or cleared holds no goal. */
export function storedGoal(entries: readonly SessionEntry[]): Goal | undefined {
  const entry = entries.findLast((each) => each.type === "custom" && each.customType === GOAL_ENTRY);
  return entry?.type === "custom" && Value.Check(Goal, entry.data) ? entry.data : undefined;
}

function limitOf(name: string, value: number): number | null {
  if (value === -1) return null;
  if (value > 0) return value;
  throw new Error(`The setting goals.${name} must be above 0, or -1 for no limit.`);
}

/** What a new goal may use. */
export function goalBudgets({ goals = {} }: Settings): Goal["limits"] {
  return {
    tokens: limitOf("tokenBudget", goals.tokenBudget ?? DEFAULT_TOKENS),
    turns: limitOf("maxTurns", goals.maxTurns ?? -1),
    minutes: limitOf("maxActiveMinutes", goals.maxActiveMinutes ?? -1),
  };
}

export function newGoal(objective: string, settings: Settings): Goal {
  const used = { tokens: 0, turns: 0, minutes: 0 };
  return { objective, status: "active", used, limits: goalBudgets(settings), evidence: null, objection: null };
}

export function spentBudgets({ used, limits }: Goal) {
  return METERS.filter((meter) => used[meter] >= (limits[meter] ?? Number.POSITIVE_INFINITY));
}

/** The goal as it is when it goes on. Each budget that has run out is granted once more. */
export function resumed(goal: Goal, settings: Settings): Goal {
  const budgets = goalBudgets(settings);
  const limits = { ...goal.limits };
  for (const meter of spentBudgets(goal)) {
    const more = budgets[meter];
    limits[meter] = more === null ? null : Math.floor(goal.used[meter]) + more;
  }
  return { ...goal, status: "active", limits };
}

export function statusLine(goal: Goal): string {
  return `${LABELS[goal.status]} · ${goalMeters(goal)}`;
}

export function describeGoal(goal: Goal | undefined, inWords: InWords = inEnglish): string {
  if (!goal) return inWords([{ key: "failure.noGoal" }]);
  const { objective, objection } = goal;
  const status = inWords([{ key: STATUS_KEYS[goal.status] }]);
  const meters = goalMeters(goal, (unit) => inWords([{ key: `goal.used.${unit}` }]));
  const report = inWords([{ key: "goal.report", values: { objective, status, meters } }]);
  return objection === null ? report : report + inWords([{ key: "goal.objection", values: { objection } }]);
}
