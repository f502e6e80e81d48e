// The session's folder as designs read and write it: every path is kept inside, after its links were followed.
import { lstat, mkdir, readdir, realpath, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, posix, relative } from "node:path";
import { isInside, readRegularFile } from "@tolvan-ai/base";

export const DESIGN_FILE_LIMIT = 20 * 1024 * 1024;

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

/** The path with its links resolved; nothing when it leads nowhere. */
async function find(base: string, path: string): Promise<string | undefined> {
  const real = await realpath(join(base, cleanPath(path))).catch(() => undefined);
  if (real !== undefined && !isInside(base, real)) throw outside(path);
  return real;
}

/** A path that does not exist yet is judged by its deepest ancestor that does. */
async function placeNew(base: string, path: string): Promise<string> {
  const real = await find(base, path);
  if (real !== undefined) return real;
  const named = join(base, cleanPath(path));
  // A link to nothing cannot be resolved, yet a write would follow it wherever it points.
  if ((await lstat(named).catch(() => undefined))?.isSymbolicLink()) throw outside(path);
  return join(await placeNew(base, relative(base, dirname(named))), basename(named));
}

/** The design files of a folder on this computer. `folder` is asked at each use: a session's folder can change. */
export function localDesignFolder(folder: () => string): DesignFolder {
  const existing = async (path: string) => {
    const real = await find(await realpath(folder()), path);
    if (real === undefined) throw new Error(`${path} does not exist in the session's folder.`);
    return real;
  };
  return {
    get root() {
      return folder();
    },
    async read(path) {
      const file = await existing(path);
      const facts = await stat(file);
      if (!facts.isFile()) throw new Error(`${path} is not a file.`);
      if (facts.size > DESIGN_FILE_LIMIT) throw new Error(`${path} is larger than ${DESIGN_FILE_LIMIT} bytes.`);
      return readRegularFile(file, DESIGN_FILE_LIMIT);
    },
    exists: async (path) => (await find(await realpath(folder()), path)) !== undefined,
    list: async (path) => readdir(await existing(path)),
    async write(path, data) {
      const file = await placeNew(await realpath(folder()), path);
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, data);
    },
    full: (path) => join(folder(), cleanPath(path)),
  };
}
