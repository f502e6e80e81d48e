// What runs beside the conversation: commands, dev servers, subagents, browser tabs and loops.
import { Bot, CircleCheck, CircleX, Globe, Repeat, Server, Square, SquareTerminal } from "lucide-react";
import { memo } from "react";
import type { BrowserState, BrowserTabState } from "../../../shared/browser";
import type { DevServerState } from "../../../shared/dev-servers";
import type { LoopsState } from "../../../shared/goal";
import type { BackgroundCommand, Decision } from "../../../shared/session";
import type { AgentItem, TranscriptItem } from "../../../shared/transcript";
import { useT } from "../../i18n";
import { requestPane } from "../../pane-keyboard";
import type { PaneHost } from "../../panel/panes";
import { tabLabel } from "../../panel/tab-look";
import { request } from "../../request";
import { duration, useNow } from "../../time";
import { firstLine } from "../../transcript/steps";
import { IconButton, useReport } from "../../ui";
import { type CommandRow, commandRows, isAtWork } from "./digest";
import { FoldedRows, Said, Section, SectionLink, SectionRow } from "./Section";
import type { InSession } from "./Work";

/**
 * Looked up by a row's state. The tone is used twice in `Command`, for the icon and as the class
 * of the state word, so each value also has to work as a class name.
 */
const COMMAND_MARKS = {
  waiting: { icon: SquareTerminal, tone: "warn", word: "overview.commandWaiting" },
  running: { icon: SquareTerminal, tone: "accent", word: "overview.commandRunning" },
  done: { icon: CircleCheck, tone: "ok", word: "overview.commandDone" },
  failed: { icon: CircleX, tone: "err", word: "overview.commandFailed" },
  stopped: { icon: Square, tone: "dim", word: "overview.commandStopped" },
} as const;

interface BackgroundProps extends InSession {
  readonly host: PaneHost;
  readonly items: readonly TranscriptItem[];
  readonly commands: readonly BackgroundCommand[];
  readonly browser: BrowserState;
  readonly decisions: readonly Decision[];
  readonly loops: LoopsState;
  /**
   * The type admits only `true`: this section can ask for the new-loop form to open but cannot
   * close it.
   */
  readonly onNewLoop: (open: true) => void;
}

/**
 * Memoised, so it renders again only when a prop changes identity. The running clocks sit in the
 * individual rows, which lets a duration advance without rebuilding the whole list.
 */
export const Background = memo(function Background({
  sessionId,
  host,
  items,
  commands,
  browser,
  decisions,
  loops,
  onNewLoop,
}: BackgroundProps) {
  const t = useT();
  const rows = commandRows(items, commands, decisions);
  // A waiting command counts as unfinished, so it stays in the top group with the running ones.
  const unfinished = ({ state }: CommandRow) => state === "running" || state === "waiting";
  // Kind and id together make the key, so equal ids of different kinds do not clash. Servers and
  // tabs carry a prefix for the same reason, since all entries end up in one array.
  const command = (row: CommandRow) => <Command key={`${row.kind} ${row.id}`} row={row} sessionId={sessionId} />;
  // Only servers that are starting or running are listed; any other status drops the row.
  const servers = browser.servers.filter(({ status }) => status.kind === "starting" || status.kind === "running");
  // A tab counts as background work only if it has a page and its control is something other than
  // the user. A tab without a URL stays out whoever controls it.
  const held = browser.tabs.filter(({ url, control }) => url !== null && control.kind !== "user");
  // The order is the priority: unfinished commands, servers, subagents, tabs, and finished
  // commands last. With a finished command A, a running command B and one server, the rows come
  // out as B, the server, A. `FoldedRows` receives them as ready elements, so anything that
  // depends on position has to be settled here.
  const entries = [
    ...rows.filter(unfinished).map(command),
    ...servers.map((server) => <DevServer key={`server ${server.name}`} server={server} sessionId={sessionId} />),
    ...items
      .filter(isAtWork)
      .map((agent) => <Subagent key={agent.id} agent={agent} sessionId={sessionId} openAgent={host.openAgent} />),
    ...held.map((tab) => <HeldTab key={`tab ${tab.id}`} tab={tab} sessionId={sessionId} />),
    ...rows.filter((row) => !unfinished(row)).map(command),
  ];
  // Null while loops are off, so the section then offers no way to add one.
  const add = loops.kind === "on" ? { label: t("overview.newLoop"), run: () => onNewLoop(true) } : null;
  return (
    <Section title={t("overview.background")} add={add}>
      <FoldedRows entries={entries}>{(entry) => entry}</FoldedRows>
      <Loops loops={loops} sessionId={sessionId} />
    </Section>
  );
});

/**
 * Every command can show its output, but only a running one of kind "background" gets a stop
 * button. A waiting command shows its state without a duration.
 */
function Command({ sessionId, row }: InSession & { row: CommandRow }) {
  const t = useT();
  const report = useReport();
  const { kind, id } = row;
  const { icon, tone, word } = COMMAND_MARKS[row.state];
  const running = row.state === "running";
  // The clock is requested only while the command runs. The time shown is the difference between
  // it and the start, so a row started 90 seconds ago reads as 90 seconds whenever the section was
  // opened.
  const now = useNow(running);
  // The label and the button names need a single line; the tooltip keeps the whole command.
  const command = firstLine(row.command);
  // Output is looked up by kind and id, because both kinds of row can show it. Stopping sends the
  // id alone, which is enough since the button exists for one kind only.
  const show = () => requestPane("terminal.showCommand", { sessionId, source: { kind, id } }).catch(report);
  const stop = () => request("session.stopCommand", { sessionId, commandId: id }).catch(report);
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

interface SubagentProps extends InSession, Pick<PaneHost, "openAgent"> {
  readonly agent: AgentItem;
}

/**
 * The row is clickable only if the host provides `openAgent`. An agent can be listed as at work
 * without a stop button, which appears only for the status "background".
 */
function Subagent({ sessionId, openAgent, agent }: SubagentProps) {
  const t = useT();
  const report = useReport();
  // Always on, because `Background` passes in only agents that are at work and the row goes away
  // when they are not.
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

function DevServer({ sessionId, server: { name, command, port } }: InSession & { server: DevServerState }) {
  const t = useT();
  const report = useReport();
  // Returns a handler and sends nothing during render. The two allowed verbs limit the request to
  // `browser.serverOutput` or `browser.stopServer`, and both find the server by its name.
  const send = (verb: "serverOutput" | "stopServer") => () =>
    request(`browser.${verb}`, { sessionId, name }).catch(report);
  return (
    <SectionRow
      icon={Server}
      label={name}
      tip={command}
      detail={`:${port}`}
      action={{ name: t("overview.outputOf", { command: name }), run: send("serverOutput") }}
    >
      <Stop label={t("overview.stopCommand", { command: name })} onClick={send("stopServer")} />
    </SectionRow>
  );
}

function HeldTab({ sessionId, tab }: InSession & { tab: BrowserTabState }) {
  const t = useT();
  const report = useReport();
  // The tab is selected before the pane opens, so the pane comes up on the right one. If selecting
  // fails, the pane stays as it was and the error reaches `report` through the catch on the click.
  async function show(): Promise<void> {
    await request("browser.select", { sessionId, tabId: tab.id });
    await requestPane("panel.open", { sessionId, pane: "browser" });
  }
  return (
    <SectionRow
      icon={Globe}
      label={tabLabel(tab, t)}
      detail={t(tab.control.kind === "tolvan" ? "overview.browserTolvan" : "overview.browserTakenOver")}
      action={{ run: () => show().catch(report) }}
    />
  );
}

function Stop({ label, onClick }: { label: string; onClick: () => void }) {
  return <IconButton small label={label} icon={<Square className="overview-stop" size={9} />} onClick={onClick} />;
}

function Loops({ sessionId, loops }: InSession & { loops: LoopsState }) {
  const t = useT();
  const report = useReport();
  // With loops off, the reason is all that is shown, and returning here also narrows the type so
  // that `scheduled` can be read below.
  if (loops.kind === "off")
    return <Said>{t(loops.reason === "setting" ? "loop.offSetting" : "loop.offExtension")}</Said>;
  // Used by both links, which stay available even when no loop is known to be scheduled.
  const send = (command: "list" | "clear") => request("session.loopCommand", { sessionId, command }).catch(report);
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
