// JSON texts. A byte-order mark, which some editors add, is passed over.
import { errorMessage, UserError } from "./user-error";

const BYTE_ORDER_MARK = /^\uFEFF/;
/** The parser takes any depth, but the stack ends before a deeper value is cloned, compared or written. */
const MAX_LEVELS = 1000;
const INDENTED_LEVELS = 20;

/**
 * The value of a JSON text, which may be that of a file. Its failure names only the line: the parser's own quotes text,
 * which may be a key.
 */
export function parseJson(text: string, path?: string): unknown {
  const json = text.replace(BYTE_ORDER_MARK, "");
  const value = parse(json, path);
  if (!isDeeper(value, MAX_LEVELS)) return value;
  if (path === undefined) throw new Error(`nested more than ${MAX_LEVELS} levels deep`);
  throw new UserError({ key: "failure.jsonTooDeep", values: { path, levels: MAX_LEVELS } });
}

function parse(json: string, path: string | undefined): unknown {
  try {
    return JSON.parse(json);
  } catch (error) {
    const position = /at position (\d+)/.exec(errorMessage(error))?.[1];
    const line = position && json.slice(0, Number(position)).split("\n").length;
    if (path === undefined) throw new Error(`not valid JSON${line ? ` (line ${line})` : ""}`);
    throw new UserError({ key: line ? "failure.notJsonAt" : "failure.notJson", values: { path, line } });
  }
}

/** The value of a JSON text, or undefined when it is none. */
export function tryParseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(BYTE_ORDER_MARK, ""));
  } catch {
    return undefined;
  }
}

/** Indented, unless the value is deep: each level indents all below it, which makes megabytes of a few kilobytes. */
export function readableJson(value: unknown): string {
  return JSON.stringify(value, null, isDeeper(value, INDENTED_LEVELS) ? 0 : 2);
}

function isDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  if (levels === 0) return true;
  for (const inner of Object.values(value)) if (isDeeper(inner, levels - 1)) return true;
  return false;
}
