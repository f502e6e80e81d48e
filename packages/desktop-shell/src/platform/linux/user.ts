// The user's folders and languages, as the desktop names them.
import { existsSync, lstatSync, mkdirSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { isAbsolute, join, resolve } from "node:path";
import type { FolderName } from "../../types";

/** A socket's path is cut, without a word, after 107 bytes; its name needs some of them. */
const LONGEST_SOCKET_FOLDER = 64;

/** One of the user's base folders. A relative path in one of these variables counts as unset. */
export function baseFolder(environment: NodeJS.ProcessEnv, variable: string, inHome: string): string {
  const named = environment[variable];
  return named && isAbsolute(named) ? named : join(userFolder(environment, "home"), inHome);
}

export function userFolder(environment: NodeJS.ProcessEnv, name: FolderName): string {
  switch (name) {
    case "home":
      return environment["HOME"] || homedir();
    case "temp":
      return environment["TMPDIR"] || tmpdir();
    case "appData":
      return baseFolder(environment, "XDG_CONFIG_HOME", ".config");
    case "documents":
      return namedFolder(environment, "XDG_DOCUMENTS_DIR", "Documents");
    case "downloads":
      return namedFolder(environment, "XDG_DOWNLOAD_DIR", "Downloads");
  }
}

/**
 * A folder that only this user can write to. In a shared one, anybody could listen under the lock's name first, and
 * every start would end as if the app ran already.
 */
export function socketFolder(environment: NodeJS.ProcessEnv, app: string): string {
  const runtime = environment["XDG_RUNTIME_DIR"];
  const own = `${app}-${process.getuid?.()}`;
  const cache = baseFolder(environment, "XDG_CACHE_HOME", ".cache");
  const places = [join(userFolder(environment, "temp"), own), join("/tmp", own), join(cache, own)];
  const found = [...(runtime && existsSync(runtime) ? [runtime] : []), ...places].find(
    (folder) => isAbsolute(folder) && Buffer.byteLength(folder) <= LONGEST_SOCKET_FOLDER && makePrivate(folder),
  );
  if (!found) throw new Error(`The lock needs a folder of yours alone, and none of these is: ${places.join(", ")}.`);
  return found;
}

/** False where the folder cannot be made, or is there and open to others. */
function makePrivate(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const facts = lstatSync(folder);
    return facts.isDirectory() && facts.uid === process.getuid?.() && (facts.mode & 0o022) === 0;
  } catch {
    return false;
  }
}

function namedFolder(environment: NodeJS.ProcessEnv, key: string, usualName: string): string {
  const file = join(userFolder(environment, "appData"), "user-dirs.dirs");
  const written = existsSync(file) && new RegExp(`^${key}="(.*)"`, "m").exec(readFileSync(file, "utf8"))?.[1];
  const path = written ? written.replace(/^\$HOME/, ".").replace(/\\(.)/g, "$1") : usualName;
  return resolve(userFolder(environment, "home"), path);
}

export function userLanguages(environment: NodeJS.ProcessEnv): string[] {
  const locales = ["LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"].flatMap((name) => environment[name]?.split(":") ?? []);
  const tags = locales.map((locale) => locale.replace(/[.@].*/, "").replace("_", "-"));
  return [...new Set(tags)].filter((tag) => !["", "C", "POSIX"].includes(tag));
}
