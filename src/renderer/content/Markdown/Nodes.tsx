// The syntax tree as elements. A node that kept its identity is not drawn again.
import type * as Tree from "mdast";
import { type CSSProperties, createContext, memo, type ReactNode, use, useLayoutEffect, useRef, useState } from "react";
import { unreachable } from "../../../shared/unreachable";
import { longText } from "../long-text";
import { CodeBlock } from "./CodeBlock";
import type { Defined } from "./definitions";
import { Formula } from "./Formula";
import { InlineCode, Link } from "./Links";
import { nodeText, shownWords } from "./parse";
import { blockRuns, itemRuns, lineRuns, rowRuns, sameRun, wordRuns } from "./runs";

const CELL_MIN_CH = 16;
/** How many runs of rows decide the columns of a table that streams. */
const DECIDING_RUNS = 2;
const NO_WIDTHS: readonly string[] = [];
const WIDE_CHARACTERS = /[\u2e80-\uffdc]/g;

/** Null while the text streams: what it refers to usually comes last. */
export const Definitions = createContext<Defined | null>(null);

function Nodes({ nodes }: { nodes: readonly Tree.RootContent[] }) {
  return nodes.map((node, index) =>
    node.type === "text" ? longText(shownWords(node)) : <Node key={index} node={node} />,
  );
}

/** The first run has no box, so a text of ordinary length is its blocks and nothing else. */
export function Blocks({ nodes }: { nodes: readonly Tree.RootContent[] }) {
  return blockRuns(nodes).map((run, index) => <Run key={index} nodes={run} Box={index > 0 ? "div" : null} />);
}

const Run = memo(
  function Run({ nodes, Box }: { nodes: readonly Tree.RootContent[]; Box: "div" | "span" | null }) {
    const inside = <Nodes nodes={nodes} />;
    if (!Box) return inside;
    // A new function with each drawing, so that a run that has changed is marked anew.
    const mark = Box === "div" ? (box: HTMLDivElement) => markOnceDrawn(box) : undefined;
    return (
      <Box ref={mark} className="markdown-run">
        {inside}
      </Box>
    );
  },
  (a, b) => sameRun(a.nodes, b.nodes),
);

/** A run may rest only when the engine has noted its height, which it does at the end of a frame. Gives the undoing. */
function markOnceDrawn(box: HTMLElement): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => box.toggleAttribute("data-drawn", true));
  });
  return () => {
    cancelAnimationFrame(frame);
    box.removeAttribute("data-drawn");
  };
}

const PLAIN_TAGS = {
  emphasis: "em",
  strong: "strong",
  delete: "del",
} as const;
/** They give the look; `Markdown` gives the level. */
const HEADING_TAGS = { 1: "h3", 2: "h4", 3: "h5", 4: "h6", 5: "h6", 6: "h6" } as const;

const Node = memo(function Node({ node }: { node: Tree.RootContent }): ReactNode {
  const inside = "children" in node && <Nodes nodes={node.children} />;
  switch (node.type) {
    case "paragraph":
      return <Paragraph paragraph={node} />;
    case "blockquote":
      return (
        <blockquote>
          <Blocks nodes={node.children} />
        </blockquote>
      );
    case "emphasis":
    case "strong":
    case "delete": {
      const Tag = PLAIN_TAGS[node.type];
      return <Tag>{inside}</Tag>;
    }
    case "heading": {
      const Tag = HEADING_TAGS[node.depth];
      return <Tag>{inside}</Tag>;
    }
    case "list":
      return <List list={node} />;
    case "listItem":
      return <ListItem item={node} />;
    case "table":
      return <Table table={node} />;
    case "code":
      return <CodeBlock node={node} />;
    case "inlineCode":
      return <InlineCode text={node.value} />;
    case "math":
    case "inlineMath":
      return <Formula node={node} />;
    case "link":
      return (
        <Link address={node.url} text={nodeText(node)}>
          {inside}
        </Link>
      );
    case "image":
      return <Link address={node.url} text={node.alt || node.url} />;
    case "linkReference":
    case "imageReference":
      return <Reference node={node}>{inside}</Reference>;
    case "footnoteReference":
      return <FootnoteMark node={node} />;
    case "text":
    case "html":
      return <Source text={node.value} />;
    case "break":
      // The line end keeps the words around it apart for a search.
      return (
        <>
          <br />
          {"\n"}
        </>
      );
    case "thematicBreak":
      return <hr />;
    case "tableRow":
    case "tableCell":
    case "definition":
    case "footnoteDefinition":
    case "yaml":
      return null;
    default:
      return unreachable(node);
  }
});

function Source({ text }: { text: string }) {
  const [first, ...others] = lineRuns(text);
  return (
    <span className="markdown-source">
      {longText(first ?? "")}
      {others.map((run, index) => (
        <span key={index} className="markdown-run">
          {longText(run)}
        </span>
      ))}
    </span>
  );
}

function Paragraph({ paragraph }: { paragraph: Tree.Paragraph }) {
  return (
    <p>
      {wordRuns(paragraph.children).map((run, index) => (
        <Run key={index} nodes={run} Box={index > 0 ? "span" : null} />
      ))}
    </p>
  );
}

/** A list may hold nothing but items, so each of its runs is a list that counts on. */
function List({ list }: { list: Tree.List }) {
  const Tag = list.ordered ? "ol" : "ul";
  return itemRuns(list.children).map((run, index, [first = []]) => (
    <Tag
      key={index}
      className={index > 0 ? "markdown-more-items" : undefined}
      start={list.ordered ? (list.start ?? 1) + index * first.length : undefined}
    >
      <Run nodes={run} Box={null} />
    </Tag>
  ));
}

function ListItem({ item }: { item: Tree.ListItem }) {
  const children = <Blocks nodes={item.children} />;
  if (typeof item.checked !== "boolean") return <li>{children}</li>;
  return (
    <li className="markdown-task">
      <input className="ui-check" type="checkbox" checked={item.checked} disabled aria-label={nodeText(item)} />
      {children}
    </li>
  );
}

/** A new row has the engine size all cells again. So a long table keeps its columns until the text is whole. */
function Table({ table }: { table: Tree.Table }) {
  const [head, ...body] = table.children;
  const runs = rowRuns(body);
  const held = use(Definitions) === null && runs.length > DECIDING_RUNS;
  const element = useRef<HTMLTableElement>(null);
  const [widths, setWidths] = useState<readonly string[]>();
  useLayoutEffect(() => {
    const cells = held ? element.current?.querySelectorAll("th") : undefined;
    setWidths(cells && [...cells].map((cell) => getComputedStyle(cell).width));
  }, [held]);
  return (
    <div className="markdown-table" data-held={held || undefined}>
      <table ref={element}>
        <thead>{head && <TableRow row={head} align={table.align} head />}</thead>
        {runs.map((rows, run) => (
          <TableRun
            key={run}
            rows={rows}
            align={table.align}
            widths={held && run >= DECIDING_RUNS ? (widths ?? NO_WIDTHS) : undefined}
          />
        ))}
      </table>
    </div>
  );
}

interface Columns {
  readonly align: Tree.Table["align"];
  /** Given to rows that stand apart from the table's head. */
  readonly widths?: readonly string[] | undefined;
}

const TableRun = memo(
  function TableRun({ rows, align, widths }: Columns & { readonly rows: readonly Tree.TableRow[] }) {
    return (
      <tbody className={widths && "markdown-more-rows"}>
        {rows.map((row, index) => (
          <TableRow key={index} row={row} align={align} widths={widths} />
        ))}
      </tbody>
    );
  },
  (a, b) => a.widths === b.widths && sameRun(a.rows, b.rows),
);

interface TableRowProps extends Columns {
  readonly row: Tree.TableRow;
  readonly head?: boolean;
}

const TableRow = memo(function TableRow({ row, align, widths, head }: TableRowProps) {
  const Cell = head ? "th" : "td";
  const columns = align?.length ?? 0;
  const missing = columns - row.children.length;
  return (
    <tr>
      {row.children.slice(0, columns).map((cell, column) => (
        <Cell
          key={column}
          style={{ textAlign: align?.[column] ?? undefined, ...cellSize(nodeText(cell), widths?.[column]) }}
        >
          <Nodes nodes={cell.children} />
        </Cell>
      ))}
      {missing > 0 && <Cell colSpan={missing} />}
    </tr>
  );
});

function cellSize(text: string, width: string | undefined): CSSProperties {
  const characters = text.length + (text.match(WIDE_CHARACTERS)?.length ?? 0);
  const least = `${Math.min(CELL_MIN_CH, characters)}ch`;
  return {
    width,
    minWidth: width ? `clamp(${least}, ${width}, ${CELL_MIN_CH}ch)` : least,
    // Digits and capitals are wider than the unit, and a date or a short word must not break for that.
    whiteSpace: characters <= CELL_MIN_CH ? "nowrap" : undefined,
  };
}

function Reference({ node, children }: { node: Tree.LinkReference | Tree.ImageReference; children: ReactNode }) {
  const address = use(Definitions)?.addresses.get(node.identifier) ?? "";
  const text = node.type === "imageReference" ? node.alt || address : nodeText(node);
  return (
    <Link address={address} text={text}>
      {children}
    </Link>
  );
}

function FootnoteMark({ node }: { node: Tree.FootnoteReference }) {
  const footnotes = use(Definitions)?.footnotes ?? [];
  const index = footnotes.findIndex((footnote) => footnote.identifier === node.identifier);
  const footnote = footnotes[index];
  return <sup data-tip={footnote && nodeText(footnote)}>{footnote ? index + 1 : node.label}</sup>;
}

export function Footnotes() {
  const footnotes = use(Definitions)?.footnotes ?? [];
  if (footnotes.length === 0) return null;
  return (
    <ol className="markdown-footnotes">
      {footnotes.map((footnote) => (
        <li key={footnote.position?.start.offset}>
          <Nodes nodes={footnote.children} />
        </li>
      ))}
    </ol>
  );
}
