// Commands run in process groups of their own, which would live on if this process were killed. A small shell holds
// the list of them, and ends them when its input closes: the system does that however this process ends.
import { spawn } from "node:child_process";
import type { Writable } from "node:stream";

const KEEPER = `while read -r line; do groups=$line; done
[ -z "$groups" ] || { kill -s TERM -- $groups; sleep 2; kill -s KILL -- $groups; }`;

const groups = new Set<number>();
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
  keeper ??= startKeeper();
  keeper.write(`${[...groups].map((leader) => -leader).join(" ")}\n`);
}

/** Gives the function to call once the group has ended: its id may then become a stranger's. */
export function endWithThisProcess(leader: number): () => void {
  groups.add(leader);
  tell();
  return () => {
    if (groups.delete(leader)) tell();
  };
}
