// How long a process has been running. Its id alone does not tell which process it is: the system gives ids out again.
import { runProgram } from "./run";

/** In seconds. Undefined when it has ended, and where the system does not tell. */
export async function processAge(id: number): Promise<number | undefined> {
  const { stdout } = await runProgram("ps", ["-o", "etime=", "-p", String(id)], { timeoutMs: 5_000 });
  // "[[days-]hours:]minutes:seconds"
  const [, days = 0, hours = 0, minutes, seconds] =
    /^\s*(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)\s*$/.exec(stdout.toString()) ?? [];
  if (minutes === undefined) return undefined;
  return ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
}
