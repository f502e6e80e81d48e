// The state of a server's connection, as a mark and a word.
import { Server } from "lucide-react";
import type { ConnectionState } from "../../shared/servers";
import type { StringKey } from "../../shared/strings";
import { useT } from "../i18n";
import { Dot, type DotTone, Spinner } from "../ui";
import { type Remote, remoteLabel, useRemoteMachine } from "./remote-place";
import "./StateDot.css";

interface Look {
  readonly word: StringKey;
  /** None for the spinner. */
  readonly tone?: DotTone;
}

const LOOKS: Readonly<Record<ConnectionState["kind"], Look>> = {
  connected: { word: "servers.stateConnected", tone: "ok" },
  connecting: { word: "servers.stateConnecting" },
  failed: { word: "servers.stateFailed", tone: "err" },
  disconnected: { word: "servers.stateDisconnected", tone: "hollow" },
};

export function stateLook(state: ConnectionState): Look {
  const dropped = state.kind === "disconnected" && state.reason !== null;
  return dropped ? { word: "servers.stateDropped", tone: "yours" } : LOOKS[state.kind];
}

/** Without a label it is decoration beside the word. */
export function StateMark({ state, label }: { state: ConnectionState; label?: string }) {
  const { tone } = stateLook(state);
  return tone ? <Dot tone={tone} label={label} /> : <Spinner label={label} />;
}

/** For a row without room for the word. */
export function ConnectionMark({ state }: { state: ConnectionState }) {
  const t = useT();
  return <StateMark state={state} label={t(stateLook(state).word)} />;
}

export function StateDot({ state }: { state: ConnectionState }) {
  const t = useT();
  return (
    <span className="state-dot">
      <StateMark state={state} />
      {t(stateLook(state).word)}
    </span>
  );
}

/** The server that a session works on, for under its title. */
export function RemoteLine({ remote }: { remote: Remote }) {
  const t = useT();
  const machine = useRemoteMachine(remote);
  return (
    <small className="state-dot-line" data-tip={remoteLabel(remote, machine)}>
      <Server size={11} />
      <span className="cut">{machine?.name ?? t("sidebar.serverGone")}</span>
      {machine && <StateDot state={machine.state} />}
    </small>
  );
}
