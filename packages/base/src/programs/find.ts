// Looks a program up on the PATH.
import { accessSync, constants, statSync } from "node:fs";
import { posix, win32 } from "node:path";

interface System {
  readonly env?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
  readonly exists?: (path: string) => boolean;
}

/** Whether the path names a file that this user may execute. */
export function isProgram(path: string): boolean {
  try {
    if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return false;
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Every place where a program of that name could be, the best first. A name with a folder in it stands for itself. */
export function pathCandidates(
  name: string,
  { env = process.env, platform = process.platform }: System = {},
): string[] {
  const style = platform === "win32" ? win32 : posix;
  const needsEnding = platform === "win32" && !/\.(com|exe|bat|cmd)$/i.test(name);
  const endings = needsEnding ? [".com", ".exe", ".bat", ".cmd"] : [""];
  // What is found in a relative folder would be started from the project's. A copy of Windows' environment says "Path".
  const folders = (env["PATH"] ?? env["Path"] ?? "").split(style.delimiter).filter(style.isAbsolute);
  const isPath = name.includes("/") || name.includes(style.sep);
  const places = isPath ? [name] : folders.map((folder) => style.join(folder, name));
  return places.flatMap((place) => endings.map((ending) => place + ending));
}

/** The path of the program that a shell would start for this name, but never one from a relative folder on the PATH. */
export function findProgram(name: string, system: System = {}): string | undefined {
  const { exists = isProgram } = system;
  return pathCandidates(name, system).find((path) => exists(path));
}
