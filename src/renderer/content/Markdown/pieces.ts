// The parser goes through all that it has read whenever a list or a quote ends, so a huge text is parsed in pieces.
import type { RootContent } from "mdast";
import { descendants, endOf, lineStart, parse, startOf } from "./parse";

/** What a piece holds of lines, and of marks that open a list or a quote. */
const PIECE = 1500;
const COUNTED = /\n|[-*+>.)](?<=^[-*+>.)\d \t]{1,64})/gm;
const MOST_DEFINITIONS = 300;

/** Cheap however long they are, and spoiled by a cut. */
const NEVER_CUT: readonly RootContent["type"][] = ["code", "math", "html"];

/** Like `parse`. Only a single list, quote, table or paragraph that is larger than a piece comes out as several. */
export function parseInPieces(source: string, offset = 0): RootContent[] {
  if (endOfPiece(source, 0, PIECE) === source.length) return parse(source, offset);
  const blocks = inPieces(source, offset, "");
  const labels = [...descendants(blocks)].flatMap((node) => {
    if (node.type === "footnoteDefinition") return `[^${node.identifier}]: x\n\n`;
    return node.type === "definition" ? `[${node.identifier}]: x\n\n` : [];
  });
  // A reference is one only where the parser has seen its label. The rule ends the last footnote.
  return labels.length === 0 ? blocks : inPieces(source, offset, `${labels.slice(0, MOST_DEFINITIONS).join("")}***\n`);
}

function inPieces(source: string, offset: number, lead: string): RootContent[] {
  const blocks: RootContent[] = [];
  let [from, size] = [0, PIECE];
  /** With which the rows of a table that was cut go on. */
  let head = "";
  while (from < source.length) {
    const [start, to, before] = [offset + from, endOfPiece(source, from, size), lead + head];
    const piece = parse(before + source.slice(from, to), start - before.length).filter((node) => endOf(node) > start);
    const open = to < source.length ? piece.at(-1) : undefined;
    if (open && piece.length === 1 && NEVER_CUT.includes(open.type)) {
      size *= 2;
      continue;
    }
    const unfinished = open && takeLast(piece);
    if (open?.type !== "table" || unfinished) head = "";
    else if (startOf(open) >= start) head = firstLines(source, lineStart(source, startOf(open) - offset));
    blocks.push(...piece);
    const next = unfinished ? lineStart(source, startOf(unfinished) - offset) : to;
    [from, size] = [next > from ? next : to, PIECE];
  }
  return blocks;
}

/** The head of a table and the line below it. */
function firstLines(source: string, from: number): string {
  return source.slice(from, source.indexOf("\n", source.indexOf("\n", from) + 1) + 1);
}

/** What may go on begins the next piece: the last block, or the last item of a list that fills the piece. */
function takeLast(piece: RootContent[]): RootContent | undefined {
  if (piece.length > 1) return piece.pop();
  const [only] = piece;
  return only?.type === "list" && only.children.length > 1 ? only.children.pop() : undefined;
}

function endOfPiece(source: string, from: number, size: number): number {
  let count = 0;
  for (const { 0: mark, index } of source.slice(from).matchAll(COUNTED)) {
    if (++count >= size && mark === "\n") return from + index + 1;
  }
  return source.length;
}
