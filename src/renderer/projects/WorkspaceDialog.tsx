/*
 * Shows one form for both creating and editing a workspace, with the `workspace` prop deciding
 * which. Name, icon and colour are held in separate states and gathered on each render into
 * `look`, which both requests carry. A new workspace needs a place as well, either the picked
 * local folder or the server path in `remote`, while an edit sends no place at all. Submitting
 * runs the save, which closes the dialog only after the main process has accepted it.
 */
import { startOf } from "@tolvan-ai/base/portable";
import { useState } from "react";
import {
  initialOf,
  nameOfFolder,
  WORKSPACE_COLORS,
  WORKSPACE_NAME_LIMIT,
  WORKSPACE_SYMBOLS,
} from "../../shared/workspace-look";
import type { WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { type RemotePick, remoteLabel, useRemoteMachine } from "../servers/remote-place";
import { Beside, Button, Dialog, DialogButtons, ErrorLine, Field, FieldGroup, Input, useAction } from "../ui";
import "./WorkspaceDialog.css";

interface WorkspaceDialogProps {
  readonly folder: string;
  /** The one to edit; null creates one. */
  readonly workspace: WorkspaceView | null;
  /** Where the one to create lies, if on a server. */
  readonly remote?: RemotePick;
  /**
   * Called on cancelling and also after a successful save, so it does not tell the host which of
   * the two happened.
   */
  readonly onClose: () => void;
}

export function WorkspaceDialog({ folder: given, workspace, remote, onClose }: WorkspaceDialogProps) {
  const t = useT();
  const { navigate } = useActions();
  const { run, busy, error } = useAction();
  const [folder, setFolder] = useState(given);
  // An empty folder name becomes "/" in the remote form, so the proposal still names a place on
  // the server.
  const proposed = remote
    ? t("workspace.remoteName", { folder: nameOfFolder(given) || "/", server: remote.name })
    : nameOfFolder(given);
  // The proposal is only the starting value: later renders keep what the user has typed, even if
  // the props change.
  const [name, setName] = useState(workspace?.name ?? startOf(proposed, WORKSPACE_NAME_LIMIT));
  // Null while the icon follows the name's first letter.
  const [icon, setIcon] = useState(workspace?.icon ?? null);
  const [color, setColor] = useState(workspace?.color ?? WORKSPACE_COLORS[0]);
  // With an empty name the swatch shows "?", but that is not saved, because the submit button is
  // disabled while the trimmed name is empty.
  const letter = initialOf(name.trim()) || "?";
  // The icon sent is never null: while no symbol is chosen, the current letter itself goes into
  // the request.
  const look = { name: name.trim(), icon: icon ?? letter, color };
  // A hook has to run on every render, so it is given null for a local or new workspace instead of
  // being skipped.
  const machine = useRemoteMachine(workspace?.remote ?? null);
  // Display only. A remote named "box" with path "/srv/app" reads "box:/srv/app"; the request
  // sends the machine's id and the path separately.
  const newPlace = remote ? `${remote.name}:${remote.path}` : folder;
  const place = workspace?.remote ? remoteLabel(workspace.remote, machine) : newPlace;

  async function pickFolder(): Promise<void> {
    const picked = await request("workspace.pickFolder", {});
    // A null answer means nothing was picked, so the folder and the name stay as they were.
    if (picked === null) return;
    setFolder(picked);
    // The new folder's name replaces whatever is in the name field, including a name typed by
    // hand.
    setName(nameOfFolder(picked));
  }

  // Gives back the created workspace because `save` needs its id to navigate there.
  function create(): Promise<WorkspaceView> {
    return remote
      ? request("workspace.createRemote", { machineId: remote.machineId, path: remote.path, ...look })
      : request("workspace.create", { folder, ...look });
  }

  // A rejected request leaves this function before `onClose`, so the dialog stays open with its
  // input and `run` receives the failure.
  async function save(): Promise<void> {
    if (workspace) await request("workspace.update", { workspaceId: workspace.id, ...look });
    else navigate({ kind: "home", workspaceId: (await create()).id });
    onClose();
  }

  return (
    <Dialog
      title={t(workspace ? "workspace.editTitle" : "workspace.newTitle")}
      footer={
        <DialogButtons
          submit={t(workspace ? "common.save" : "workspace.create")}
          disabled={busy || look.name === ""}
          onCancel={onClose}
        />
      }
      onSubmit={() => run(save)}
      onClose={onClose}
    >
      <Field label={t("workspace.folder")} help={t("workspace.folderHelp")}>
        <Beside>
          <Input mono readOnly className="cut" value={place} data-tip={place} />
          {!workspace && !remote && <Button onClick={() => run(pickFolder)}>{t("workspace.choose")}</Button>}
        </Beside>
      </Field>
      <Field label={t("workspace.name")}>
        <Input data-autofocus="select" maxLength={WORKSPACE_NAME_LIMIT} value={name} onValue={setName} />
      </Field>
      <FieldGroup label={t("workspace.icon")}>
        <Beside>
          {[null, ...WORKSPACE_SYMBOLS].map((symbol) => (
            <button
              key={symbol}
              type="button"
              className="workspace-dialog-swatch"
              aria-pressed={(symbol ?? letter) === look.icon}
              onClick={() => setIcon(symbol)}
            >
              {symbol ?? letter}
            </button>
          ))}
        </Beside>
      </FieldGroup>
      <FieldGroup label={t("workspace.color")}>
        <Beside>
          {WORKSPACE_COLORS.map((swatch) => (
            <button
              key={swatch}
              type="button"
              className="workspace-dialog-swatch"
              style={{ background: swatch }}
              aria-label={swatch}
              aria-pressed={swatch === color}
              onClick={() => setColor(swatch)}
            />
          ))}
        </Beside>
      </FieldGroup>
      <ErrorLine text={error} />
    </Dialog>
  );
}
