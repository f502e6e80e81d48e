// The pointer that moves the desktop's and the agent's data to a folder of the user's choice, at the next start.
import * as fs from "node:fs";
import { lstat, readdir, stat, statfs } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import {
  errorCode,
  isInside,
  isMissing,
  kindOfPath,
  parseJson,
  readStoredTextSync,
  realPath,
  samePath,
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

const MEGABYTE = 2 ** 20;

export interface DataFolders {
  readonly agent: string;
  readonly desktop: string;
}

export interface DataLocation {
  readonly folder: string;
  /** The folders still to be copied there. */
  readonly source?: DataFolders;
}

/** What keeps a run from the data folder that the user has chosen. */
export type DataProblem =
  /** The pointer cannot be read, so nobody knows which one that is. */
  | { readonly kind: "pointer"; readonly error: unknown }
  | { readonly kind: "away"; readonly folder: string }
  | { readonly kind: "not-copied"; readonly folder: string; readonly error: unknown };

/** Where the desktop's data lies in one run. */
export interface DataPlace {
  readonly folder: string;
  /** The pointer lies here. */
  readonly defaultFolder: string;
  readonly problem?: DataProblem;
}

export function dataLayout(folder: string): DataFolders {
  return { agent: join(folder, "agent"), desktop: join(folder, "desktop") };
}

export function readDataLocation(defaultFolder: string): DataLocation | null {
  const file = join(defaultFolder, LOCATION_FILE);
  const text = readStoredTextSync(file);
  if (text === undefined) return null;
  const pointer = parseJson(text, file);
  const folder = stringField(pointer, "folder");
  if (!folder) throw new UserError({ key: "failure.unread", values: { path: file } });
  const agent = stringField(field(pointer, "source"), "agent");
  const desktop = stringField(field(pointer, "source"), "desktop");
  return typeof agent === "string" && typeof desktop === "string" ? { folder, source: { agent, desktop } } : { folder };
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

/**
 * The part of the data that cannot be had now, as on a drive that is not connected. The drive's empty mount point may
 * be there all the same, so it is these folders that tell.
 */
function missingPart({ agent, desktop }: DataFolders): string | undefined {
  return [agent, desktop].find((part) => kindOfPath(part) !== "folder");
}

/**
 * Follows the pointer, copying the data first where that is due. Where the data cannot be used, the pointer is kept and
 * the folder is the default one.
 */
export async function applyDataLocation(
  defaultFolder: string,
  isTaken: (folder: string) => Promise<boolean>,
  environment: NodeJS.ProcessEnv,
): Promise<DataPlace> {
  const runIn = (folder: string, problem?: DataProblem) => ({ folder, defaultFolder, ...(problem && { problem }) });
  const use = ({ agent, desktop }: DataFolders, problem?: DataProblem) => {
    environment["TOLVAN_CODING_AGENT_DIR"] ||= agent;
    return runIn(desktop, problem);
  };
  let location: DataLocation | null;
  try {
    location = readDataLocation(defaultFolder);
  } catch (error) {
    return runIn(defaultFolder, { kind: "pointer", error });
  }
  if (!location) return runIn(defaultFolder);
  const { folder, source } = location;
  if (source) {
    const away = missingPart(source);
    if (away) return runIn(defaultFolder, { kind: "away", folder: away });
    const copy = await copyOnce(defaultFolder, { folder, source }, isTaken);
    if (copy.stays) return use(source, copy.problem);
  }
  const folders = dataLayout(folder);
  const isThere = !missingPart(folders) && Object.values(folders).every(takesFiles);
  return isThere ? use(folders) : runIn(defaultFolder, { kind: "away", folder });
}

/**
 * No window shows while a long copy runs, so the user may start the app again. That start waits here, and then finds a
 * pointer without a source: two copies at once would remove each other's files.
 */
async function copyOnce(
  defaultFolder: string,
  { folder, source }: Required<DataLocation>,
  isTaken: (folder: string) => Promise<boolean>,
): Promise<{ readonly stays: boolean; readonly problem?: DataProblem }> {
  // The start has not loaded the texts yet, of which the failures below are made.
  await import("../../shared/strings");
  const pointer = join(defaultFolder, LOCATION_FILE);
  const isCopied = () => !readDataLocation(defaultFolder)?.source;
  try {
    return await withFileLock(pointer, async () => {
      if (isCopied()) return { stays: false };
      // An instance that still runs on the source is still writing to it; this start will only bring it forward.
      if (await isTaken(source.desktop)) return { stays: true };
      await copyData(source, folder, () => writeDataLocation(defaultFolder, { folder }));
      return { stays: false };
    });
  } catch (error) {
    // Another start still copies. Without a lock there is none: a full disk takes not even that.
    if (kindOfPath(`${pointer}.lock`) === "folder") throw error;
    console.warn(`The data could not be copied to ${folder}`, error);
    return isCopied() ? { stays: false } : { stays: true, problem: { kind: "not-copied", folder, error } };
  }
}

interface CopyStep {
  readonly bytes: number;
  /** Notes in `added` what it makes. */
  run(added: string[]): void | Promise<void>;
}

const orIfMissing =
  <Value>(value: Value) =>
  (error: unknown) =>
    isMissing(error) ? value : Promise.reject(error);

/** What the target lacks of the folder, each folder before what it holds. */
async function planCopy(from: string, to: string, root = from): Promise<CopyStep[]> {
  const steps: CopyStep[] = [{ bytes: 0, run: (added) => makeFolder(from, to, added) }];
  // What is in use changes: a cache of the browser may go meanwhile.
  for (const entry of await readdir(from, { withFileTypes: true }).catch(orIfMissing([]))) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    // The pointer stays behind: beside the copied data it would lead a start on that folder elsewhere.
    if (SKIP.has(entry.name) || source === join(root, LOCATION_FILE)) continue;
    if (entry.isDirectory()) steps.push(...(await planCopy(source, target, root)));
    else if (await lstat(target).catch(() => undefined)) continue;
    else if (entry.isSymbolicLink()) steps.push({ bytes: 0, run: (added) => copyLink(source, target, added, root) });
    else if (entry.isFile())
      steps.push({
        bytes: (await stat(source).catch(orIfMissing({ size: 0 }))).size,
        run: (added) => copyFile(source, target, added),
      });
  }
  return steps;
}

async function requireRoom(folder: string, steps: readonly CopyStep[]): Promise<void> {
  const needed = steps.reduce((sum, { bytes }) => sum + bytes, 0);
  const { blocks, bavail, bsize } = await statfs(folder);
  const free = bavail * bsize;
  // Some network file systems tell no sizes at all.
  if (blocks === 0 || needed <= free) return;
  const values = { folder, needed: Math.ceil(needed / MEGABYTE), free: Math.floor(free / MEGABYTE) };
  throw new UserError({ key: "failure.noRoomForData", values });
}

/** What is to be done so that the folder holds the data. Fails where there is no room for it. */
async function planMove(source: DataFolders, folder: string): Promise<CopyStep[]> {
  const target = dataLayout(folder);
  const steps = [
    ...(await planCopy(realPath(source.desktop), target.desktop)),
    ...(await planCopy(realPath(source.agent), target.agent)),
  ];
  await requireRoom(folder, steps);
  return steps;
}

/**
 * Copies what the folder lacks, then runs `commit`. After a failure the app goes on with the source, so what this
 * attempt added is removed: the next one would keep it, stale by then.
 */
async function copyData(source: DataFolders, folder: string, commit: () => void): Promise<void> {
  const away = missingPart(dataLayout(folder));
  if (away) throw new UserError({ key: "failure.noFolder", values: { folder: away } });
  if (!takesFiles(folder)) throw new UserError({ key: "failure.cannotWriteIn", values: { folder } });
  const steps = await planMove(source, folder);
  const added: string[] = [];
  try {
    for (const step of steps) await step.run(added);
    commit();
  } catch (error) {
    for (const path of added) fs.rmSync(path, { recursive: true, force: true });
    throw error;
  }
}

function makeFolder(from: string, to: string, added: string[]): void {
  const made = fs.mkdirSync(to, { recursive: true, mode: fs.statSync(from).mode | 0o700 });
  if (made) added.push(made);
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

/** The pointer that moves the data in use to `folder`. Its own folders are made there, by which a later start knows it. */
export async function locationFor(folder: string, copy: boolean, inUse: DataFolders): Promise<DataLocation> {
  if (!fs.existsSync(folder)) throw new UserError({ key: "failure.noFolder", values: { folder } });
  const chosen = realPath(folder);
  const overlaps = (used: string) => isInside(chosen, used) || isInside(used, chosen);
  if ([inUse.desktop, inUse.agent].map(realPath).some(overlaps)) {
    throw new UserError({ key: "failure.ownDataFolder" });
  }
  if (!takesFiles(folder)) throw new UserError({ key: "failure.cannotWriteIn", values: { folder } });
  if (copy) {
    // Nobody may have used the agent yet. At the next start a missing folder is one that is away.
    fs.mkdirSync(inUse.agent, { recursive: true });
    await planMove(inUse, folder);
  }
  for (const part of Object.values(dataLayout(folder))) fs.mkdirSync(part, { recursive: true, mode: 0o700 });
  return { folder: resolve(folder), ...(copy && { source: inUse }) };
}

export function dataFolder(defaultFolder: string, inUse: DataFolders): DataFolder {
  return {
    agent: inUse.agent,
    folder: samePath(inUse.desktop, defaultFolder) ? null : dirname(inUse.desktop),
    pending: pendingFolder(defaultFolder, inUse),
  };
}

/** Null for a pointer that cannot be read, too: the start has told of that. */
function pendingFolder(defaultFolder: string, inUse: DataFolders): string | null {
  try {
    const named = readDataLocation(defaultFolder)?.folder;
    return named && !samePath(dataLayout(named).desktop, inUse.desktop) ? named : null;
  } catch {
    return null;
  }
}
