// Node opens everything close-on-exec, but the library for pseudo-terminals does not, and Node cannot set the flag
// afterwards. Whoever inherits a terminal's master side can read it and type into it. Only Linux is concerned: macOS
// starts programs with nothing but what they are given, and Windows has no such descriptor.
import { fstatSync, openSync } from "node:fs";
import { findProgram } from "./find";

export type Stdio = readonly ("pipe" | "ignore")[];

/** The device of each descriptor, by which its number is known to have been closed or given to something else. */
const devices = new Map<number, number>();
let nullDevice: number | undefined;

/** Keeps a device's descriptor that is not close-on-exec from every program started until it is closed. */
export function keepFromPrograms(descriptor: number): void {
  if (process.platform === "linux") devices.set(descriptor, fstatSync(descriptor).rdev);
}

function deviceOf(descriptor: number): number | undefined {
  try {
    return fstatSync(descriptor).rdev;
  } catch {
    return undefined;
  }
}

function keptDescriptors(): number[] {
  for (const [descriptor, device] of devices) if (deviceOf(descriptor) !== device) devices.delete(descriptor);
  return [...devices.keys()];
}

/** Adds /dev/null in the place of each kept descriptor: past the third place, "ignore" leaves what is there. */
export function coveringDescriptors(stdio: Stdio): (Stdio[number] | number)[] {
  const kept = keptDescriptors();
  if (kept.length === 0) return [...stdio];
  nullDevice ??= openSync("/dev/null", "r");
  const cover = nullDevice;
  const length = Math.max(stdio.length, Math.max(...kept) + 1);
  return Array.from({ length }, (_, place) => stdio[place] ?? (kept.includes(place) ? cover : "ignore"));
}

/** For a library that forks by itself: a command that closes the kept descriptors and then becomes the given one. */
export function withoutDescriptors(
  file: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): [file: string, args: string[]] {
  const closing = keptDescriptors().map((descriptor) => `${descriptor}>&-`);
  if (closing.length === 0) return [file, [...args]];
  // A bash that runs a script takes the prompts out of the environment.
  const prompts = ["PS1", "PS2"].flatMap((name) => (env[name] === undefined ? [] : `${name}=${env[name]}`));
  const restoring = prompts.map(() => 'export "$1"; shift; ').join("");
  const script = ["-c", `exec ${closing.join(" ")}; ${restoring}exec "$0" "$@"`, file, ...prompts, ...args];
  // Debian's sh knows only descriptors of one digit; that of systems without bash knows all. "-p" reads no start-up file.
  const bash = findProgram("/bin/bash") ?? findProgram("bash");
  return bash ? [bash, ["-p", ...script]] : ["/bin/sh", script];
}
