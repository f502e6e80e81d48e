// A session's designs, as its entries leave them.
import type { SessionEntry } from "@tolvan-ai/cli";
import type { Design } from "../../../shared/design";
import {
  type DesignCall,
  type DesignReplay,
  EMPTY_REPLAY,
  isUndoEntry,
  replayBranch,
  replayFrom,
  withCalls,
} from "./replay";

interface PendingCall extends DesignCall {
  readonly callId: string;
}

/** Keeps the replay of one session up to date, reading only the entries that its branch gained. */
export class DesignStore {
  private replay = EMPTY_REPLAY;
  /** The branch's last entry and its length when it was last read. */
  private last: string | null = null;
  private length = 0;
  /** Calls that succeeded; a result reaches the branch only after its tool returned. Replaced on every change. */
  private pending: readonly PendingCall[] = [];
  /** The call ids of the results on the branch. */
  private readonly results = new Set<string>();
  private applied: { base: DesignReplay; pending: readonly PendingCall[]; replay: DesignReplay } | null = null;

  constructor(private readonly branch: () => readonly SessionEntry[]) {}

  called(callId: string, name: string, args: unknown): void {
    this.pending = [...this.pending, { callId, name, args }];
  }

  /** The run ended: each call's result is on the branch or never will be. */
  settled(): void {
    this.pending = [];
  }

  /** The designs as they are now: the branch's, with the pending calls on top. */
  current(): DesignReplay {
    const base = this.branchReplay();
    const waiting = this.pending.filter((call) => !this.results.has(call.callId));
    if (waiting.length < this.pending.length) this.pending = waiting;
    const { pending } = this;
    if (pending.length === 0) {
      this.applied = null;
    } else if (this.applied?.base !== base || this.applied.pending !== pending) {
      this.applied = { base, pending, replay: withCalls(base, pending) };
    }
    return this.applied?.replay ?? base;
  }

  get(name: string): Design | undefined {
    return this.current().designs.find((design) => design.name === name);
  }

  branchReplay(): DesignReplay {
    const branch = this.branch();
    // In a tree, the same entry at the same depth has the same path from the root.
    const continues = this.length === 0 || branch[this.length - 1]?.id === this.last;
    if (continues && branch.length === this.length) return this.replay;
    const unread = continues ? branch.slice(this.length) : branch;
    this.replay = continues && !unread.some(isUndoEntry) ? replayFrom(this.replay, unread) : replayBranch(branch);
    if (!continues) this.results.clear();
    for (const entry of unread) {
      if (entry.type === "message" && entry.message.role === "toolResult") this.results.add(entry.message.toolCallId);
    }
    this.last = branch.at(-1)?.id ?? null;
    this.length = branch.length;
    return this.replay;
  }

  reset(): void {
    this.replay = EMPTY_REPLAY;
    this.last = null;
    this.length = 0;
    this.pending = [];
    this.results.clear();
    this.applied = null;
  }
}
