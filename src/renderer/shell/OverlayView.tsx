/*
 * Draws the one overlay that is open above a main window, picked by its `kind`. The state belongs
 * to `Shell`, which passes it in with `close` and `setOverlay`; a dialog ends through the first,
 * and a step that leads to another dialog replaces the overlay through the second. `Shell` also
 * keys the surrounding boundary by `kind`, so a change of kind mounts afresh, while two overlays
 * of one kind in a row need a key here to be kept apart.
 */
import { unreachable } from "../../shared/unreachable";
import type { WorkspaceView } from "../../shared/workspaces";
import { DeleteDialog } from "../dialogs/DeleteDialog";
import { ExportDialog } from "../dialogs/ExportDialog";
import { ForkDialog } from "../dialogs/ForkDialog";
import { ImportDialog } from "../dialogs/ImportDialog";
import { MissingFolderDialog } from "../dialogs/MissingFolderDialog";
import { RenameDialog } from "../dialogs/RenameDialog";
import { SessionInfoDialog } from "../dialogs/SessionInfoDialog";
import { lazyView } from "../lazy-view";
import { WorkspaceDialog } from "../projects/WorkspaceDialog";
import { WorkspaceMenu } from "../projects/WorkspaceMenu";
import { SearchPalette } from "../sidebar/SearchPalette";
import { SessionMenu } from "../sidebar/SessionMenu";
import type { ShellOverlay } from "./overlay";

const TrustDialog = lazyView(async () => (await import("../projects/TrustDialog")).TrustDialog);
/**
 * Exported so that `Shell` can prepare it while the window is idle, before a key opens it.
 */
export const ModelMenu = lazyView(async () => (await import("../models/ModelMenu")).ModelMenu);
const SignInDialog = lazyView(async () => (await import("../sign-in/SignInDialog")).SignInDialog);
const ModelThinkingDialog = lazyView(async () => (await import("../models/ModelThinkingDialog")).ModelThinkingDialog);
const FolderPicker = lazyView(async () => (await import("../servers/FolderPicker")).FolderPicker);
const EditServer = lazyView(async () => (await import("../servers/ServerDialog")).EditServer);

interface OverlayViewProps {
  readonly overlay: ShellOverlay;
  /** Those that are not archived. */
  readonly workspaces: readonly WorkspaceView[];
  readonly close: () => void;
  readonly setOverlay: (overlay: ShellOverlay) => void;
}

export function OverlayView({ overlay, workspaces, close, setOverlay }: OverlayViewProps) {
  switch (overlay.kind) {
    case "none":
      return null;
    case "session-menu":
      return <SessionMenu {...overlay} onClose={close} />;
    case "workspace-menu": {
      const { workspace } = overlay;
      // Editing replaces the menu's overlay with the dialog's in one step, so `close` is not
      // called in between. The overlay's own fields reach the menu through the spread.
      return (
        <WorkspaceMenu
          {...overlay}
          onEdit={() => setOverlay({ kind: "workspace", folder: workspace.folder, workspace })}
          onEditServer={(serverId) => setOverlay({ kind: "edit-server", serverId })}
          onClose={close}
        />
      );
    }
    case "workspace":
      // Another folder may follow without a change of kind; the key then starts the dialog anew
      // instead of keeping what was entered for the first.
      return <WorkspaceDialog key={overlay.folder} {...overlay} onClose={close} />;
    case "remote-folder":
      // The first of two steps: the picked folder opens the workspace dialog, with `workspace`
      // null because none exists for it yet, and `remote` carrying the pick along.
      return (
        <FolderPicker
          machineId={overlay.machineId}
          onPick={(remote) => setOverlay({ kind: "workspace", folder: remote.path, workspace: null, remote })}
          onClose={close}
        />
      );
    case "edit-server":
      return <EditServer serverId={overlay.serverId} onClose={close} />;
    case "trust":
      return (
        <TrustDialog
          prompt={overlay.prompt}
          onAnswer={(choice) => {
            // The answer goes out before the overlay closes, so if the handler throws, `close` is
            // not reached. The dialog gets no `onClose`: from here, only an answer ends it.
            overlay.onAnswer(choice);
            close();
          }}
        />
      );
    case "missing":
      return <MissingFolderDialog key={overlay.session.id} {...overlay} workspaces={workspaces} onClose={close} />;
    case "rename":
      return <RenameDialog session={overlay.session} onClose={close} />;
    case "fork":
      return <ForkDialog session={overlay.session} onClose={close} />;
    case "export":
      return <ExportDialog session={overlay.session} onClose={close} />;
    case "delete":
      // Keyed by session, so that nothing set for one session carries over to the next one's
      // deletion.
      return <DeleteDialog key={overlay.session.id} session={overlay.session} onClose={close} />;
    case "info":
      return <SessionInfoDialog sessionId={overlay.sessionId} onClose={close} />;
    case "import":
      return (
        <ImportDialog key={overlay.preview.file} preview={overlay.preview} workspaces={workspaces} onClose={close} />
      );
    case "search":
      return <SearchPalette workspaces={workspaces} onClose={close} />;
    case "model-menu":
      return <ModelMenu anchor={overlay.anchor} target={overlay.target} onClose={close} />;
    case "sign-in":
      return <SignInDialog start={overlay.start} onClose={close} />;
    case "model-thinking":
      return <ModelThinkingDialog onClose={close} />;
    default:
      // With all kinds handled above, `overlay` has the type never here. A new kind without a case
      // is thus noticed by the type check.
      return unreachable(overlay);
  }
}
