// A session's approval mode. The runtime takes any mode; refusing Full access where it is not allowed happens here.
import { isDeepStrictEqual } from "node:util";
import { UserError } from "@tolvan-ai/base";
import type { ApprovalMode } from "../../../shared/decisions";
import type { ApprovalState } from "../../../shared/session";
import type { SessionHub } from "./options";

export function fullAccessRefused(): Error {
  return new UserError({ key: "failure.fullAccess" });
}

export class SessionApproval {
  constructor(private readonly session: SessionHub) {}

  state(): ApprovalState {
    const { approvalMode, prePlanApprovalMode } = this.session.agent;
    return { mode: approvalMode, prePlanMode: prePlanApprovalMode ?? null, trusted: this.session.trusted() };
  }

  setMode(mode: ApprovalMode): void {
    if (!this.allows(mode)) throw fullAccessRefused();
    this.session.agent.setApprovalMode(mode);
    this.follow();
  }

  leavePlanMode(): void {
    const { approvalMode, prePlanApprovalMode = "default" } = this.session.agent;
    if (approvalMode === "plan") this.setMode(this.allows(prePlanApprovalMode) ? prePlanApprovalMode : "default");
  }

  /**
   * Publishes what changed, and ends Full access that is not allowed: the settings, a stored session and "/plan exit"
   * can each bring it without asking the desktop, and trust can be withdrawn.
   */
  follow(): void {
    const approval = this.state();
    if (approval.mode === "yolo" && !approval.trusted) this.setMode("default");
    else if (!isDeepStrictEqual(approval, this.session.snapshot.approval)) {
      this.session.publish({ kind: "approval", approval });
    }
  }

  private allows(mode: ApprovalMode): boolean {
    return mode !== "yolo" || this.session.trusted();
  }
}
