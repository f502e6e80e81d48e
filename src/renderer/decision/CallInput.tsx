// A tool call's arguments, laid out for the user who is to allow them.
import { isRecord, tryParseJson } from "@tolvan-ai/base/portable";
import { useState } from "react";
import { shortened } from "../approval/approval-text";
import { useT } from "../i18n";
import { LongText, Unfold } from "./LongText";
import "./CallInput.css";

/** Lists and objects up to here read best as they are written. */
const SHORT_JSON = 72;
/** Of more arguments the first and the last show, so that the last are not pushed out of sight. */
const MOST_ROWS = 12;
const DEEPEST = 4;

/** `input` is JSON. Whatever does not show at once can be unfolded. */
export function CallInput({ input }: { input: string }) {
  const value = tryParseJson(input);
  return isRecord(value) ? <Rows entries={Object.entries(value)} depth={1} /> : <pre>{input}</pre>;
}

function Rows({ entries, depth }: { entries: readonly (readonly [name: string, value: unknown])[]; depth: number }) {
  const t = useT();
  const [whole, setWhole] = useState(false);
  const row = ([name, value]: (typeof entries)[number]) => (
    <div key={name}>
      <dt>{shortened(textOf(name))}</dt>
      <dd>{nested(value, depth) ?? <LongText text={textOf(value)} />}</dd>
    </div>
  );
  if (whole || entries.length <= MOST_ROWS) return <dl className="call-input">{entries.map(row)}</dl>;
  return (
    <>
      <dl className="call-input">{entries.slice(0, MOST_ROWS / 2).map(row)}</dl>
      <Unfold onClick={() => setWhole(true)}>{t("approval.showArguments", { count: entries.length })}</Unfold>
      <dl className="call-input">{entries.slice(-MOST_ROWS / 2).map(row)}</dl>
    </>
  );
}

function nested(value: unknown, depth: number) {
  if (typeof value !== "object" || value === null || depth === DEEPEST) return null;
  if (JSON.stringify(value).length <= SHORT_JSON) return null;
  const entries = Array.isArray(value)
    ? value.map((each: unknown, index) => [String(index + 1), each] as const)
    : Object.entries(value);
  return <Rows entries={entries} depth={depth + 1} />;
}

function textOf(value: unknown): string {
  const json = JSON.stringify(value);
  if (typeof value !== "string") return json.length <= SHORT_JSON ? json : JSON.stringify(value, null, 2);
  // Only in quotes do blanks at an end show.
  const isPlain = value.includes("\n") ? value.trim() !== "" : value !== "" && value === value.trim();
  return isPlain ? value : json;
}
