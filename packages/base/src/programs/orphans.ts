// Programs would live on if this process were killed. A small shell holds the list of their groups, and ends them when
// its input closes: the system does that however this process ends, at an ordinary quit too.
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Writable } from "node:stream";
import { coveringDescriptors } from "./descriptors";

const MARK = "TOLVAN_PROGRAM";
const NOT_STARTING = "-";

// Each line holds the mark of a program that is being started, then all groups. What has the mark may be all that is left
// of its group, whose id stands third behind the name in "stat".
// A group that has ended leaves the list at once, since its id may become a stranger's before the last signal.
const KEEPER = `while read -r first rest; do mark=$first groups=$rest; done
if [ -n "$mark" ] && [ "$mark" != ${NOT_STARTING} ]; then
  sleep 0.2
  for file in $(grep -lF "${MARK}=$mark" /proc/[0-9]*/environ); do
    groups="$groups $(sed 's/.*) . [0-9]* \\([0-9]*\\) .*/\\1/' \${file%environ}stat)"
  done
fi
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

function startKeeper(): void {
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

function tell(mark = NOT_STARTING): void {
  startKeeper();
  keeper?.write(`${mark} ${[...groups].map(({ leader }) => leader).join(" ")}\n`);
}

/**
 * Covers a kill between a program's birth and the listing of its group, which on a busy machine is long. `start` adds
 * the variables to the program's environment, where the keeper finds it on Linux.
 */
export function whileStarting<Started>(start: (variables: NodeJS.ProcessEnv) => Started): Started {
  const mark = randomUUID();
  tell(mark);
  try {
    return start(process.platform === "linux" ? { [MARK]: mark } : {});
  } finally {
    tell();
  }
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
