// The user's folders and languages, as the desktop names them.
import { existsSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { isAbsolute, join, resolve } from "node:path";
import type { FolderName } from "../../types";

/** A relative path in one of these variables counts as unset. */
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
