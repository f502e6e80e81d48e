/*
 * Lets the user pick one of two formats and asks the main program, through a request, to export
 * the session in it. The choice lives in local state and starts as html. Submitting hands save to
 * run, and busy keeps the button disabled meanwhile.
 */
import { useState } from "react";
import type { SessionSummary } from "../../shared/workspaces";
import { useT } from "../i18n";
import { request } from "../request";
import { Dialog, DialogButtons, Note, RadioGroup, useAction, useReport } from "../ui";

const FORMATS = ["html", "jsonl"] as const;

export function ExportDialog({ session, onClose }: { session: SessionSummary; onClose: () => void }) {
  const t = useT();
  const report = useReport();
  const { run, busy } = useAction();
  const [format, setFormat] = useState<(typeof FORMATS)[number]>("html");

  // Only a null answer keeps the dialog open. A rejected request goes to report, whose result then
  // stands in for the answer.
  async function save(): Promise<void> {
    const saved = await request("session.export", { sessionId: session.id, format }).catch(report);
    // Null: the user left the system's save dialog, perhaps for the other format.
    if (saved !== null) onClose();
  }

  return (
    <Dialog
      title={t("export.title")}
      footer={<DialogButtons submit={t("export.saveAs")} disabled={busy} onCancel={onClose} />}
      onSubmit={() => run(save)}
      onClose={onClose}
    >
      <RadioGroup
        label={t("export.title")}
        value={format}
        options={FORMATS.map((value) => ({ value, label: t(`export.${value}`), help: t(`export.${value}Hint`) }))}
        onValue={setFormat}
      />
      <Note kind="warn">{t("export.warning")}</Note>
    </Dialog>
  );
}
