// A session's goal and loops, as the agent's extensions keep them.
import { isDeepStrictEqual } from "node:util";
import { goalBudgets, goalOf, hasLoops, loopDays, loopsAreOff } from "@tolvan-ai/cli";
import {
  type GoalBudgets,
  type GoalState,
  goalStatus,
  goalWorks,
  type LoopsState,
  NO_GOAL,
  readGoalCommand,
} from "../../../shared/goal";
import type { SessionHub } from "./options";

export class SessionGoals {
  constructor(private readonly session: SessionHub) {}

  works(): boolean {
    return goalWorks(goalStatus(this.session.snapshot.goal));
  }

  budgets(): GoalBudgets {
    return goalBudgets(this.session.agent.settingsManager.getSettings());
  }

  /** To be called with a command before it is sent: a goal that is cleared may pause on the way, which is no news. */
  expect(command: string): void {
    if (readGoalCommand(command)?.kind === "clear") this.change(NO_GOAL);
  }

  /** The goal's status line changed. */
  follow(): void {
    const goal = goalOf(this.session.agent.sessionManager);
    this.change(goal ? { kind: "goal", ...goal } : NO_GOAL);
  }

  dismiss(): void {
    if (goalStatus(this.session.snapshot.goal) === "complete") this.change(NO_GOAL);
  }

  hasLoops(): boolean {
    return hasLoops(this.session.agent.sessionManager) ?? false;
  }

  loopsState(): LoopsState {
    const { extensionRunner, settingsManager } = this.session.agent;
    if (!extensionRunner.getCommand("loop")) return { kind: "off", reason: "extension" };
    if (loopsAreOff({ settingsManager })) return { kind: "off", reason: "setting" };
    return { kind: "on", maxAgeDays: loopDays({ settingsManager }), scheduled: this.hasLoops() };
  }

  /** The user and the agent schedule loops, which also end by themselves. */
  followLoops(): void {
    const loops = this.loopsState();
    if (isDeepStrictEqual(loops, this.session.snapshot.loops)) return;
    this.session.publish({ kind: "loops", loops });
    this.session.options.onChange();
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
