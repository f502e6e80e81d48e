/*
 * Checks the three digests that take some working out: the current tasks, the changed files and
 * the command rows. Two small builders make transcript items with fixed defaults, so each test
 * spells out only what its digest depends on. The expected arrays also pin the order, which is
 * part of the result.
 */
import { expect, test } from "vitest";
import type { BackgroundCommand } from "../../../shared/session";
import type { PlanItem, ToolItem, TurnFile, TurnFilesItem } from "../../../shared/transcript";
import { changedFiles, commandRows, currentTasks } from "./digest";

/**
 * startedAt matters only to the command rows, which sort by it; tasks and files go by position in
 * the list.
 */
function tool(id: string, step: ToolItem["step"], status: ToolItem["status"] = "done", startedAt = 0): ToolItem {
  return {
    kind: "tool",
    id,
    step,
    status,
    startedAt,
    output: "",
    cut: null,
    images: [],
    approval: null,
    durationMs: 1,
  };
}

/**
 * Each file counts 2 added and 1 removed per turn, so a sum shows how many turns went into it.
 */
function turn(turnId: string, undone: boolean, ...files: [string, TurnFile["kind"]][]): TurnFilesItem {
  const changed = files.map(([path, kind]) => ({ path, kind, additions: 2, deletions: 1, undoable: true }));
  return { kind: "turn_files", id: turnId, turnId, undone, files: changed };
}

test("the newer of task list and plan tells the progress", () => {
  const plan: PlanItem = { kind: "plan", id: "p", plan: "# P\n1. Planned", status: { kind: "kept" }, file: null };
  const tasks = [{ text: "Listed", status: "done" }] as const;
  const step = { kind: "tasks", tasks, done: 1, pending: 0, inProgress: 0 } as const;
  expect(currentTasks([tool("t", step), plan])).toEqual([{ text: "Planned", status: "pending" }]);
  // The failed call is the newest but is passed over, so its empty list doesn't hide the tasks of
  // the call before it.
  expect(currentTasks([plan, tool("t", step), tool("refused", { ...step, tasks: [] }, "failed")])).toEqual(tasks);
});

test("a file adds up over the turns that stand, and belongs to the newest of them", () => {
  const turns = [
    turn("1", false, ["a.ts", "added"], ["report.PDF", "added"]),
    turn("2", false, ["report.PDF", "modified"]),
    turn("3", true, ["a.ts", "modified"], ["b.ts", "added"]),
  ];
  // Turn 3 is undone, so b.ts is missing and a.ts keeps only turn 1. report.PDF adds up turns 2
  // and 1 to 4 and 2, and comes first because turn 2 is read first.
  expect(changedFiles(turns)).toEqual([
    { path: "report.PDF", added: 4, removed: 2, turnId: "2", document: true },
    { path: "a.ts", added: 2, removed: 1, turnId: "1", document: false },
  ]);
});

test("each command is listed once, newest first, with how it ended", () => {
  const step = { kind: "command", shell: "bash", command: "make", outcome: null } as const;
  const background = (status: BackgroundCommand["status"], exitCode: number | null, startedAt: number) =>
    ({
      id: `b${startedAt}`,
      command: "serve",
      shell: "bash",
      status,
      exitCode,
      startedAt,
      endedAt: null,
      error: null,
    }) as const;
  const rows = commandRows(
    [
      tool("plain", step, "done", 2),
      tool("started", { ...step, background: true }),
      tool("refused", { ...step, background: true }, "failed", 5),
      tool("blank", { ...step, command: " " }),
    ],
    [background("exited", 0, 1), background("exited", 1, 3), background("stopped", null, 4)],
    [],
  );
  // The rows follow startedAt from 5 down to 1. "started" is left out because a background command
  // stands for it, and "blank" because its command is only a space; "refused" stays since it
  // failed. Exit code 1 makes b3 failed, 0 makes b1 done.
  expect(rows.map(({ id, state }) => `${id} ${state}`)).toEqual([
    "refused failed",
    "b4 stopped",
    "b3 failed",
    "plain done",
    "b1 done",
  ]);
});
