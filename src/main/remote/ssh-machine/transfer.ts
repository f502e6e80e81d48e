// Whole files over SFTP. Many requests are on their way at once, or each piece would cost a round trip.
import { randomBytes } from "node:crypto";
import { posix } from "node:path";
import { isRecord, requireRegular, UserError } from "@tolvan-ai/base";
import type { FileEntryWithStats, SFTPWrapper, Stats } from "ssh2";
import { FileTooLarge, NotFound } from "../machine";

const END_OF_FILE = 1;
const NO_SUCH_FILE = 2;
const PERMISSION_DENIED = 3;
const FAILURE = 4;
const PIECE_BYTES = 64 * 1024;
/** Together twice the channel's window, which keeps it full. */
const PIECES_AT_ONCE = 64;
/** About 200,000 entries. */
const MAX_LISTING_BYTES = 64 * 1024 * 1024;
const ENTRY_BYTES = 256;

/** One request. The answer "no such file" fails it with `NotFound`. */
export function call<Value = void>(
  path: string,
  send: (done: (error: Error | null | undefined, value: Value) => void) => void,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    // The SFTP server would end at it, for everybody.
    if (path.includes("\0")) throw new NotFound(path);
    send((error, value) => {
      if (error) reject(withPath(error, path));
      else resolve(value);
    });
  });
}

/** The server's own words name no path; a write may be refused for its folder. */
function withPath(error: Error, path: string): Error {
  if (statusOf(error) === NO_SUCH_FILE) return new NotFound(path);
  return statusOf(error) === PERMISSION_DENIED
    ? new UserError({ key: "failure.permissionDenied", values: { path } })
    : error;
}

function statusOf(error: unknown): unknown {
  return isRecord(error) ? error["code"] : undefined;
}

/** Works on the pieces of so many bytes, and takes no further one after a failure. */
async function inPieces(bytes: number, work: (offset: number) => Promise<unknown>): Promise<void> {
  let next = 0;
  async function worker(): Promise<void> {
    while (next < bytes) {
      next += PIECE_BYTES;
      await work(next - PIECE_BYTES).catch((error: unknown) => {
        next = bytes;
        throw error;
      });
    }
  }
  await Promise.all(Array.from({ length: PIECES_AT_ONCE }, worker));
}

export async function download(sftp: SFTPWrapper, path: string, maxBytes: number): Promise<Buffer> {
  const found = await call<Stats>(path, (done) => sftp.stat(path, done));
  // Opening a pipe would hold the one SFTP server up for ever.
  requireRegular(path, found);
  if (found.size > maxBytes) throw new FileTooLarge(path, found.size);
  const handle = await call<Buffer>(path, (done) => sftp.open(path, "r", done));
  const pieces: Buffer[] = [];
  const isShort = (piece: Buffer) => piece.length < PIECE_BYTES;

  async function readPiece(offset: number): Promise<void> {
    const piece = Buffer.allocUnsafe(PIECE_BYTES);
    let filled = 0;
    let count: number;
    do {
      const rest = PIECE_BYTES - filled;
      count = await call<number>(path, (done) => sftp.read(handle, piece, filled, rest, offset + filled, done));
      filled += count;
    } while (count > 0 && filled < PIECE_BYTES && offset + filled !== found.size);
    pieces[offset / PIECE_BYTES] = piece.subarray(0, filled);
  }

  try {
    await inPieces(found.size + 1, readPiece);
    // The file may have grown, and those of /proc say that they are empty.
    while (!pieces.some(isShort) && pieces.length * PIECE_BYTES <= maxBytes)
      await readPiece(pieces.length * PIECE_BYTES);
    const bytes = Buffer.concat(pieces.slice(0, pieces.findIndex(isShort) + 1 || undefined));
    if (bytes.length > maxBytes) throw new FileTooLarge(path, bytes.length);
    return bytes;
  } finally {
    sftp.close(handle, () => {});
  }
}

/** The client's own reading of a folder takes entries for as long as the server sends any. */
export async function readFolder(sftp: SFTPWrapper, path: string): Promise<FileEntryWithStats[]> {
  const handle = await call<Buffer>(path, (done) => sftp.opendir(path, done));
  const entries: FileEntryWithStats[] = [];
  try {
    for (let bytes = 0; bytes < MAX_LISTING_BYTES; bytes += ENTRY_BYTES) {
      for (const entry of await call<FileEntryWithStats[]>(path, (done) => sftp.readdir(handle, done))) {
        bytes += ENTRY_BYTES + entry.filename.length + entry.longname.length;
        entries.push(entry);
      }
    }
  } catch (error) {
    if (statusOf(error) === END_OF_FILE) return entries;
    throw error;
  } finally {
    sftp.close(handle, () => {});
  }
  throw new Error(`${path} has more entries than can be listed here.`);
}

/** Beside the file, so that one rename puts it in its place. */
export function temporaryPath(path: string): string {
  // Shortened, since the name itself may be as long as a name can be.
  const name = [...posix.basename(path)].slice(0, 50).join("");
  return posix.join(posix.dirname(path), `.${name}.${randomBytes(6).toString("hex")}.tmp`);
}

/**
 * Writes a new file that is to replace `target`, whose owner, group and mode it takes. Until then only we can read it.
 * Gives whether the server let it have them.
 */
export async function upload(
  sftp: SFTPWrapper,
  file: string,
  bytes: Buffer,
  target: { readonly path: string; readonly found: Stats | undefined; readonly mode: number },
): Promise<boolean> {
  const { path, found, mode } = target;
  const handle = await call<Buffer>(posix.dirname(path), (done) => sftp.open(file, "wx", found ? 0o600 : mode, done));
  const close = () => call(path, (done) => sftp.close(handle, done));
  let isAlike = true;
  try {
    await inPieces(bytes.length, (offset) => {
      const length = Math.min(PIECE_BYTES, bytes.length - offset);
      return call<void>(path, (done) => sftp.write(handle, bytes, offset, length, offset, done));
    });
    if (found) {
      isAlike = await Promise.all([
        call(path, (done) => sftp.fchown(handle, found.uid, found.gid, done)),
        call(path, (done) => sftp.fchmod(handle, found.mode & 0o7777, done)),
      ]).then(
        () => true,
        () => false,
      );
    }
  } catch (error) {
    await close().catch(() => {});
    // SFTP has one word for this and for every other failure without a code of its own.
    throw statusOf(error) === FAILURE ? new UserError({ key: "ssh.notWritten", values: { path } }) : error;
  }
  await close();
  return isAlike;
}
