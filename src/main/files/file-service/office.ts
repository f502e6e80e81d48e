// Word files and workbooks are converted in a worker: a crafted or huge one must not hold up or bring down the app.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { Sheet } from "../../../shared/files";

const TIMEOUT_MS = 30_000;
const MAX_HEAP_MB = 1_024;

export type OfficeKind = "docx" | "doc" | "sheet";

export type OfficeContent =
  | { readonly kind: "document"; readonly html: string }
  | { readonly kind: "sheets"; readonly sheets: readonly Sheet[] }
  | { readonly kind: "binary" };

/**
 * Converts a document or a spreadsheet for the viewer. A file that is damaged, or takes too much time or memory, is
 * "binary".
 */
export async function convertOffice(
  kind: OfficeKind,
  bytes: Uint8Array,
  timeoutMs = TIMEOUT_MS,
): Promise<OfficeContent> {
  const worker = new Worker(new URL("./office.worker.js", import.meta.url), {
    workerData: { kind, bytes },
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  });
  try {
    const [content] = await once(worker, "message", { signal: AbortSignal.timeout(timeoutMs) });
    return content;
  } catch {
    return { kind: "binary" };
  } finally {
    // An error that comes after the answer or the time-out has no one left to tell.
    void worker.on("error", () => {}).terminate();
  }
}
