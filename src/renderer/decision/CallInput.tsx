// A tool call's arguments, laid out for the user who is to allow them.
import { isRecord, tryParseJson } from "@tolvan-ai/base/portable";
import { classes } from "../ui";
import "./CallInput.css";

/** Lists and objects up to here read best as they are written. */
const SHORT_JSON = 72;
const LONG_TEXT = { characters: 400, lines: 6 };
const DEEPEST = 4;
/** So many empty lines serve only to push what follows out of sight. */
const GAP = /(?:\n[^\S\n]*){7}/;

/** `input` is JSON. Nothing of it is left out. */
export function CallInput({ input }: { input: string }) {
  const value = tryParseJson(input);
  return isRecord(value) ? <Rows entries={Object.entries(value)} depth={1} /> : <pre>{input}</pre>;
}

function Rows({ entries, depth }: { entries: readonly (readonly [name: string, value: unknown])[]; depth: number }) {
  return (
    <dl className="call-input">
      {entries.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{nested(value, depth) ?? <Text text={textOf(value)} />}</dd>
        </div>
      ))}
    </dl>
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
  // Only in quotes do blanks at an end show, and take empty lines no room.
  const isPlain = value.includes("\n")
    ? value.trim() !== "" && !GAP.test(value)
    : value !== "" && value === value.trim();
  return isPlain ? value : json;
}

function Text({ text }: { text: string }) {
  const isLong = text.length > LONG_TEXT.characters || text.split("\n").length > LONG_TEXT.lines;
  return <pre className={classes(isLong && "long")}>{text}</pre>;
}
