// The Changes pane: what changed in the session's folder, by git or, without a repository, by the agent's turns.
import { memo, type RefObject, useEffect, useMemo, useRef, useState } from "react";
import type { ChangeScope } from "../../../shared/changes";
import type { TurnFilesItem } from "../../../shared/transcript";
import { unreachable } from "../../../shared/unreachable";
import { updateChangesView, useChangesView } from "../../git/changes-view";
import { failureText } from "../../git/git-text";
import { SendComments } from "../../git/SendComments";
import { findTurn, turnEdits } from "../../git/turn-edits";
import { type GitWork, useGitWork } from "../../git/use-git-work";
import { useT } from "../../i18n";
import { leavesKeyboard } from "../../pane-keyboard";
import { request } from "../../request";
import { useWithinReach } from "../../servers/remote-place";
import { Badge, Beside, Button, Empty, LinkButton, Note, useReport } from "../../ui";
import { PaneBar, PaneFoot } from "../PaneBar";
import type { PaneProps } from "../panes";
import { FileList } from "./FileList";
import { countOf, type LastRead, type Listing, listingOf } from "./listing";
import { RepositoryView, type SessionFacts } from "./RepositoryView";
import "./Changes.css";

const GIT_DOWNLOAD = "https://git-scm.com/downloads";

/** Hands on only what the pane shows of the snapshot, so that a streaming reply does not redraw the list. */
export function ChangesPane({ sessionId, snapshot, workspace }: PaneProps) {
  // The chosen turn is kept in the session's view, outside this component, so it outlives the
  // remount that the key causes when the session changes.
  const { turnId } = useChangesView(sessionId);
  const withinReach = useWithinReach(workspace?.remote ?? null);
  // Worked out anew for each snapshot. What goes on to Changes is strings, numbers and booleans,
  // besides the turn, which memo compares by identity.
  const edits = turnEdits(snapshot.items);
  // Part of changeKey, so undoing a turn leads to a new read. With 5 edits in 2 turns, one of them
  // undone, and the agent running, the key is "7 1 true". Once every turn is undone, turnChanged
  // is false.
  const undone = edits.turns.filter((turn) => turn.undone).length;
  return (
    <Changes
      key={sessionId}
      sessionId={sessionId}
      changeKey={`${edits.edits + edits.turns.length} ${undone} ${snapshot.running}`}
      // A move in the tree may have left the chosen turn behind.
      turn={findTurn(edits, turnId) ?? findTurn(edits, null)}
      turnChanged={undone < edits.turns.length}
      withinReach={withinReach}
      running={snapshot.running}
      unsent={snapshot.comments.filter(({ sent }) => !sent).length}
      remote={Boolean(workspace?.remote)}
    />
  );
}

interface ChangesProps extends SessionFacts {
  /** Differs whenever the agent may have changed files. */
  readonly changeKey: string;
  /**
   * Undefined when the session has no turn to show.
   */
  readonly turn: TurnFilesItem | undefined;
  readonly withinReach: boolean;
}

/**
 * Reads the state of the folder, makes the listing from the last answer, and picks a view by the
 * kind of that answer. The view changes only when an answer arrives, so a read under way does not
 * blank the pane.
 */
const Changes = memo(function Changes({ changeKey, turn, withinReach, ...session }: ChangesProps) {
  const t = useT();
  const { sessionId } = session;
  const { scope } = useChangesView(sessionId);
  const work = useGitWork(withinReach);
  // A ref, so noting how long a read took draws nothing again. useRead fills it and RepositoryView
  // gets it.
  const readMs = useRef(0);
  // A new changeKey, from the agent's side, or a new work.version, from git work in the pane,
  // starts another read.
  const { last, current } = useRead(sessionId, scope, `${changeKey} ${work.version}`, readMs);
  // Stands before the early return because hooks must run in the same order on each render, so
  // listingOf also has to accept a null last. It gets the scope chosen now as well as the one that
  // last was read with, and these differ until the new answer is in.
  const listing = useMemo(() => listingOf(scope, turn, last), [scope, turn, last]);
  if (!last) return <Empty className="changes-first">{t("changes.loading")}</Empty>;
  const { read } = last;
  // Each kind has its case, which leaves read with the type never at the default.
  switch (read.kind) {
    case "no-git":
    case "not-repo":
      // Git's own refusal goes before the advice to get git or to make a repository.
      if (read.refusal) return <Refusal text={read.refusal} />;
      return <NoRepository sessionId={sessionId} kind={read.kind} work={work} />;
    case "folder-gone":
      return <Note className="changes-note changes-top">{t("recovery.folderGone", { folder: read.folder })}</Note>;
    case "turns":
      return <TurnsView listing={listing} refusal={read.refusal} {...session} />;
    // The repository counts as current only when the latest trigger has been answered and no git
    // work is busy.
    case "repo":
      return (
        <RepositoryView
          repo={read.repo}
          current={current && !work.busy}
          listing={listing}
          work={work}
          readMs={readMs}
          {...session}
        />
      );
    default:
      return unreachable(read);
  }
});

interface PaneRead {
  /** Stays while the next answer is on its way, and when that fails. */
  readonly last: LastRead | null;
  /** No answer is on its way. */
  readonly current: boolean;
}

/**
 * Sends one read for each change of session, scope or trigger, and keeps the last good answer
 * while the next is awaited.
 */
function useRead(sessionId: string, scope: ChangeScope, trigger: string, readMs: RefObject<number>): PaneRead {
  const report = useReport();
  const [last, setLast] = useState<LastRead | null>(null);
  // The trigger that was answered last, whether well or badly. Comparing it with the present one
  // tells in the same render that an answer is out of date, without a loading flag that an effect
  // would set too late.
  const [answered, setAnswered] = useState("");
  useEffect(() => {
    let wanted = true;
    const asked = performance.now();
    request("git.read", { sessionId, scope }).then(
      (read) => {
        // Noted before the check below, so a read that has been overtaken still counts as a
        // measurement.
        readMs.current = performance.now() - asked;
        if (!wanted) return;
        // The scope is kept with the answer, since the user may choose another before the next one
        // arrives.
        setLast({ read, scope });
        setAnswered(trigger);
        updateChangesView(sessionId, (view) => ({ ...view, count: countOf(read) }));
      },
      (failure: unknown) => {
        if (!wanted) return;
        // A failure counts as an answer too. Otherwise current would stay false until something
        // else changed.
        setAnswered(trigger);
        report(failure);
      },
    );
    // Runs before the next read and on unmount. A slow answer to an older question then cannot
    // replace a newer one.
    return () => {
      wanted = false;
    };
  }, [sessionId, scope, trigger, readMs, report]);
  return { last, current: answered === trigger };
}

function NoRepository({ sessionId, kind, work }: { sessionId: string; kind: "no-git" | "not-repo"; work: GitWork }) {
  const t = useT();
  // Borrows the words for a commit that failed for the same reason. The button below goes through
  // work.act, on the same GitWork whose version is part of the read trigger in Changes.
  const { title, detail } = failureText("commit", { kind }, t);
  return (
    <Note className="changes-note changes-top">
      <b>{title}</b>
      {t("common.gap")}
      {detail}
      <Beside>
        {kind === "no-git" ? (
          <LinkButton href={GIT_DOWNLOAD}>{t("git.getGit")}</LinkButton>
        ) : (
          <Button ref={leavesKeyboard} onClick={() => work.act(() => request("git.init", { sessionId }))}>
            {t("git.init")}
          </Button>
        )}
      </Beside>
    </Note>
  );
}

/**
 * Stands alone in place of the pane, or above the list in TurnsView. The pre element keeps the
 * line breaks of git's text.
 */
function Refusal({ text }: { text: string }) {
  const t = useT();
  return (
    <Note kind="warn" className="changes-note changes-top">
      <b>{t("git.refused")}</b>
      <pre className="changes-refusal">{text}</pre>
    </Note>
  );
}

interface TurnsViewProps extends SessionFacts {
  readonly listing: Listing;
  readonly refusal: string | undefined;
}

/**
 * Gives FileList no onStage, so the rows have no check boxes: without a repository there is
 * nothing to stage. The empty text waits until the listing is no longer waiting, so it does not
 * claim too early that nothing changed.
 */
function TurnsView({ sessionId, listing, refusal, unsent }: TurnsViewProps) {
  const t = useT();
  return (
    <>
      <PaneBar>
        <Badge tone="accent">{t(listing.source.kind === "turn" ? "changes.thisTurn" : "changes.sessionEdits")}</Badge>
      </PaneBar>
      {refusal && <Refusal text={refusal} />}
      <FileList sessionId={sessionId} listing={listing}>
        {listing.files.length === 0 && !listing.waiting && <Empty>{t("changes.turnsEmpty")}</Empty>}
      </FileList>
      <PaneFoot>
        <SendComments sessionId={sessionId} unsent={unsent > 0} />
      </PaneFoot>
    </>
  );
}
