import { memo, useState } from "react";
import type { Sheet } from "../../../shared/files";
import { useT } from "../../i18n";
import { Tabs } from "../../ui";

export const SheetsView = memo(function SheetsView({ sheets, label }: { sheets: readonly Sheet[]; label: string }) {
  const t = useT();
  const [chosen, setChosen] = useState(0);
  const index = Math.min(chosen, sheets.length - 1);
  const sheet = sheets[index];
  if (!sheet) return <p className="file-viewer-words help">{t("files.emptyWorkbook")}</p>;
  const tabs = sheets.map(({ name }, place) => ({ value: String(place), label: name }));
  return (
    <>
      {tabs.length > 1 && (
        <Tabs label={label} value={String(index)} tabs={tabs} onValue={(value) => setChosen(Number(value))} />
      )}
      <div key={index} className="file-viewer-sheet">
        <table aria-label={sheet.name}>
          <tbody>
            {[...sheet.rows.entries()].map(([row, cells]) => (
              <tr key={row}>
                <th scope="row">{row + 1}</th>
                {[...cells.entries()].map(([column, cell]) => (
                  <td key={column}>{cell}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {sheet.truncated && <p className="file-viewer-cut help">{t("files.sheetCut")}</p>}
    </>
  );
});
