// The agent knows only folders of this computer. An empty mirror folder stands in for the remote one, and every path
// below the mirror's root names the same path on the machine.
import { mkdir } from "node:fs/promises";
import { isAbsolute, join, posix, relative, sep } from "node:path";
import { isInside } from "@tolvan-ai/base";

// A backslash would be taken for a separator, and could lead out of the root.
const WINDOWS_INVALID = /[<>:"|?*\\]|[. ]$|^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

function namesOf(path: string): string[] {
  return posix.resolve("/", path).split("/").filter(Boolean);
}

/** Makes the mirror of a remote folder under a machine's root, and gives its path. */
export async function makeLocalFolder(machineRoot: string, path: string, platform: NodeJS.Platform): Promise<string> {
  const names = namesOf(path);
  if (platform === "win32" && names.some((name) => WINDOWS_INVALID.test(name))) {
    throw new Error(`${path} has a name Windows cannot hold, so it cannot be a workspace on this machine.`);
  }
  const folder = join(machineRoot, ...names);
  await mkdir(folder, { recursive: true });
  return folder;
}

/** Stored sessions know their folder by its first mirror, which may have lain in an earlier data folder. */
export function firstMirror(mirror: string, dataFolder: string, stored: readonly { readonly cwd: string }[]): string {
  const end = `${sep}${relative(dataFolder, mirror)}`;
  return stored.find(({ cwd }) => cwd.endsWith(end))?.cwd ?? mirror;
}

export class RemotePaths {
  readonly remoteCwd: string;
  readonly localCwd: string;

  constructor(
    readonly root: string,
    folder: string,
  ) {
    this.remoteCwd = posix.resolve("/", folder);
    this.localCwd = this.toLocal(folder);
  }

  toLocal(remote: string): string {
    return join(this.root, ...namesOf(remote));
  }

  toRemote(local: string): string {
    if (!isInside(this.root, local)) throw new Error(`${local} is not a path of this machine.`);
    return `/${relative(this.root, local).replaceAll(sep, "/")}`;
  }

  /** The machine's path for one that the model named. `home` is needed only for a path that begins with "~". */
  absolute(named: string, home: string): string {
    if (named === "~" || named.startsWith("~/")) return posix.resolve(home, `.${named.slice(1)}`);
    const ofMirror = isAbsolute(named) && (!named.startsWith("/") || isInside(this.root, named));
    return ofMirror ? this.toRemote(named) : posix.resolve(this.remoteCwd, named);
  }

  /** The relative path by which the agent's tools reach that same place in the mirror. */
  toolPath(named: string, home: string): string {
    const path = posix.relative(this.remoteCwd, this.absolute(named, home)) || ".";
    // The tools would read these as marks once more.
    return /^[@~]/.test(path) ? `./${path}` : path;
  }
}
