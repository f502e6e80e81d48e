// The end of a text that still streams, made to look like what it is about to become.

const FENCE = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,}(?=[^`]*$)|~{3,}|\${2,}(?=\s*$)|\\\[(?=\s*$))(.*)$/;
/** Ends the lines of a formula that `\[` began. Only the signs at the line's end are searched. */
const BRACKET_FENCE_END = /(?<!\W)(?=\W*$).*(?<!\\)\\\]/;
/** Could still become a list, a heading, a rule, a fence, or the underline that makes a heading of the line above. */
const MARKS_ALONE = /^[\s>]*(?:[-*+_=#`~$][-*+_=#`~$\s]*|\d+[.)]\s*|[-*+] \[[ xX]?\]?\s*)?$/;
const TABLE_ROW = /^\s*\|/;
const TABLE_RULE = /^[\s:|]*-[\s:|-]*$/;
/** What begins no paragraph and goes on none. */
const BLOCK_START = /^[\s>]*(?:(?:[-*+]|\d+[.)]|#+|\[\^[^\]]+\]:)\s|\|)/;
const HEADING = /^[\s>]*#+\s/;

/**
 * Its words may hold code and a whole image, and its address brackets. A bracket behind a word is an index.
 * No text fits it in two ways: a list of links in brackets would take time that doubles with each.
 */
const OPEN_LINK =
  /(?<![\w\])])!?\[(?!\^)((?:[^[\]`]|`[^`]*`|\[[^[\]]*\](?:\([^()]*\)|(?!\([^()]*\))))*)(?:\](?:\([^()]*(?:\([^()]*\)[^()]*)*(?:\([^()]*)?)?)?$/;
const OPEN_NOTE = /\[\^[^\]\s]*$/;
/** From `\(` or `\[` up to the closing one; but a path has such folders too: `app\(shop)\[id]`. */
const BRACKET_FORMULA = String.raw`\\[([](?![\w.-]+[)\]])(?:\\[^()[\]]|[^\x60\\]){0,300}`;
/** Marks in these are no marks: an escape, code, a formula, an address. */
const CLOSED = [
  String.raw`\\[^([]`,
  String.raw`${BRACKET_FORMULA}\\[)\]]`,
  String.raw`(?<!\x60)(?<ticks>\x60+)(?!\x60)[^]*?(?<!\x60)\k<ticks>(?!\x60)`,
  String.raw`\$\$[^$]+\$\$|\$(?![\s$])[^$\x60]*(?<!\s)\$(?!\d)`,
  String.raw`(?<=\])\([^()]*(?:\([^()]*\)[^()]*)*\)`,
].join("|");
/** A command, a power or an index comes before any word: behind a variable's name stand paths and footnotes as well. */
const HALF_FORMULA = String.raw`\$\$?(?=[^\s\d$])(?:\\[^a-z]|(?![a-z]{3}|_\{)[^$\x60\\^])*(?:\\(?:[a-z]|$)|(?<!\[)\^|_\{)[^$\x60]*$`;
const INLINE_MARK = new RegExp(
  String.raw`${CLOSED}|(?<mark>\x60+|\*+|~~|~$|\$+$|${HALF_FORMULA}|${BRACKET_FORMULA}\\?$|\\$)`,
  "gi",
);
/** Closing a text of nothing but marks costs the square of its length. */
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
  const shown = undecided ? "" : last;
  const from = paragraphStart(lines, shown);
  return [...lines.slice(0, from), closeInline([...lines.slice(from), shown].join("\n"))].join("\n");
}

/** The place of the first line of the paragraph that `last` ends: its marks may reach over line ends. */
function paragraphStart(lines: readonly string[], last: string): number {
  let from = lines.length;
  for (let line = last; !BLOCK_START.test(line); from--) {
    const above = lines[from - 1];
    if (above === undefined || MARKS_ALONE.test(above) || HEADING.test(above) || FENCE.test(above)) break;
    if (BRACKET_FENCE_END.test(above)) break;
    line = above;
  }
  return from;
}

function openFence(lines: readonly string[]): string | null {
  let open: string | null = null;
  for (const line of lines) {
    if (open === "\\[") {
      if (BRACKET_FENCE_END.test(line)) open = null;
      continue;
    }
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

function closeInline(text: string): string {
  if (text.length > LONGEST_CLOSED) return text;
  const open: string[] = [];
  for (const { 0: found, index, groups } of text.matchAll(INLINE_MARK)) {
    if (groups?.["mark"] === undefined) continue;
    const [before, after] = [text.charAt(index - 1), text.charAt(index + found.length)];
    if (after === "") return closeInline(text.slice(0, index));
    if (found.startsWith("`")) {
      const code = text.slice(index).replace(/`+$/, "") + found;
      return withoutOpenLink(text.slice(0, index)) + code + open.reverse().join("");
    }
    const rest = closesSpan(before) ? unpaired(found, open) : found;
    if (rest && opens(rest, before, after)) open.push(rest);
  }
  return withClosed(withoutOpenLink(text), open);
}

/** Its words stay. The second may be an image in the words of the first. */
function withoutOpenLink(text: string): string {
  return text.replace(OPEN_NOTE, "").replace(OPEN_LINK, "$1").replace(OPEN_LINK, "$1");
}

function withClosed(text: string, open: string[]): string {
  if (open.length === 0) return text;
  let closed = text.trimEnd();
  // With nothing inside yet, two marks would show as themselves.
  for (let last = open.at(-1); last && closed.endsWith(last); last = open.at(-1)) {
    closed = closed.slice(0, -last.length).trimEnd();
    open.pop();
  }
  return closed + open.reverse().join("");
}

/** Takes what the marks close from `open`, and gives those that are left. */
function unpaired(marks: string, open: string[]): string {
  let left = marks;
  for (;;) {
    const at = open.findLastIndex((one) => one.charAt(0) === left.charAt(0));
    const opened = open[at];
    if (!opened) return left;
    const length = Math.min(opened.length, left.length);
    open.splice(at, open.length, ...(opened.length > length ? [opened.slice(length)] : []));
    left = left.slice(length);
  }
}

function closesSpan(before: string): boolean {
  return /[^\s([{（“‘「『《【]/.test(before);
}

/** One star is also "times" and a pattern of file names. */
function opens(mark: string, before: string, after: string): boolean {
  if (/\w/.test(before)) return false;
  return mark === "*" ? /\p{L}/u.test(after) : /[^\s/]/.test(after);
}
