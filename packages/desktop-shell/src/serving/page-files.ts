// The built interface pages. The engine caches no answer, so each file's encoded form is kept here.
import { readFile, realpath, stat } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import { type Answer, NOT_FOUND, toAnswer } from "./answer";

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".wasm": "application/wasm",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
};

/**
 * Returns a lookup with its own cache, keyed by resolved path, so two addresses of one file share
 * an entry. Each request still checks the disk; reading and encoding are repeated only after a
 * change.
 */
export function pageFiles(folder: string, schemes: readonly string[]): (path: string) => Promise<Answer> {
  const kept = new Map<string, { changed: number; answer: Answer }>();

  return async (path) => {
    const found = await findInside(folder, path);
    if (!found) return NOT_FOUND;
    const earlier = kept.get(found.file);
    // Any difference in the modification time counts, an older one included, as when a build is
    // put back.
    if (earlier?.changed === found.changed) return earlier.answer;
    const headers = {
      "Content-Type": TYPES[extname(found.file)] ?? "application/octet-stream",
      "Cache-Control": "no-store",
    };
    // The content type must be settled first: toAnswer rewrites meta policies only in what is
    // declared as HTML.
    const answer = toAnswer({ status: 200, headers, body: await readFile(found.file) }, schemes);
    kept.set(found.file, { changed: found.changed, answer });
    return answer;
  };
}

/** Nothing for a path that is malformed, missing, no file, or outside the folder once links are followed. */
async function findInside(folder: string, path: string): Promise<{ file: string; changed: number } | undefined> {
  // A malformed escape such as %E0 throws while decoding, and a missing file rejects in realpath;
  // both end as undefined, and so as a 404.
  try {
    const [root, file] = await Promise.all([realpath(folder), realpath(join(folder, decodeURIComponent(path)))]);
    const facts = await stat(file);
    // Both paths are resolved, so a link leading out is seen where it ends. The separator matters:
    // without it, /app/pages-old/a.js would count as inside /app/pages.
    return file.startsWith(root + sep) && facts.isFile() ? { file, changed: facts.mtimeMs } : undefined;
  } catch {
    return undefined;
  }
}
