// Reading what the user keeps. A file that cannot be read is neither missing nor damaged: whoever takes it for either
// starts afresh and writes over it.
import { existsSync, lstatSync, readlinkSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { errorCode, inEnglish, isMissing, sentencesOf, UserError } from "./portable";
import { readTextFile, readTextFileSync } from "./read-file";

/**
 * Why a call for the path failed, in words that name it. Undefined when nothing is there. A link that leads nowhere is
 * something: what it names may lie on a drive that is not connected.
 */
export function whyUnread(path: string, failure: unknown): Error | undefined {
  if (isMissing(failure)) {
    const end = endOfWay(resolve(path));
    if (!existsSync(end)) {
      return new UserError({ key: "failure.deadLink", values: { path: end, target: readlinkSync(end) } });
    }
    // To list what is no folder fails as if nothing were there.
    if (errorCode(failure) === "ENOENT" || end !== resolve(path)) return undefined;
  }
  const reason = sentencesOf(failure);
  // Some failures of the system name no file.
  if (failure instanceof Error && inEnglish(reason).includes(path)) return failure;
  return new UserError({ key: "failure.unread", values: { path } }, ...reason);
}

/** The last part of the way to the path that is there, if only as a link. */
function endOfWay(path: string): string {
  try {
    lstatSync(path);
    return path;
  } catch {
    return dirname(path) === path ? path : endOfWay(dirname(path));
  }
}

/** The text of a file of the user's. Undefined only when there is none; every other failure names the file. */
export async function readStoredText(path: string, maxBytes?: number): Promise<string | undefined> {
  try {
    return await readTextFile(path, maxBytes);
  } catch (error) {
    const failure = whyUnread(path, error);
    if (failure) throw failure;
    return undefined;
  }
}

/** As `readStoredText`, only for small files whose callers cannot wait. */
export function readStoredTextSync(path: string, maxBytes?: number): string | undefined {
  try {
    return readTextFileSync(path, maxBytes);
  } catch (error) {
    const failure = whyUnread(path, error);
    if (failure) throw failure;
    return undefined;
  }
}
