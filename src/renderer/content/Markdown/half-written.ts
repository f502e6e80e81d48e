// The end of a text that still streams, made to look like what it is about to become.

const FENCE = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,}(?=[^`]*$)|~{3,}|\${2,}(?=[^$]*$))(.*)$/;
/** Could still become a list, a heading, a rule, a fence, or the underline that makes a heading of the line above. */
const MARKS_ALONE = /^[\s>]*(?:[-*+_=#`~$][-*+_=#`~$\s]*|\d+[.)]\s*|[-*+] \[[ xX]?\]?\s*)?$/;
const TABLE_ROW = /^\s*\|/;
const TABLE_RULE = /^[\s:|]*-[\s:|-]*$/;
const OPEN_LINK = /(^|[\s(*])!?\[([^[\]]*)(?:\]\([^()]*)?$/;
const INLINE_MARK = /\\.|`+|\*+|~~|~$/g;
/** Closing a line of nothing but marks costs the square of its length. */
const LONGEST_CLOSED = 2000;

/** Leaves out what cannot be told yet and closes what is open. Only lines at the end are touched. */
export function completed(source: string): string {
  const lines = source.split("\n");
  const last = lines.pop() ?? "";
  const fence = openFence(lines);
  if (fence !== null) return [...lines, isPartOf(fence, last) ? "" : last].join("\n");
  if (beginsTable(lines, last))
    return [...(TABLE_ROW.test(lines.at(-1) ?? "") ? lines.slice(0, -1) : lines), ""].join("\n");
  const numbered = lines.some((line) => /^\s*\d+[.)] /.test(line));
  const nextNumber = lines.length > 0 && (numbered ? /^\s*\d+$/ : /^\s*1$/).test(last);
  const undecided = nextNumber || MARKS_ALONE.test(last) || FENCE.test(last);
  return [...lines, undecided ? "" : closeInline(last)].join("\n");
}

function openFence(lines: readonly string[]): string | null {
  let open: string | null = null;
  for (const line of lines) {
    const [, fence, rest = ""] = FENCE.exec(line.trimEnd()) ?? [];
    if (fence === undefined) continue;
    if (open === null) open = fence;
    else if (fence.startsWith(open) && rest === "") open = null;
  }
  return open;
}

function isPartOf(fence: string, line: string): boolean {
  return line.trim().length < fence.length && fence.startsWith(line.trim());
}

/** A table's head is a paragraph full of bars until the rule under it is whole. */
function beginsTable(lines: readonly string[], last: string): boolean {
  const rows = lines.slice(lines.findLastIndex((line) => !TABLE_ROW.test(line) && !TABLE_RULE.test(line)) + 1);
  if (rows.length === 0) return TABLE_ROW.test(last);
  return rows.length === 1 && !TABLE_RULE.test(rows[0] ?? "") && /^[\s:|-]*$/.test(last);
}

function closeInline(line: string): string {
  if (line.length > LONGEST_CLOSED) return line;
  const open: string[] = [];
  for (const { 0: mark, index } of line.matchAll(INLINE_MARK)) {
    const inCode = open.at(-1)?.startsWith("`");
    const after = line.charAt(index + mark.length);
    if (mark === open.at(-1)) open.pop();
    else if (inCode || mark.startsWith("\\")) continue;
    else if (after === "") return closeInline(line.slice(0, index));
    else if (opens(mark, line.charAt(index - 1), after)) open.push(mark);
  }
  const text = open.at(-1)?.startsWith("`") ? line : line.replace(OPEN_LINK, "$1$2");
  return open.length === 0 ? text : text.trimEnd() + open.reverse().join("");
}

/** One star is also "times" and a pattern of file names. */
function opens(mark: string, before: string, after: string): boolean {
  if (mark.startsWith("`")) return true;
  if (/\w/.test(before)) return false;
  return mark === "*" ? /\p{L}/u.test(after) : /[^\s/]/.test(after);
}
