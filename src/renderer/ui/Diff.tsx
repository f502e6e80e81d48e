/*
 * Draws an already parsed patch as rows of number, sign and text. Diff walks the lines in order
 * and puts an Omission row with a count where lines are hidden; Line hands a gap line to the same
 * Omission, without words.
 */
import { Fragment, memo } from "react";
import { type DiffLine, END_LINES, type ParsedDiff } from "../../shared/diff";
import { useT } from "../i18n";
import { classes } from "./classes";
import "./Diff.css";

const SIGNS = { add: "+", del: "−", ctx: " " };

/** The numbered lines of a patch, to be read. */
export const Diff = memo(function Diff({ diff, className }: { diff: ParsedDiff; className?: string | undefined }) {
  const t = useT();
  // The row with the count goes before the last END_LINES lines: with 50 lines and END_LINES at
  // 20, before index 30. Null matches no index, so nothing is inserted.
  const omitted = diff.hidden > 0 ? diff.lines.length - END_LINES : null;
  return (
    <figure className={classes("ui-diff mono", className)} aria-label={t("approval.diff")}>
      <div>
        {diff.lines.map((line, index) => (
          <Fragment key={index}>
            {index === omitted && (
              <Omission
                text={t(diff.hidden === 1 ? "approval.moreLinesOne" : "approval.moreLines", { count: diff.hidden })}
              />
            )}
            <Line line={line} />
          </Fragment>
        ))}
      </div>
    </figure>
  );
});

function Line({ line }: { line: DiffLine }) {
  if (line.kind === "gap") return <Omission text="" />;
  return (
    <div data-kind={line.kind}>
      <i>{line.number}</i>
      <b>{SIGNS[line.kind]}</b>
      <span>{line.text}</span>
    </div>
  );
}

function Omission({ text }: { text: string }) {
  return (
    <div data-kind="gap">
      <i>⋯</i>
      <b />
      <span>{text}</span>
    </div>
  );
}
