/*
 * Draws a workbook as plain tables, one sheet at a time, with tabs when there are several. The
 * chosen place is the one piece of state; the sheet, its column widths and its runs of rows follow
 * from it and from the data. Widths are measured over the whole sheet first and given to each run,
 * so that columns line up from run to run.
 */
import { memo, useState } from "react";
import type { Sheet } from "../../../shared/files";
import { useT } from "../../i18n";
import { Tabs } from "../../ui";

/** The engine lays out only the runs of rows that show, so their cells cannot decide how wide a column is. */
const RUN_ROWS = 50;
const WIDEST_CH = 60;
const ROW_NUMBER_CH = 4;
/**
 * The `g` flag matters: without it `match` would stop at the first hit, and the count below could
 * not pass one.
 */
const WIDE_CHARACTERS = /[\u2e80-\uffdc]/g;

export const SheetsView = memo(function SheetsView({ sheets, label }: { sheets: readonly Sheet[]; label: string }) {
  const t = useT();
  const [chosen, setChosen] = useState(0);
  // A new read may bring fewer sheets: place 4 of a workbook that now has two becomes 1. With no
  // sheets the index is -1, which finds nothing and leads to the note below.
  const index = Math.min(chosen, sheets.length - 1);
  const sheet = sheets[index];
  if (!sheet) return <p className="file-viewer-words help">{t("files.emptyWorkbook")}</p>;
  const tabs = sheets.map(({ name }, place) => ({ value: String(place), label: name }));
  // The key gives another sheet a new container, so it does not inherit the scroll position of the
  // last one.
  return (
    <>
      {tabs.length > 1 && (
        <Tabs label={label} value={String(index)} tabs={tabs} onValue={(value) => setChosen(Number(value))} />
      )}
      <div key={index} className="file-viewer-sheet">
        <Table sheet={sheet} />
      </div>
      {sheet.truncated && <p className="file-viewer-cut help">{t("files.sheetCut")}</p>}
    </>
  );
});

const Table = memo(function Table({ sheet: { name, rows } }: { sheet: Sheet }) {
  const gridTemplateColumns = [ROW_NUMBER_CH, ...columnWidths(rows)]
    .map((width) => `calc(${width}ch + 17px)`)
    .join(" ");
  // The first row of each run: 120 rows give 0, 50 and 100. Row numbers add this start, so the
  // second run begins at 51.
  const runs = Array.from({ length: Math.ceil(rows.length / RUN_ROWS) }, (_, run) => run * RUN_ROWS);
  return (
    <table aria-label={name}>
      {runs.map((first) => (
        <tbody key={first} style={{ gridTemplateColumns }}>
          {[...rows.slice(first, first + RUN_ROWS).entries()].map(([row, cells]) => (
            <tr key={row}>
              <th scope="row">{first + row + 1}</th>
              {[...cells.entries()].map(([column, cell]) => (
                <td key={column}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      ))}
    </table>
  );
});

/** In characters. A longer text takes several lines. */
function columnWidths(rows: Sheet["rows"]): number[] {
  const widths: number[] = [];
  for (const cells of rows) {
    for (const [column, cell] of cells.entries()) {
      // A wide character counts twice: two of them have length 2 and two matches, which makes 4.
      const width = cell.length + (cell.match(WIDE_CHARACTERS)?.length ?? 0);
      // Rows may differ in length, so a column starts at 0 when a row first reaches it.
      widths[column] = Math.min(WIDEST_CH, Math.max(widths[column] ?? 0, width));
    }
  }
  return widths;
}
