// What runs beside the conversation: commands, subagents and loops.
import { Bot, CircleCheck, CircleX, Repeat, Square, SquareTerminal } from "lucide-react";
import { memo } from "react";
import type { LoopsState } from "../../../shared/goal";
import type { BackgroundCommand, Decision } from "../../../shared/session";
import type { AgentItem, TranscriptItem } from "../../../shared/transcript";
import { useT } from "../../i18n";
import { request } from "../../request";
import { duration, useNow } from "../../time";
import { firstLine } from "../../transcript/steps";
import { IconButton } from "../../ui";
import { type CommandRow, commandRows, isAtWork } from "./digest";
import { FoldedRows, Said, Section, SectionLink, SectionRow } from "./Section";
import type { InSession } from "./Work";

const COMMAND_MARKS = {
  waiting: { icon: SquareTerminal, tone: "warn", word: "overview.commandWaiting" },
  running: { icon: SquareTerminal, tone: "accent", word: "overview.commandRunning" },
  done: { icon: CircleCheck, tone: "ok", word: "overview.commandDone" },
  failed: { icon: CircleX, tone: "err", word: "overview.commandFailed" },
  stopped: { icon: Square, tone: "dim", word: "overview.commandStopped" },
} as const;

interface BackgroundProps extends InSession {
  readonly items: readonly TranscriptItem[];
  readonly commands: readonly BackgroundCommand[];
  readonly decisions: readonly Decision[];
  readonly loops: LoopsState;
  readonly onNewLoop: (open: true) => void;
}

export const Background = memo(function Background({
  items,
  commands,
  decisions,
  loops,
  onNewLoop,
  ...session
}: BackgroundProps) {
  const t = useT();
  const rows = commandRows(items, commands, decisions);
  const unfinished = ({ state }: CommandRow) => state === "running" || state === "waiting";
  const entries = [...rows.filter(unfinished), ...items.filter(isAtWork), ...rows.filter((row) => !unfinished(row))];
  const add = loops.kind === "on" ? { label: t("overview.newLoop"), run: () => onNewLoop(true) } : null;
  return (
    <Section title={t("overview.background")} add={add}>
      <FoldedRows entries={entries}>
        {(entry) =>
          entry.kind === "agent" ? (
            <Subagent key={entry.id} agent={entry} {...session} />
          ) : (
            <Command key={`${entry.kind} ${entry.id}`} row={entry} {...session} />
          )
        }
      </FoldedRows>
      <Loops loops={loops} {...session} />
    </Section>
  );
});

function Command({ sessionId, host, row }: InSession & { row: CommandRow }) {
  const t = useT();
  const { kind, id } = row;
  const { icon, tone, word } = COMMAND_MARKS[row.state];
  const running = row.state === "running";
  const now = useNow(running);
  const command = firstLine(row.command);
  const show = () => request("terminal.showCommand", { sessionId, source: { kind, id } }).catch(host.report);
  const stop = () => request("session.stopCommand", { sessionId, commandId: id }).catch(host.report);
  return (
    <SectionRow
      icon={icon}
      tone={tone}
      label={`$ ${command}`}
      tip={row.command}
      className="mono"
      detail={
        <>
          <span className={tone}>{t(word)}</span>
          {running && ` · ${duration(now - row.startedAt, t)}`}
        </>
      }
      action={{ name: t("overview.outputOf", { command }), run: show }}
    >
      {running && kind === "background" && <Stop label={t("overview.stopCommand", { command })} onClick={stop} />}
    </SectionRow>
  );
}

function Subagent({ sessionId, host: { openAgent, report }, agent }: InSession & { agent: AgentItem }) {
  const t = useT();
  const now = useNow(true);
  const name = `${agent.agentType} · ${agent.description}`;
  const stop = () => request("session.stopAgent", { sessionId, agentId: agent.id }).catch(report);
  return (
    <SectionRow
      icon={Bot}
      label={name}
      detail={duration(now - agent.startedAt, t)}
      action={openAgent && { name: t("overview.openAgent", { name }), run: () => openAgent(agent.id) }}
    >
      {agent.status === "background" && <Stop label={t("overview.stopAgent", { name })} onClick={stop} />}
    </SectionRow>
  );
}

function Stop({ label, onClick }: { label: string; onClick: () => void }) {
  return <IconButton small label={label} icon={<Square className="overview-stop" size={9} />} onClick={onClick} />;
}

function Loops({ sessionId, host, loops }: InSession & { loops: LoopsState }) {
  const t = useT();
  if (loops.kind === "off")
    return <Said>{t(loops.reason === "setting" ? "loop.offSetting" : "loop.offExtension")}</Said>;
  const send = (command: "list" | "clear") => request("session.loopCommand", { sessionId, command }).catch(host.report);
  return (
    <>
      {loops.scheduled && (
        <>
          <SectionRow icon={Repeat} tone="accent" label={t("overview.loopsScheduled")} />
          <Said>{t("loop.notice")}</Said>
        </>
      )}
      <Said>
        <span data-tip={t("overview.loopsHelp")}>
          {t("overview.loops")}
          {!loops.scheduled && ` · ${t("overview.noLoops")}`}
        </span>{" "}
        <SectionLink onClick={() => send("list")}>{t("overview.listLoops")}</SectionLink>{" "}
        <SectionLink onClick={() => send("clear")}>{t("overview.clearLoops")}</SectionLink>
      </Said>
    </>
  );
}
