// Approval modes, and the line that an answered approval reads as.
import type { ApprovalRecord } from "./session";
import type { Translate } from "./strings";
import { unreachable } from "./unreachable";

export const APPROVAL_MODES = ["plan", "default", "auto-edit", "auto", "yolo"] as const;
export type ApprovalMode = (typeof APPROVAL_MODES)[number];

/** The modes that the composer cycles through, after plan mode. */
export const APPROVAL_TIERS = ["default", "auto", "yolo"] as const;
export type ApprovalTier = (typeof APPROVAL_TIERS)[number];

export function approvalLine({ subject, answer }: ApprovalRecord, t: Translate): string {
  switch (answer.kind) {
    case "once":
      return t("approval.record.once", { subject });
    case "always":
      return t("approval.record.always", { subject });
    case "deny":
      return answer.note
        ? t("approval.record.deniedNote", { subject, note: answer.note })
        : t("approval.record.denied", { subject });
    case "timed-out":
      return t("approval.record.timedOut", { subject, seconds: answer.seconds });
    default:
      return unreachable(answer);
  }
}
