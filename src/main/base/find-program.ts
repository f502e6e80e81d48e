// Looks a program up on the PATH as the system's shell would.
import { statSync } from "node:fs";
import { posix, win32 } from "node:path";

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export function findProgram(
  program: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  exists: (path: string) => boolean = isFile,
): string | null {
  const windows = platform === "win32";
  const style = windows ? win32 : posix;
  const split = (list: string) => list.split(style.delimiter).filter((part) => part !== "");
  const extensions =
    windows && style.extname(program) === "" ? split((env["PATHEXT"] ?? ".COM;.EXE;.BAT;.CMD").toLowerCase()) : [""];
  const isPath = program.includes("/") || program.includes(style.sep);
  // What is found in a relative folder would be started from the project's.
  const folders = split(env["PATH"] ?? "").filter((folder) => style.isAbsolute(folder));
  const places = isPath ? [program] : folders.map((folder) => style.join(folder, program));
  return (
    places.flatMap((place) => extensions.map((extension) => place + extension)).find((path) => exists(path)) ?? null
  );
}
