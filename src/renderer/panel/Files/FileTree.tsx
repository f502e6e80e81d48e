// The folder as a tree. It is one stop for the Tab key; the arrows walk it.
import { type KeyboardEvent, memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { FolderEntry } from "../../../shared/files";
import { useEditedPaths } from "../../files/file-drafts";
import { collapse, expand, parentOf, updateFilesView } from "../../files/files-view";
import { StatusLetter } from "../../git/StatusLetter";
import { useT } from "../../i18n";
import { classes, Dot, FoldArrow } from "../../ui";
import { type Listings, treeLines } from "./tree-lines";

const FIRST_INDENT = 6;
const INDENT = 14;

interface FileTreeProps {
  readonly sessionId: string;
  /**
   * Folder contents by place; the empty string is the session's folder itself.
   */
  readonly listings: Listings;
  readonly expanded: ReadonlySet<string>;
  readonly picked: string | null;
  readonly onOpen: (path: string) => void;
}

/**
 * The listings, the expanded places and the edited paths become one flat list of lines, which is
 * drawn in order. Depth is shown by indentation and `aria-level`, not by nesting, and that lets
 * `walk` treat the rows as a simple sequence.
 */
export function FileTree({ sessionId, listings, expanded, picked, onOpen }: FileTreeProps) {
  const t = useT();
  // Starts at the picked file and then follows the focus. Opening another file later does not move
  // it.
  const [visited, setVisited] = useState(picked);
  const edited = useEditedPaths(sessionId);
  const lines = useMemo(() => treeLines({ listings, expanded, edited }), [listings, expanded, edited]);
  const rows = lines.filter((line) => line.kind === "entry");
  const current = rows.find(({ place }) => place === visited);
  // One row has to take the Tab key. If the visited row is gone, say because its folder was
  // closed, the first row steps in; otherwise the tree could not be reached.
  const stop = (current ?? rows[0])?.place;
  // A row's place can differ from its entry's path. When the visited row leads to the picked file,
  // that row is highlighted; otherwise the one whose place equals the path.
  const pickedPlace = current?.entry.path === picked ? current.place : picked;

  // Its identity stays the same between renders, so the memoized rows are not all drawn again.
  // Files open by their path, while folders fold by their place in the tree.
  const pick = useCallback(
    ({ kind, path, outside }: FolderEntry, place: string) => {
      if (outside) return;
      if (kind === "file") onOpen(path);
      else
        updateFilesView(sessionId, (view) =>
          view.expanded.has(place) ? collapse(view, place) : expand(view, [place]),
        );
    },
    [sessionId, onOpen],
  );

  if (!listings.has("")) return <p className="files-words help">{t("files.loading")}</p>;
  return (
    <div className="files-list" role="tree" aria-label={t("files.tree")} onKeyDown={walk}>
      {lines.map((line) =>
        line.kind === "more" ? (
          <p key={`${line.folder}/`} className="files-more help" style={indent(line.depth)}>
            {t("files.more", { count: line.count })}
          </p>
        ) : (
          <TreeRow
            key={line.place}
            place={line.place}
            entry={line.entry}
            depth={line.depth}
            open={line.open}
            unsaved={line.unsaved}
            picked={line.place === pickedPlace}
            tabStop={line.place === stop}
            onPick={pick}
            onVisit={setVisited}
          />
        ),
      )}
    </div>
  );
}

function indent(depth: number) {
  // In pixels: depth 0 gives 6, and depth 2 gives 6 + 14 * 2 = 34.
  return { paddingLeft: FIRST_INDENT + INDENT * depth };
}

/**
 * Reads the rows from the page, in the order drawn, and so needs none of the component's state.
 * The lines that count further entries are no buttons and are passed over. Past either end there
 * is no row to focus, and nothing happens.
 */
function walk(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll("button")];
  const place = rows.findIndex((row) => row.matches(":focus"));
  const row = rows[place];
  // Combinations with Alt are left to whoever handles them further up.
  if (!row || event.altKey) return;
  const parent = parentOf(row.dataset["path"] ?? "");
  const moves: Readonly<Record<string, () => void>> = {
    ArrowDown: () => rows[place + 1]?.focus(),
    ArrowUp: () => rows[place - 1]?.focus(),
    Home: () => rows[0]?.focus(),
    End: () => rows.at(-1)?.focus(),
    // A closed folder opens, an open one hands the focus to the next row, and a row without
    // `aria-expanded` (a file, or a folder marked `outside`) does nothing.
    ArrowRight: () => (row.ariaExpanded === "false" ? row.click() : row.ariaExpanded && rows[place + 1]?.focus()),
    // An open folder closes; from other rows the focus goes to the row of the parent folder, if
    // there is one.
    ArrowLeft: () =>
      row.ariaExpanded === "true" ? row.click() : rows.find(({ dataset }) => dataset["path"] === parent)?.focus(),
  };
  const move = moves[event.key];
  if (!move) return;
  // Keeps the arrows, Home and End from scrolling the list as well. Other keys have returned by
  // now and keep their usual effect.
  event.preventDefault();
  move();
}

interface TreeRowProps {
  readonly entry: FolderEntry;
  readonly place: string;
  readonly depth: number;
  readonly open: boolean;
  readonly unsaved: boolean;
  readonly picked: boolean;
  readonly tabStop: boolean;
  readonly onPick: (entry: FolderEntry, place: string) => void;
  readonly onVisit: (place: string) => void;
}

/**
 * Memoized, so that moving the focus redraws the rows whose properties change and not the whole
 * tree. This needs `onPick` and `onVisit` to be stable.
 */
const TreeRow = memo(function TreeRow(props: TreeRowProps) {
  const { entry, place, depth, open, unsaved, picked, tabStop, onPick, onVisit } = props;
  const t = useT();
  const row = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // "nearest" leaves the list still when the row is already in view.
    if (picked) row.current?.scrollIntoView({ block: "nearest" });
  }, [picked]);
  return (
    <button
      ref={row}
      type="button"
      role="treeitem"
      className="files-row"
      style={indent(depth)}
      tabIndex={tabStop ? 0 : -1}
      data-pane-keyboard={tabStop || undefined}
      aria-level={depth + 1}
      aria-expanded={entry.kind === "folder" && !entry.outside ? open : undefined}
      aria-selected={picked}
      aria-disabled={entry.outside || undefined}
      data-path={place}
      data-picked={picked || undefined}
      data-tip={entry.outside ? t("files.outside") : entry.path}
      onClick={() => onPick(entry, place)}
      onFocus={() => onVisit(place)}
    >
      <span className="files-fold" aria-hidden>
        {entry.kind === "folder" && <FoldArrow size={12} />}
      </span>
      <span className={classes("gap cut", (entry.ignored || entry.outside) && "faint")}>{entry.name}</span>
      {unsaved && <Dot label={t("files.unsavedDot")} />}
      {entry.status && <StatusLetter status={entry.status} />}
    </button>
  );
});
