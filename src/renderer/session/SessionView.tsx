// The page of one session: its title bar over the conversation, with the side panel beside it.
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { FileTarget } from "../../shared/files";
import { itemById, missingEnd, NO_MESSAGE, type SessionSnapshot, type WrittenMessage } from "../../shared/session";
import type { SessionSummary, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { focusMessageBox, leaveDraft, mention } from "../composer/drafts";
import { FileLinks } from "../content/file-links";
import { DecisionArea } from "../decision/DecisionArea";
import { DecisionNews } from "../decision/DecisionNews";
import { GoalDialog } from "../dialogs/GoalDialog";
import { useT } from "../i18n";
import { requestPane, usePaneKeyboard } from "../pane-keyboard";
import { Panel, prepareToWrite } from "../panel/Panel";
import { type PaneHost, type PanelCover, usePaneShortcuts } from "../panel/panes";
import { usePanelBeside } from "../panel/side-column";
import { request } from "../request";
import { useDesktopSettings, useSession } from "../streams";
import { Conversation, type ConversationHandle, type Reader } from "../transcript/Conversation";
import { StepOutputs } from "../transcript/steps";
import { useChord, useReport } from "../ui";
import { Overview, useOverview } from "./Overview";
import { lastReply } from "./run-command";
import { type GoalMode, SessionComposer } from "./SessionComposer";
import { SessionTitle } from "./SessionTitle";
import { SubagentGone, SubagentTitle, SubagentView } from "./SubagentView";
import { TreeTitle, TreeView } from "./Tree";
import "./SessionView.css";

interface SessionViewProps {
  /**
   * Comes from outside the snapshot, so the title bar and the composer can be drawn before the
   * snapshot has arrived.
   */
  readonly summary: SessionSummary;
  readonly workspace: WorkspaceView | undefined;
  /** The subagent that shows in the transcript's place. */
  readonly agentId: string | null;
  /**
   * Wins over agentId when both are given.
   */
  readonly tree: boolean;
}

/**
 * Shows one of three things in the column: the tree, a subagent or the conversation. titleBar and
 * column each make that choice and must test in the same order, or the bar would belong to another
 * view than the one below it.
 */
export function SessionView({ summary, workspace, agentId, tree }: SessionViewProps) {
  const t = useT();
  const sessionId = summary.id;
  const snapshot = useSession(sessionId);
  // Until the settings are there, the transcript is drawn in normal detail.
  const detail = useDesktopSettings()?.transcriptDetail ?? "normal";
  const report = useReport();
  const { host, openLink, openOutput } = useSessionActions(sessionId);
  const readReply = useLastReply(snapshot);
  const cover = useCover(snapshot);
  // True only for a docked panel that does not cover the column. With cover null, the comparison
  // is undefined === false, which gives false.
  usePanelBeside(cover?.on === false);
  // Set from both the overview and the composer, and held here because the dialog is drawn once
  // for the two of them. Null means that no dialog is open.
  const [goalMode, setGoalMode] = useState<GoalMode | null>(null);
  const conversation = useRef<ConversationHandle>(null);
  // Held here and not in Conversation, which unmounts while the tree or a subagent takes its
  // place; folds and bookmark are thus still there on the way back. The initializer runs once, so
  // it stays the same object for as long as this view is mounted.
  const [reader] = useState<Reader>(() => ({ folds: new Map(), bookmark: null }));
  // Does nothing while no conversation is mounted. The empty dependency list keeps the function
  // the same for the composer.
  const follow = useCallback(() => conversation.current?.follow(), []);
  const overview = useOverview();
  const leaveTree = useTreeWays(sessionId);
  usePaneShortcuts(sessionId, report);
  // While there is no snapshot this passes null, which is neither "here" nor "elsewhere".
  usePaneKeyboard(sessionId, snapshot && (snapshot.panel.poppedOut ? "elsewhere" : "here"), report);
  useKeyboardBack(sessionId, cover !== null);
  // Waits for an idle moment after the first mount. The void matters: the call returns a number,
  // and an effect may return only a cleanup function or nothing.
  useEffect(() => void requestIdleCallback(prepareToWrite), []);

  // Undefined both before the snapshot is there and when no item has this id; column tells the two
  // apart. The next line also drops an item that is not an agent.
  const item = snapshot && agentId !== null ? itemById(snapshot.items, agentId) : undefined;
  const agent = item?.kind === "agent" ? item : undefined;
  const title = summary.title ?? t("session.untitled");

  // Called as a plain function, like column below. Used as components, both would be a new type on
  // every render, and React would unmount all that is in them, with its state and focus.
  function titleBar() {
    // Going back from the bar carries no text, unlike leaving the tree by a move to a user
    // message.
    if (tree) return <TreeTitle sessionTitle={title} onBack={() => leaveTree(NO_MESSAGE)} />;
    if (agent) return <SubagentTitle sessionId={sessionId} sessionTitle={title} agent={agent} />;
    return (
      <SessionTitle
        summary={summary}
        remote={workspace?.remote ?? null}
        worktree={snapshot?.statuses.find(({ key }) => key === "worktree")?.text}
        panelShown={snapshot?.panel.shown}
        overview={overview}
        readReply={readReply}
      />
    );
  }

  function column() {
    if (tree) return <TreeView sessionId={sessionId} onLeave={leaveTree} />;
    if (snapshot && agent) {
      // The key gives each subagent a fresh view, so nothing held for one carries over to the
      // next.
      return (
        <>
          <SubagentView key={agent.id} sessionId={sessionId} agent={agent} detail={detail} />
          {/* Else a subagent that waits for its user would seem to work on. A plan stands in the conversation alone. */}
          {snapshot.decisions[0]?.kind !== "plan" && (
            <DecisionArea sessionId={sessionId} decisions={snapshot.decisions} model={null} />
          )}
        </>
      );
    }
    // An id was given but no agent was found for it. The notice that it is gone waits for a
    // snapshot in which missingEnd gives 0; until then the column stays empty, and the
    // conversation does not show in its place.
    if (agentId !== null) return snapshot && missingEnd(snapshot.items) === 0 && <SubagentGone />;
    // The composer is drawn even without a snapshot, the conversation only with one. The test of
    // movedTo also covers the missing snapshot: undefined === null is false, so the overview stays
    // away in that case too.
    return (
      <>
        <div className="session-view-stage">
          {snapshot && (
            <StepOutputs value={openOutput}>
              <Conversation
                ref={conversation}
                sessionId={sessionId}
                items={snapshot.items}
                running={snapshot.running}
                activity={snapshot.runActivity}
                arriving={snapshot.queue.arriving}
                detail={detail}
                reader={reader}
              />
            </StepOutputs>
          )}
          {overview.open && snapshot?.movedTo === null && (
            <Overview
              control={overview}
              snapshot={snapshot}
              summary={summary}
              workspace={workspace}
              host={host}
              onGoal={setGoalMode}
            />
          )}
        </div>
        <SessionComposer
          summary={summary}
          snapshot={snapshot}
          readReply={readReply}
          onSending={follow}
          onGoal={setGoalMode}
        />
      </>
    );
  }

  // The data attributes end in || undefined because React would write false out as the text
  // "false", and a selector that asks only for the attribute would still match. Undefined leaves
  // the attribute out.
  return (
    <FileLinks value={openLink}>
      {titleBar()}
      <DecisionNews decision={snapshot?.decisions[0]} />
      <div className="session-view">
        <section
          ref={overview.column}
          className="session-view-column"
          data-covered={cover?.on || undefined}
          data-side={cover?.side || undefined}
          data-overview={(overview.open && overview.room) || undefined}
          data-waiting={Boolean(snapshot?.decisions.length) || undefined}
        >
          {column()}
        </section>
        {snapshot && cover && (
          <Panel
            cover={cover}
            sessionId={sessionId}
            snapshot={snapshot}
            summary={summary}
            workspace={workspace}
            host={host}
          />
        )}
      </div>
      {snapshot && goalMode && (
        <GoalDialog
          sessionId={sessionId}
          mode={goalMode}
          objective={goalMode === "edit" && snapshot.goal.kind === "goal" ? snapshot.goal.objective : null}
          trusted={snapshot.approval.trusted}
          onClose={() => setGoalMode(null)}
        />
      )}
    </FileLinks>
  );
}

function useSessionActions(sessionId: string) {
  const { navigate, report } = useActions();
  // Memoized because these go to providers and to the panel: they keep their identity until the
  // session, navigate or report changes, however often the snapshot does.
  return useMemo(() => {
    const host: PaneHost = {
      openAgent: (agentId) => navigate({ kind: "subagent", sessionId, agentId }),
      mention: (text) => mention(sessionId, text),
    };
    return {
      host,
      // The failure goes to report, and void then drops the promise, as the caller waits for no
      // result.
      openLink: ({ path, lines }: FileTarget) =>
        void requestPane("files.open", { sessionId, path, lines }).catch(report),
      openOutput: (stepId: string) => void request("session.openStepOutput", { sessionId, stepId }).catch(report),
    };
  }, [sessionId, navigate, report]);
}

/** Hears the keys that lead to the tree, and gives the way back: with a message's text for a draft that is still empty. */
function useTreeWays(sessionId: string): (message: WrittenMessage) => void {
  const { navigate } = useActions();
  useChord("Shift T", () => navigate({ kind: "tree", sessionId }));
  return (message) => {
    // The text goes into the draft before the navigation, so it is already there when the composer
    // takes the tree's place again.
    leaveDraft(sessionId, message);
    navigate({ kind: "session", sessionId });
  };
}

/** A function that stays the same while the reply grows. */
function useLastReply(snapshot: SessionSnapshot | null): () => string | null {
  const latest = useRef(snapshot);
  // Has no dependency list on purpose: it runs after every commit, so the ref holds the snapshot
  // that was last drawn.
  useLayoutEffect(() => {
    latest.current = snapshot;
  });
  // Reads the ref at the time of the call, which is why it needs no dependencies. Gives null while
  // there is no snapshot.
  return useCallback(() => latest.current && lastReply(latest.current.items), []);
}

/** A panel that goes with the keyboard in it leaves that to the message box. */
function useKeyboardBack(sessionId: string, docked: boolean): void {
  // When the focused element is removed, the browser leaves the focus on the body. That is the
  // sign looked for here, so a focus that the user has put elsewhere is not taken away. A layout
  // effect runs after the removal and before the next paint. It also runs on mount and on a change
  // of session.
  useLayoutEffect(() => {
    if (!docked && document.activeElement === document.body) focusMessageBox(sessionId);
  }, [sessionId, docked]);
}

/** Null while the panel is not docked. */
function useCover(snapshot: SessionSnapshot | null): PanelCover | null {
  // One value and not two flags, so that the panel can never be "full" and "side" at once.
  const [state, setState] = useState<"full" | "side" | null>(null);
  const docked = snapshot?.panel.shown && !snapshot.panel.poppedOut;
  // Set during render, which makes React render again at once, before the children. A panel that
  // is closed or popped out thus comes back without its old cover. The test of state ends the
  // repetition: on the second pass it is null.
  if (state && !docked) setState(null);
  return useMemo(() => {
    if (!docked) return null;
    // Either setter replaces the whole state. From "side", set(true) gives "full", so on becomes
    // true and side false; set(false) gives null from any state.
    const set = (on: boolean) => setState(on ? "full" : null);
    const setSide = (side: boolean) => setState(side ? "side" : null);
    return { on: state === "full", set, side: state === "side", setSide };
  }, [docked, state]);
}
