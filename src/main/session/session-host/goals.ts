// Follows a session's goal and loops from outside: by the commands sent to their extensions and by what those report.
import { isDeepStrictEqual } from "node:util";
import { goalBudgets, goalOf, hasLoops, loopsAreOff } from "@tolvan-ai/cli";
import {
  type GoalBudgets,
  type GoalState,
  goalStatus,
  goalWorks,
  type LoopsState,
  NO_GOAL,
  readGoalCommand,
} from "../../../shared/goal";
import { loopMaxAgeDays, readLoopCommand } from "../../../shared/loops";
import type { SessionHub } from "./options";

export class SessionGoals {
  /** Whether a loop is scheduled, as far as the desktop saw. */
  scheduled = false;

  constructor(private readonly session: SessionHub) {}

  works(): boolean {
    return goalWorks(goalStatus(this.session.snapshot.goal));
  }

  budgets(): GoalBudgets {
    return goalBudgets(this.session.agent.settingsManager.getSettings());
  }

  /** Notes the commands in a message that is about to be sent. */
  expect(message: string): void {
    const loop = readLoopCommand(message);
    if (loop && loop !== "list") this.setScheduled(loop === "schedule");
    if (readGoalCommand(message)?.kind === "clear") this.change(NO_GOAL);
  }

  /** The goal's status line changed. */
  follow(): void {
    const goal = goalOf(this.session.agent.sessionManager);
    this.change(goal ? { kind: "goal", ...goal } : NO_GOAL);
  }

  dismiss(): void {
    if (goalStatus(this.session.snapshot.goal) === "complete") this.change(NO_GOAL);
  }

  loopsState(): LoopsState {
    const { extensionRunner, settingsManager } = this.session.agent;
    if (!extensionRunner.getCommand("loop")) return { kind: "off", reason: "extension" };
    if (loopsAreOff({ settingsManager })) return { kind: "off", reason: "setting" };
    const { experimental } = settingsManager.getSettings();
    const maxAgeDays = loopMaxAgeDays(process.env["TOLVAN_CRON_MAX_AGE_DAYS"], experimental?.cronRecurringMaxAgeDays);
    return { kind: "on", maxAgeDays, scheduled: this.scheduled };
  }

  setScheduled(scheduled: boolean): void {
    if (scheduled === this.scheduled) return;
    this.scheduled = scheduled;
    this.session.publish({ kind: "loops", loops: this.loopsState() });
    this.session.options.onChange();
  }

  /** The agent schedules loops too, and they end by themselves. The user is asked about them before each quit. */
  followLoops(): void {
    const scheduled = hasLoops(this.session.agent.sessionManager);
    if (scheduled !== undefined) this.setScheduled(scheduled);
  }

  private change(goal: GoalState): void {
    const { session } = this;
    if (isDeepStrictEqual(goal, session.snapshot.goal)) return;
    const worked = this.works();
    session.publish({ kind: "goal", goal });
    session.options.onChange();
    if (!worked || goal.kind === "none" || this.works()) return;
    session.options.onRunEnd?.(session.id, goal.status === "complete" ? "goal-complete" : "goal-stopped");
  }
}
