// The session's folder: a tree with git's marks, and a search by name.
import { ChevronsDownUp, RotateCw, Search } from "lucide-react";
import { type KeyboardEvent, memo, useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { lastSegment } from "../../../shared/last-segment";
import { expand, foldersOf, parentOf, updateFilesView, useFilesView } from "../../files/files-view";
import { useFilesWatch, WatchNote } from "../../files/files-watch";
import { useT } from "../../i18n";
import { modChord } from "../../keys";
import { requestPane } from "../../pane-keyboard";
import { request } from "../../request";
import { IconButton, Input, stepByArrows, useChord, useReport } from "../../ui";
import { PaneBar } from "../PaneBar";
import type { PaneProps } from "../panes";
import { FileTree } from "./FileTree";
import { useListings, useSearchResults } from "./use-listings";
import "./Files.css";

const MAX_QUERY_LENGTH = 300;

/**
 * Takes the few values that the tree needs out of the snapshot. The key starts another session
 * afresh, so the local state of one does not carry over.
 */
export function FilesPane({ sessionId, snapshot, workspace }: PaneProps) {
  // The last entry of the open files, or null when none is open.
  const picked = snapshot.files.open.at(-1)?.path ?? null;
  const remote = Boolean(workspace?.remote);
  return <Files key={sessionId} sessionId={sessionId} picked={picked} remote={remote} />;
}

interface FilesProps {
  readonly sessionId: string;
  /** The file that was opened last. */
  readonly picked: string | null;
  readonly remote: boolean;
}

/** Without the snapshot, so that a streaming reply does not draw the tree again. */
const Files = memo(function Files({ sessionId, picked, remote }: FilesProps) {
  const t = useT();
  const report = useReport();
  // Held in the session's files view rather than in this component, where the viewer's dismissed
  // notes are kept too.
  const { expanded, query } = useFilesView(sessionId);
  const { listings, failure, reload } = useListings(sessionId, expanded);
  const results = useSearchResults(sessionId, query.trim());
  // A change that names its paths reloads the folders that contain them: for "src/a.ts" that is
  // "src". Other kinds of change pass undefined, the same full reload as the refresh button.
  const watch = useFilesWatch(sessionId, (change) =>
    reload(change.kind === "changed" ? new Set(change.paths.map(parentOf)) : undefined),
  );
  // Surrounds the results and the tree alike, so the arrow keys can step from the search field
  // into whichever is on view.
  const found = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Opens the folders above the picked file so that its row exists and can scroll into view. It
    // runs when the picked file changes, so a folder that the user closes afterwards stays closed.
    if (picked !== null) updateFilesView(sessionId, (view) => expand(view, foldersOf(picked)));
  }, [sessionId, picked]);

  const open = useCallback(
    (path: string) => void requestPane("files.open", { sessionId, path, lines: null }).catch(report),
    [sessionId, report],
  );

  /** Asks anew: after quick typing, the results on screen are those of a shorter text. */
  function openFirstResult(): void {
    if (query.trim() === "") return;
    // The first path of the fresh answer is opened; an empty answer does nothing.
    request("files.search", { sessionId, query: query.trim() }).then(([first]) => first && open(first), report);
  }

  function stepResults(event: KeyboardEvent): void {
    if (found.current) stepByArrows(event, "button", found.current);
  }

  // Results take precedence, even an empty list, then a failure to list the folder, then the tree.
  // Enter in the field opens the first result, and other keys go to `stepResults`.
  return (
    <>
      <FilesBar
        folder={watch?.folder ?? ""}
        query={query}
        onQuery={(text) => updateFilesView(sessionId, (view) => ({ ...view, query: text }))}
        onFieldKey={(event) => (event.key === "Enter" ? openFirstResult() : stepResults(event))}
        onRefresh={() => reload()}
        onCollapse={
          expanded.size === 0 ? null : () => updateFilesView(sessionId, (view) => ({ ...view, expanded: new Set() }))
        }
      />
      <div ref={found} className="files-scroller">
        {results ? (
          <ul className="files-list" aria-label={t("files.results")} onKeyDown={stepResults}>
            {results.length === 0 && <li className="files-none help">{t("files.noResults")}</li>}
            {results.map((path) => (
              <Result key={path} path={path} picked={path === picked} onOpen={open} />
            ))}
          </ul>
        ) : failure ? (
          <p className="files-words help" role="alert">
            {failure}
          </p>
        ) : (
          <FileTree sessionId={sessionId} listings={listings} expanded={expanded} picked={picked} onOpen={open} />
        )}
      </div>
      <WatchNote watch={watch} remote={remote} />
    </>
  );
});

/**
 * The name comes first and the folder after it, since the results are a flat list in which equal
 * names can meet. The whole path is in the tip.
 */
function Result({ path, picked, onOpen }: { path: string; picked: boolean; onOpen: (path: string) => void }) {
  return (
    <li>
      <button
        type="button"
        className="files-row files-result"
        data-picked={picked || undefined}
        data-tip={path}
        onClick={() => onOpen(path)}
      >
        <span className="cut">{lastSegment(path)}</span>
        <span className="gap cut small faint">{parentOf(path)}</span>
      </button>
    </li>
  );
}

interface FilesBarProps {
  readonly folder: string;
  readonly query: string;
  readonly onQuery: (text: string) => void;
  readonly onFieldKey: (event: KeyboardEvent) => void;
  readonly onRefresh: () => void;
  /** Null while no folder is open. */
  readonly onCollapse: (() => void) | null;
}

/**
 * The folder's path and the search field share one spot. The field shows while it has the focus or
 * holds a query, so a query that filters the list stays visible after the focus has left.
 */
function FilesBar({ folder, query, onQuery, onFieldKey, onRefresh, onCollapse }: FilesBarProps) {
  const t = useT();
  const [searching, setSearching] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const searchButton = useRef<HTMLButtonElement>(null);
  const placeholder = t("files.searchPlaceholder", { key: modChord("P") });

  function search(): void {
    // The field may not be on the page yet. Drawing it at once fills the ref, so that the focus
    // below finds it within the same key press or click.
    flushSync(() => setSearching(true));
    field.current?.focus();
    // A query that is still there is selected, so typing replaces it.
    field.current?.select();
  }
  useChord("P", search);

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter and Escape belong to it and must neither open a
    // result nor clear the query.
    if (event.nativeEvent.isComposing) return;
    if (event.key !== "Escape") {
      onFieldKey(event);
      return;
    }
    // Kept from handlers further up, for which Escape may mean something else.
    event.stopPropagation();
    // Escape works in two steps. With "abc" in the field, the first press clears it and the focus
    // stays. The second finds it empty and moves the focus to the button, whose blur of the field
    // brings the path back.
    if (query === "") searchButton.current?.focus();
    onQuery("");
  }

  return (
    <PaneBar>
      {searching || query !== "" ? (
        <Input
          ref={field}
          className="files-field"
          data-pane-keyboard
          aria-label={t("files.search")}
          placeholder={placeholder}
          maxLength={MAX_QUERY_LENGTH}
          value={query}
          onValue={onQuery}
          onKeyDown={onKeyDown}
          onFocus={() => setSearching(true)}
          onBlur={() => setSearching(false)}
        />
      ) : (
        <FolderPath folder={folder} />
      )}
      <IconButton label={t("files.refresh")} icon={<RotateCw />} onClick={onRefresh} />
      <IconButton
        ref={searchButton}
        label={t("files.searchOpen")}
        data-tip={placeholder}
        icon={<Search />}
        onClick={search}
      />
      <IconButton
        label={t("files.collapseAll")}
        icon={<ChevronsDownUp />}
        disabled={!onCollapse}
        onClick={() => onCollapse?.()}
      />
    </PaneBar>
  );
}

/** The folder's own name is the last thing to be cut. */
function FolderPath({ folder }: { folder: string }) {
  // Trailing separators go first, or the last segment would be empty. "/work/app/" becomes
  // "/work/app" with the name "app", and the faint part is the first 9 - 3 = 6 characters,
  // "/work/".
  const path = folder.replace(/[\\/]+$/, "");
  const name = lastSegment(path);
  return (
    <span className="files-folder gap" data-tip={folder || undefined}>
      <span className="cut faint">{path.slice(0, path.length - name.length)}</span>
      <b className="cut">{name}</b>
    </span>
  );
}
