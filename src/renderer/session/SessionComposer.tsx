// The message box of a session, and the requests behind its controls.
import { memo, useMemo } from "react";
import type { RequestParams } from "../../shared/ipc";
import type { SessionSnapshot } from "../../shared/session";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import type { ApprovalControls } from "../approval/ApprovalControl";
import { Composer, type ModelControl } from "../composer/Composer";
import { desktopCommand, sessionCompletion } from "../composer/commands";
import { DecisionArea } from "../decision/DecisionArea";
import { useT } from "../i18n";
import { modelControlText } from "../models/model-text";
import { request } from "../request";
import { GoalBar } from "./GoalBar";
import { runCommand } from "./run-command";
import { SessionStatus } from "./SessionStatus";
import { WaitingMessages } from "./WaitingMessages";

export type GoalMode = "set" | "edit";
type Message = Omit<RequestParams<"session.prompt">, "sessionId">;

/** The box is drawn again only when one of these changes, and so not while a reply streams. */
const READ_FIELDS = ["running", "model", "thinking", "approval", "decisions", "goal"] as const;

interface SessionComposerProps {
  readonly summary: SessionSummary;
  /**
   * The type offers just the fields that the memo comparison checks, so reading another one here
   * fails to compile instead of showing an outdated value. While it is null the box is disabled
   * and marked as starting.
   */
  readonly snapshot: Pick<SessionSnapshot, (typeof READ_FIELDS)[number]> | null;
  readonly readReply: () => string | null;
  readonly onSending: () => void;
  readonly onGoal: (mode: GoalMode) => void;
}

/**
 * The comparison at the end ignores the snapshot's own identity and looks at READ_FIELDS one by
 * one. The other four props are compared by identity, so a callback made anew on each render of
 * the parent would defeat it. A new prop has to be added to that list, or its changes go
 * unnoticed.
 */
export const SessionComposer = memo(
  function SessionComposer({ summary, snapshot, readReply, onSending, onGoal }: SessionComposerProps) {
    const sessionId = summary.id;
    const actions = useActions();
    const { report } = actions;
    const completion = useMemo(() => sessionCompletion(sessionId), [sessionId]);
    const model = useModelControl(sessionId, snapshot);
    // The first decision settles whether the dock appears and whether the box is replaced, which
    // happens for questions and plans. DecisionArea still gets the whole list.
    const [decision] = snapshot?.decisions ?? [];

    /** The box takes a refused message back. */
    const sender = (name: "session.prompt" | "session.followUp") => (message: Message) => {
      // Runs before the request is made, not after it succeeds. The promise is returned without a
      // catch, so a failure reaches the Composer.
      onSending();
      return request(name, { sessionId, ...message });
    };
    // Null means the text is no desktop command. Otherwise the result is a function, and nothing
    // is sent or run until the Composer calls it.
    function commandOf(typed: string) {
      const command = desktopCommand(typed);
      if (!command) return null;
      return () => {
        onSending();
        return runCommand(command, { summary, actions, readReply });
      };
    }
    // The answer to the request decides what happens: "tree" navigates, "fork" forks from this
    // session, and any other answer does nothing. Failures are caught where it is called.
    async function doubleEscape(): Promise<void> {
      const answer = await request("session.doubleEscape", { sessionId });
      if (answer === "tree") actions.navigate({ kind: "tree", sessionId });
      if (answer === "fork") actions.forkFrom(summary);
    }
    const approval: ApprovalControls | null = snapshot && {
      state: snapshot.approval,
      // Nothing waits for these requests, so each failure goes to report here instead of being an
      // unhandled rejection.
      setMode: (mode) => void request("session.setApprovalMode", { sessionId, mode }).catch(report),
      leavePlan: () => void request("session.leavePlanMode", { sessionId }).catch(report),
    };
    // Handed over only while the session runs. A message queued then goes out as session.followUp,
    // whereas onSend uses session.prompt.
    const run = {
      onQueue: sender("session.followUp"),
      onStop: () => void request("session.abort", { sessionId }).catch(report),
    };

    return (
      <Composer
        sessionId={sessionId}
        disabled={!snapshot}
        starting={!snapshot}
        status={
          snapshot && (
            <>
              <SessionStatus sessionId={sessionId} />
              <WaitingMessages sessionId={sessionId} />
            </>
          )
        }
        dock={
          snapshot && decision && <DecisionArea sessionId={sessionId} decisions={snapshot.decisions} model={model} />
        }
        replaced={decision?.kind === "questions" || decision?.kind === "plan"}
        goal={
          snapshot?.goal.kind === "goal" && (
            <GoalBar sessionId={sessionId} goal={snapshot.goal} onEdit={() => onGoal("edit")} />
          )
        }
        model={model}
        approval={approval}
        run={snapshot?.running ? run : null}
        completion={completion}
        mcp={{
          // Reads for the session's own folder, and only when the Composer calls it.
          read: () => request("mcp.read", { folder: summary.cwd, sessionId }),
          manage: (field) => actions.navigate({ kind: "extensions", tab: "mcp", field }),
        }}
        onGoal={() => onGoal("set")}
        onDoubleEscape={() => void doubleEscape().catch(report)}
        commandOf={commandOf}
        onSend={sender("session.prompt")}
      />
    );
  },
  (a, b) =>
    READ_FIELDS.every((field) => a.snapshot?.[field] === b.snapshot?.[field]) &&
    (["summary", "readReply", "onSending", "onGoal"] as const).every((name) => a[name] === b[name]),
);

/**
 * Both hooks run before the early return, so their order stays the same when the snapshot arrives.
 * With a snapshot but no model, the control still opens the menu, shows the text for no model and
 * takes image as true.
 */
function useModelControl(sessionId: string, snapshot: SessionComposerProps["snapshot"]): ModelControl | null {
  const t = useT();
  const { modelMenu } = useActions();
  if (!snapshot) return null;
  const { model, thinking } = snapshot;
  return {
    text: model ? modelControlText(model, thinking, t) : t("home.noModel"),
    open: (anchor) => modelMenu(anchor, { kind: "session", sessionId }),
    id: model?.id ?? null,
    image: model?.image ?? true,
  };
}
