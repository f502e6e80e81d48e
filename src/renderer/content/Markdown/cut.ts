// Where a growing text can be cut, so that what lies before is never parsed again.
import type { Nodes, Paragraph, Root, RootContent } from "mdast";
import { endOf, lineStart, startOf } from "./parse";

export interface Cut {
  readonly at: number;
  /** The source that puts the parser back inside the blocks that go on, and how many of these there are. */
  readonly lead: string;
  readonly depth: number;
  /** A mark after the cut may yet pair with one before it. */
  readonly rough: boolean;
}

/** Stands for the part of a paragraph, or of a line of code, before the cut. */
export const TEXT_LEAD = "x";
/** Stands for the part of an item before the cut: an empty heading, which no later line can continue. */
const ITEM_LEAD = "#\n";
const ITEM_MARK = /^(?:[-*+]|\d+[.)]) {1,4}(?=\S)/;

/** A paragraph is cut in steps of about this many characters, and as far from its end. */
const PARAGRAPH_STEP = 400;
/** Beyond any usual length the steps are shorter: cheap updates then count for more than marks that lie far apart. */
const LONG_PARAGRAPH = 2000;
const SHORT_STEP = 160;
/** A line of code is cut before its end once it is longer than this. */
const LONG_LINE = 400;

/** What opens each block around a cut, by the line on which it begins: a line opens the outer blocks on it too. */
type Openings = Map<number, string>;

/** Something is finished once the thing after it has a whole first line: a half line can still turn out to belong to it. */
export function lastCut(root: Root, text: string): Cut | null {
  const wholeLines = text.lastIndexOf("\n");
  const openings: Openings = new Map();
  const isSettled = (node: Nodes) => startOf(node) < Math.max(wholeLines, text.length - PARAGRAPH_STEP);
  let cut: Cut | null = null;
  let node: Nodes | undefined = root;
  for (let depth = 0; node; depth++) {
    const opening = openingOf(node, text, depth);
    if (opening === null) break;
    if (opening) openings.set(lineStart(text, startOf(node)), opening);
    const inside = { lead: [...openings.values()].join(""), depth, rough: node.type === "paragraph" };
    const inLine = node.type === "code" && cutInLine(node, text);
    if (inLine) return { ...inside, at: inLine.at, lead: inside.lead + inLine.lead };
    if (!("children" in node) || node.type === "paragraph") {
      const at = node.type === "paragraph" ? cutInParagraph(node, text) : cutInLines(node, text, wholeLines);
      return at === null ? cut : { ...inside, at };
    }
    const children: readonly RootContent[] = node.children;
    const index = children.findLastIndex(isSettled);
    node = children[index];
    if (node && index > 0 && !isIndentedCode(node, text)) cut = { ...inside, at: lineStart(text, startOf(node)) };
  }
  return cut;
}

/** Null for a block that cannot be cut; empty for one that each of its lines opens anew. */
function openingOf(node: Nodes, text: string, depth: number): string | null {
  if (node.type === "root" || node.type === "list" || node.type === "blockquote") return "";
  const start = startOf(node);
  const line = lineStart(text, start);
  const secondLine = text.indexOf("\n", start) + 1;
  switch (node.type) {
    case "listItem": {
      const mark = ITEM_MARK.exec(text.slice(start, start + 16));
      return mark && text.slice(line, start) + mark[0] + ITEM_LEAD;
    }
    case "paragraph":
      return text.slice(line, start) + TEXT_LEAD;
    case "table":
      return text.slice(line, text.indexOf("\n", secondLine) + 1);
    case "html":
      return depth === 1 && /^[^\r]+\r?\n$/.test(text.slice(line, secondLine)) ? text.slice(line, secondLine) : null;
    case "code":
      if (isIndentedCode(node, text)) return depth === 1 ? "" : null;
      return node.data?.unclosed ? text.slice(line, secondLine) : null;
    default:
      return null;
  }
}

/** What it takes in depends on the block before it. */
function isIndentedCode(node: Nodes, text: string): boolean {
  return node.type === "code" && !/[`~]/.test(text.charAt(startOf(node)));
}

/** Before the last whole line, so that neither side is without a line. */
function cutInLines(block: Nodes, text: string, wholeLines: number): number | null {
  const at = lineStart(text, wholeLines);
  const before = lineStart(text, at - 1);
  // The parser drops blank lines at the end of an open block.
  const bothWritten = [text.slice(before, at), text.slice(at, wholeLines)].every((line) => /[^\s>]/.test(line));
  return before > startOf(block) && endOf(block) >= wholeLines && bothWritten ? at : null;
}

/** In a long last line, after a character that no closing fence has. The lead is what begins that line anew. */
function cutInLine(code: Nodes, text: string): Pick<Cut, "at" | "lead"> | null {
  const line = lineStart(text, text.length);
  if (line <= startOf(code) || text.length - line <= LONG_LINE || endOf(code) < text.length) return null;
  if (/[\s>`~\ud800-\udbff]/.test(text.slice(-1))) return null;
  return { at: text.length, lead: text.slice(line, line + text.slice(line).search(/[^ \t>]/)) + TEXT_LEAD };
}

/** In plain text, at the end of a word where there is one. */
function cutInParagraph(paragraph: Paragraph, text: string): number | null {
  const length = text.length - startOf(paragraph);
  const step = length > LONG_PARAGRAPH ? SHORT_STEP : PARAGRAPH_STEP;
  const steps = Math.floor(length / step) - 1;
  const limit = startOf(paragraph) + steps * step;
  const plain = paragraph.children.findLast((child) => child.type === "text" && startOf(child) < limit);
  if (!plain || steps < 1) return null;
  const end = Math.min(endOf(plain), limit);
  const from = Math.max(startOf(plain), end - step);
  const written = text.slice(from, end);
  const word = [...written.matchAll(/[\p{L}\p{N}](?=[\s，。])/gu)].at(-1);
  if (word) return from + word.index + word[0].length;
  return /[^\s\ud800-\udbff]$/.test(written) ? end : null;
}
