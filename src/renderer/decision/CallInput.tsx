// A tool call's arguments, laid out for the user who is to allow them.
import { isRecord, readableJson, tryParseJson } from "@tolvan-ai/base/portable";
import { useState } from "react";
import { shortened } from "../approval/approval-text";
import { useT } from "../i18n";
import { Excerpt, takeKeyboard, Unfold } from "./Excerpt";
import "./CallInput.css";

/** Lists and objects up to here read best as they are written. */
const SHORT_JSON = 72;
const DEEPEST = 4;
/** The first and the last arguments show, in so many lines each: none can push the others out of sight. */
const END_LINES = 12;
/** What a long text and a list of arguments take before they are unfolded. */
const FOLDED_LINES = { text: 7, list: 12 };

type Entry = readonly [name: string, value: unknown];

/** `input` is JSON. Whatever does not show at once can be unfolded. */
export function CallInput({ input }: { input: string }) {
  const value = tryParseJson(input);
  return isRecord(value) ? <Rows entries={Object.entries(value)} depth={1} /> : <pre>{input}</pre>;
}

function Rows({ entries, depth }: { entries: readonly Entry[]; depth: number }) {
  const t = useT();
  const [whole, setWhole] = useState(false);
  const room = END_LINES / depth;
  const row = ([name, value]: Entry) => (
    <div key={name}>
      <dt>{shortened(textOf(name))}</dt>
      <dd>{nested(value, depth) ?? <Excerpt text={textOf(value)} />}</dd>
    </div>
  );
  const first = countFitting(entries, room);
  const last = countFitting(entries.toReversed(), room);
  const folded = !whole && first + last < entries.length;
  return (
    <div ref={whole ? takeKeyboard : null} className="call-input" tabIndex={-1}>
      <dl>{(folded ? entries.slice(0, first) : entries).map(row)}</dl>
      {folded && (
        <>
          <Unfold onClick={() => setWhole(true)}>{t("approval.showEntries", { count: entries.length })}</Unfold>
          <dl>{entries.slice(-last).map(row)}</dl>
        </>
      )}
    </div>
  );
}

/** How many of them, from the first on, fit into so many lines; one always does. */
function countFitting(entries: readonly Entry[], lines: number): number {
  let left = lines;
  const tooMany = entries.findIndex(([, value], index) => {
    left -= linesOf(value);
    return left < 0 && index > 0;
  });
  return tooMany === -1 ? entries.length : tooMany;
}

function linesOf(value: unknown): number {
  const text = textOf(value);
  const lines = text.split("\n").length + Math.floor(text.length / 90);
  return Math.min(lines, typeof value === "string" ? FOLDED_LINES.text : FOLDED_LINES.list);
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
  if (typeof value !== "string") return json.length <= SHORT_JSON ? json : readableJson(value);
  // Only in quotes do blanks at an end show.
  const isPlain = value.includes("\n") ? value.trim() !== "" : value !== "" && value === value.trim();
  return isPlain ? value : json;
}
