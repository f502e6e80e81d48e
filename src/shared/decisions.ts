// Approval modes, and the line that an answered approval reads as.
import type { Translate } from "./strings";
import { unreachable } from "./unreachable";

export { APPROVAL_MODES, type ApprovalMode } from "@tolvan-ai/cli/approval-modes";

/** The modes that the composer cycles through, after plan mode. */
export const APPROVAL_TIERS = ["default", "auto", "yolo"] as const;
export type ApprovalTier = (typeof APPROVAL_TIERS)[number];

export interface ApprovalRecord {
  readonly subject: string;
  readonly answer:
    | { readonly kind: "once" }
    | { readonly kind: "always" }
    | { readonly kind: "deny"; readonly note: string | null }
    | { readonly kind: "timed-out"; readonly seconds: number };
}

/** The line by which the transcript shows how an approval was answered. */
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
