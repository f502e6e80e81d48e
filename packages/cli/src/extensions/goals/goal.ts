// A goal's budgets and its status line.
import { type InWords, inEnglish } from "@tolvan-ai/base";
import type { Goal } from "../../session-manager";
import type { Settings } from "../../settings";
import { goalMeters } from "../../shared/goal-command";

export { type Goal, storedGoal } from "../../session-manager";

/**
 * Fixed English for the status line; `describeGoal` takes its words from `STATUS_KEYS` instead. A
 * new status needs an entry in both.
 */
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

const DEFAULT_TOKENS = 30_000_000;
const METERS = ["tokens", "turns", "minutes"] as const;
/**
 * The setting behind each meter, so that an error can name what the user has to change.
 */
const SETTINGS = { tokens: "tokenBudget", turns: "maxTurns", minutes: "maxActiveMinutes" } as const;

/** What the settings give to a new goal, also where no goal could begin with it. */
export function goalBudgets({ goals = {} }: Settings): Goal["limits"] {
  // -1 in the settings becomes null, which means no limit from here on. Other values pass
  // unchanged, even 0.
  const limit = (value: number) => (value === -1 ? null : value);
  return {
    tokens: limit(goals.tokenBudget ?? DEFAULT_TOKENS),
    turns: limit(goals.maxTurns ?? -1),
    minutes: limit(goals.maxActiveMinutes ?? -1),
  };
}

/**
 * The check that `goalBudgets` leaves out. Null counts as 1 and passes; `maxTurns: 0` throws and
 * names `goals.maxTurns`.
 */
function soundBudgets(settings: Settings): Goal["limits"] {
  const budgets = goalBudgets(settings);
  const unsound = METERS.find((meter) => (budgets[meter] ?? 1) <= 0);
  if (unsound) throw new Error(`The setting goals.${SETTINGS[unsound]} must be above 0, or -1 for no limit.`);
  return budgets;
}

export function newGoal(objective: string, settings: Settings): Goal {
  const used = { tokens: 0, turns: 0, minutes: 0 };
  return { objective, status: "active", used, limits: soundBudgets(settings), evidence: null, objection: null };
}

/**
 * A budget is spent as soon as use equals the limit: 2 of 2 turns is spent. A null limit never is.
 */
export function spentBudgets({ used, limits }: Goal) {
  return METERS.filter((meter) => used[meter] >= (limits[meter] ?? Number.POSITIVE_INFINITY));
}

/** The goal as it is when it goes on. Each budget that has run out is granted once more. */
export function resumed(goal: Goal, settings: Settings): Goal {
  // Checked first, so unsound settings throw before a resumed goal is made.
  const budgets = soundBudgets(settings);
  // A copy, so the goal passed in keeps its limits. Budgets that are not spent stay as they were,
  // even if the settings have changed since.
  const limits = { ...goal.limits };
  for (const meter of spentBudgets(goal)) {
    const more = budgets[meter];
    // Added to what is used, not to the old limit: 2 turns used and a budget of 2 give 4. The
    // floor keeps the limit whole when use is a fraction: 30.7 minutes and a budget of 30 give 60.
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
  // The objection is the reason why the goal was last held not to be met; null leaves it out.
  return objection === null ? report : report + inWords([{ key: "goal.objection", values: { objection } }]);
}
