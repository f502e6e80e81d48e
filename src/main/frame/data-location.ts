// The pointer that moves the desktop's and the agent's data to a folder of the user's choice, at the next start.
import * as fs from "node:fs";
import { dirname, join, resolve } from "node:path";
import {
  errorCode,
  isInside,
  kindOfPath,
  parseJson,
  readStoredTextSync,
  realPath,
  samePath,
  UserError,
  withFileLock,
  writeFileAtomicSync,
} from "@tolvan-ai/base";
import type { DataFolder } from "../../shared/settings";
import { field, stringField } from "../base/fields";
import { type CopyStep, copyAll, planCopy, requireRoom } from "./data-copy";

export const LOCATION_FILE = "location.json";

/** With the lock under which the copy runs. Beside the copied data it would lead a start on that folder elsewhere. */
const POINTER = [LOCATION_FILE, `${LOCATION_FILE}.lock`];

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

/** What is to be done so that the folder holds the data. Fails where there is no room for it. */
async function planMove(source: DataFolders, folder: string): Promise<CopyStep[]> {
  const target = dataLayout(folder);
  const steps = [
    ...(await planCopy(realPath(source.desktop), target.desktop, POINTER)),
    ...(await planCopy(realPath(source.agent), target.agent, POINTER)),
  ];
  await requireRoom(folder, steps);
  return steps;
}

async function copyData(source: DataFolders, folder: string, commit: () => void): Promise<void> {
  const away = missingPart(dataLayout(folder));
  if (away) throw new UserError({ key: "failure.noFolder", values: { folder: away } });
  if (!takesFiles(folder)) throw new UserError({ key: "failure.cannotWriteIn", values: { folder } });
  await copyAll(await planMove(source, folder), commit);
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
