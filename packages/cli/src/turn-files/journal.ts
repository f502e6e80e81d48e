// What the present run has changed so far, kept beside the session's snapshots. After a kill the run can be undone by it.
import { appendFileSync, mkdirSync, rmSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { errorCode, processAge, readTextFile, tryParseJson } from "@tolvan-ai/base";
import type { FileVersion } from "../api/records";
import { VersionSchema } from "../turn-records";

/** A file at one moment. The stamp differs when the content does. */
export interface VersionMark {
  readonly version: FileVersion;
  readonly stamp: string;
}

export interface JournalLine {
  /** The process that the run is in. */
  readonly pid: number;
  readonly turnId: string;
  readonly path: string;
  /** Only in the first line of a path. */
  readonly before?: VersionMark;
  /** As a change left it. */
  readonly after?: VersionMark;
}

const Mark = Type.Object({ version: VersionSchema, stamp: Type.String() });
const Line = Type.Object({
  pid: Type.Integer({ minimum: 1 }),
  turnId: Type.String(),
  path: Type.String(),
  before: Type.Optional(Mark),
  after: Type.Optional(Mark),
});

const MAX_JOURNAL_BYTES = 64 * 1024 ** 2;
/** The system tells an age in whole seconds. */
const AGE_STEP_MS = 1000;

const journalIn = (folder: string) => join(folder, "running.jsonl");

/** Synchronous, so that lines stand in the order of the changes. */
export function writeJournal(folder: string, lines: readonly Omit<JournalLine, "pid">[]): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  appendFileSync(
    journalIn(folder),
    lines.map((line) => `${JSON.stringify({ pid: process.pid, ...line })}\n`).join(""),
    {
      mode: 0o600,
    },
  );
}

export function clearJournal(folder: string): void {
  rmSync(journalIn(folder), { force: true });
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === "EPERM";
  }
}

/** Whether the process that wrote the journal still runs: one that started later has only its id. */
async function isWriterRunning(folder: string, pid: number): Promise<boolean> {
  if (pid === process.pid || !isRunning(pid)) return false;
  const { mtimeMs } = await stat(journalIn(folder));
  const age = await processAge(pid);
  return age === undefined || Date.now() - age * 1000 <= mtimeMs + AGE_STEP_MS;
}

/** What a run has noted that cannot go on: another instance of the application may have the session open too. */
export async function readJournal(folder: string): Promise<JournalLine[]> {
  const text = await readTextFile(journalIn(folder), MAX_JOURNAL_BYTES).catch(() => "");
  // The kill may have cut the last line.
  const lines = text
    .split("\n")
    .map(tryParseJson)
    .filter((line) => Value.Check(Line, line));
  const writers = [...new Set(lines.map(({ pid }) => pid))];
  const running = await Promise.all(writers.map((pid) => isWriterRunning(folder, pid)));
  return running.includes(true) ? [] : lines;
}
