// The head line of a step: its mark on the line, its words, and its figures at the right.
import { Check, TriangleAlert, X } from "lucide-react";
import { use } from "react";
import { stepFile } from "../../../shared/files";
import type { ToolStatus, TranscriptStep } from "../../../shared/transcript";
import { FileLinks } from "../../content/file-links";
import { useT } from "../../i18n";
import { classes, Mark, Spinner } from "../../ui";
import type { Fact, StepText } from "./step-text";
import "./StepLine.css";

/** Their argument is a sentence; that of the others is the machine's text. */
const WORDED: readonly TranscriptStep["kind"][] = ["web-search", "tasks", "terminal-read", "browser", "design"];

/**
 * The elements depend on nothing in a row, so one set serves every line.
 */
const MARKS = { running: <Spinner />, done: <Check className="ok" />, failed: <X className="err" /> };

/**
 * A warning replaces the mark of a finished call, failed or not, but never the spinner: failed
 * with a warning shows the triangle and no cross.
 */
export function StatusMark({ status, warning }: { status: ToolStatus; warning: boolean }) {
  return <Mark>{warning && status !== "running" ? <TriangleAlert className="warn" /> : MARKS[status]}</Mark>;
}

interface StepLineProps {
  readonly step: TranscriptStep;
  readonly status: ToolStatus;
  readonly text: StepText;
  /** Undefined for a step with nothing to open. */
  readonly open: boolean | undefined;
  readonly onToggle: () => void;
}

/**
 * The toggle covers just the mark and the label. Tags can be buttons themselves, and a button may
 * not contain another, so they stand beside it.
 */
export function StepLine({ step, status, text, open, onToggle }: StepLineProps) {
  const t = useT();
  const openFile = use(FileLinks);
  // A tag becomes a button only when there is both a file for the step and a function to open it.
  // All tags of a line open this same target.
  const target = stepFile(step);
  const { label, tags, arg, error, facts } = text;
  // The label replaces the button's own words for a screen reader, so it also takes in what is
  // drawn outside the button. Empty parts drop out: label "Edit", tag "a.ts", no argument, no
  // error and a fact "+3" give "Edit a.ts +3".
  const name = [label, ...tags, arg, error, ...facts.map((fact) => fact.text)].filter(Boolean).join(" ");
  return (
    <div className="step-line">
      <button type="button" aria-label={name} aria-expanded={open} disabled={open === undefined} onClick={onToggle}>
        <StatusMark status={status} warning={text.warning} />
        <span className="step-line-label">{label}</span>
      </button>
      {tags.map((tag) =>
        openFile && target ? (
          <button
            key={tag}
            type="button"
            className="step-line-tag mono cut"
            data-tip={t("files.openAt", { file: target.path })}
            onClick={() => openFile(target)}
          >
            {tag}
          </button>
        ) : (
          <span key={tag} className="step-line-tag mono cut">
            {tag}
          </span>
        ),
      )}
      {arg && <span className={classes("step-line-arg cut", !WORDED.includes(step.kind) && "mono")}>{arg}</span>}
      {error && <span className="step-line-error cut err">{error}</span>}
      <Facts facts={facts} />
    </div>
  );
}

/**
 * The texts serve as keys, so the facts of one list must differ in their text. The tone goes in as
 * the class name.
 */
export function Facts({ facts }: { facts: readonly Fact[] }) {
  return (
    <span className="step-line-facts num">
      {facts.map(({ text, tone }) => (
        <span key={text} className={tone}>
          {text}
        </span>
      ))}
    </span>
  );
}
