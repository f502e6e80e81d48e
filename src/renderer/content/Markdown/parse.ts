// Markdown source to a syntax tree.
import type { Nodes, Parents, RootContent } from "mdast";
import remarkGfm from "remark-gfm";
import remarkMath from "remark-math";
import remarkParse from "remark-parse";
import { unified } from "unified";

/** Nobody reads what is nested deeper, and drawing it could overflow the stack. */
const DEEPEST = 20;

// One tilde is "about" or a range far more often than a strike-through.
const parser = unified().use(remarkParse).use(remarkGfm, { singleTilde: false }).use(remarkMath).freeze();

declare module "mdast" {
  interface CodeData {
    /** The closing fence has not arrived. */
    unclosed?: boolean;
  }
}

/** The blocks of `source`, which begins at `offset` of a longer text: the nodes' offsets count in that text. */
export function parse(source: string, offset = 0): RootContent[] {
  try {
    const root = parser.parse(source);
    refine(root, source, offset, 0);
    return root.children;
  } catch (failure) {
    // The parser recurses, so a text nested thousands deep ends it.
    if (!(failure instanceof RangeError)) throw failure;
    return [{ type: "html", value: source }];
  }
}

export function startOf(node: Nodes): number {
  return node.position?.start.offset ?? Number.POSITIVE_INFINITY;
}

export function nodeText(node: Nodes): string {
  if ("children" in node) return node.children.map(nodeText).join("");
  return "value" in node ? node.value : "";
}

function refine(parent: Parents, source: string, offset: number, depth: number): void {
  const children: RootContent[] = parent.children;
  for (const [index, node] of children.entries()) {
    const start = startOf(node);
    const end = node.position?.end.offset ?? start;
    const written = source.slice(start, end);
    if (node.position) node.position.start = { ...node.position.start, offset: start + offset };
    if (depth > DEEPEST || (node.type === "inlineMath" && !isMath(written, source.charAt(end)))) {
      children[index] = { type: "text", value: written };
    } else if (node.type === "paragraph" && isFormulaAlone(node, written)) {
      children[index] = { type: "math", value: nodeText(node), position: node.position };
    } else if (node.type === "code" || node.type === "math") {
      node.data = { unclosed: isUnclosed(written) };
    } else if ("children" in node) refine(node, source, offset, depth + 1);
  }
}

/** The parser takes anything between two dollar signs for math, prices and ranges too. */
function isMath(written: string, next: string): boolean {
  return written.startsWith("$$") || !(/^\$\s|\s\$$/.test(written) || /\d/.test(next));
}

function isFormulaAlone({ children }: Parents, written: string): boolean {
  return children.length === 1 && children[0]?.type === "inlineMath" && written.startsWith("$$");
}

function isUnclosed(written: string): boolean {
  const fence = /^(?:`{3,}|~{3,}|\${2,})/.exec(written)?.[0];
  if (fence === undefined) return false;
  const block = written.trimEnd();
  const lastBreak = block.lastIndexOf("\n");
  // Inside a list or a quote the line begins with their indent and marks.
  const lastLine = block.slice(lastBreak + 1).replace(/^[\s>]*/, "");
  return lastBreak < 0 || !lastLine.startsWith(fence) || lastLine.replaceAll(fence.charAt(0), "") !== "";
}
