// The pointer that moves the desktop's and the agent's data to a folder of the user's choice, at the next start.
import * as fs from "node:fs";
import { dirname, join, resolve } from "node:path";
import {
  errorCode,
  isInside,
  kindOfPath,
  readTextFileSync,
  realPath,
  samePath,
  tryParseJson,
  UserError,
  whenFree,
  withFileLock,
  writeFileAtomicSync,
} from "@tolvan-ai/base";
import type { DataFolder } from "../../shared/settings";
import { field, stringField } from "../base/fields";

export const LOCATION_FILE = "location.json";

/** The page engine's caches, and the lock under which the copy runs. */
const SKIP = new Set([
  "Cache",
  "Code Cache",
  "GPUCache",
  "DawnCache",
  "DawnGraphiteCache",
  "DawnWebGPUCache",
  "GrShaderCache",
  "ShaderCache",
  `${LOCATION_FILE}.lock`,
]);

export interface DataFolders {
  readonly agent: string;
  readonly desktop: string;
}

export interface DataLocation {
  readonly folder: string;
  /** The folders still to be copied there. */
  readonly source?: DataFolders;
}

export function dataLayout(folder: string): DataFolders {
  return { agent: join(folder, "agent"), desktop: join(folder, "desktop") };
}

export function readDataLocation(defaultFolder: string): DataLocation | null {
  const pointer = readPointer(join(defaultFolder, LOCATION_FILE));
  const folder = stringField(pointer, "folder");
  if (!folder) return null;
  const agent = stringField(field(pointer, "source"), "agent");
  const desktop = stringField(field(pointer, "source"), "desktop");
  return typeof agent === "string" && typeof desktop === "string" ? { folder, source: { agent, desktop } } : { folder };
}

function readPointer(file: string): unknown {
  try {
    return tryParseJson(readTextFileSync(file));
  } catch {
    return undefined;
  }
}

export function writeDataLocation(defaultFolder: string, location: DataLocation | null): void {
  const file = join(defaultFolder, LOCATION_FILE);
  if (!location) {
    fs.rmSync(file, { force: true });
    return;
  }
  writeFileAtomicSync(file, `${JSON.stringify(location, null, "\t")}\n`);
}

/** Only a try tells: rights, a read-only drive and special file systems each refuse in their own way. */
function takesFiles(folder: string): boolean {
  try {
    const trial = fs.mkdtempSync(join(folder, ".tolvan-"));
    try {
      // Many USB drives know no links, and without one the browser does not start on its profile.
      if (process.platform !== "win32") fs.symlinkSync("nowhere", join(trial, "link"));
    } finally {
      fs.rmSync(trial, { recursive: true });
    }
    return true;
  } catch (error) {
    // The data on a full disk can still be read.
    return ["ENOSPC", "EDQUOT"].includes(String(errorCode(error)));
  }
}

/** The part of the data to copy that cannot be had now, as on a drive that is not connected. */
export function missingPart({ agent, desktop }: DataFolders): string | undefined {
  return [agent, desktop].find((part) => kindOfPath(part) !== "folder");
}

/** The folder itself is never made: it may lie on a drive that is not connected. */
function canHoldData(folder: string): boolean {
  return Object.values(dataLayout(folder)).every((part) => takesFiles(kindOfPath(part) ? part : folder));
}

/**
 * Follows the pointer, copying the data first where that is due. Gives the desktop data folder of this run: the default
 * one, with the pointer kept, while the data lies where it cannot be used.
 */
export async function applyDataLocation(
  defaultFolder: string,
  isTaken: (folder: string) => Promise<boolean>,
  environment: NodeJS.ProcessEnv,
): Promise<string> {
  const location = readDataLocation(defaultFolder);
  if (!location) return defaultFolder;
  const { folder, source } = location;
  const stay = source && !(await copyOnce(defaultFolder, { folder, source }, isTaken));
  if (stay ? missingPart(source) : !canHoldData(folder)) return defaultFolder;
  const folders = stay ? source : dataLayout(folder);
  environment["TOLVAN_CODING_AGENT_DIR"] ||= folders.agent;
  return folders.desktop;
}

/**
 * False: this run goes on with the source. No window shows while a long copy runs, so the user may start the app again.
 * That start waits here, and then finds a pointer without a source: two copies at once would remove each other's files.
 */
async function copyOnce(
  defaultFolder: string,
  { folder, source }: Required<DataLocation>,
  isTaken: (folder: string) => Promise<boolean>,
): Promise<boolean> {
  const pointer = join(defaultFolder, LOCATION_FILE);
  const isCopied = () => !readDataLocation(defaultFolder)?.source;
  try {
    return await withFileLock(pointer, async () => {
      if (!canHoldData(folder)) throw new UserError({ key: "failure.cannotWriteIn", values: { folder } });
      if (isCopied()) return true;
      // An instance that still runs on the source is still writing to it; this start will only bring it forward.
      if (await isTaken(source.desktop)) return false;
      await copyData(source, dataLayout(folder), () => writeDataLocation(defaultFolder, { folder }));
      return true;
    });
  } catch (error) {
    // Another start still copies. Without a lock there is none: a full disk takes not even that.
    if (kindOfPath(`${pointer}.lock`) === "folder") throw error;
    console.warn(`The data could not be copied to ${folder}`, error);
    return isCopied();
  }
}

/**
 * Copies what the target lacks, then runs `commit`. After a failure the app goes on with the source, so what this
 * attempt added is removed: the next one would keep it, stale by then.
 */
async function copyData(source: DataFolders, target: DataFolders, commit: () => void): Promise<void> {
  const added: string[] = [];
  try {
    for (const part of ["desktop", "agent"] as const) {
      const root = realPath(source[part]);
      await copyFolder(root, target[part], added, root);
    }
    commit();
  } catch (error) {
    for (const path of added) fs.rmSync(path, { recursive: true, force: true });
    throw error;
  }
}

async function copyFolder(from: string, to: string, added: string[], root: string): Promise<void> {
  const made = fs.mkdirSync(to, { recursive: true, mode: fs.statSync(from).mode | 0o700 });
  if (made) added.push(made);
  for (const entry of fs.readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    // The pointer stays behind: beside the copied data it would lead a start on that folder elsewhere.
    if (SKIP.has(entry.name) || source === join(root, LOCATION_FILE)) continue;
    if (entry.isDirectory()) await copyFolder(source, target, added, root);
    else if (fs.lstatSync(target, { throwIfNoEntry: false })) continue;
    else if (entry.isSymbolicLink()) copyLink(source, target, added, root);
    else if (entry.isFile()) await copyFile(source, target, added);
  }
}

function copyLink(source: string, target: string, added: string[], root: string): void {
  const link = fs.readlinkSync(source);
  const end = resolve(dirname(source), link);
  // From another place a relative way out of the folder would lead elsewhere.
  fs.symlinkSync(isInside(root, end) ? link : end, target);
  added.push(target);
}

async function copyFile(source: string, target: string, added: string[]): Promise<void> {
  // A process killed half-way must not leave half a file under the name that the next attempt keeps.
  const partial = `${target}.partial`;
  added.push(partial, target);
  // Not synchronous: a lock that is not renewed meanwhile counts as a dead program's.
  await fs.promises.copyFile(source, partial);
  // Sessions are sorted by them.
  const { atime, mtime } = fs.statSync(source);
  fs.utimesSync(partial, atime, mtime);
  await whenFree(() => fs.promises.rename(partial, target));
}

/** The pointer that moves the data in use to `folder`. */
export function locationFor(folder: string, copy: boolean, inUse: DataFolders): DataLocation {
  if (!fs.existsSync(folder)) throw new UserError({ key: "failure.noFolder", values: { folder } });
  const chosen = realPath(folder);
  const overlaps = (used: string) => isInside(chosen, used) || isInside(used, chosen);
  if ([inUse.desktop, inUse.agent].map(realPath).some(overlaps)) {
    throw new UserError({ key: "failure.ownDataFolder" });
  }
  if (!canHoldData(folder)) throw new UserError({ key: "failure.cannotWriteIn", values: { folder } });
  if (!copy) return { folder: resolve(folder) };
  // Nobody may have used the agent yet. At the next start a missing folder is one that is away.
  fs.mkdirSync(inUse.agent, { recursive: true });
  return { folder: resolve(folder), source: inUse };
}

export function dataFolder(defaultFolder: string, inUse: DataFolders): DataFolder {
  const named = readDataLocation(defaultFolder)?.folder;
  return {
    agent: inUse.agent,
    folder: samePath(inUse.desktop, defaultFolder) ? null : dirname(inUse.desktop),
    pending: named && !samePath(dataLayout(named).desktop, inUse.desktop) ? named : null,
  };
}
