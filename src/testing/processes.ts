// Looking at processes, and running our sources in one that a test can kill.
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { onTestFinished } from "vitest";

const ROOT = join(import.meta.dirname, "..", "..");

/** False also for a process that has ended and was not collected yet. */
export function isAlive(pid: number): boolean {
  return /^[^Z]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout.trim());
}

/**
 * Runs a script in a new process, with the exports of a source file (named from the repository's root) as `source`.
 * The script prints one line of process ids; those that still run at the end of the test are killed.
 */
export async function startParent(file: string, script: string): Promise<{ parent: ChildProcess; pids: number[] }> {
  const alias = { "@tolvan-ai/base": join(ROOT, "packages/base/src/index.ts") };
  const loading = `import { createJiti } from "jiti";
    const jiti = createJiti(${JSON.stringify(ROOT)}, ${JSON.stringify({ alias })});
    const source = await jiti.import(${JSON.stringify(join(ROOT, file))});`;
  const parent = spawn(process.execPath, ["--input-type=module", "-e", `${loading}\n${script}`], {
    cwd: ROOT,
    stdio: ["pipe", "pipe", "inherit"],
  });
  onTestFinished(() => void parent.kill("SIGKILL"));
  const [line] = await once(createInterface({ input: parent.stdout }), "line");
  const pids = String(line).split(" ").map(Number);
  onTestFinished(() => {
    for (const pid of pids.filter(isAlive)) process.kill(pid, "SIGKILL");
  });
  return { parent, pids };
}
