// A subagent in the conversation: who, at what, and its latest calls while it works.
import type { AgentItem } from "../../shared/transcript";
import { unreachable } from "../../shared/unreachable";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { duration, useNow } from "../time";
import { Mark, Spinner } from "../ui";
import { StatusMark, toolLabel } from "./steps";
import "./AgentRow.css";

/**
 * Names of CSS variables. The hash picks by position and length, so reordering or extending the
 * list recolours agent types.
 */
const COLORS = ["info", "pink", "ok", "warn", "accent"];
const CALLS_SHOWN = 3;

/**
 * The same type gets the same colour in each place and session, with nothing stored. For "ab" the
 * sum is 97, then (97 * 31 + 98) % 997 = 114, and 114 % 5 = 4 picks "accent".
 */
function agentColor(agentType: string): string {
  // Spreading walks code points, so a surrogate pair counts once. The remainder at each step keeps
  // the sum below 997 however long the name is; an empty name gives 0, hence "info".
  const hash = [...agentType].reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 997, 0);
  return `var(--${COLORS[hash % COLORS.length]})`;
}

export function AgentDot({ agentType }: { agentType: string }) {
  return <span className="ui-dot" style={{ background: agentColor(agentType) }} />;
}

export function AgentRow({ sessionId, agent }: { sessionId: string; agent: AgentItem }) {
  const t = useT();
  const { navigate } = useActions();
  const { agentType: type, description } = agent;
  // The latest three calls in their order, or fewer if there are fewer. Once the agent stops
  // running the list empties, and the row shrinks to its head.
  const calls = agent.status === "running" ? agent.calls.slice(-CALLS_SHOWN) : [];
  return (
    <section aria-label={t("transcript.agent", { type })}>
      <button
        type="button"
        className="transcript-head agent-row"
        aria-description={t("transcript.openAgent", { type, description })}
        onClick={() => navigate({ kind: "subagent", sessionId, agentId: agent.id })}
      >
        <Mark>
          <AgentDot agentType={type} />
        </Mark>
        <b className="cut">{type}</b>
        <span className="gap cut">{description && `· ${description}`}</span>
        <AgentStatus agent={agent} />
      </button>
      <ul className="agent-row-calls" style={{ borderColor: agentColor(type) }}>
        {calls.map((call, index) => (
          <li key={index}>
            <StatusMark status={call.status} warning={false} />
            <span className="dim">{toolLabel(call.name, t)}</span>
            <span className="mono cut">{call.summary}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The running time changes each second, so live announcements are off until the status changes.
 * The spinner goes by the tone, which running and background agents share.
 */
export function AgentStatus({ agent }: { agent: AgentItem }) {
  const [tone, text] = useStatus(agent);
  return (
    <span className={`agent-row-status num ${tone}`} aria-live={agent.status === "running" ? "off" : undefined}>
      {tone === "accent" && <Spinner />}
      {text}
    </span>
  );
}

/**
 * The clock ticks only for a running agent; a finished one reads its stored duration. That is
 * compared with null because 0 is a valid duration and should still be shown.
 */
function useStatus({ status, startedAt, durationMs }: AgentItem): readonly [tone: string, text: string] {
  const t = useT();
  const now = useNow(status === "running");
  switch (status) {
    case "running":
      return ["accent", t("transcript.agentRunning", { time: duration(now - startedAt, t) })];
    case "background":
      return ["accent", t("transcript.agentBackground")];
    case "done":
      if (durationMs === null) return ["ok", t("transcript.agentDone")];
      return ["ok", t("transcript.agentDoneIn", { time: duration(durationMs, t) })];
    case "failed":
      return ["err", t("transcript.agentFailed")];
    case "cancelled":
      return ["warn", t("transcript.agentCancelled")];
    default:
      return unreachable(status);
  }
}
