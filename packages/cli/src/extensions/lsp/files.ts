// What has changed in a project between two questions. Servers leave the watching of files to their client.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { ripgrep } from "../../tools";

const MAX_FILES = 50_000;
const AT_ONCE = 200;
const CHANGE = { created: 1, changed: 2, deleted: 3 };
/** Files that tell a server how the project is built. */
const PROJECT_FILES = [".json", ".toml", ".mod", ".yaml", ".yml", ".xml"];

/** When each file was last written, by its path. */
export type FileTimes = ReadonlyMap<string, number>;

/** Leaves out what git ignores. */
export async function readFileTimes(
  folder: string,
  extensions: readonly string[],
  signal: AbortSignal,
): Promise<FileTimes> {
  const endings = [...extensions, ...PROJECT_FILES];
  const paths: string[] = [];
  for await (const path of ripgrep({ options: ["--files", "--null"], folder, target: ".", separator: "\0", signal })) {
    if (endings.some((ending) => path.toLowerCase().endsWith(ending))) paths.push(join(folder, path));
    if (paths.length >= MAX_FILES) break;
  }
  const times = new Map<string, number>();
  const read = async (path: string) => times.set(path, (await stat(path).catch(() => undefined))?.ctimeMs ?? 0);
  for (let at = 0; at < paths.length; at += AT_ONCE) await Promise.all(paths.slice(at, at + AT_ONCE).map(read));
  return times;
}

export function changesBetween(before: FileTimes, now: FileTimes): { uri: string; type: number }[] {
  const written = [...now.keys()].filter((path) => before.get(path) !== now.get(path));
  const deleted = [...before.keys()].filter((path) => !now.has(path));
  return [
    ...written.map((path) => ({
      uri: pathToFileURL(path).href,
      type: before.has(path) ? CHANGE.changed : CHANGE.created,
    })),
    ...deleted.map((path) => ({ uri: pathToFileURL(path).href, type: CHANGE.deleted })),
  ];
}
