// The changed files. Tab stops at one row and the arrows move between rows, so a long list is no trap for the keyboard.
import { type KeyboardEvent, memo, type ReactNode, useCallback } from "react";
import type { FileStatus, StagedState } from "../../../shared/changes";
import { StatusLetter } from "../../git/StatusLetter";
import { useT } from "../../i18n";
import { requestPane } from "../../pane-keyboard";
import { createSessionStore } from "../../session-store";
import { Checkbox, stepByArrows, useReport } from "../../ui";
import type { Listing } from "./listing";

/** The row that the user was last at: coming back from its comparison, the list is still there. */
const visits = createSessionStore<string | null>(null);

interface FileListProps {
  readonly sessionId: string;
  readonly listing: Listing;
  /**
   * Marks the list as busy for assistive technology; the rows stay usable.
   */
  readonly busy?: boolean;
  /** Gives the rows their check boxes. */
  readonly onStage?: ((path: string, stage: boolean) => void) | undefined;
  /** What is said under the rows. */
  readonly children: ReactNode;
}

/**
 * Keeps one row in the tab order and remembers, by session, which row that is. Focus on a row
 * stores its path, which makes it the tab stop of the next render.
 */
export function FileList({ sessionId, listing: { files, source }, busy, onStage, children }: FileListProps) {
  const t = useT();
  const report = useReport();
  const visited = visits.useValue(sessionId);
  // This callback and onOpen keep their identity between renders, so that the memoized rows are
  // drawn again only when their own values change.
  const onFocus = useCallback((path: string) => visits.update(sessionId, () => path), [sessionId]);
  // Falls back to the first row when the remembered file is no longer listed. Rows are compared by
  // object and not by path, so a path that is listed twice still gives one tab stop.
  const tabStop = files.find(({ path }) => path === visited) ?? files[0];
  // Lets the keys tell the two rows of one path apart: "false a.txt" for the deleted one and "true
  // a.txt" for the untracked one.
  const deleted = new Set(files.filter(({ status }) => status === "deleted").map(({ path }) => path));
  const onOpen = useCallback(
    (path: string) => void requestPane("files.openComparison", { sessionId, path, source }).catch(report),
    [sessionId, source, report],
  );
  return (
    <section ref={showTabStop} className="changes-files" aria-label={t("changes.files")}>
      <ul aria-busy={busy} onKeyDown={moveInColumn}>
        {files.map((file) => (
          <FileRow
            // A file that git has stopped tracking is listed twice: as deleted, and as untracked.
            key={`${file.status === "untracked" && deleted.has(file.path)} ${file.path}`}
            path={file.path}
            status={file.status}
            staged={file.staged}
            tabStop={file === tabStop}
            onFocus={onFocus}
            onOpen={onOpen}
            onStage={onStage}
          />
        ))}
      </ul>
      {children}
    </section>
  );
}

/**
 * A ref callback with a fixed identity, so React calls it when the list appears and with null when
 * it goes, not on each render. It therefore does not disturb the user's own scrolling.
 */
function showTabStop(list: HTMLElement | null): void {
  const stop = list?.querySelector("[tabindex='0']")?.getBoundingClientRect();
  if (!list || !stop) return;
  const { top, bottom, height } = list.getBoundingClientRect();
  // A new list starts at its top, so the row can only be hidden below. With the list from 100 to
  // 500 and the row at 900, scrollTop becomes 900 - 100 - 200 = 600, which puts the row halfway
  // down.
  if (stop.bottom > bottom) list.scrollTop = stop.top - top - height / 2;
}

function moveInColumn(event: KeyboardEvent<HTMLElement>): void {
  // The arrows stay in the column where the focus is, going from check box to check box or from
  // name to name.
  stepByArrows(event, event.target instanceof HTMLInputElement ? "input" : "button", event.currentTarget);
}

interface FileRowProps extends Pick<FileListProps, "onStage"> {
  readonly path: string;
  readonly status: FileStatus;
  readonly staged: StagedState | null;
  readonly tabStop: boolean;
  readonly onFocus: (path: string) => void;
  readonly onOpen: (path: string) => void;
}

/**
 * Focus bubbles in React, so the handler on the row hears of its check box and its button alike. A
 * partly staged file shows as mixed, and a press stages the rest; only a fully staged one is
 * unstaged.
 */
const FileRow = memo(function FileRow({ path, status, staged, tabStop, onFocus, onOpen, onStage }: FileRowProps) {
  const t = useT();
  // Shared by the check box and the button, so Tab reaches both in the one row.
  const tabIndex = tabStop ? 0 : -1;
  // The name shows the last two parts of the path, "panel/a.ts" for "src/panel/a.ts", and the tip
  // has it whole. For rows other than the tab stop, undefined leaves the keyboard attribute out
  // altogether.
  return (
    <li className="changes-row" onFocus={() => onFocus(path)}>
      {onStage && (
        <Checkbox
          aria-label={t(staged === "all" ? "changes.unstageFile" : "changes.stageFile", { file: path })}
          tabIndex={tabIndex}
          checked={staged === "partly" ? "mixed" : staged === "all"}
          onValue={() => onStage(path, staged !== "all")}
        />
      )}
      <button
        type="button"
        className="mono small gap cut path"
        tabIndex={tabIndex}
        data-pane-keyboard={tabStop || undefined}
        data-tip={path}
        onClick={() => onOpen(path)}
      >
        <bdi>{path.split("/").slice(-2).join("/")}</bdi>
      </button>
      <StatusLetter status={status} />
    </li>
  );
});
