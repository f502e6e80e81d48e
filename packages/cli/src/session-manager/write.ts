// Writes session files: whole, or one line more.
import {
  closeSync,
  constants,
  fstatSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";
import type { SessionEntry, SessionHeader } from "./entries";
import type { OpenEnd } from "./read";

const BATCH_CHARACTERS = 1 << 20;

function withFile(file: string, flags: string | number, use: (descriptor: number) => void): void {
  const descriptor = openSync(file, flags, 0o600);
  try {
    use(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** The file is there whole or not at all. */
export function writeSessionFile(file: string, header: SessionHeader, entries: Iterable<SessionEntry>): void {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${process.pid}.tmp`;
  try {
    withFile(temporary, "w", (descriptor) => {
      let batch = `${JSON.stringify(header)}\n`;
      for (const entry of entries) {
        batch += `${JSON.stringify(entry)}\n`;
        if (batch.length < BATCH_CHARACTERS) continue;
        writeFileSync(descriptor, batch);
        batch = "";
      }
      writeFileSync(descriptor, batch);
    });
    renameSync(temporary, file);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** Fails with ENOENT for a file that is gone: a line alone would make one without a header. */
export function appendEntryLine(file: string, entry: SessionEntry): void {
  const line = `${JSON.stringify(entry)}\n`;
  withFile(file, constants.O_WRONLY | constants.O_APPEND, (descriptor) => {
    const { size } = fstatSync(descriptor);
    try {
      writeFileSync(descriptor, line);
    } catch (error) {
      // Half a line on a full disk would take the next entry with it.
      truncateSync(file, size);
      throw error;
    }
  });
}

/** Makes the file end at a line's end, so that the next entry starts a line of its own. */
export function closeOpenEnd(file: string, { fileBytes, soundBytes }: OpenEnd): void {
  if (statSync(file).size !== fileBytes) return;
  if (soundBytes < fileBytes) truncateSync(file, soundBytes);
  else writeFileSync(file, "\n", { flag: "a" });
}
