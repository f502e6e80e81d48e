// The one menu or dialog that may stand over a window.
import { useCallback, useEffect, useState } from "react";
import type { ImportPreview, SessionSummary, WorkspaceView } from "../../shared/workspaces";
import type { ModelMenuTarget, SignInStart } from "../actions";
import type { TrustDialogProps } from "../projects/TrustDialog";
import type { RemotePick } from "../servers/remote-place";
import type { PopoverAnchor } from "../ui";

export type ShellOverlay =
  | { readonly kind: "none" }
  | {
      readonly kind: "session-menu";
      readonly session: SessionSummary;
      readonly anchor: PopoverAnchor;
      readonly lastReply: string | null;
    }
  | { readonly kind: "workspace-menu"; readonly workspace: WorkspaceView; readonly anchor: PopoverAnchor }
  | {
      readonly kind: "workspace";
      readonly folder: string;
      readonly workspace: WorkspaceView | null;
      readonly remote?: RemotePick;
    }
  | { readonly kind: "remote-folder"; readonly machineId: string | null }
  | { readonly kind: "edit-server"; readonly serverId: string }
  | ({ readonly kind: "trust" } & TrustDialogProps)
  | { readonly kind: "missing"; readonly session: SessionSummary; readonly folder: string }
  | { readonly kind: "rename" | "fork" | "export" | "delete"; readonly session: SessionSummary }
  | { readonly kind: "info"; readonly sessionId: string }
  | { readonly kind: "import"; readonly preview: ImportPreview }
  | { readonly kind: "search" }
  | { readonly kind: "model-menu"; readonly anchor: PopoverAnchor; readonly target: ModelMenuTarget }
  | { readonly kind: "sign-in"; readonly start: SignInStart | null }
  | { readonly kind: "model-thinking" };

const NONE: ShellOverlay = { kind: "none" };

export function useShellOverlay() {
  const [overlay, setOverlay] = useState(NONE);
  // A dialog that closes when its request is answered must not close what has replaced it meanwhile.
  const close = useCallback(() => setOverlay((shown) => (shown === overlay ? NONE : shown)), [overlay]);
  useEffect(() => {
    // A session waits for this answer to start. Only the first answer counts.
    return overlay.kind === "trust" ? () => overlay.onAnswer("deny-session") : undefined;
  }, [overlay]);
  return { overlay, setOverlay, close };
}
