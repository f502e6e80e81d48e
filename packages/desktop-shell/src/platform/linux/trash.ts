// The desktop's trash. Whatever fails, nothing is ever deleted.
import { existsSync } from "node:fs";
import { lstat, mkdir, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { errorCode, errorMessage } from "@tolvan-ai/base";
import { run } from "../programs";
import { baseFolder } from "./user";

/** Leaves room in a file name for a number and ".trashinfo", at four bytes a character. */
const LONGEST_NAME = 58;

export async function trash(path: string, environment: NodeJS.ProcessEnv): Promise<void> {
  try {
    // The first error is dropped: if both ways fail, the caller learns why the second did. The two
    // dashes keep a path that begins with one from being read as an option.
    await run("gio", ["trash", "--", path], environment).catch(() => trashByHand(path, environment));
  } catch (error) {
    throw new Error(`Cannot move ${path} to the trash: ${errorMessage(error)}`, { cause: error });
  }
}

async function trashByHand(given: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const path = join(await realpath(dirname(given)), basename(given)); // a link is moved, not what it leads to
  const { dev } = await lstat(path);
  const own = join(baseFolder(environment, "XDG_DATA_HOME", ".local/share"), "Trash");
  await mkdir(own, { recursive: true, mode: 0o700 });
  // A rename cannot cross file systems, so the trash at home takes only what lies on its own
  // device.
  if ((await stat(own)).dev === dev) return moveInto(own, path, path);

  // With /media/usb mounted, /media/usb/docs/a.txt goes to /media/usb/.Trash-1000 for user 1000
  // and is noted as docs/a.txt.
  const top = await topOfFileSystem(dirname(path), dev);
  const uid = process.getuid?.();
  const there = join(top, `.Trash-${uid}`);
  await mkdir(there, { recursive: true, mode: 0o700 });
  // The folder may have been there before, made by anyone. lstat does not follow a link, so a link
  // in its place fails the check too.
  const facts = await lstat(there);
  if (!facts.isDirectory() || facts.uid !== uid) throw new Error(`${there} is not a folder of yours.`);
  return moveInto(there, path, relative(top, path));
}

async function topOfFileSystem(folder: string, device: number): Promise<string> {
  const above = dirname(folder);
  return above !== folder && (await stat(above)).dev === device ? topOfFileSystem(above, device) : folder;
}

async function moveInto(bin: string, path: string, notedPath: string): Promise<void> {
  for (const part of ["files", "info"]) await mkdir(join(bin, part), { recursive: true, mode: 0o700 });
  const now = new Date();
  // toISOString writes UTC, so the time is shifted first: at 10:00 UTC an offset of -120 minutes
  // gives 12:00. The cut drops milliseconds and the Z.
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const note = `[Trash Info]\nPath=${notedPath.split("/").map(encodeURIComponent).join("/")}\nDeletionDate=${localTime}\n`;
  // Spreading splits by code point, so no surrogate pair is torn, and taking the end keeps the
  // extension.
  const { file, noteFile } = await reserveName(bin, [...basename(path)].slice(-LONGEST_NAME).join(""), note);
  try {
    await rename(path, file);
  } catch (error) {
    // A note left behind would keep the name taken for a thing that never arrived.
    await rm(noteFile);
    throw error;
  }
}

/** Writing the note is what reserves a name. */
async function reserveName(bin: string, wanted: string, note: string): Promise<{ file: string; noteFile: string }> {
  for (let count = 1; ; count++) {
    const name = count === 1 ? wanted : `${wanted}.${count}`;
    const file = join(bin, "files", name);
    const noteFile = join(bin, "info", `${name}.trashinfo`);
    // The rename would replace a file of this name, so one that has no note counts as taken as
    // well.
    if (existsSync(file)) continue;
    try {
      await writeFile(noteFile, note, { flag: "wx" });
      return { file, noteFile };
    } catch (error) {
      // Only a taken name is worth another number; any other failure would repeat for ever.
      if (errorCode(error) !== "EEXIST") throw error;
    }
  }
}
