// The rows of the tree. Only those that show are drawn.
import { SquareMinus, SquarePlus } from "lucide-react";
import { type KeyboardEvent, type RefObject, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { labelTime, type TreeViewRow } from "../../../shared/session-tree";
import { useT } from "../../i18n";
import { Badge } from "../../ui";
import { rowText } from "./row-text";
import "./TreeList.css";

const ROW_HEIGHT = 20;
/** Drawn beyond each edge, for the frames in which scrolling is ahead of the page. */
const SPARE_ROWS = 20;

interface RowHandlers {
  readonly onSelect: (row: TreeViewRow) => void;
  readonly onChoose: (row: TreeViewRow) => void;
  readonly onFold: (row: TreeViewRow) => void;
}

interface TreeListProps extends RowHandlers {
  readonly ref: RefObject<HTMLDivElement | null>;
  readonly rows: readonly TreeViewRow[];
  /** The index of the current row. */
  readonly current: number;
  /** Where the session stands. */
  readonly hereId: string | null;
  readonly labelTimes: boolean;
  readonly empty: string;
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

export function TreeList({ ref, rows, current, hereId, labelTimes, empty, onKeyDown, ...handlers }: TreeListProps) {
  const t = useT();
  const [top, setTop] = useState(0);
  const currentId = rows[current]?.entry.id;
  useLayoutEffect(() => {
    const list = ref.current;
    if (!list || current < 0) return;
    list.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    setTop(Math.floor(list.scrollTop / ROW_HEIGHT));
  }, [ref, current]);

  // The list is never taller than the screen, so its own height need not be watched.
  const count = Math.ceil(Math.max(screen.height, innerHeight) / ROW_HEIGHT) + 2 * SPARE_ROWS;
  const near = Array.from({ length: count }, (_, offset) => top - SPARE_ROWS + offset);
  const drawn = [...new Set([...near, current])].sort((a, b) => a - b);
  return (
    <div
      ref={ref}
      className="tree-list mono"
      role="listbox"
      tabIndex={0}
      aria-label={t("tree.entries")}
      aria-activedescendant={currentId && `tree-${currentId}`}
      onKeyDown={onKeyDown}
      onScroll={({ currentTarget }) => flushSync(() => setTop(Math.floor(currentTarget.scrollTop / ROW_HEIGHT)))}
    >
      {rows.length === 0 && <p className="tree-list-empty">{empty}</p>}
      <div className="tree-list-rows" style={{ height: rows.length * ROW_HEIGHT, lineHeight: `${ROW_HEIGHT}px` }}>
        {drawn.map((index) => {
          const row = rows[index];
          return (
            row && (
              <TreeLine
                key={row.entry.id}
                row={row}
                index={index}
                count={rows.length}
                selected={index === current}
                here={row.entry.id === hereId}
                labelTimes={labelTimes}
                {...handlers}
              />
            )
          );
        })}
      </div>
    </div>
  );
}

interface TreeLineProps extends RowHandlers {
  readonly row: TreeViewRow;
  readonly index: number;
  readonly count: number;
  readonly selected: boolean;
  readonly here: boolean;
  readonly labelTimes: boolean;
}

function TreeLine({ row, index, count, selected, here, labelTimes, onSelect, onChoose, onFold }: TreeLineProps) {
  const t = useT();
  const { entry } = row;
  const { role, text } = rowText(entry, t);
  return (
    // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the list holds the focus and the keys
    <div
      id={`tree-${entry.id}`}
      className="tree-list-row"
      style={{ top: index * ROW_HEIGHT }}
      role="option"
      aria-selected={selected}
      aria-posinset={index + 1}
      aria-setsize={count}
      data-kind={entry.kind}
      onClick={() => onSelect(row)}
      onDoubleClick={() => onChoose(row)}
    >
      <Prefix row={row} onFold={() => onFold(row)} />
      <span className="tree-list-mark" aria-hidden>
        {selected ? "›" : row.onPath && "•"}
      </span>
      {role && <span className="tree-list-role">{role}</span>}
      <span className="cut">{text}</span>
      {entry.label !== null && <Badge tone="accent">[{entry.label}]</Badge>}
      {labelTimes && entry.label !== null && entry.labelAt !== null && (
        <span className="fig">{labelTime(entry.labelAt, Date.now())}</span>
      )}
      {here && <Badge>{t("tree.current")}</Badge>}
    </div>
  );
}

/** The style sheet draws the lines: the code font has no such characters, and another font's would not meet. */
function Prefix({ row, onFold }: { row: TreeViewRow; onFold: () => void }) {
  const t = useT();
  const cells = [...row.prefix].map((glyph, column) => (
    <i key={column} data-glyph={glyph}>
      {glyph === "⊟" && <SquareMinus size={12} />}
      {glyph === "⊞" && <SquarePlus size={12} />}
    </i>
  ));
  if (cells.length === 0 || !(row.foldable || row.folded)) return <span className="tree-list-prefix">{cells}</span>;
  return (
    // For the pointer alone: an option may hold no control, and the list's keys fold too.
    <span
      className="tree-list-prefix"
      aria-hidden
      data-tip={t(row.folded ? "tree.unfold" : "tree.fold")}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        onFold();
      }}
    >
      {cells}
    </span>
  );
}
