import { join } from "node:path";
import { errorMessage, readStoredTextSync, tryParseJson, writeFileAtomicSync } from "@tolvan-ai/base";
import { getAgentDir } from "./places";

const KEPT_CRASHES = 20;

/** Notes an uncaught failure for a later problem report. Synchronous and never throws: the process may be ending. */
export function recordCrash(error: unknown): void {
  const file = join(getAgentDir(), "crashes.json");
  const stack = error instanceof Error ? error.stack : undefined;
  const crash = { timestamp: new Date().toISOString(), message: errorMessage(error), stack };
  try {
    writeFileAtomicSync(file, `${JSON.stringify([...earlierCrashes(file), crash].slice(-KEPT_CRASHES), null, 2)}\n`);
  } catch (failure) {
    console.error(`Recording a crash failed: ${errorMessage(failure)}`);
  }
}

/** A file that cannot be read is left alone: the new record is lost, and not the old ones. */
function earlierCrashes(file: string): unknown[] {
  const crashes = tryParseJson(readStoredTextSync(file) ?? "");
  return Array.isArray(crashes) ? crashes : [];
}
