// Markdown source to a syntax tree.
import { withFewMarks } from "@tolvan-ai/base/portable";
import type { Link, Nodes, Parents, RootContent, Table, TableRow, Text } from "mdast";
import remarkCjkFriendly from "remark-cjk-friendly/parseOnly";
import remarkCjkStrikethrough from "remark-cjk-friendly-gfm-strikethrough/parseOnly";
import remarkGfm from "remark-gfm";
import remarkMath from "remark-math";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { bracketFormulas } from "./bracket-formulas";
import { inlineRules } from "./inline-rules";
import { STOP, withStops } from "./stops";

/** Nobody reads what is nested deeper, and drawing it could overflow the stack. */
const DEEPEST = 20;

/** A cell of a table has no other way to say it. */
const LINE_BREAK = /^<br\s*\/?>$/i;
const INLINE_CODE = /(?<!`)(`+)[^`]+\1(?!`)/g;

const parser = unified()
  .use(remarkParse)
  // One tilde is "about" or a range far more often than a strike-through.
  .use(remarkGfm, { singleTilde: false })
  .use(remarkMath)
  .use(remarkCjkFriendly)
  .use(remarkCjkStrikethrough, { singleTilde: false })
  // What is added last is tried first.
  .use(function addInlineRules() {
    this.data().micromarkExtensions?.push(bracketFormulas, inlineRules);
  })
  .freeze();

declare module "mdast" {
  interface CodeData {
    /** The closing fence has not arrived. */
    unclosed?: boolean;
  }
}

/** The blocks of `source`, which begins at `offset` of a longer text: the nodes' offsets count in that text. */
export function parse(source: string, offset = 0): RootContent[] {
  try {
    const { text, inSource } = withStops(source);
    const root = parser.parse(text);
    refine(root, text, (at) => inSource(at) + offset, 0);
    if (text !== source) removeStops(root);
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

export function endOf(node: Nodes): number {
  return node.position?.end.offset ?? Number.POSITIVE_INFINITY;
}

export function nodeText(node: Nodes): string {
  if ("children" in node) return node.children.map(nodeText).join("");
  return "value" in node ? node.value : "";
}

/** A line break inside a paragraph shows as a blank, and is searched for as one. */
export function shownWords(text: Text): string {
  return text.value.replace(/\r?\n/g, " ");
}

/** The nodes and all that is in them, in the order of the text. */
export function* descendants(nodes: readonly RootContent[]): Generator<RootContent> {
  for (const node of nodes) {
    yield node;
    if ("children" in node) yield* descendants(node.children);
  }
}

export function lineStart(text: string, offset: number): number {
  return offset <= 0 ? 0 : text.lastIndexOf("\n", offset - 1) + 1;
}

function place(node: Nodes, placed: (offset: number) => number): void {
  if (!node.position) return;
  const { start, end } = node.position;
  node.position = {
    start: { ...start, offset: placed(startOf(node)) },
    end: { ...end, offset: placed(endOf(node)) },
  };
}

function refine(parent: Parents, source: string, placed: (offset: number) => number, depth: number): void {
  const children: RootContent[] = parent.children;
  for (const [index, node] of children.entries()) {
    const written = source.slice(startOf(node), endOf(node));
    place(node, placed);
    if (depth > DEEPEST) {
      children[index] = { type: "text", value: written || nodeText(node) };
    } else if (node.type === "paragraph" && isFormulaAlone(node, written)) {
      children[index] = { type: "math", value: nodeText(node), position: node.position };
    } else if (node.type === "html" && LINE_BREAK.test(node.value)) {
      children[index] = { type: "break", position: node.position };
    } else if (node.type === "code" || node.type === "math") {
      node.data = { unclosed: isUnclosed(written) };
      node.value = node.value.replaceAll("\r\n", "\n");
    } else if (node.type === "inlineMath") {
      node.value = node.value.trim();
    } else if ("children" in node) {
      if (node.type === "table") rejoinCode(node, source);
      refine(node, source, placed, depth + 1);
    }
  }
}

/** A bar ends a cell even in code, as in `a | b`. The row's last cell would then be one too many, and not be shown. */
function rejoinCode({ align, children }: Table, source: string): void {
  const columns = align?.length ?? 0;
  const escaped = new Map<TableRow, string>();
  for (const row of children) {
    const written = row.children.length > columns ? source.slice(startOf(row), endOf(row)) : "";
    const text = written.replace(INLINE_CODE, (code) => code.replace(/(?<!\\)\|/g, "\\|"));
    if (text !== written) escaped.set(row, text);
  }
  if (escaped.size === 0) return;
  const head = ["|a".repeat(columns), "|-".repeat(columns)];
  const [table] = parser.parse([...head, ...escaped.values()].join("\n")).children;
  const rows = table?.type === "table" ? table.children : [];
  for (const [index, row] of [...escaped.keys()].entries()) row.children = rows[index + 1]?.children ?? row.children;
}

function removeStops(node: Nodes): void {
  if ("value" in node) node.value = withFewMarks(node.value.replaceAll(STOP, ""));
  if ("url" in node) node.url = node.url.replaceAll(STOP, "");
  if ("alt" in node) node.alt = node.alt?.replaceAll(STOP, "");
  if (!("children" in node)) return;
  const parent: { children: RootContent[] } = node;
  parent.children = parent.children.flatMap((child) => (child.type === "link" ? endedAtStop(child) : child));
  parent.children.forEach(removeStops);
}

/** An address that the tokenizer passed over is found in the tree afterwards: it has no position, and ran to a blank. */
function endedAtStop(link: Link): RootContent[] {
  const [address = "", ...rest] = nodeText(link).split(STOP);
  if (link.position || rest.length === 0) return [link];
  return [
    { ...link, url: link.url.slice(0, link.url.indexOf(STOP)), children: [{ type: "text", value: address }] },
    { type: "text", value: rest.join("") },
  ];
}

function isFormulaAlone({ children }: Parents, written: string): boolean {
  const [formula, ...others] = children.filter((child) => nodeText(child) !== STOP);
  return others.length === 0 && formula?.type === "inlineMath" && /^(?:\$\$|\\\[)/.test(written.replace(STOP, ""));
}

function isUnclosed(written: string): boolean {
  if (written.startsWith("\\[")) return !/(?<!\\)\\\]/.test(written);
  const fence = /^(?:`{3,}|~{3,}|\${2,})/.exec(written)?.[0];
  if (fence === undefined) return false;
  const block = written.trimEnd();
  const lastBreak = block.lastIndexOf("\n");
  // Inside a list or a quote the line begins with their indent and marks.
  const lastLine = block.slice(lastBreak + 1).replace(/^[\s>]*/, "");
  return lastBreak < 0 || !lastLine.startsWith(fence) || lastLine.replaceAll(fence.charAt(0), "") !== "";
}
