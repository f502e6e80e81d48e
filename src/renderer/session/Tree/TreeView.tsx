// A session's whole history, with every branch: to move to another point of it, fork, copy and label.

import { type KeyboardEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { NO_MESSAGE, type WrittenMessage } from "../../../shared/session";
import {
  branchStart,
  nearestRow,
  TREE_FILTERS,
  type TreeFilter,
  type TreeViewRow,
  treeRows,
} from "../../../shared/session-tree";
import type { StringKey } from "../../../shared/strings";
import { useT } from "../../i18n";
import { holdsMod, isMac } from "../../keys";
import { Button, Input, Note, Segments } from "../../ui";
import { SelectedCard, SummaryQuestion } from "./TreeCards";
import { TreeList } from "./TreeList";
import { useTree } from "./use-tree";
import "./TreeView.css";

/**
 * The Record type makes the compiler ask for a text for each filter. The order on screen comes
 * from TREE_FILTERS, not from here.
 */
const FILTER_KEYS: Readonly<Record<TreeFilter, StringKey>> = {
  default: "tree.filterDefault",
  "no-tools": "tree.filterNoTools",
  user: "tree.filterUser",
  labeled: "tree.filterLabeled",
  all: "tree.filterAll",
};

interface TreeViewProps {
  readonly sessionId: string;
  /** With the text of the user message that the session moved to, if it did. */
  readonly onLeave: (message: WrittenMessage) => void;
}

export function TreeView({ sessionId, onLeave }: TreeViewProps) {
  const t = useT();
  const list = useRef<HTMLDivElement>(null);
  // The one holder of the tree, the open question, the running move and the note. The selected
  // card gets this same object, so its buttons and the list's keys act on the same state.
  const session = useTree(sessionId, onLeave);
  const { tree, asked, moving, note } = session;
  // Null means that the user has not picked one yet, which lets the tree's own filter count as
  // soon as it has loaded.
  const [pickedFilter, pickFilter] = useState<TreeFilter | null>(null);
  const [search, setSearch] = useState("");
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  // Kept as an id and not as an index, because filter, search and folding all shift the rows.
  const [selected, select] = useState<string | null>(null);
  const [labelTimes, setLabelTimes] = useState(false);
  const [labeling, setLabeling] = useState(false);
  const filter = pickedFilter ?? tree?.filter ?? "default";
  const rows = useMemo(() => (tree ? treeRows(tree, { filter, search, folded }) : []), [tree, filter, search, folded]);
  // Turns the selected id into an index among the rows of the moment. Before the user selects
  // anything, the tree's leaf is taken; without a tree the index is -1.
  const index = useMemo(() => (tree ? nearestRow(tree, rows, selected ?? tree.leafId) : -1), [tree, rows, selected]);
  // Leaves out the usage entries, so the count in the footer does not include them.
  const total = useMemo(() => tree?.entries.filter((entry) => entry.kind !== "usage").length ?? 0, [tree]);
  // Undefined if there is no row to select. The list's keys then do nothing, and the card for the
  // selected entry is not drawn.
  const current = rows[index];

  // The form, the question and the Cancel of a move each take the focus with them when they go.
  useLayoutEffect(() => {
    // An open question has the focus itself, so it is left alone while asked is set and moving is
    // null. Once the move starts, the question hides and the list takes the focus; if the move
    // fails, moving is null again and the question takes it back. The label form keeps the focus
    // in the same way.
    if (!labeling && (asked === null || moving !== null)) list.current?.focus();
  }, [labeling, asked, moving]);

  function toggleFold({ entry: { id } }: TreeViewRow): void {
    // A copy, since React and the memo of the rows both compare by identity and would miss a
    // change made in place.
    const next = new Set(folded);
    // delete tells whether the id was there. With {a}, toggling a removes it and unfolds; toggling
    // it again finds nothing to delete and adds it.
    if (!next.delete(id)) next.add(id);
    setFolded(next);
  }

  function onClickRow({ entry: { id } }: TreeViewRow): void {
    select(id);
    // The question does not name its entry: beside another one, its answer would move to the wrong place.
    if (id !== asked && !moving) session.dropQuestion();
  }

  // Returns what to do without doing it, so that onListKey can suppress the browser's own handling
  // for just the keys that mean something here. Undefined leaves the key alone.
  function listAction(event: KeyboardEvent, row: TreeViewRow): (() => void) | undefined {
    // Wraps around at both ends. With 5 rows, going up from index 0 gives -1 % 5 = -1, and at(-1)
    // is the last row; going down from 4 gives 5 % 5 = 0, the first.
    const step = (by: number) => select(rows.at((index + by) % rows.length)?.entry.id ?? null);
    const jump = (direction: "up" | "down") => select(branchStart(rows, row.entry.id, direction));
    // With Shift or Caps Lock the key arrives as "L", so case is levelled here; the arrow names
    // turn lower-case as well, which is how they are written below.
    const key = event.key.toLowerCase();
    if (key === "enter") return () => session.choose(row.entry);
    // Each path in this block returns, so an up or down arrow with the modifier held never falls
    // through to a plain step.
    if (holdsMod(event)) {
      // One key, two uses: it folds a row that can be folded and otherwise jumps. The right arrow
      // mirrors this, but asks whether the row is folded.
      if (key === "arrowleft") return () => (row.foldable ? toggleFold(row) : jump("up"));
      if (key === "arrowright") return () => (row.folded ? toggleFold(row) : jump("down"));
      return key === "x" ? () => session.copy(row.entry) : undefined;
    }
    if (key === "arrowup") return () => step(-1);
    if (key === "arrowdown") return () => step(1);
    return key === "l" && event.shiftKey ? () => setLabeling(true) : undefined;
  }

  function onListKey(event: KeyboardEvent): void {
    // Off while a question or the label form is open, so that Enter cannot choose a second entry
    // and the arrows cannot move the selection away from the one being dealt with.
    const action = current && asked === null && !labeling ? listAction(event, current) : undefined;
    if (!action) return;
    event.preventDefault();
    action();
  }

  function onEscape(event: KeyboardEvent): void {
    // Skips an Escape that a control inside has already used, one that only ends an input method's
    // composition, and any during a move, which has its own Cancel button while it summarizes.
    if (event.key !== "Escape" || event.defaultPrevented || event.nativeEvent.isComposing || moving) return;
    event.preventDefault();
    // Each press takes back one layer, the innermost first. With the label form open over a
    // search, the first press closes the form, the second clears the search and the third leaves
    // the tree without a message.
    if (asked !== null) session.dropQuestion();
    else if (labeling) setLabeling(false);
    else if (search !== "") setSearch("");
    else onLeave(NO_MESSAGE);
  }

  // The tabIndex of -1 keeps the wrapper out of the tab order but lets a click on an empty spot
  // focus it, so that Escape is still heard from there.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the Escape of the controls inside it
    <div className="tree-view-room" tabIndex={-1} onKeyDown={onEscape}>
      <div className="tree-view">
        <section className="tree-view-main" aria-label={t("tree.label")}>
          <header className="tree-view-tools">
            <Input
              aria-label={t("tree.search")}
              placeholder={t("tree.searchPlaceholder")}
              value={search}
              onValue={setSearch}
            />
            <Segments
              label={t("tree.filter")}
              value={filter}
              options={TREE_FILTERS.map((value) => ({ value, label: t(FILTER_KEYS[value]) }))}
              onValue={(value) => {
                pickFilter(value);
                // Folds do not carry over to another filter. React batches this with the line
                // above, so the rows are worked out once, with both changes in place.
                setFolded(new Set());
              }}
            />
            <Button variant="quiet" aria-pressed={labelTimes} onClick={() => setLabelTimes(!labelTimes)}>
              {t("tree.labelTimes")}
            </Button>
          </header>
          <TreeList
            ref={list}
            rows={rows}
            current={index}
            hereId={tree?.currentId ?? null}
            labelTimes={labelTimes}
            empty={t(tree ? "tree.none" : "tree.loading")}
            onKeyDown={onListKey}
            onSelect={onClickRow}
            onChoose={({ entry }) => session.choose(entry)}
            onFold={toggleFold}
          />
          <footer className="tree-view-legend">
            <span className="num">{t("tree.shown", { shown: rows.length, total })}</span>
            <span>{t("tree.legendPath")}</span>
            <span>{t(isMac() ? "tree.legendFoldMac" : "tree.legendFold")}</span>
            <span>{t(isMac() ? "tree.legendKeysMac" : "tree.legendKeys")}</span>
          </footer>
        </section>
        <div className="tree-view-side">
          {current && (
            <SelectedCard entry={current.entry} session={session} labeling={labeling} onLabeling={setLabeling} />
          )}
          {asked !== null && (
            <SummaryQuestion
              key={asked}
              hidden={moving !== null}
              onContinue={(summary) => session.move(asked, summary)}
              onBack={session.dropQuestion}
            />
          )}
          {moving === "summarize" && (
            <Note kind="busy" actions={<Button onClick={session.cancelSummary}>{t("common.cancel")}</Button>}>
              {t("tree.summarizing")}
            </Note>
          )}
          {note && <Note kind={note === "tree.copied" ? "ok" : "plain"}>{t(note)}</Note>}
        </div>
      </div>
    </div>
  );
}
