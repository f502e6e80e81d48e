import { useEffect, useState } from "react";
import type { RequestParams } from "../../../shared/ipc";
import type { ApprovalState } from "../../../shared/session";
import type { PermissionsView } from "../../../shared/settings";
import type { ApprovalControls } from "../../approval/ApprovalControl";
import { request } from "../../request";

type ApprovalChoice = RequestParams<"session.create">["approval"];

/** The user's choice over the mode that a session in the folder starts in. No controls until that mode is known. */
export function useApprovalChoice(folder: string | null): {
  choice: ApprovalChoice;
  controls: ApprovalControls | null;
} {
  const [choice, setChoice] = useState<ApprovalChoice>({ tier: null, plan: false });
  const [permissions, setPermissions] = useState<PermissionsView | null>(null);
  useEffect(() => {
    if (folder === null) return;
    request("settings.permissions", { folder }).then(setPermissions, (failure: unknown) =>
      console.error("Reading the approval mode failed", failure),
    );
  }, [folder]);
  if (!permissions) return { choice, controls: null };
  const state = approvalState(permissions, choice);
  const controls: ApprovalControls = {
    state,
    setMode: (mode) => setChoice(mode === "plan" ? { ...choice, plan: true } : { tier: mode, plan: false }),
    // Where the settings themselves start in plan mode, only a named tier leaves it.
    leavePlan: () => setChoice({ tier: state.prePlanMode ? choice.tier : "default", plan: false }),
  };
  return { choice, controls };
}

function approvalState({ startsIn, project }: PermissionsView, { tier, plan }: ApprovalChoice): ApprovalState {
  const trusted = project?.trusted ?? false;
  const mode = tier ?? (startsIn === "yolo" && !trusted ? "default" : startsIn);
  return plan ? { mode: "plan", prePlanMode: mode, trusted } : { mode, prePlanMode: null, trusted };
}
