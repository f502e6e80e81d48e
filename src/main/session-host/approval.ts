// A session's approval mode. The runtime takes any mode; refusing Full access where it is not allowed happens here.
import type { ApprovalMode } from "../../shared/decisions";
import type { ApprovalState } from "../../shared/session";
import type { SessionCore } from "./options";

export const FULL_ACCESS_REFUSED = "Full access is for trusted projects only.";

export class SessionApproval {
  constructor(private readonly session: SessionCore) {}

  state(): ApprovalState {
    const { approvalMode, prePlanApprovalMode } = this.session.agent;
    return { mode: approvalMode, prePlanMode: prePlanApprovalMode ?? null, trusted: this.session.trusted() };
  }

  setMode(mode: ApprovalMode): void {
    if (!this.allows(mode)) throw new Error(FULL_ACCESS_REFUSED);
    this.session.agent.setApprovalMode(mode);
    this.publish();
  }

  leavePlanMode(): void {
    const { approvalMode, prePlanApprovalMode = "default" } = this.session.agent;
    if (approvalMode === "plan") this.setMode(this.allows(prePlanApprovalMode) ? prePlanApprovalMode : "default");
  }

  /** The settings, a stored session and "/plan exit" can each bring Full access without asking the desktop. */
  enforceTrust(): void {
    if (!this.allows(this.session.agent.approvalMode)) this.setMode("default");
  }

  publish(): void {
    const approval = this.state();
    if (JSON.stringify(approval) === JSON.stringify(this.session.snapshot.approval)) return;
    this.session.publish({ kind: "approval", approval });
  }

  private allows(mode: ApprovalMode): boolean {
    return mode !== "yolo" || this.session.trusted();
  }
}
