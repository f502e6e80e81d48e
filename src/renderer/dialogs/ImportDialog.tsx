/*
 * Imports a session file, already previewed by the caller, into a workspace that the user picks,
 * and then opens the session made from it. The preview supplies the file name, the message count
 * and the folder the session came from. Submitting stays disabled while an import runs or no
 * workspace is chosen.
 */
import { lastSegment } from "../../shared/last-segment";
import type { ImportPreview, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { useWorkspaceChoice, WorkspaceChoice } from "../projects/WorkspaceChoice";
import { request } from "../request";
import { Dialog, DialogButtons, useAction } from "../ui";

interface ImportDialogProps {
  readonly preview: ImportPreview;
  readonly workspaces: readonly WorkspaceView[];
  readonly onClose: () => void;
}

export function ImportDialog({ preview: { file, messages, cwd }, workspaces, onClose }: ImportDialogProps) {
  const t = useT();
  const { navigate, report } = useActions();
  const { run, busy } = useAction();
  // Points out the workspace whose folder is exactly the one recorded in the file; there may be
  // none.
  const choice = useWorkspaceChoice(workspaces, ({ folder }) => folder === cwd);

  async function importFile(): Promise<void> {
    // Narrows the type too: the request below needs the id of a chosen workspace.
    if (!choice.chosen) return;
    const imported = await request("session.import", { file, workspaceId: choice.chosen.id }).catch(report);
    // Closes after a failure as well, which report has taken by then. Navigation needs an answer
    // with the new session's id, hence the check below.
    onClose();
    if (imported) navigate({ kind: "session", sessionId: imported.sessionId });
  }

  return (
    <Dialog
      title={t("import.title")}
      subtitle={
        <>
          <code>{lastSegment(file)}</code> ·{" "}
          {t(messages === 1 ? "import.messagesOne" : "import.messages", { count: messages })}
        </>
      }
      footer={<DialogButtons submit={t("import.run")} disabled={busy || !choice.chosen} onCancel={onClose} />}
      onSubmit={() => run(importFile)}
      onClose={onClose}
    >
      <WorkspaceChoice {...choice} label={t("import.workspace")} help={cwd && t("import.from", { folder: cwd })} />
      <p className="help">{t("import.note")}</p>
    </Dialog>
  );
}
