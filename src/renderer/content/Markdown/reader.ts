// Reads a text as it grows. What can no longer change is set aside and keeps its identity, so the last token of a
// long reply costs as much as the first.
import type { Code, Html, Nodes, Root, RootContent } from "mdast";
import { RecentlyUsed } from "../../../shared/recently-used";
import { type Cut, lastCut, TEXT_LEAD } from "./cut";
import { completed } from "./half-written";
import { descendants, startOf } from "./parse";
import { parseInPieces } from "./pieces";

export type Blocks = readonly RootContent[];

declare module "mdast" {
  interface TextData {
    /** It goes on a paragraph that was cut before it. */
    afterCut?: boolean;
  }
}

interface Progress extends Omit<Cut, "at"> {
  /** The source before the cut, and its blocks. */
  readonly read: string;
  readonly done: Root;
}

const START: Progress = { read: "", done: { type: "root", children: [] }, lead: "", depth: 0, rough: false };
const KEPT = 200;
/** A block that cannot be cut and is longer than this is parsed again only when it has grown by a share. */
const LONG_BLOCK = 4000;
const LONG_BLOCK_GROWTH = 0.02;

const wholeTexts = new RecentlyUsed<Blocks>(KEPT);

export function createReader(): (text: string, streaming: boolean) => Blocks {
  let progress = START;
  let last: { readonly text: string; readonly blocks: Blocks } = { text: "", blocks: [] };

  function readOn(text: string): Blocks {
    const { lead, read } = progress;
    const rest = completed(lead + text.slice(read.length)).slice(lead.length);
    const root = continued(progress, rest);
    if (!root) {
      progress = START;
      return readOn(text);
    }
    const cut = lastCut(root, read + rest);
    if (cut && cut.at > read.length && text.startsWith(rest.slice(0, cut.at - read.length), read.length)) {
      const done = blocksBefore(root, cut.at, cut.depth) ?? continued(progress, text.slice(read.length, cut.at));
      if (done) progress = { ...cut, read: text.slice(0, cut.at), done, rough: progress.rough || cut.rough };
    }
    return root.children;
  }

  function readToEnd(text: string): Blocks {
    const root = progress === START || progress.rough ? null : continued(progress, text.slice(progress.read.length));
    return root && ![...descendants(root.children)].some(isDefinition) ? root.children : parseInPieces(text);
  }

  return (text, streaming) => {
    if (!text.startsWith(progress.read)) progress = START;
    if (streaming) {
      const uncut = last.text.length - progress.read.length;
      const waits = uncut > LONG_BLOCK && text.length - last.text.length < uncut * LONG_BLOCK_GROWTH;
      if (!waits || !text.startsWith(last.text)) last = { text, blocks: readOn(text) };
      return last.blocks;
    }
    const blocks = wholeTexts.get(text) ?? readToEnd(text);
    wholeTexts.set(text, blocks);
    return blocks;
  };
}

/** Reference links and footnotes reach from one block into another. */
function isDefinition(node: Nodes): boolean {
  return node.type === "definition" || node.type === "footnoteDefinition";
}

/** The whole tree; null when `rest` makes something else of the block that was cut. */
function continued({ read, done, lead, depth }: Progress, rest: string): Root | null {
  const tail: Root = { type: "root", children: parseInPieces(lead + rest, read.length - lead.length) };
  return joined(done, tail, depth, read);
}

/** What lies before a cut that is `depth` levels down; null for a cut in a paragraph, code or HTML, which takes a parse. */
function blocksBefore<Node extends Nodes>(node: Node, at: number, depth: number): Node | null {
  if (!("children" in node) || node.type === "paragraph") return null;
  const all: Blocks = node.children;
  const children = all.slice(0, all.findLastIndex((child) => startOf(child) < at) + 1);
  if (depth === 0) return { ...node, children };
  const last = children.pop();
  const part = last && blocksBefore(last, at, depth - 1);
  return part ? { ...node, children: [...children, part] } : null;
}

/** The last child of `head` goes on in the first of `tail`, and so on for `depth` levels. */
function joined<Node extends Nodes>(head: Node, tail: Nodes, depth: number, read: string): Node | null {
  if (head.type !== tail.type) return null;
  if (isVerbatim(head) && isVerbatim(tail)) {
    const position = head.position && tail.position && { start: head.position.start, end: tail.position.end };
    return { ...head, position, data: tail.data, value: joinedValue(head, tail, read) };
  }
  if (!("children" in head && "children" in tail)) return null;
  const before: Blocks = head.children;
  const after = withoutLead(tail.type, tail.children, read.length);
  if (depth === 0) return { ...head, children: [...before, ...after] };
  const [last, first] = [before.at(-1), after[0]];
  const both = last && first && joined(last, first, depth - 1, read);
  return both ? { ...head, children: [...before.slice(0, -1), both, ...after.slice(1)] } : null;
}

function isVerbatim(node: Nodes): node is Code | Html {
  return node.type === "code" || node.type === "html";
}

function joinedValue(head: Code | Html, { value }: Code | Html, read: string): string {
  // The lead of HTML is its first line, which the parser keeps, as it does the line end of an open block.
  if (head.type === "html") return head.value.replace(/\r?\n$/, "") + value.replace(/^[^\r\n]*/, "");
  if (read.endsWith("\n")) return `${head.value}\n${value}`;
  return head.value + value.slice(value.indexOf(TEXT_LEAD) + TEXT_LEAD.length);
}

function withoutLead(parent: Nodes["type"], children: Blocks, at: number): Blocks {
  const [first, ...others] = children;
  if (parent === "paragraph" && first?.type === "text") {
    return [{ ...first, value: first.value.slice(TEXT_LEAD.length), data: { afterCut: true } }, ...others];
  }
  const isLead = parent === "table" || (parent === "listItem" && first?.type === "heading" && startOf(first) < at);
  return isLead ? others : children;
}
