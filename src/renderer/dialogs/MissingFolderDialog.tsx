/*
 * Asks what to do with a session whose folder is gone: continue it in another workspace or fork it
 * there. The request gets the session, the chosen workspace and the way picked, and the dialog
 * then opens the session named in the answer. On failure it stays open with the choices made.
 */
import { useState } from "react";
import type { SessionSummary, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { useWorkspaceChoice, WorkspaceChoice } from "../projects/WorkspaceChoice";
import { request } from "../request";
import { Dialog, DialogButtons, RadioGroup, useAction } from "../ui";

const WAYS = ["continue", "fork"] as const;

interface MissingFolderDialogProps {
  readonly session: SessionSummary;
  readonly folder: string;
  readonly workspaces: readonly WorkspaceView[];
  readonly onClose: () => void;
}

export function MissingFolderDialog({ session, folder, workspaces, onClose }: MissingFolderDialogProps) {
  const t = useT();
  const { navigate, report } = useActions();
  const { run, busy } = useAction();
  const [how, setHow] = useState<(typeof WAYS)[number]>("continue");
  // The list may not have heard yet that the folder has gone.
  const others = workspaces.filter((workspace) => workspace.folder !== folder);
  // Points out the session's own workspace. If that one has the missing folder, the filter above
  // has removed it and nothing matches.
  const choice = useWorkspaceChoice(others, ({ id }) => id === session.workspaceId);

  async function relocate(): Promise<void> {
    if (!choice.chosen) return;
    // Has no catch of its own, so a rejection skips closing and navigating; the submit handler
    // reports it.
    const { sessionId } = await request("session.relocate", {
      sessionId: session.id,
      workspaceId: choice.chosen.id,
      how,
    });
    onClose();
    // Uses the id from the answer, not session.id, since the two need not be the same after a
    // fork.
    navigate({ kind: "session", sessionId });
  }

  return (
    <Dialog
      asks
      title={t("missing.title")}
      subtitle={<code>{folder}</code>}
      footer={<DialogButtons submit={t("common.open")} disabled={busy || !choice.chosen} onCancel={onClose} />}
      onSubmit={() => run(() => relocate().catch(report))}
      onClose={onClose}
    >
      <RadioGroup
        label={t("missing.title")}
        value={how}
        options={WAYS.map((value) => ({ value, label: t(`missing.${value}`) }))}
        onValue={setHow}
      />
      <WorkspaceChoice {...choice} label={t("missing.workspace")} />
    </Dialog>
  );
}
