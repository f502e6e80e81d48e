// Copies a folder of the user's data into another one, which may hold a part of it already.
import * as fs from "node:fs";
import { lstat, readdir, stat, statfs } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { isInside, isMissing, UserError, whenFree } from "@tolvan-ai/base";

/** The page engine's. */
const CACHES = new Set([
  "Cache",
  "Code Cache",
  "GPUCache",
  "DawnCache",
  "DawnGraphiteCache",
  "DawnWebGPUCache",
  "GrShaderCache",
  "ShaderCache",
]);

const MEGABYTE = 2 ** 20;

export interface CopyStep {
  readonly bytes: number;
  /** Notes in `added` what it makes. */
  run(added: string[]): void | Promise<void>;
}

const orIfMissing =
  <Value>(value: Value) =>
  (error: unknown) =>
    isMissing(error) ? value : Promise.reject(error);

/** What the target lacks of the folder, each folder before what it holds. `leftOut` names entries of the folder itself. */
export async function planCopy(
  from: string,
  to: string,
  leftOut: readonly string[] = [],
  root = from,
): Promise<CopyStep[]> {
  const steps: CopyStep[] = [{ bytes: 0, run: (added) => makeFolder(from, to, added) }];
  // What is in use changes: a cache of the browser may go meanwhile.
  for (const entry of await readdir(from, { withFileTypes: true }).catch(orIfMissing([]))) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (CACHES.has(entry.name) || leftOut.includes(entry.name)) continue;
    if (entry.isDirectory()) steps.push(...(await planCopy(source, target, [], root)));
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

export async function requireRoom(folder: string, steps: readonly CopyStep[]): Promise<void> {
  const needed = steps.reduce((sum, { bytes }) => sum + bytes, 0);
  const { blocks, bavail, bsize } = await statfs(folder);
  const free = bavail * bsize;
  // Some network file systems tell no sizes at all.
  if (blocks === 0 || needed <= free) return;
  const values = { folder, needed: Math.ceil(needed / MEGABYTE), free: Math.floor(free / MEGABYTE) };
  throw new UserError({ key: "failure.noRoomForData", values });
}

/**
 * Runs the steps, then `commit`. After a failure the source stays in use, so what they have added is removed: the next
 * attempt would keep it, stale by then.
 */
export async function copyAll(steps: readonly CopyStep[], commit: () => void): Promise<void> {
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
