// Goals and loops as the desktop sees them: the agent's extensions run both.
import { type GoalCommand, type GoalFacts, type GoalStatus, oneLine } from "@tolvan-ai/cli/goal-command";

export * from "@tolvan-ai/cli/goal-command";

export type GoalState = { readonly kind: "none" } | ({ readonly kind: "goal" } & GoalFacts);

export type LoopsState =
  | { readonly kind: "off"; readonly reason: "extension" | "setting" }
  /** A `maxAgeDays` of 0 means that a recurring loop never expires. */
  | { readonly kind: "on"; readonly maxAgeDays: number; readonly scheduled: boolean };

export const NO_GOAL: GoalState = { kind: "none" };

export function goalWorks(status: GoalStatus | null): boolean {
  return status === "active" || status === "checking";
}

export function goalStatus(goal: GoalState): GoalStatus | null {
  return goal.kind === "goal" ? goal.status : null;
}

export function goalMessage(command: GoalCommand): string {
  if (command.kind === "set" || command.kind === "edit") return `/goal ${command.kind} ${oneLine(command.objective)}`;
  return command.kind === "status" ? "/goal" : `/goal ${command.kind}`;
}
