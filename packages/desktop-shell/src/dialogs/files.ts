// The file system as a file dialog sees it.
import { mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { errorCode, errorMessage, within } from "@tolvan-ai/base";
import { fillName, type ShellTexts } from "../texts";
import type { FileFailure, FileQuestions, FolderEntry, Found, Listing } from "../world-messages";

/**
 * Error codes that have a text of their own. Any other code falls back to the error's own message.
 */
const FAILURE_TEXTS: Readonly<Record<string, keyof ShellTexts>> = {
  ENOENT: "notFound",
  ENOTDIR: "notAFolder",
  EACCES: "notAllowed",
  EPERM: "notAllowed",
  EEXIST: "alreadyExists",
};

/** A network drive that has gone may never answer. */
const LONGEST_LOOK_MS = 5000;

/** Each of these takes one of the process's few threads for files, so no path is asked about twice at once. */
const looks = new Map<string, Promise<boolean>>();

/**
 * Does not reject: whatever `stat` fails on counts as no folder. The entry stays in `looks` until
 * `stat` settles, even when the caller has stopped waiting, so asking again about a dead drive
 * joins the pending look.
 */
function look(path: string): Promise<boolean> {
  const facts = stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
  looks.set(path, facts);
  return facts.finally(() => looks.delete(path));
}

/** False also for what does not answer. */
export async function isFolder(path: string): Promise<boolean> {
  return (await within(LONGEST_LOOK_MS, looks.get(path) ?? look(path))) ?? false;
}

async function list(path: string): Promise<Listing> {
  const found = await readdir(path, { withFileTypes: true });
  // A directory entry describes a link and not its target, so links are looked up in order to list
  // a link to a folder as a folder.
  const entries: FolderEntry[] = await Promise.all(
    found.map(async (entry) => ({
      name: entry.name,
      folder: entry.isSymbolicLink() ? await isFolder(join(path, entry.name)) : entry.isDirectory(),
    })),
  );
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  // Folders come first: for a file `a` and a folder `b` the difference is 1 - 0 = 1, which puts
  // `b` ahead. Two of a kind give 0 and are ordered by name.
  entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name));
  // The root is its own `dirname`, and so has no parent to go up to.
  return { kind: "listing", path, parent: dirname(path) === path ? null : dirname(path), entries };
}

async function find(path: string): Promise<Found> {
  const name = basename(path);
  try {
    return { kind: (await stat(path)).isDirectory() ? "folder" : "file", path, name };
  } catch (error) {
    // A name is free when nothing has it but its folder exists. With that folder missing too, the
    // error goes on and becomes a failure.
    if (errorCode(error) === "ENOENT" && (await isFolder(dirname(path)))) return { kind: "free", path, name };
    throw error;
  }
}

export function fileQuestions(home: string, texts: () => ShellTexts): FileQuestions {
  function about<Answer>(ask: (path: string) => Promise<Answer>) {
    return (folder: string, typed: string): Promise<Answer | FileFailure> => {
      // A relative entry counts from the folder in view, and an absolute one replaces it. `~/many`
      // becomes `many` in the home folder, while `~many` stays an ordinary name. The replacement
      // is a function so that a `$` in the home path is taken literally.
      const path = resolve(
        folder,
        typed.replace(/^~(?=$|[\\/])/, () => home),
      );
      return ask(path).catch((error: unknown) => {
        const key = FAILURE_TEXTS[String(errorCode(error))];
        return { kind: "failed", message: key ? fillName(texts()[key], path) : errorMessage(error) };
      });
    };
  }
  // `makeFolder` makes one level, so an existing name or a missing parent fails. On success it
  // answers with the listing of the new folder.
  return {
    list: about(list),
    find: about(find),
    makeFolder: about((path) => mkdir(path).then(() => list(path))),
  };
}
