// A program together with all that it started, followed until the last of them is gone.
import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { endWithThisProcess } from "./orphans";

const GRACE_MS = 2000;
const ENDING_POLL_MS = 20;
/** Nothing tells when a group whose leader has gone becomes empty. */
const LEFT_BEHIND_POLL_MS = 250;

export interface ProcessGroup {
  /** Once false it stays so, and no signal is sent any more: the id may be a stranger's. */
  hasMembers(): boolean;
  /** Asks all members to end, and kills those that are left after the grace, two seconds when left out; 0 just kills. */
  end(graceMs?: number): Promise<void>;
}

export const NO_GROUP: ProcessGroup = { hasMembers: () => false, end: async () => {} };

/** False when nobody of ours has that id. A negative id names a group. */
function send(id: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(id, signal);
  } catch {
    return false;
  }
}

async function livesInGroup(id: string, leader: number): Promise<boolean> {
  const facts = await readFile(`/proc/${id}/stat`, "latin1").catch(() => "");
  const [state, , group] = facts.slice(facts.lastIndexOf(")") + 2).split(" ");
  return state !== "Z" && group === String(leader);
}

/** Tells whether a member still runs. The dead count as members until they are collected: in a container, maybe never. */
function lifeCheck(leader: number): () => Promise<boolean> {
  let witness = String(leader);
  return async () => {
    if (process.platform !== "linux" || (await livesInGroup(witness, leader))) return true;
    const names = await readdir("/proc").catch(() => undefined);
    const ids = names?.filter((name) => /^\d+$/.test(name)) ?? [];
    const living = await Promise.all(ids.map((id) => livesInGroup(id, leader)));
    witness = ids[living.indexOf(true)] ?? witness;
    return !names || living.includes(true);
  };
}

/** Windows has no groups: the tree below a program can be ended only while that program runs. */
function adoptTree(root: number, onExit: (listener: () => void) => void): ProcessGroup {
  let runs = true;
  onExit(() => {
    runs = false;
  });
  const taskkill = join(process.env["SystemRoot"] ?? "C:\\Windows", "System32", "taskkill.exe");
  const args = ["/pid", String(root), "/t", "/f"];
  return {
    hasMembers: () => runs,
    async end() {
      if (runs) await new Promise((done) => execFile(taskkill, args, { windowsHide: true }, done));
    },
  };
}

/** Follows the group of a program that was just started as its leader, and has it end with this process. */
export function adoptGroup(leader: number, onExit: (listener: () => void) => void): ProcessGroup {
  if (process.platform === "win32") return adoptTree(leader, onExit);
  const forget = endWithThisProcess(leader);
  let state: "led" | "leaderless" | "gone" = "led";
  let poll: NodeJS.Timeout | undefined;

  function hasMembers(): boolean {
    // The system gives the leader's id out again only when the group is empty, so a process that has it proves that.
    if (state === "leaderless" && (!send(-leader, 0) || send(leader, 0))) {
      state = "gone";
      clearInterval(poll);
      forget();
    }
    return state !== "gone";
  }

  onExit(() => {
    state = "leaderless";
    if (hasMembers()) poll = setInterval(hasMembers, LEFT_BEHIND_POLL_MS).unref();
  });
  return {
    hasMembers,
    async end(graceMs = GRACE_MS) {
      const [deadline, anyLives] = [performance.now() + graceMs, lifeCheck(leader)];
      if (graceMs > 0 && hasMembers()) {
        send(-leader, "SIGTERM");
        do await sleep(ENDING_POLL_MS);
        while (hasMembers() && performance.now() < deadline && (await anyLives()));
      }
      if (hasMembers()) send(-leader, "SIGKILL");
    },
  };
}
