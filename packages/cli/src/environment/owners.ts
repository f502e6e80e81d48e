// Where several people use one computer, each may put files where the agent of another looks for them.
import { lstatSync, type Stats, statSync } from "node:fs";

/** Windows tells neither owners nor who may write. */
const isTold = process.platform !== "win32";

function factsOf(path: string, stat: typeof statSync = statSync): Stats | undefined {
  return stat(path, { throwIfNoEntry: false });
}

export function isOpenToAll(folder: string): boolean {
  return isTold && ((factsOf(folder)?.mode ?? 0) & 0o002) !== 0;
}

/** Whether a file, or the link that leads to it, is neither the user's, root's nor that of the project folder's owner. */
export function isStrangers(path: string, project: string): boolean {
  const known = [0, process.getuid?.(), factsOf(project)?.uid];
  return isTold && [factsOf(path), factsOf(path, lstatSync)].some((facts) => !known.includes(facts?.uid));
}
