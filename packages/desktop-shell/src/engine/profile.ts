// The folder that one run of the browser works in.
import { existsSync, mkdirSync, mkdtempSync, readlinkSync, rmdirSync, rmSync, statfsSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { logAs } from "../failures";

/** On a full disk the browser starts, cannot register the helper, and says nothing. */
const ROOM_NEEDED = 8 << 20;

const SOCKET = "SingletonSocket";
const COOKIE = "SingletonCookie";

export interface Profile {
  readonly folder: string;
  /** Once the browser has ended. */
  release(): void;
}

function hasRoom(folder: string): boolean {
  const { blocks, bavail, bsize } = statfsSync(folder);
  // Some network file systems tell no sizes at all.
  return blocks === 0 || bavail * bsize >= ROOM_NEEDED;
}

/**
 * A browser that is killed leaves its lock: links in the profile, which also travel with a copied folder, and a socket
 * in a temporary folder of its own. The app's own lock protects the profile.
 */
export function removeBrowserLock(profile: string): void {
  try {
    const socket = readlinkSync(join(profile, SOCKET));
    if (basename(socket) === SOCKET) {
      for (const name of [SOCKET, COOKIE]) rmSync(join(dirname(socket), name), { force: true });
      rmdirSync(dirname(socket));
    }
  } catch {
    // The browser or the system has cleared it away, or it is another user's.
  }
  for (const name of ["SingletonLock", SOCKET, COOKIE]) rmSync(join(profile, name), { force: true });
}

/** The usual one, or while its disk is full a passing one: only in a window can the user be told of that. */
export function chooseProfile(usual: string, environment: NodeJS.ProcessEnv): Profile {
  mkdirSync(usual, { recursive: true, mode: 0o700 });
  if (hasRoom(usual)) return { folder: usual, release() {} };
  const place = [environment["XDG_RUNTIME_DIR"], tmpdir()].find(
    (folder) => folder && existsSync(folder) && hasRoom(folder),
  );
  if (!place) throw new Error(`The disk of ${usual} is full. Free some space, then start again.`);
  const folder = mkdtempSync(join(place, "engine-"));
  return {
    folder,
    release() {
      try {
        removeBrowserLock(folder);
        rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
      } catch (error) {
        logAs(`Failed to remove ${folder}`)(error);
      }
    },
  };
}
