// The uncaught failures that were recorded for the next report.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord, parseJson, readTextFileSync, writeFileAtomicSync } from "@tolvan-ai/base";

const CRASH_FILE = "crashes.json";

export interface CrashRecord {
  readonly timestamp: string;
  readonly message: string;
  readonly [field: string]: unknown;
}

function isCrash(value: unknown): value is CrashRecord {
  return isRecord(value) && typeof value["timestamp"] === "string" && typeof value["message"] === "string";
}

/** Oldest first; none where the file is missing or unreadable. */
export function readCrashes(agentDir: string): CrashRecord[] {
  try {
    const records = parseJson(readTextFileSync(join(agentDir, CRASH_FILE)));
    return Array.isArray(records) ? records.filter(isCrash) : [];
  } catch {
    return [];
  }
}

/** Keeps those that came since the report was built. Synchronous, so that none is recorded in between. */
export function clearCrashes(agentDir: string, reported: readonly CrashRecord[]): void {
  if (reported.length === 0) return;
  const left = readCrashes(agentDir).filter(
    (crash) => !reported.some(({ timestamp, message }) => timestamp === crash.timestamp && message === crash.message),
  );
  const file = join(agentDir, CRASH_FILE);
  if (left.length === 0) rmSync(file, { force: true });
  else writeFileAtomicSync(file, `${JSON.stringify(left, null, 2)}\n`);
}
