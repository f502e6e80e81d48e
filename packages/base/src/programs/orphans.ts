// Programs would live on if this process were killed. A small shell holds the list of their groups, and ends them when
// its input closes: the system does that however this process ends, at an ordinary quit too.
import { spawn } from "node:child_process";
import type { Writable } from "node:stream";
import { coveringDescriptors } from "./descriptors";

// A group that has ended leaves the list at once, since its id may become a stranger's before the last signal.
const KEEPER = `while read -r line; do groups=$line; done
signal=TERM round=0
while [ -n "$groups" ] && [ $round -le 20 ]; do
  [ $round = 20 ] && signal=KILL
  left=
  for group in $groups; do kill -s $signal -- -$group && left="$left $group"; done
  groups=$left signal=0 round=$((round + 1))
  [ -z "$groups" ] || sleep 0.1
done`;

const groups = new Set<{ readonly leader: number }>();
let keeper: Writable | undefined;

/** Starts the keeper unless it runs. Done before a spawn, it leaves a single write between that and being listed. */
export function startKeeper(): void {
  if (keeper || process.platform === "win32") return;
  const child = spawn("/bin/sh", ["-c", KEEPER], {
    cwd: "/",
    env: { PATH: `/usr/bin:/bin:${process.env["PATH"] ?? "/sbin"}` },
    stdio: coveringDescriptors(["pipe", "ignore", "ignore"]),
    detached: true,
  });
  const forget = () => {
    if (keeper === child.stdin) keeper = undefined;
  };
  child.on("error", forget).on("exit", forget).unref();
  keeper = child.stdin?.on("error", forget);
}

function tell(): void {
  startKeeper();
  keeper?.write(`${[...groups].map(({ leader }) => leader).join(" ")}\n`);
}

/** Has a process group end with this process. Gives the function to call when it has no member left. */
export function endWithThisProcess(leader: number): () => void {
  const group = { leader };
  groups.add(group);
  tell();
  return () => {
    if (groups.delete(group)) tell();
  };
}
