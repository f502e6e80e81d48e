// A subagent in the conversation's place: its task, its calls and its answer, to be read only.
import { memo } from "react";
import type { SubagentLog } from "../../shared/session";
import type { TranscriptDetail } from "../../shared/settings";
import type { AgentItem } from "../../shared/transcript";
import { useActions } from "../actions";
import { ConversationImages } from "../content/Images";
import { useT } from "../i18n";
import { request } from "../request";
import { useSubagent } from "../streams";
import { AgentDot, AgentStatus } from "../transcript/AgentRow";
import { Reply, SystemLine } from "../transcript/Item";
import { StepGroup } from "../transcript/steps";
import { TranscriptRow } from "../transcript/TranscriptRow";
import { Button, Dot, Spinner } from "../ui";
import { InnerTitle } from "./SessionTitle";
import "./SubagentView.css";

interface SubagentProps {
  readonly sessionId: string;
  /**
   * The item from the conversation gives the id, the status and the heading; the task, the calls
   * and the answer come from a log that is fetched apart.
   */
  readonly agent: AgentItem;
}

export function SubagentTitle({ sessionId, sessionTitle, agent }: SubagentProps & { sessionTitle: string }) {
  const t = useT();
  const { navigate, report } = useActions();
  // Changes nothing here itself: the button goes once the agent arrives with another status than
  // "background". A request that fails ends in report.
  const stop = () => request("session.stopAgent", { sessionId, agentId: agent.id }).catch(report);
  return (
    <InnerTitle
      sessionTitle={sessionTitle}
      heading={`${agent.agentType} · ${agent.description}`}
      note={
        <>
          <AgentDot agentType={agent.agentType} />
          {t("subagent.kind")} · <AgentStatus agent={agent} />
        </>
      }
      actions={agent.status === "background" && <Button onClick={stop}>{t("subagent.stop")}</Button>}
      backLabel={t("subagent.back")}
      focusBack
      onBack={() => navigate({ kind: "session", sessionId })}
    />
  );
}

/**
 * Draws the frame and the read-only notice at once, and the log between them as soon as it is
 * there. Since the item and the log arrive apart, either may be ahead of the other for a moment.
 */
export const SubagentView = memo(function SubagentView(props: SubagentProps & { detail: TranscriptDetail }) {
  const { sessionId, agent, detail } = props;
  const t = useT();
  const log = useSubagent(sessionId, agent.id);
  // The status as it is now. The notice also asks log.background, so a log marked so keeps the
  // background wording when the status has moved on, while live follows the status alone.
  const background = agent.status === "background";
  return (
    <div className="subagent-view transcript-frame">
      <div>
        <div className="transcript" role="log" aria-label={t("subagent.label")}>
          <ConversationImages value={sessionId}>
            {log && <Log log={log} live={background || agent.status === "running"} detail={detail} />}
          </ConversationImages>
          <TranscriptRow kind="notice">
            <SystemLine mark={<Dot tone="hollow" />}>
              {t(background || log?.background ? "subagent.readOnlyBackground" : "subagent.readOnly")}
            </SystemLine>
          </TranscriptRow>
        </div>
      </div>
    </div>
  );
});

function Log({ log, live, detail }: { log: SubagentLog; live: boolean; detail: TranscriptDetail }) {
  const t = useT();
  // Undefined while there are no calls, which leaves three cases for the middle row: with calls
  // the group, without calls but live the spinner, and without either an empty row. The first
  // call's id is the key of the group, so calls added at the end leave its state alone, whereas
  // another first call would start it anew.
  const [first] = log.calls;
  // The row of the answer is there from the start; an answer that has not come yet is passed on as
  // an empty text.
  return (
    <>
      <TranscriptRow kind="text" after={null}>
        <article className="subagent-view-task">
          <p className="fig">{t("subagent.task")}</p>
          <p>{log.task}</p>
        </article>
      </TranscriptRow>
      <TranscriptRow kind="group">
        {first && <StepGroup key={first.id} steps={log.calls} live={live} detail={detail} />}
        {!first && live && <SystemLine mark={<Spinner />}>{t("subagent.starting")}</SystemLine>}
      </TranscriptRow>
      <TranscriptRow kind="text">
        <Reply text={log.answer ?? ""} />
      </TranscriptRow>
    </>
  );
}

/**
 * Stands in the column when the address names a subagent that the session's items do not hold. It
 * takes no id, as there is nothing to look up.
 */
export function SubagentGone() {
  const t = useT();
  return (
    <div className="transcript">
      <SystemLine mark={null}>{t("subagent.gone")}</SystemLine>
    </div>
  );
}
