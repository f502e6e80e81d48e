// What the overview reads out of a transcript.
import { isOutput } from "../../../shared/outputs";
import type { BackgroundCommand, Decision } from "../../../shared/session";
import type { AgentItem, StepTask, TranscriptItem } from "../../../shared/transcript";
import { outline } from "../../transcript/plan-outline";

type Items = readonly TranscriptItem[];

/** Whether an item can change the overview's digest. */
export function matters(item: TranscriptItem): boolean {
  if (item.kind === "tool") return ["tasks", "command", "edit", "write"].includes(item.step.kind);
  return item.kind === "plan" || item.kind === "turn_files" || isAtWork(item);
}

export function isAtWork(item: TranscriptItem): item is AgentItem {
  return item.kind === "agent" && (item.status === "running" || item.status === "background");
}

/** The agent's task list or its plan, whichever is newer. */
export function currentTasks(items: Items): readonly StepTask[] {
  for (const item of items.toReversed()) {
    if (item.kind === "plan") return outline(item.plan).steps.map((text) => ({ text, status: "pending" }));
    if (item.kind === "tool" && item.step.kind === "tasks" && item.status !== "failed") return item.step.tasks;
  }
  return [];
}

export interface ChangedFile {
  readonly path: string;
  readonly added: number;
  readonly removed: number;
  /** The newest turn that changed it; null where turns keep no record. */
  readonly turnId: string | null;
  readonly document: boolean;
}

/** Newest first, each with the sums of all turns that were not undone. */
export function changedFiles(items: Items): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  for (const item of items.toReversed()) {
    if (item.kind !== "turn_files" || item.undone) continue;
    for (const file of item.files) {
      const newer = files.get(file.path);
      files.set(file.path, {
        path: file.path,
        added: (newer?.added ?? 0) + file.additions,
        removed: (newer?.removed ?? 0) + file.deletions,
        turnId: newer?.turnId ?? item.turnId,
        document: newer?.document || isOutput(file),
      });
    }
  }
  return [...files.values()];
}

/** For a remote session, whose turns keep no record of their files: what its edits and writes say. Newest first. */
export function calledFiles(items: Items): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  for (const item of items.toReversed()) {
    if (item.kind !== "tool" || item.status !== "done") continue;
    const { step } = item;
    if (step.kind !== "edit" && step.kind !== "write") continue;
    const [newer, change] = [files.get(step.path), step.kind === "edit" ? step.change : null];
    files.set(step.path, {
      path: step.path,
      added: (newer?.added ?? 0) + (change?.added ?? 0),
      removed: (newer?.removed ?? 0) + (change?.removed ?? 0),
      turnId: null,
      document: false,
    });
  }
  return [...files.values()];
}

export interface CommandRow {
  readonly kind: "background" | "step";
  readonly id: string;
  readonly command: string;
  readonly state: "waiting" | "running" | "done" | "failed" | "stopped";
  readonly startedAt: number;
}

/** Newest first. */
export function commandRows(
  items: Items,
  background: readonly BackgroundCommand[],
  decisions: readonly Decision[],
): CommandRow[] {
  const asked = decisions.map(askedCommand);
  const rows = background.map(
    (each): CommandRow => ({
      kind: "background",
      id: each.id,
      command: each.command,
      state: stateOf(each),
      startedAt: each.startedAt,
    }),
  );
  for (const item of items) {
    if (item.kind !== "tool" || item.step.kind !== "command" || item.step.command.trim() === "") continue;
    const { command } = item.step;
    const state = item.status === "running" && asked.includes(command) ? "waiting" : item.status;
    // The background command that the step started stands for it.
    if (item.step.background && state !== "failed" && state !== "waiting") continue;
    rows.push({ kind: "step", id: item.id, command, state, startedAt: item.startedAt });
  }
  return rows.sort((a, b) => b.startedAt - a.startedAt);
}

function askedCommand(decision: Decision): string | null {
  if (decision.kind !== "approval") return null;
  const asked = decision.approval.kind === "sandbox" ? decision.approval.action : decision.approval.subject;
  return asked.kind === "command" ? asked.command : null;
}

function stateOf({ status, exitCode }: BackgroundCommand): CommandRow["state"] {
  if (status !== "exited") return status;
  return exitCode === 0 ? "done" : "failed";
}
