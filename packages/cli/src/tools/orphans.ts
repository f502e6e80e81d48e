// Commands and servers would live on if this process were killed. A small shell holds the list of them, and ends them
// when its input closes: the system does that however this process ends.
import { spawn } from "node:child_process";
import type { Writable } from "node:stream";

const KEEPER = `while read -r line; do ids=$line; done
[ -z "$ids" ] || { kill -s TERM -- $ids; sleep 2; kill -s KILL -- $ids; }`;

const ids = new Set<number>();
let keeper: Writable | undefined;

function startKeeper(): Writable {
  const child = spawn("/bin/sh", ["-c", KEEPER], { cwd: "/", stdio: ["pipe", "ignore", "ignore"], detached: true });
  const forget = () => {
    keeper = undefined;
  };
  child.on("error", forget).on("exit", forget).unref();
  return child.stdin.on("error", forget);
}

function tell(): void {
  if (process.platform === "win32") return;
  keeper ??= startKeeper();
  keeper.write(`${[...ids].join(" ")}\n`);
}

/** A negative id names a process group. Gives the function to call at its end: the id may then become a stranger's. */
export function endWithThisProcess(id: number): () => void {
  ids.add(id);
  tell();
  return () => {
    if (ids.delete(id)) tell();
  };
}
