// A file tab's comparison: one file against git, across one turn, or across all the session's turns.
import { ArrowLeft, List, Pen } from "lucide-react";
import { memo, useCallback, useEffect, useEffectEvent, useMemo, useState } from "react";
import {
  type ChangeScope,
  type ComparisonView,
  type FileDiff,
  type Hunk,
  inWorkingTree,
} from "../../../shared/changes";
import type { ComparisonSource, ComparisonTarget, ReviewComment } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import type { TurnFile } from "../../../shared/transcript";
import { openChanges, setRetriesAll } from "../../git/changes-view";
import { scopeName } from "../../git/git-text";
import { fileTarget, operationAtRisk, RevertDialog, type RevertTarget, revertDeletes } from "../../git/RevertDialog";
import { SendComments } from "../../git/SendComments";
import { findTurn, turnEdits } from "../../git/turn-edits";
import { useGitWork } from "../../git/use-git-work";
import { useT } from "../../i18n";
import { requestPane } from "../../pane-keyboard";
import { request } from "../../request";
import { useWithinReach } from "../../servers/remote-place";
import { Badge, Button, Empty, Menu, type MenuEntry, Note, useAnchor, useLoaded, useReport } from "../../ui";
import { ChangesDiff, type HunkAction, type LineComment } from "../ChangesDiff";
import { PaneBar, PaneFoot } from "../PaneBar";
import type { PaneProps } from "../panes";
import "./FileComparison.css";

/** What the diff is told of a comparison that does not come from git: it allows no action. */
const READ_ONLY_SCOPE: ChangeScope = { kind: "branch" };

/**
 * Two paths are in play: the tab's own finds the comparison to load, and the compared one goes
 * with git requests, comments and the editor.
 */
interface Tab {
  /** The tab's own path; the compared one is in `comparison`. */
  readonly path: string;
  readonly comparison: ComparisonTarget;
  /** Rises when the file or its git status may have changed. */
  readonly version: number;
  readonly onEdit: () => void;
}

export function FileComparison({
  sessionId,
  snapshot,
  workspace,
  path,
  comparison,
  version,
  onEdit,
}: Omit<PaneProps, "summary" | "host"> & Tab) {
  // The turn's files are looked up for a turn only. They are undefined for other sources, and also
  // when the turn is not found among the items.
  const { source } = comparison;
  const withinReach = useWithinReach(workspace?.remote ?? null);
  return (
    <Comparison
      {...{ sessionId, path, comparison, version, onEdit }}
      comments={snapshot.comments}
      turnFiles={source.kind === "turn" ? findTurn(turnEdits(snapshot.items), source.turnId)?.files : undefined}
      remote={Boolean(workspace?.remote)}
      withinReach={withinReach}
    />
  );
}

interface ComparisonProps extends Tab {
  readonly sessionId: string;
  /**
   * All of the session's comments, also those on other files; the comparison picks out its own.
   */
  readonly comments: readonly ReviewComment[];
  readonly turnFiles: readonly TurnFile[] | undefined;
  readonly remote: boolean;
  readonly withinReach: boolean;
}

const Comparison = memo(function Comparison(props: ComparisonProps) {
  const t = useT();
  const report = useReport();
  const { sessionId, comparison, comments } = props;
  const { path, source } = comparison;
  // Turns and the whole session have no git scope, yet the diff needs one, so they borrow the
  // read-only one.
  const scope = source.kind === "git" ? source.scope : READ_ONLY_SCOPE;
  // Git work is switched on only for a git comparison whose workspace can be reached.
  const { version, reload, busy, act } = useGitWork(source.kind === "git" && props.withinReach);
  // The tab's counter rises with the disk and the other with git work. Adding them lets a rise of
  // either one read the comparison again.
  const { value: view, error } = useComparison(sessionId, props.path, props.version + version);
  // The open question about reverting, or null when there is none. A null hunk inside it means the
  // whole file.
  const [asked, setAsked] = useState<{ readonly target: RevertTarget; readonly hunk: string | null } | null>(null);
  // The type guard narrows to line comments, and the memo keeps the same array for the diff until
  // the comments or the path change.
  const own = useMemo(
    () => comments.filter((comment): comment is LineComment => comment.kind === "diff" && comment.path === path),
    [comments, path],
  );
  // Looks at every comment of the session, so the foot with the send button also shows here when
  // what is unsent belongs to another file.
  const unsent = comments.some(({ sent }) => !sent);

  // Reverting first asks through the dialog, and the request leaves only when it is confirmed; the
  // other hunk actions run at once.
  function onHunk({ file }: ComparisonView, action: HunkAction, { id: hunk }: Hunk): void {
    if (action !== "revert") {
      setRetriesAll(sessionId, false);
      // The action's name is part of the request's name, so each action a hunk offers besides
      // revert needs a git request called the same.
      act(() => request(`git.${action}`, { sessionId, path, hunk }));
      return;
    }
    // A new file is one hunk, and the question has to say that the file goes.
    setAsked({ target: revertDeletes(file) ? fileTarget(file) : { kind: "hunk", path }, hunk });
  }

  return (
    <>
      <Head {...props} view={view} />
      <PaneBar className="file-comparison-bar">
        <Basis {...props} basis={basisOf(source, view, t)} />
        <Badge>{t("files.readOnly")}</Badge>
        <span className="file-comparison-actions">
          {view && canRevert(view, scope) && (
            <Button
              variant="quiet"
              disabled={busy}
              onClick={() => setAsked({ target: fileTarget(view.file), hunk: null })}
            >
              {t("changes.revertFile")}
            </Button>
          )}
          <Button
            variant="quiet"
            icon={source.kind === "git" ? <ArrowLeft /> : <List />}
            onClick={() => showList(sessionId, source).catch(report)}
          >
            {t("changes.files")}
          </Button>
        </span>
      </PaneBar>
      {view ? (
        <ChangesDiff
          {...{ sessionId, scope, busy }}
          compared={JSON.stringify(source)}
          file={view.file}
          diff={view.diff}
          comments={own}
          onHunk={(action, hunk) => onHunk(view, action, hunk)}
        />
      ) : (
        <Unread error={error} onReload={reload} />
      )}
      {(unsent || source.kind === "git") && (
        <PaneFoot>
          <SendComments sessionId={sessionId} unsent={unsent} />
        </PaneFoot>
      )}
      {asked && (
        <RevertDialog
          target={asked.target}
          operation={operationAtRisk(view?.operation ?? null, scope)}
          onClose={() => setAsked(null)}
          onRevert={() => act(() => request("git.revert", { sessionId, scope, path, hunk: asked.hunk }))}
        />
      )}
    </>
  );
});

/** Reads again whenever `version` rises; the last answer stays meanwhile. */
function useComparison(sessionId: string, path: string, version: number) {
  // The callback is rebuilt only for another session or path. The version is left out of it on
  // purpose, as it asks for a reload of the same thing.
  const loaded = useLoaded(useCallback(() => request("files.comparison", { sessionId, path }), [sessionId, path]));
  // State keeps the version of the first render, although later renders pass newer ones. Mounting
  // with version 3 loads once, and 4 then reloads.
  const [first] = useState(version);
  // As an effect event it stays out of the dependencies, so a new reload function does not by
  // itself cause another read.
  const reload = useEffectEvent(loaded.reload);
  useEffect(() => {
    // Without this check the effect would read a second time right after mounting.
    if (version !== first) reload();
  }, [version, first]);
  return loaded;
}

/**
 * Needs a scope in the working tree that is not the staged one, a diff that has something in it,
 * and a file without conflicts. This covers the whole file; hunks are offered by the diff itself.
 */
function canRevert({ file, diff }: ComparisonView, scope: ChangeScope): boolean {
  return inWorkingTree(scope) && scope.kind !== "staged" && diff.kind !== "none" && file.status !== "conflicted";
}

function basisOf(source: ComparisonSource, view: ComparisonView | undefined, t: Translate): string {
  // The default branch is known only once the comparison has loaded, so until then the name is
  // made with null.
  if (source.kind === "git") return scopeName(source.scope, view?.defaultBranch ?? null, t);
  return t(source.kind === "turn" ? "changes.thisTurn" : "changes.sessionEdits");
}

/**
 * Leads back to the list this comparison belongs to: the same turn, the same git scope, or, for
 * the whole session, the changes pane without a scope being given.
 */
function showList(sessionId: string, source: ComparisonSource): Promise<unknown> {
  // The turn's id goes along, because the scope's kind alone does not say which turn is meant.
  if (source.kind === "turn") return openChanges(sessionId, { scope: { kind: "last-turn" }, turnId: source.turnId });
  return openChanges(sessionId, source.kind === "git" ? { scope: source.scope } : {});
}

/**
 * Where the editor should open. It is null for a diff that is not text or has no changed line.
 */
function firstChangedLine(diff: FileDiff): number | null {
  if (diff.kind !== "text") return null;
  const line = diff.hunks.flatMap(({ lines }) => lines).find(({ kind }) => kind !== "ctx");
  return line?.new ?? line?.old ?? null;
}

function Head({
  sessionId,
  comparison,
  view,
  remote,
  onEdit,
}: ComparisonProps & { readonly view: ComparisonView | undefined }) {
  const t = useT();
  const report = useReport();
  const { path, source, canOpenCurrent } = comparison;
  // Only git tells that a file is deleted. Until the comparison has loaded this is false, so the
  // button for the current file may show at first and then go.
  const gone = source.kind === "git" && view?.file.status === "deleted";
  // Takes the diff as an argument, since it can only be called once there is a view to take the
  // line from.
  const openInEditor = (diff: FileDiff) =>
    requestPane("files.openInEditor", { sessionId, path, line: firstChangedLine(diff), root: "repository" }).catch(
      report,
    );
  return (
    <PaneBar>
      <code className="gap cut path" data-tip={path}>
        <bdi>{path}</bdi>
      </code>
      {canOpenCurrent && !gone && (
        <Button variant="quiet" icon={<Pen />} onClick={onEdit}>
          {t("changes.currentFile")}
        </Button>
      )}
      {source.kind === "git" && !remote && view && !gone && (
        <Button onClick={() => openInEditor(view.diff)}>{t("files.openInEditor")}</Button>
      )}
    </PaneBar>
  );
}

/** For a turn of several files it is also the way to the others. */
function Basis({ sessionId, comparison, turnFiles = [], basis }: ComparisonProps & { readonly basis: string }) {
  const t = useT();
  const report = useReport();
  const menu = useAnchor();
  // One file, or none known, leaves nothing to switch to, so a plain badge is enough.
  if (turnFiles.length < 2) return <Badge>{basis}</Badge>;
  const entries = turnFiles.map(
    ({ path }): MenuEntry => ({
      kind: "item",
      label: path,
      selected: path === comparison.path,
      // The source is passed on unchanged, so the next file is compared across the same turn.
      onSelect: () => requestPane("files.openComparison", { sessionId, path, source: comparison.source }).catch(report),
    }),
  );
  // Counted from 1, so the second of three files reads 2/3. A path that is not in the list gives
  // 0, because findIndex answers -1.
  const position = turnFiles.findIndex(({ path }) => path === comparison.path) + 1;
  return (
    <>
      <Button menu className="num" aria-expanded={menu.anchor !== null} onClick={menu.open}>
        {`${basis} · ${position}/${turnFiles.length}`}
      </Button>
      {menu.anchor && <Menu anchor={menu.anchor} label={t("changes.files")} entries={entries} onClose={menu.close} />}
    </>
  );
}

/**
 * Stands in for the diff while there is no view. No error means that the answer is still to come;
 * with an error, reloading is offered.
 */
function Unread({ error, onReload }: { error: string | null; onReload: () => void }) {
  const t = useT();
  return (
    <div className="file-comparison-unread">
      {error === null ? (
        <Empty>{t("changes.loadingComparison")}</Empty>
      ) : (
        <Note kind="err" actions={<Button onClick={onReload}>{t("files.reloadFile")}</Button>}>
          {error}
        </Note>
      )}
    </div>
  );
}
