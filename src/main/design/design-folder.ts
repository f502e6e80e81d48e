// The session's folder as designs read and write it: every path is kept inside, after its links were followed.
import { lstat, readdir, realpath } from "node:fs/promises";
import localPath, { type PlatformPath, posix } from "node:path";
import { isInside, readRegularFile, writeFileAtomic } from "@tolvan-ai/base";

export const DESIGN_FILE_LIMIT = 20 * 1024 * 1024;

/** Says nothing about the file that was asked for: the way to the whole folder is cut. */
export class FolderUnreachable extends Error {}

/** Paths are relative to the folder, with either kind of slash; the empty path is the folder itself. */
export interface DesignFolder {
  readonly root: string;
  read(path: string): Promise<Buffer>;
  exists(path: string): Promise<boolean>;
  list(path: string): Promise<string[]>;
  /** Makes the folders that are missing. */
  write(path: string, data: string | Uint8Array): Promise<void>;
  /** Looks at no disk and follows no link. */
  full(path: string): string;
}

const FILE_TYPES = new Map([
  ["css", "text/css; charset=utf-8"],
  ["js", "text/javascript; charset=utf-8"],
  ["mjs", "text/javascript; charset=utf-8"],
  ["json", "application/json; charset=utf-8"],
  ["html", "text/html; charset=utf-8"],
  ["htm", "text/html; charset=utf-8"],
  ["txt", "text/plain; charset=utf-8"],
  ["svg", "image/svg+xml"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["avif", "image/avif"],
  ["ico", "image/x-icon"],
  ["woff", "font/woff"],
  ["woff2", "font/woff2"],
  ["ttf", "font/ttf"],
  ["otf", "font/otf"],
  ["mp4", "video/mp4"],
  ["webm", "video/webm"],
  ["mp3", "audio/mpeg"],
  ["wav", "audio/wav"],
]);

export function fileType(path: string): string {
  return FILE_TYPES.get(path.slice(path.lastIndexOf(".") + 1).toLowerCase()) ?? "application/octet-stream";
}

function outside(path: string): Error {
  return new Error(`${path} is outside the session's folder.`);
}

export function cleanPath(path: string): string {
  const slashed = path.replaceAll("\\", "/");
  if (/^(?:\/|[A-Za-z]:)/.test(slashed)) throw new Error(`${path} is not a path in the folder.`);
  const normal = posix.normalize(slashed);
  if (normal === ".." || normal.startsWith("../")) throw outside(path);
  return normal === "." ? "" : normal;
}

/** The file system on which a folder lies. */
interface Disk {
  readonly path: PlatformPath;
  realPath(path: string): Promise<string>;
  /** As `realPath`, but nothing for a path that leads nowhere. */
  find(path: string): Promise<string | undefined>;
  /** Of the path itself, also when it is a link. */
  facts(path: string): Promise<{ isFile: boolean; size: number } | undefined>;
  read(file: string): Promise<Buffer>;
  list(folder: string): Promise<string[]>;
  /** Makes the folders that are missing. */
  write(file: string, data: string | Uint8Array): Promise<void>;
}

/** `folder` is asked at each use: a session's folder can change. */
export function designFolderOn(folder: () => string, disk: Disk): DesignFolder {
  const { basename, dirname, join, relative } = disk.path;

  async function find(base: string, path: string): Promise<string | undefined> {
    const real = await disk.find(join(base, cleanPath(path)));
    if (real !== undefined && !isInside(base, real, disk.path)) throw outside(path);
    return real;
  }

  /** A path that does not exist yet is judged by its deepest ancestor that does. */
  async function placeNew(base: string, path: string): Promise<string> {
    const real = await find(base, path);
    if (real !== undefined) return real;
    const named = join(base, cleanPath(path));
    // A link to nothing cannot be resolved, yet a write would follow it wherever it points.
    if (await disk.facts(named)) throw outside(path);
    return join(await placeNew(base, relative(base, dirname(named))), basename(named));
  }

  async function existing(path: string): Promise<string> {
    const real = await find(await disk.realPath(folder()), path);
    if (real === undefined) throw new Error(`${path} does not exist in the session's folder.`);
    return real;
  }

  return {
    get root() {
      return folder();
    },
    async read(path) {
      const file = await existing(path);
      const facts = await disk.facts(file);
      if (!facts?.isFile) throw new Error(`${path} is not a file.`);
      if (facts.size > DESIGN_FILE_LIMIT) throw new Error(`${path} is larger than ${DESIGN_FILE_LIMIT} bytes.`);
      return disk.read(file);
    },
    exists: async (path) => (await find(await disk.realPath(folder()), path)) !== undefined,
    list: async (path) => disk.list(await existing(path)),
    write: async (path, data) => disk.write(await placeNew(await disk.realPath(folder()), path), data),
    full: (path) => join(folder(), cleanPath(path)),
  };
}

/** The design files of a folder on this computer. */
export function localDesignFolder(folder: () => string): DesignFolder {
  return designFolderOn(folder, {
    path: localPath,
    realPath: (path) => realpath(path),
    find: (path) => realpath(path).catch(() => undefined),
    async facts(path) {
      const facts = await lstat(path).catch(() => undefined);
      return facts && { isFile: facts.isFile(), size: facts.size };
    },
    read: (file) => readRegularFile(file, DESIGN_FILE_LIMIT),
    list: (path) => readdir(path),
    write: (file, data) => writeFileAtomic(file, data, { shared: true }),
  });
}
