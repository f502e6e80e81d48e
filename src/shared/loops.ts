// Loops as the desktop starts them. The cadence rules are the runtime's own, so the page predicts what will happen.
import type { LoopUnit } from "@tolvan-ai/cli/loops";
import { unreachable } from "./unreachable";

export * from "@tolvan-ai/cli/loops";

export type LoopSchedule =
  | { readonly kind: "every"; readonly count: number; readonly unit: LoopUnit }
  | { readonly kind: "self-paced" }
  | { readonly kind: "autonomous" };

export function loopMessage(prompt: string, schedule: LoopSchedule): string {
  switch (schedule.kind) {
    case "every":
      // 5 minutes with " check CI " gives "/loop 5m check CI". Without a prompt, trimEnd removes
      // the space left over, giving "/loop 5m".
      return `/loop ${schedule.count}${schedule.unit.charAt(0)} ${prompt.trim()}`.trimEnd();
    case "self-paced":
      return `/loop ${prompt.trim()}`;
    case "autonomous":
      return "/loop";
    default:
      return unreachable(schedule);
  }
}

export function canStartLoop(prompt: string, schedule: LoopSchedule): boolean {
  switch (schedule.kind) {
    case "every":
      // isInteger also refuses NaN and fractions such as 1.5. The prompt may be empty here.
      return Number.isInteger(schedule.count) && schedule.count >= 1;
    case "self-paced":
      // Without a prompt, the message would differ from an autonomous loop's "/loop" only by a
      // trailing space.
      return prompt.trim() !== "";
    case "autonomous":
      return true;
    default:
      return unreachable(schedule);
  }
}
