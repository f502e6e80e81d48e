// The sections about the work itself: its tasks, its goal, what it changed and what it read.
import {
  Circle,
  CircleCheck,
  CircleDot,
  File,
  FileText,
  Globe,
  Plug,
  Sparkles,
  SquareArrowOutUpRight,
  Goal as Target,
} from "lucide-react";
import { memo, useEffect, useState } from "react";
import { insideFolder } from "../../../shared/files";
import { GOAL_STATUS, type GoalState } from "../../../shared/goal";
import type { ExtensionStatus, ReadSource } from "../../../shared/session";
import type { TranscriptItem } from "../../../shared/transcript";
import { unreachable } from "../../../shared/unreachable";
import { useT } from "../../i18n";
import { requestPane } from "../../pane-keyboard";
import { openBrowserTab, type PaneHost } from "../../panel/panes";
import { request } from "../../request";
import { LineCounts } from "../../transcript/Sheet";
import { openOutput } from "../../transcript/TurnFilesCard";
import { IconButton, useReport } from "../../ui";
import { GOAL_LOOKS, goalUse } from "../GoalBar";
import { calledFiles, changedFiles, currentTasks } from "./digest";
import { FoldedRows, Said, Section, SectionRow } from "./Section";

export interface InSession {
  readonly sessionId: string;
}

type Items = { readonly items: readonly TranscriptItem[] };

/**
 * Keyed by a task's status. Tasks read from a plan are all pending, so they get the faint circle.
 */
const TASK_MARKS = {
  done: { icon: CircleCheck, tone: "ok", name: "overview.taskDone" },
  "in-progress": { icon: CircleDot, tone: "accent", name: "overview.taskRunning" },
  pending: { icon: Circle, tone: "faint", name: "overview.taskPending" },
} as const;

/**
 * Draws again when items is a new array, which Overview avoids while a reply streams. Without
 * tasks the whole section is left out, heading included.
 */
export const Progress = memo(function Progress({ items }: Items) {
  const t = useT();
  const tasks = currentTasks(items);
  if (tasks.length === 0) return null;
  return (
    <Section title={t("overview.progress")} className="overview-tasks">
      <FoldedRows entries={tasks}>
        {({ text, status }, index) => {
          const { icon, tone, name } = TASK_MARKS[status];
          // Tasks carry no id and two may have the same text, so the position serves as key. The
          // rows hold no state that could end up with the wrong task.
          return <SectionRow key={index} icon={icon} tone={tone} mark={t(name)} label={text} />;
        }}
      </FoldedRows>
    </Section>
  );
});

interface GoalProps extends InSession {
  readonly goal: GoalState;
  readonly statuses: readonly ExtensionStatus[];
  readonly onGoal: (mode: "set" | "edit") => void;
}

/**
 * The label comes from the goal's objective or, when there is no goal of kind "goal", from the
 * text of the extension status whose key is GOAL_STATUS. Only a known goal has a look and a state
 * line; a label taken from a status gets the accent tone and no state line.
 */
export const Goal = memo(function Goal({ sessionId, goal, statuses, onGoal }: GoalProps) {
  const t = useT();
  const offered = useGoalCommand(sessionId);
  const known = goal.kind === "goal" ? goal : null;
  const look = known && GOAL_LOOKS[known.status];
  // The filter drops an empty use text, so that no separator is left hanging after the status
  // name.
  const state = known && look && [t(look.name), goalUse(known, t)].filter(Boolean).join(" · ");
  const label = known?.objective ?? statuses.find(({ key }) => key === GOAL_STATUS)?.text ?? null;
  // With no label the section still appears if the goal command is offered, so that its add button
  // can set a first goal.
  if (label === null && !offered) return null;
  // A completed goal opens in "set" mode, to be followed by a new one. Others open in "edit", and
  // so does a label that came from a status, since known is null then.
  const open = { name: t("overview.openGoal"), run: () => onGoal(known?.status === "complete" ? "set" : "edit") };
  return (
    <Section title={t("overview.goal")} add={offered ? { label: t("goal.setTitle"), run: () => onGoal("set") } : null}>
      {label === null ? (
        <Said>{t("overview.noGoal")}</Said>
      ) : (
        <SectionRow icon={Target} tone={look?.tone ?? "accent"} label={label} action={open} />
      )}
      {state && <Said>{state}</Said>}
    </Section>
  );
});

/**
 * False until the command list arrives. Only a command named "goal" that comes from an extension
 * counts; one of the same name from another source doesn't.
 */
function useGoalCommand(sessionId: string): boolean {
  const report = useReport();
  const [offered, setOffered] = useState(false);
  useEffect(() => {
    // Cleared when the session changes or the section unmounts, so that a late answer neither sets
    // the state for the wrong session nor reports a failure nobody waits for.
    let wanted = true;
    request("session.commands", { sessionId }).then(
      (commands) =>
        wanted && setOffered(commands.some(({ source, name }) => source === "extension" && name === "goal")),
      (failure: unknown) => wanted && report(failure),
    );
    return () => {
      wanted = false;
    };
  }, [sessionId, report]);
  return offered;
}

interface OutputsProps extends InSession, Items {
  /** The run in progress has changed files; they are recorded at its end. */
  readonly editing: boolean;
  readonly remote: boolean;
}

export const Outputs = memo(function Outputs({ sessionId, items, editing, remote }: OutputsProps) {
  const t = useT();
  const report = useReport();
  // A turn id compares what that turn changed: "2" gives a source of kind "turn" with turnId "2".
  // A null id, as on rows from calledFiles, falls back to the uncommitted changes in git and sets
  // fromFolder.
  const compare = (path: string, turnId: string | null) =>
    requestPane("files.openComparison", {
      sessionId,
      path,
      source: turnId === null ? { kind: "git", scope: { kind: "uncommitted" } } : { kind: "turn", turnId },
      fromFolder: turnId === null,
    }).catch(report);
  // A remote session is listed from its edit and write calls, a local one from its turn records.
  // The open button needs both a document and a turn id, so rows from calledFiles never show it.
  // While the list is empty, editing picks the text that says outputs are still to come.
  return (
    <Section title={t("overview.outputs")}>
      <FoldedRows
        entries={remote ? calledFiles(items) : changedFiles(items)}
        empty={t(editing ? "overview.outputsToCome" : "overview.noOutputs")}
      >
        {({ path, added, removed, turnId, document }) => (
          <SectionRow
            key={path}
            icon={FileText}
            label={path}
            className="path"
            detail={<LineCounts added={added} removed={removed} />}
            action={{ name: t("overview.openDiff", { path }), run: () => compare(path, turnId) }}
          >
            {document && turnId !== null && (
              <IconButton
                small
                label={t("overview.openFile", { path })}
                data-tip={t("common.open")}
                icon={<SquareArrowOutUpRight />}
                onClick={() => openOutput(sessionId, turnId, path).catch(report)}
              />
            )}
          </SectionRow>
        )}
      </FoldedRows>
    </Section>
  );
});

interface SourcesProps extends InSession {
  readonly sources: readonly ReadSource[];
  readonly host: PaneHost;
}

/**
 * The kinds of source share no id field, so the whole entry written as JSON is the key. Two equal
 * entries would share a key, so sources has to be free of duplicates.
 */
export const Sources = memo(function Sources({ sessionId, host, sources }: SourcesProps) {
  const t = useT();
  return (
    <Section title={t("overview.sources")} add={{ label: t("overview.mention"), run: () => host.mention("@") }}>
      <FoldedRows entries={sources} empty={t("overview.noSources")}>
        {(source) => <SourceRow key={JSON.stringify(source)} source={source} sessionId={sessionId} />}
      </FoldedRows>
    </Section>
  );
});

function SourceRow({ sessionId, source }: InSession & { source: ReadSource }) {
  const t = useT();
  const report = useReport();
  // With each kind handled, source narrows to never in the default branch; a kind added without a
  // case would break that.
  switch (source.kind) {
    case "file": {
      const { path } = source;
      const run = () => requestPane("files.open", { sessionId, path, lines: null }).catch(report);
      // Only a path that insideFolder accepts can be opened from here; another is still listed,
      // but as a plain row.
      const action = insideFolder(path) ? { name: t("overview.openFile", { path }), run } : null;
      return <SectionRow icon={File} label={path} className="path" action={action} />;
    }
    case "page": {
      const { address } = source;
      const run = () => openBrowserTab(sessionId, address).catch(report);
      return <SectionRow icon={Globe} label={address} action={{ name: t("overview.openPage", { address }), run }} />;
    }
    // Servers and skills are rows without an action, so they are shown as text and not as buttons.
    case "mcp":
      return <SectionRow icon={Plug} label={t("overview.sourceMcp", { name: source.server })} />;
    case "skill":
      return <SectionRow icon={Sparkles} label={t("overview.sourceSkill", { name: source.name })} />;
    default:
      return unreachable(source);
  }
}
