// The pane over a git repository: scope, files, notes, and the way to a commit and a push.
import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import type { RepoState } from "../../../shared/changes";
import { joinSentences, type Translate } from "../../../shared/strings";
import { setRetriesAll, updateChangesView, useChangesView } from "../../git/changes-view";
import { conflictsText, emptyText, fileCountText, type GitNote, OPERATION_TEXTS, pushNote } from "../../git/git-text";
import { PullRequestCard } from "../../git/PullRequestCard";
import { refreshPullRequest } from "../../git/pull-request";
import { fileTarget, operationAtRisk, RevertDialog, type RevertTarget, revertDeletes } from "../../git/RevertDialog";
import { SendComments } from "../../git/SendComments";
import type { GitWork } from "../../git/use-git-work";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Button, Empty, Note, useAction, useReport } from "../../ui";
import { PaneBar, PaneFoot } from "../PaneBar";
import { CommitDialog } from "./CommitDialog";
import { FileList } from "./FileList";
import { GitIdentityDialog } from "./GitIdentityDialog";
import { GitNotes } from "./GitNotes";
import { GitRemoteDialog } from "./GitRemoteDialog";
import type { Listing } from "./listing";
import { ScopeChip } from "./ScopeChip";
import { useDiskChanges } from "./use-disk-changes";

export interface SessionFacts {
  readonly sessionId: string;
  /** Whether the changes of some turn still stand. */
  readonly turnChanged: boolean;
  readonly running: boolean;
  /** The review comments that the agent has not got yet. */
  readonly unsent: number;
  /**
   * Hides the pull request card here and the last turn in the scope menu.
   */
  readonly remote: boolean;
}

interface RepositoryViewProps extends SessionFacts {
  readonly repo: RepoState;
  /** Nothing has touched the repository since `repo` was read, as far as the pane knows. */
  readonly current: boolean;
  /**
   * What the scope lists at the moment; its `working` flag decides whether boxes and bulk actions
   * are offered.
   */
  readonly listing: Listing;
  /**
   * Shared with the whole pane: `act` runs a git action, `busy` disables the buttons meanwhile,
   * `reload` reads the repository again.
   */
  readonly work: GitWork;
  /** How long the last read took. */
  readonly readMs: RefObject<number>;
}

type ChangesOverlay =
  | { readonly kind: "none" | "identity" | "remote" }
  | { readonly kind: "revert"; readonly target: RevertTarget; readonly revert: () => Promise<unknown> }
  /** `selected`: whether files were staged at its start; null until a read that is up to date has told it. */
  | { readonly kind: "commit"; readonly selected: boolean | null };

/**
 * Holds the one overlay that can be open and the push in progress, and hands both down. Children
 * ask for a dialog through callbacks, and results come back as notes in the session's shared view,
 * where GitNotes picks them up.
 */
export function RepositoryView(props: RepositoryViewProps) {
  const { sessionId, repo, current, listing, work, readMs, running, remote } = props;
  const { act, busy, reload } = work;
  useDiskChanges(sessionId, readMs, reload);
  const { commitAsked, scope } = useChangesView(sessionId);
  const [overlay, setOverlay] = useState<ChangesOverlay>({ kind: "none" });
  // Kept apart from `busy`, which other actions set too: this one alone turns the push button's
  // label into the one for a running push.
  const [pushing, setPushing] = useState(false);
  const close = () => setOverlay({ kind: "none" });

  useEffect(() => {
    if (!commitAsked) return;
    // The request is used up before the dialog opens. If the flag stayed set, asking again would
    // change nothing and open nothing, and mounting the pane anew would open the dialog unasked.
    updateChangesView(sessionId, (view) => ({ ...view, commitAsked: false }));
    setOverlay({ kind: "commit", selected: null });
  }, [sessionId, commitAsked]);

  const { onStage, staging } = useStaging(sessionId, reload);
  // True from the opening of the commit dialog until it has been told whether files are staged.
  const awaitsRead = overlay.kind === "commit" && overlay.selected === null;
  const selected = repo.counts.staged > 0;
  useEffect(() => {
    // Counts from an outdated read, or from before waiting boxes reached git, would give the wrong
    // answer, so this holds out for both. With 2 files staged the dialog gets true, with 0 false.
    // From then on `selected` is no longer null, so later changes to the counts leave the choice
    // alone until the dialog is opened again.
    if (awaitsRead && current && !staging) setOverlay({ kind: "commit", selected });
  }, [awaitsRead, current, staging, selected]);

  // Also runs right after a remote has been added, which is why it closes the overlay first.
  function push(): void {
    close();
    act(async () => {
      setPushing(true);
      // The flag is reset even if the request itself is rejected. In that case the two lines after
      // it are skipped and the earlier notes stay.
      const outcome = await request("git.push", { sessionId }).finally(() => setPushing(false));
      // The outcome replaces all earlier notes, so an old failure does not linger beside a push
      // that went through.
      updateChangesView(sessionId, (view) => ({ ...view, notes: [pushNote(outcome)] }));
      refreshPullRequest(sessionId);
    });
  }

  // Common end of the commit and identity dialogs. Saving an identity passes an empty list, which
  // clears the failure that asked for it.
  function finish(notes: readonly GitNote[]): void {
    close();
    updateChangesView(sessionId, (view) => ({ ...view, notes }));
    reload();
  }

  return (
    <>
      <Bar {...props} onOverlay={setOverlay} />
      {!remote && (
        // Each branch has its own pull request.
        <PullRequestCard key={repo.branch} className="changes-pull-request" sessionId={sessionId} running={running} />
      )}
      <Conflicts repo={repo} />
      {repo.filtersOff && <FiltersOff />}
      <FileList
        sessionId={sessionId}
        listing={listing}
        busy={busy || staging}
        onStage={listing.working ? onStage : undefined}
      >
        <Remarks {...props} />
      </FileList>
      <GitNotes
        sessionId={sessionId}
        onIdentity={() => setOverlay({ kind: "identity" })}
        onRemote={() => setOverlay({ kind: "remote" })}
      />
      <Foot
        {...props}
        pushing={pushing}
        onPush={push}
        onCommit={() => setOverlay({ kind: "commit", selected: null })}
      />
      {overlay.kind === "revert" && (
        <RevertDialog
          target={overlay.target}
          operation={operationAtRisk(repo.operation, scope)}
          onClose={close}
          onRevert={() => act(overlay.revert)}
        />
      )}
      {overlay.kind === "commit" && (
        <CommitDialog sessionId={sessionId} repo={repo} selected={overlay.selected} onClose={close} onDone={finish} />
      )}
      {overlay.kind === "identity" && (
        <GitIdentityDialog sessionId={sessionId} onClose={close} onSaved={() => finish([])} />
      )}
      {overlay.kind === "remote" && <GitRemoteDialog sessionId={sessionId} onClose={close} onAdded={push} />}
    </>
  );
}

/**
 * Boxes are checked one after another, faster than git and the next read are, and during a long push. None of them may be
 * forgotten.
 */
function useStaging(sessionId: string, reload: () => void) {
  const report = useReport();
  const { run, busy: staging } = useAction();
  // The wanted state for each path, not a list of clicks: checking and then unchecking a box
  // before its turn leaves one entry, and only the unstage is sent. A ref, because the loop has to
  // see clicks made while it runs.
  const waiting = useRef(new Map<string, boolean>());
  const stageWaiting = useCallback(() => {
    // The effect below calls this after each run. Without the check, an empty run would end,
    // trigger the effect and start the next one for ever.
    if (waiting.current.size === 0) return;
    run(async () => {
      for (const [path, stage] of waiting.current) {
        // Removed before the request, not after: a click on the same path during the await then
        // puts a new entry in, and the loop reaches it because iterating a Map also visits entries
        // added on the way. Deleting afterwards would throw that click away.
        waiting.current.delete(path);
        // Each failure is reported on its own, so one path that git refuses does not hold up those
        // behind it.
        await request(stage ? "git.stage" : "git.unstage", { sessionId, path, hunk: null }).catch(report);
      }
      // One read after the whole batch rather than one for each box.
      reload();
    });
  }, [sessionId, run, reload, report]);
  useEffect(() => {
    // Starts whatever is still waiting once a run has ended, such as a click that came after the
    // loop's last look at the map.
    if (!staging) stageWaiting();
  }, [staging, stageWaiting]);
  const onStage = useCallback(
    (path: string, stage: boolean) => {
      setRetriesAll(sessionId, false);
      waiting.current.set(path, stage);
      stageWaiting();
    },
    [sessionId, stageWaiting],
  );
  return { onStage, staging };
}

function Bar({
  sessionId,
  repo,
  listing,
  work: { act, busy },
  remote,
  onOverlay,
}: RepositoryViewProps & { readonly onOverlay: (overlay: ChangesOverlay) => void }) {
  const t = useT();
  const { scope } = useChangesView(sessionId);
  const { files, more, working } = listing;
  // Adds up the listed files only, while the count beside it includes those beyond the list: 100
  // listed and 20 more show as 120 files with the sums of 100.
  const sum = (figure: "additions" | "deletions") => files.reduce((total, file) => total + file[figure], 0);
  // Files beyond the list might not be staged, so a cut list never counts as fully staged and the
  // button stays usable.
  const allStaged = more === 0 && files.every(({ staged }) => staged === "all");
  // The paths on display, so that the request names the files the user saw. A cut list cannot name
  // them all and sends null instead.
  const paths = more > 0 ? null : files.map(({ path }) => path);
  const revert = () => request("git.revertAll", { sessionId, scope, paths });
  // The staged scope offers only the way back out of the index; the other working scopes offer
  // staging and reverting. Reverting goes through an overlay, so it runs only after the dialog
  // confirms it.
  const actions =
    scope.kind === "staged" ? (
      <Button variant="quiet" disabled={busy} onClick={() => act(() => request("git.unstageAll", { sessionId }))}>
        {t("changes.unstageAll")}
      </Button>
    ) : (
      <>
        <Button
          variant="quiet"
          disabled={busy || allStaged}
          onClick={() => act(() => request("git.stageAll", { sessionId, scope }))}
        >
          {t("changes.stageAll")}
        </Button>
        <Button
          variant="quiet"
          disabled={busy}
          onClick={() => onOverlay({ kind: "revert", target: allTarget(listing), revert })}
        >
          {t("changes.revertAll")}
        </Button>
      </>
    );
  return (
    <PaneBar className="changes-bar">
      <ScopeChip sessionId={sessionId} repo={repo} remote={remote} />
      {files.length > 0 && (
        <span className="changes-sum dim num cut">
          {fileCountText(files.length + more, t)} · <span className="ok">+{sum("additions")}</span>{" "}
          <span className="err">−{sum("deletions")}</span>
        </span>
      )}
      {working && files.length > 0 && <span className="changes-actions">{actions}</span>}
    </PaneBar>
  );
}

/**
 * Describes what a bulk revert will hit. Files beyond the list cannot be inspected, so `deletes`
 * is then assumed: 3 listed and 2 more give a count of 5 with `deletes` true. With a full list it
 * is true only if a listed file would be deleted.
 */
function allTarget({ files, more }: Listing): RevertTarget {
  const [only] = files;
  // A single listed file gets the wording of a revert of that file instead of one about all.
  if (only && files.length === 1) return fileTarget(only);
  return {
    kind: "all",
    count: files.length + more,
    deletes: more > 0 || files.some(revertDeletes),
  };
}

function Conflicts({ repo: { operation, counts } }: { repo: RepoState }) {
  const t = useT();
  // Either is enough for the note: an operation may have no conflicts left, and conflicts can
  // exist with no operation under way. The closing sentence says how to finish only once the
  // conflict count is 0.
  if (operation === null && counts.conflicted === 0) return null;
  // The others may have further commits to go through, which a commit does not start.
  const toFinish =
    operation === "merge" || operation === null ? t("git.commitToFinish") : t("git.continueToFinish", { operation });
  return (
    <Note kind="warn" className="changes-note changes-top">
      <b>
        {joinSentences([
          operation && t(OPERATION_TEXTS[operation]),
          counts.conflicted > 0 && conflictsText(counts.conflicted, t),
        ])}
      </b>
      {t("common.gap")}
      {counts.conflicted > 0 ? t("git.conflictsDetail") : toFinish}
    </Note>
  );
}

function FiltersOff() {
  const t = useT();
  return (
    <Note kind="warn" className="changes-note changes-top">
      {t("git.filtersOff")}
    </Note>
  );
}

function Remarks({ sessionId, repo, listing: { files, more, waiting, working }, turnChanged }: RepositoryViewProps) {
  const t = useT();
  const { scope } = useChangesView(sessionId);
  // Has to come before the test for an empty list, since `files` is empty too until the read
  // answers, and the pane would claim that nothing has changed.
  if (waiting) return <Empty>{t("changes.loading")}</Empty>;
  if (files.length === 0) return <Empty>{emptyText(scope, repo, turnChanged, t)}</Empty>;
  return (
    <>
      {more > 0 && <Empty>{t(more === 1 ? "changes.moreOne" : "changes.more", { count: more })}</Empty>}
      <Empty>{t(working ? "changes.hint" : "changes.hintCommitted")}</Empty>
    </>
  );
}

interface FootProps extends RepositoryViewProps {
  readonly pushing: boolean;
  readonly onPush: () => void;
  readonly onCommit: () => void;
}

function Foot({ sessionId, repo, unsent, work, pushing, onPush, onCommit }: FootProps) {
  const t = useT();
  // Conflicts block a commit. So does a tree with nothing staged or unstaged, except during a
  // merge, which may need its commit even when no file differs. With 0 staged and 3 unstaged the
  // button works.
  const { staged, unstaged, conflicted } = repo.counts;
  // Parts with a count of 0 become false and are filtered out, so the separator only ever stands
  // between two real parts.
  const summary = [
    unsent > 0 && t(unsent === 1 ? "review.unsentOne" : "review.unsent", { count: unsent }),
    staged > 0 && t(staged === 1 ? "changes.stagedOne" : "changes.stagedCount", { count: staged }),
  ].filter(Boolean);
  // While a push runs, the button keeps its place even if a read in the meantime makes `pushLabel`
  // return null.
  const push = pushing ? t("commit.pushing") : pushLabel(repo, t);
  return (
    <PaneFoot>
      {summary.length > 0 && <p className="changes-summary">{summary.join(" · ")}</p>}
      <SendComments sessionId={sessionId} unsent={unsent > 0} />
      <span className="changes-actions changes-ends">
        {push !== null && (
          <Button busy={pushing} disabled={work.busy} onClick={onPush}>
            {push}
          </Button>
        )}
        <Button
          variant="strong"
          disabled={conflicted > 0 || (staged + unstaged === 0 && repo.operation !== "merge")}
          onClick={onCommit}
        >
          {t("changes.commitButton")}
        </Button>
      </span>
    </PaneFoot>
  );
}

/** Null where there is nothing to push, or nowhere to push it. */
function pushLabel({ branch, head, pushTo, ahead }: RepoState, t: Translate): string | null {
  if (branch === null || head === null || pushTo === null || ahead === 0) return null;
  // Without a count the push is still offered, only with no number; an `ahead` of 0 is what hides
  // the button.
  if (ahead === null) return t("changes.push");
  return t(ahead === 1 ? "changes.pushOne" : "changes.pushCount", { count: ahead });
}
