// The system around the shell's own tests.
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";

export function installed(...programs: string[]): boolean {
  return programs.every((program) => spawnSync("which", [program]).status === 0);
}

/** The ids of the running processes whose command line holds that text. */
export function processesWith(text: string): number[] {
  const holds = (id: string) => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, "utf8").includes(text);
    } catch {
      return false; // it has ended meanwhile
    }
  };
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name) && holds(name))
    .map(Number);
}

/** Starts a server that prints where it listens. */
export async function startServer(program: string, values: string[]): Promise<[place: string, child: ChildProcess]> {
  const child = spawn(program, values, { stdio: ["ignore", "pipe", "ignore"] });
  const [line] = await once(child.stdout, "data");
  return [String(line).trim(), child];
}
