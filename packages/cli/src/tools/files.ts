// What the file tools share: how a path is read and how a failure is worded.
import { appendFile, stat, truncate, writeFile } from "node:fs/promises";
import nativeStyle, { type PlatformPath, resolve } from "node:path";
import { errorCode, errorMessage, isInside, kindOfPath } from "@tolvan-ai/base";
import { expandHome, MAX_PATH_LENGTH } from "../environment";

export const ABORTED = "Operation aborted";

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error(ABORTED);
}

/** The composer marks a path with a leading "@", and models copy it. But a folder may really be called "@types". */
export function resolveToolPath(path: string, cwd: string): string {
  if (path.length > MAX_PATH_LENGTH) throw new Error(`The path has ${path.length} characters, which no file has.`);
  const [marked] = /^@[^\\/]*/.exec(path) ?? [];
  const isMark = marked !== undefined && !kindOfPath(resolve(cwd, marked));
  return resolve(cwd, expandHome(isMark ? path.slice(1) : path));
}

/** The absolute path of a file, for the user to approve. With ".." the model's own spelling can read as another file. */
export function shownPath(file: string, cwd: string, style: PlatformPath = nativeStyle): string {
  return isInside(cwd, file, style) ? style.relative(cwd, file) || "." : file;
}

/** Windows connects to the host that such a path names, and tells it the user's name and the hash of their password. */
function hostOf(path: string): string | undefined {
  return /^\\\\([^\\]+)/.exec(path)?.[1]?.toLowerCase();
}

/** Whether so much as a look at the absolute path reaches another host than the one that holds the working folder. */
export function isOnOtherHost(file: string, cwd: string): boolean {
  const host = hostOf(file);
  return host !== undefined && host !== hostOf(cwd);
}

/** Runs the work on a path; a failure names the path as the model gave it. */
export async function onPath<Result>(
  path: string,
  cwd: string,
  work: (absolute: string) => Promise<Result>,
): Promise<Result> {
  const absolute = resolveToolPath(path, cwd);
  try {
    return await work(absolute);
  } catch (error) {
    throw new Error(failureText(error, path, absolute), { cause: error });
  }
}

function failureText(error: unknown, path: string, absolute: string): string {
  switch (errorCode(error)) {
    case "ENOENT": {
      const [, file, line] = /^(.+?):(\d+)/.exec(path) ?? [];
      return `Path not found: ${path}${line ? `. Read ${file} with offset=${line}.` : ""}`;
    }
    case "EISDIR":
      return `${path} is a folder, not a file.`;
    case "EEXIST":
    case "ENOTDIR":
      return `A part of the path ${path} is a file, not a folder.`;
    case "EACCES":
    case "EPERM":
      return `Permission denied: ${path}`;
    case undefined:
      return errorMessage(error);
    default:
      return errorMessage(error).replaceAll(absolute, () => path);
  }
}

/** Refuses what is no regular file. A pipe or a device would keep a read or a write waiting for ever. */
export async function requireRegularFile(path: string): Promise<number> {
  const facts = await stat(path);
  if (facts.isFile()) return facts.size;
  if (facts.isDirectory()) throw Object.assign(new Error(`${path} is a folder.`), { code: "EISDIR" });
  throw new Error("The path names a device or a pipe, not a regular file.");
}

export function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

/**
 * Writes in place, so that the file keeps its mode, its owner and its links. It grows first: a plain write empties the
 * file before it finds the disk full.
 */
export async function overwrite(path: string, content: string | Buffer): Promise<void> {
  const bytes = typeof content === "string" ? Buffer.from(content) : content;
  if (!(await exists(path))) return writeFile(path, bytes);
  const size = await requireRegularFile(path);
  await appendFile(path, bytes.subarray(size)).catch(async (error) => {
    await truncate(path, size);
    throw error;
  });
  await writeFile(path, bytes.subarray(0, size), { flag: "r+" });
  await truncate(path, bytes.length);
}
