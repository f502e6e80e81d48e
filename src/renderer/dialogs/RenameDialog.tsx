/*
 * Edits a session's title and saves it through a request. It closes when the request succeeds; a
 * failure is reported and leaves the text in place for another try.
 */
import { useState } from "react";
import type { SessionSummary } from "../../shared/workspaces";
import { useT } from "../i18n";
import { request } from "../request";
import { Dialog, DialogButtons, Field, Input, useAction, useReport } from "../ui";

export function RenameDialog({ session, onClose }: { session: SessionSummary; onClose: () => void }) {
  const t = useT();
  const report = useReport();
  const { run, busy } = useAction();
  const [text, setText] = useState(session.title ?? "");
  // Both the check and the request use the trimmed name: with the title "Notes", typing " Notes "
  // counts as no change and Save stays disabled.
  const name = text.trim();
  return (
    <Dialog
      title={t("rename.title")}
      footer={
        <DialogButtons
          submit={t("common.save")}
          disabled={busy || name === "" || name === session.title}
          onCancel={onClose}
        />
      }
      onSubmit={() => run(() => request("session.rename", { sessionId: session.id, name }).then(onClose, report))}
      onClose={onClose}
    >
      <Field label={t("rename.name")}>
        <Input data-autofocus="select" maxLength={200} value={text} onValue={setText} />
      </Field>
    </Dialog>
  );
}
