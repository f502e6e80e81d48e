// What undoing a turn would bring back, what stands in its way, and what no undo covers.
import { readTurnRecord, type SessionEntry, type TurnFile, type TurnFileRecord } from "@tolvan-ai/cli";
import type { UndoPreview } from "../../shared/session";
import type { ToolItem } from "../../shared/transcript";
import { stringField } from "../base/fields";
import { shortPath } from "../base/paths";
import { leadingLine } from "../conversation/message-text";
import { type DesignReplay, undoBlockers } from "../design/designs";
import { TERMINAL_RUN_TOOL_NAME } from "./desktop-tools";

/**
 * Names of tools whose own arguments hold a command. Other calls are looked up by id for the
 * commands that ran beneath them.
 */
const COMMAND_TOOLS = ["bash", "powershell", TERMINAL_RUN_TOOL_NAME];
/**
 * Compared both with tool names in results and with step kinds in nested calls.
 */
const FILE_TOOLS = ["write", "edit"];

/**
 * Turns and branch must run from oldest to newest, since whatever stands after a turn is treated
 * as later.
 */
export interface TurnHistory {
  readonly turns: readonly TurnFileRecord[];
  readonly branch: readonly SessionEntry[];
  readonly cwd: string;
  readonly running: boolean;
  readonly replay: DesignReplay;
  /** The calls of the subagent or script with this call or task id. */
  callsUnder(id: string): readonly ToolItem[];
}

/**
 * A turn may have a file record, changed designs or both, and is refused only when it has neither.
 */
export function undoPreview(history: TurnHistory, turnId: string): UndoPreview {
  const { turns, cwd, running, replay } = history;
  // A turn that changed only designs has index -1. The slice below then takes in all turns, which
  // does no harm because such a turn has no files to block.
  const index = turns.findIndex((turn) => turn.turnId === turnId);
  const turn = turns[index];
  const changedDesigns = [...(replay.turns.get(turnId) ?? [])];
  if (!turn && changedDesigns.length === 0) throw new Error("The branch has no record of this turn.");

  // Turns already undone no longer hold a path. If turns 2 and 3 both changed a.ts and 3 is
  // undone, turn 2 is free to go back.
  const later = turns.slice(index + 1).filter(({ undone }) => !undone);
  const laterPaths = new Set(later.flatMap(({ files }) => files.map(({ path }) => path)));
  // A file without a version to restore is reported as such even if a later turn also changed it.
  const obstacle = (file: TurnFile) => {
    if (!file.undoable) return "no-version";
    return laterPaths.has(file.path) ? "later-turn" : null;
  };
  const files: UndoPreview["files"] = (turn?.files ?? []).map((file) => ({
    path: shortPath(file.path, cwd),
    kind: file.kind,
    blocked: obstacle(file),
  }));
  const blockers = undoBlockers(replay, turnId);
  const designs = changedDesigns.map((name) => ({ name, blocked: blockers.includes(name) }));

  // The turn's own record decides whenever there is one, even when it says false. The replay is
  // asked only for turns without a record.
  const undone = turn?.undone ?? replay.undone.has(turnId);
  const blocked = [...files, ...designs].some((change) => change.blocked);
  return { files, designs, commands: turnCommands(history, turnId), refusal: refusalOf(undone, running, blocked) };
}

/**
 * The order sets which reason is told: an undone turn says so even while the agent runs or a
 * change is blocked.
 */
function refusalOf(undone: boolean, running: boolean, blocked: boolean): UndoPreview["refusal"] {
  if (undone) return "already-undone";
  if (running) return "running";
  return blocked ? "blocked" : null;
}

/**
 * Takes the entries from the one that carries the turn's id up to its last record, which is left
 * out. Without a record or a following turn, they run to the end of the branch.
 */
function turnEntries({ branch, replay }: TurnHistory, turnId: string): readonly SessionEntry[] {
  const start = branch.findIndex(({ id }) => id === turnId);
  if (start < 0) return [];
  const rest = branch.slice(start);
  const record = rest.findLastIndex((entry) => readTurnRecord(entry)?.turnId === turnId);
  // One that changed only designs has no record. Its designs go back up to where the user began the next.
  const end = record < 0 ? rest.findIndex(({ id }) => id !== turnId && replay.turns.has(id)) : record;
  return end < 0 ? rest : rest.slice(0, end);
}

/** The report of a subagent in the background, whose last changes belong to the turn that it reports in. */
function reportedTask(entry: SessionEntry): string | undefined {
  return entry.type === "custom_message" ? stringField(entry.details, "id") : undefined;
}

/**
 * Gathers commands in branch order, repeats included, each cut to its leading line. The agent's
 * own calls are read from assistant messages, those of subagents and scripts through callsUnder.
 */
function turnCommands(history: TurnHistory, turnId: string): string[] {
  const commandsUnder = (id: string) =>
    history
      .callsUnder(id)
      .flatMap(({ step }) => (step.kind === "command" || step.kind === "terminal-run" ? step.command : []));
  const commandsIn = (entry: SessionEntry): readonly string[] => {
    if (entry.type !== "message") return commandsUnder(reportedTask(entry) ?? "");
    if (entry.message.role !== "assistant") return [];
    return entry.message.content.flatMap((part) => {
      if (part.type !== "toolCall") return [];
      return COMMAND_TOOLS.includes(part.name)
        ? (stringField(part.arguments, "command") ?? "")
        : commandsUnder(part.id);
    });
  };
  return turnEntries(history, turnId)
    .flatMap(commandsIn)
    .map((command) => leadingLine(command))
    .filter(Boolean);
}

/** By its calls: of files on a server there is no record. */
export function wroteFiles(history: TurnHistory, turnId: string): boolean {
  // A nested write counts only when it is done, so a failed or pending one is passed over.
  const wroteUnder = (id: string) =>
    history.callsUnder(id).some(({ step, status }) => FILE_TOOLS.includes(step.kind) && status === "done");
  return turnEntries(history, turnId).some((entry) => {
    if (entry.type !== "message") return wroteUnder(reportedTask(entry) ?? "");
    // Looks at results, not at the calls as turnCommands does, because only a result tells whether
    // the write succeeded.
    if (entry.message.role !== "toolResult") return false;
    const { toolName, toolCallId, isError } = entry.message;
    // A failed write or edit doesn't count; any other tool counts if a call beneath it wrote.
    return FILE_TOOLS.includes(toolName) ? !isError : wroteUnder(toolCallId);
  });
}
