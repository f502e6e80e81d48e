// The rows of the subagents that still work, in a running call or in the background.
import type { AgentItem } from "../../../shared/transcript";
import { type AgentEnd, startAgent, updateAgent } from "../agent-rows";

interface TimedEnd {
  readonly status: AgentEnd["status"];
  readonly at: number;
}

function ended(row: AgentItem, { status, at }: TimedEnd): AgentItem {
  return { ...row, status, durationMs: Math.max(0, at - row.startedAt) };
}

export class SubagentRows {
  /** By call id. */
  private readonly running = new Map<string, AgentItem>();
  /** By task id, as are the next two. */
  private readonly background = new Map<string, AgentItem>();
  /** Ends that came before the call which started the task returned. */
  private readonly earlyEnds = new Map<string, TimedEnd>();
  /** The tasks that were seen going to the background and not yet ending. Outlives a rebuild. */
  private readonly alive = new Set<string>();

  reset(): void {
    this.running.clear();
    this.background.clear();
    this.earlyEnds.clear();
  }

  settle(): void {
    this.earlyEnds.clear();
  }

  start(id: string, args: unknown): AgentItem {
    const row = startAgent(id, args, Date.now());
    this.running.set(id, row);
    return row;
  }

  update(id: string, details: unknown): AgentItem | undefined {
    const row = this.running.get(id);
    if (!row) return undefined;
    const { item } = updateAgent(row, details, false);
    this.running.set(id, item);
    return item;
  }

  endCall(id: string, details: unknown, failed: boolean): AgentItem | undefined {
    const row = this.running.get(id);
    if (!row) return undefined;
    this.running.delete(id);
    const { item, taskId } = updateAgent(row, details, failed);
    if (item.status === "running") return { ...item, status: "done" };
    if (item.status !== "background" || taskId === null) return item;
    const early = this.earlyEnds.get(taskId);
    if (early) return ended(item, early);
    this.background.set(taskId, item);
    this.alive.add(taskId);
    return item;
  }

  storedCall(started: AgentItem, details: unknown, failed: boolean): AgentItem {
    const { item, taskId } = updateAgent(started, details, failed);
    if (taskId !== null && !failed) this.background.set(taskId, item);
    return item.status === "running" ? { ...item, status: "done" } : item;
  }

  /** The ended row; nothing when none waits for this task, as at the second word of the same end. */
  endTask({ taskId, status }: AgentEnd, at: number): AgentItem | undefined {
    const row = this.background.get(taskId);
    this.background.delete(taskId);
    this.alive.delete(taskId);
    if (!row && this.running.size > 0) this.earlyEnds.set(taskId, { status, at });
    return row && ended(row, { status, at });
  }

  /** The stored rows whose end will never come: a crash lost it, or the subagent stayed with the forked session. */
  cancelOrphans(): AgentItem[] {
    const orphans = [...this.background].filter(([taskId]) => !this.alive.has(taskId));
    for (const [taskId] of orphans) this.background.delete(taskId);
    return orphans.map(([, row]) => ({ ...row, status: "cancelled" }));
  }
}
