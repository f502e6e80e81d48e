// Beside the report: how the last one ended, and the logs.
import type { ReactNode } from "react";
import type { ReportInfo } from "../../../shared/support";
import { unreachable } from "../../../shared/unreachable";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Badge, Beside, Button, Note, useCopy } from "../../ui";
import { SettingsSection } from "../controls";
import type { ReportForm, ReportOutcome } from "./use-report-form";

/**
 * Shares the form with the main column: the outcome of the last save or upload shows here
 * whichever view is open. The diagnostics belong to a session, so their export is disabled until
 * one is chosen in the entry.
 */
export function SideColumn({ info, form }: { info: ReportInfo; form: ReportForm }) {
  const t = useT();
  // Failures to open a folder or a log go to the general `report` action and not to the error of
  // the page, which is kept for loading the info and for the form.
  const { navigate, report } = useActions();
  // Names the log by its kind, with no folder and no path, so finding the file is left to the
  // receiver of the request.
  const viewLog = () => request("settings.openFile", { folder: null, file: { kind: "mcp-log" } }).catch(report);
  return (
    <aside className="report-page-side">
      {form.outcome && <Outcome outcome={form.outcome} form={form} />}
      {info.offline && <Note>{t("report.offline")}</Note>}
      <SettingsSection id="report-logs" title={t("report.logs")}>
        <Log name={t("report.agentLogs")}>
          <Button variant="quiet" onClick={() => request("about.openFolder", { folder: "agent" }).catch(report)}>
            {t("report.openFolder")}
          </Button>
        </Log>
        <Log name={t("report.mcpLog")} more={<span className="mono faint">mcp.log</span>}>
          <Button variant="quiet" aria-label={`${t("report.view")} ${t("report.mcpLog")}`} onClick={viewLog}>
            {t("report.view")}
          </Button>
        </Log>
        <Log
          name={t("report.extensionErrors")}
          more={info.extensionErrors > 0 && <Badge tone="err">{info.extensionErrors}</Badge>}
        >
          <Button
            variant="quiet"
            aria-label={`${t("report.view")} ${t("report.extensionErrors")}`}
            onClick={() => navigate({ kind: "extensions", tab: "packages", field: "issues" })}
          >
            {t("report.view")}
          </Button>
        </Log>
        <Log name={t("report.diagnostics")}>
          <Button variant="quiet" disabled={!form.sessionId} aria-disabled={form.busy} onClick={form.exportDiagnostics}>
            {t("report.export")}
          </Button>
        </Log>
      </SettingsSection>
    </aside>
  );
}

/**
 * One row with a name, an optional extra and its button. `more` may also be `false`, which React
 * renders as nothing; the count of extension errors relies on this when it is 0. Rows whose button
 * says only "view" give it a label with the row's name, so that a screen reader can tell them
 * apart.
 */
function Log({ name, more, children }: { name: string; more?: ReactNode; children: ReactNode }) {
  return (
    <div className="report-page-log small">
      <span className="gap">
        {name} {more}
      </span>
      {children}
    </div>
  );
}

/**
 * Picks the note by how the last attempt ended. A saved report names its file, and an uploaded one
 * shows its id with a button to copy it.
 */
function Outcome({ outcome, form }: { outcome: ReportOutcome; form: ReportForm }) {
  const t = useT();
  const { copied, copy } = useCopy();
  switch (outcome.kind) {
    case "saved":
      return <Note kind="ok">{t("report.saved", { file: outcome.file })}</Note>;
    case "uploaded":
      return (
        <Note kind="ok">
          {t("report.uploaded", { id: outcome.id })}
          <Beside>
            <Button onClick={() => copy(outcome.id)}>{t(copied ? "actions.copied" : "report.copy")}</Button>
          </Beside>
        </Note>
      );
    // Offers saving as the way out after a failed upload, through the same `form.save` as the
    // footer. The button works only while the reviewed report is still held; after going back to
    // the entry it is disabled, though the message stays as long as the outcome does.
    case "upload-failed":
      return (
        <Note kind="err">
          {t("report.uploadFailed", { message: outcome.message })}
          <Beside>
            <Button disabled={!form.review} aria-disabled={form.busy} onClick={form.save}>
              {t("report.save")}
            </Button>
          </Beside>
        </Note>
      );
    default:
      return unreachable(outcome);
  }
}
