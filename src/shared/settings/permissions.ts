// What the settings files say about approvals and the sandbox.
import type { SandboxSettings } from "@tolvan-ai/cli";
import type { ApprovalMode } from "../decisions";

export interface AutoModeView {
  readonly allow: readonly string[];
  readonly softDeny: readonly string[];
  readonly hardDeny: readonly string[];
  readonly environment: readonly string[];
  readonly classifyAllShell: boolean;
  readonly timeoutMs: number;
}

export interface PermissionsView {
  /** The user's. */
  readonly approvalMode: ApprovalMode;
  /** What a new session starts in. Full access needs a trusted project besides. */
  readonly startsIn: ApprovalMode;
  readonly project: {
    readonly folder: string;
    readonly file: string;
    readonly trusted: boolean;
    /** What its file says, also while sessions ignore it for lack of trust. */
    readonly approvalMode: ApprovalMode | null;
  } | null;
  readonly autoMode: AutoModeView;
  readonly sandbox: SandboxSettings;
  readonly file: string;
}
