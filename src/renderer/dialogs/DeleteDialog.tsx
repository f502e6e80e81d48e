/*
 * Asks before a session is deleted, having first found out what would be affected. An effect makes
 * its requests one after another, and nothing shows until the last has set `step`. Scheduled loops
 * put a dialog of their own in front, whose confirmation only leads on to the second; the deletion
 * is requested from there.
 */
import { useEffect, useState } from "react";
import type { SessionSummary } from "../../shared/workspaces";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Dialog, Note, useReport } from "../ui";

export function DeleteDialog({ session, onClose }: { session: SessionSummary; onClose: () => void }) {
  const t = useT();
  const report = useReport();
  // Null while the requests are under way.
  const [step, setStep] = useState<"loops" | "delete" | null>(null);
  const [edited, setEdited] = useState<readonly string[]>([]);
  const [programs, setPrograms] = useState<readonly string[]>([]);
  const sessionId = session.id;

  useEffect(() => {
    async function ask(): Promise<void> {
      // If this request or the next fails, the error is reported and `step` stays null, so no
      // dialog appears.
      setEdited(await request("drafts.editedPaths", { sessionId }));
      setPrograms(await request("session.programs", { sessionId }));
      // Has its own catch: a failure is reported, leaves `loops` undefined and goes straight to
      // the deletion dialog.
      const loops = await request("session.loops", { sessionId }).catch(report);
      setStep(loops?.kind === "on" && loops.scheduled ? "loops" : "delete");
    }
    ask().catch(report);
  }, [sessionId, report]);

  if (step === null) return null;
  if (step === "loops") {
    const footer = (
      <>
        <Button data-autofocus onClick={onClose}>
          {t("close.keep")}
        </Button>
        <Button variant="primary" onClick={() => setStep("delete")}>
          {t("close.confirm")}
        </Button>
      </>
    );
    // A dialog of its own, so that the focus is on "Keep" again and a second Enter deletes nothing.
    return <Dialog key={step} title={t("close.title")} subtitle={t("close.body")} footer={footer} onClose={onClose} />;
  }
  /** The dialog first gives the keyboard back to what may go with the session, and can then hand it on. */
  function remove(): void {
    onClose();
    // The dialog has been told to close by now, so a failure is shown through `report`.
    request("session.delete", { sessionId }).catch(report);
  }

  const footer = (
    <>
      <Button data-autofocus onClick={onClose}>
        {t("delete.keep")}
      </Button>
      <Button variant="danger" onClick={remove}>
        {t("delete.confirm")}
      </Button>
    </>
  );
  return (
    <Dialog
      key={step}
      title={t("delete.title", { title: session.title ?? t("session.untitled") })}
      footer={footer}
      onClose={onClose}
    >
      <p className="dim">{t("delete.body")}</p>
      {edited.length > 0 && <Note kind="warn">{t("delete.edits", { files: edited.join(t("common.comma")) })}</Note>}
      {programs.length > 0 && (
        <Note kind="warn">{t("delete.programs", { programs: programs.join(t("common.comma")) })}</Note>
      )}
    </Dialog>
  );
}
