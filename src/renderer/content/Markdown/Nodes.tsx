// The syntax tree as elements. A node that kept its identity is not drawn again.
import type * as Tree from "mdast";
import { createContext, memo, type ReactNode, use } from "react";
import { unreachable } from "../../../shared/unreachable";
import { CodeBlock } from "./CodeBlock";
import type { Defined } from "./definitions";
import { Formula } from "./Formula";
import { InlineCode, Link } from "./Links";
import { nodeText } from "./parse";

const CELL_MIN_CH = 16;
/** Rows stand in runs, so that only the last run of a growing table is drawn and laid out again. */
const RUN_ROWS = 30;
const WIDE_CHARACTERS = /[\u2e80-\uffdc]/g;

/** Null while the text streams: what it refers to usually comes last. */
export const Definitions = createContext<Defined | null>(null);

export function Nodes({ nodes }: { nodes: readonly Tree.RootContent[] }) {
  return nodes.map((node, index) => (node.type === "text" ? node.value : <Node key={index} node={node} />));
}

const PLAIN_TAGS = {
  paragraph: "p",
  blockquote: "blockquote",
  emphasis: "em",
  strong: "strong",
  delete: "del",
} as const;
/** A reply stands under the page's own two levels. */
const HEADING_TAGS = { 1: "h3", 2: "h4", 3: "h5", 4: "h6", 5: "h6", 6: "h6" } as const;

const Node = memo(function Node({ node }: { node: Tree.RootContent }): ReactNode {
  const inside = "children" in node && <Nodes nodes={node.children} />;
  switch (node.type) {
    case "paragraph":
    case "blockquote":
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
      return node.ordered ? <ol start={node.start ?? 1}>{inside}</ol> : <ul>{inside}</ul>;
    case "listItem":
      return <ListItem item={node}>{inside}</ListItem>;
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
      return <span className="markdown-source">{node.value}</span>;
    case "break":
      return <br />;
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

function ListItem({ item, children }: { item: Tree.ListItem; children: ReactNode }) {
  if (typeof item.checked !== "boolean") return <li>{children}</li>;
  return (
    <li className="markdown-task">
      <input className="ui-check" type="checkbox" checked={item.checked} disabled aria-label={nodeText(item)} />
      {children}
    </li>
  );
}

function Table({ table }: { table: Tree.Table }) {
  const [head, ...body] = table.children;
  const runs = Array.from({ length: Math.ceil(body.length / RUN_ROWS) }, (_, run) => run * RUN_ROWS);
  return (
    <div className="markdown-table">
      <table>
        <thead>{head && <TableRow row={head} align={table.align} head />}</thead>
        {runs.map((first) => (
          <TableRun key={first} rows={body.slice(first, first + RUN_ROWS)} align={table.align} />
        ))}
      </table>
    </div>
  );
}

const TableRun = memo(
  function TableRun({ rows, align }: { rows: readonly Tree.TableRow[]; align: Tree.Table["align"] }) {
    return (
      <tbody>
        {rows.map((row, index) => (
          <TableRow key={index} row={row} align={align} />
        ))}
      </tbody>
    );
  },
  (a, b) => a.rows.length === b.rows.length && a.rows.every((row, index) => row === b.rows[index]),
);

interface TableRowProps {
  readonly row: Tree.TableRow;
  readonly align: Tree.Table["align"];
  readonly head?: boolean;
}

const TableRow = memo(function TableRow({ row, align, head }: TableRowProps) {
  const Cell = head ? "th" : "td";
  const columns = align?.length ?? 0;
  const missing = columns - row.children.length;
  return (
    <tr>
      {row.children.slice(0, columns).map((cell, column) => (
        <Cell key={column} style={{ textAlign: align?.[column] ?? undefined, minWidth: minimumWidth(nodeText(cell)) }}>
          <Nodes nodes={cell.children} />
        </Cell>
      ))}
      {missing > 0 && <Cell colSpan={missing} />}
    </tr>
  );
});

function minimumWidth(text: string): string {
  return `${Math.min(CELL_MIN_CH, text.length + (text.match(WIDE_CHARACTERS)?.length ?? 0))}ch`;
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
