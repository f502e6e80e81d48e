// The tray's menu as it stands now, to look at.
import { useEffect, useState } from "react";
import { hasLineAbove, type TrayEntry, trayLabel } from "../../shared/app-shell";
import { useT } from "../i18n";
import { modChord } from "../keys";
import { request } from "../request";
import { useWorkspaces } from "../streams";
import { Dot, Mark, Spinner, useReport } from "../ui";
import "./TrayPreview.css";

/**
 * Several sessions can wait at once, so those rows are keyed by session id and the others by kind.
 */
export function TrayPreview() {
  const t = useT();
  const entries = useTrayEntries();
  return (
    <div className="tray-preview">
      <ul aria-label={t("tray.preview")}>
        {entries.map((entry, index) => (
          <PreviewRow
            key={entry.kind === "waiting" ? entry.sessionId : entry.kind}
            entry={entry}
            lined={hasLineAbove(entry, entries[index - 1])}
          />
        ))}
      </ul>
      <p className="help">{t("tray.previewNote")}</p>
    </div>
  );
}

function useTrayEntries(): readonly TrayEntry[] {
  const report = useReport();
  const [entries, setEntries] = useState<readonly TrayEntry[]>([]);
  // The string stands in for the sessions as an effect dependency: strings compare by value, so a
  // workspace update that changes no id or state asks for no new menu. It is undefined until the
  // snapshot has come, so the menu is asked for once before that and again after.
  const states = JSON.stringify(useWorkspaces()?.sessions.map(({ id, state }) => [id, state]));
  useEffect(() => {
    request("app.trayMenu", {}).then(setEntries, report);
  }, [states, report]);
  return entries;
}

function PreviewRow({ entry, lined }: { entry: TrayEntry; lined: boolean }) {
  const t = useT();
  // Pausing goals has no effect with 0 goals, so the row is marked as off. When false, the
  // attribute is left out altogether.
  const off = entry.kind === "pause-goals" && entry.goals === 0;
  return (
    <li data-kind={entry.kind} data-lined={lined || undefined} data-off={off || undefined}>
      <Mark>
        {entry.kind === "waiting" && <Dot tone={entry.what === "question" ? "info" : "yours"} />}
        {entry.kind === "running" && <Spinner />}
      </Mark>
      <span className="gap cut">{trayLabel(entry, t)}</span>
      {entry.kind === "new-session" && <span className="fig">{modChord("N")}</span>}
    </li>
  );
}
