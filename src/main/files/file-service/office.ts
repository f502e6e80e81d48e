// Word files and workbooks are converted in a process of their own: a thread that a crafted file makes outgrow its heap
// in one step takes the whole application with it.
import { tmpdir } from "node:os";
import { fileURLToPath } from "node:url";
import { runProgram } from "@tolvan-ai/base";
import type { Sheet } from "../../../shared/files";

const TIMEOUT_MS = 30_000;
const MAX_HEAP_MB = 1_024;
const MAX_ANSWER_BYTES = 128 * 1024 ** 2;

export type OfficeKind = "docx" | "doc" | "sheet";

export type OfficeContent =
  | { readonly kind: "document"; readonly html: string; readonly cut: boolean }
  | { readonly kind: "sheets"; readonly sheets: readonly Sheet[]; readonly cut: boolean }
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
  const converter = fileURLToPath(new URL("./office.worker.js", import.meta.url));
  const args = [`--max-old-space-size=${MAX_HEAP_MB}`, converter, kind];
  const options = { input: bytes, cwd: tmpdir(), timeoutMs, graceMs: 0, maxBytes: MAX_ANSWER_BYTES };
  const run = await runProgram(process.execPath, args, options);
  return run.kind === "exited" && run.code === 0 ? JSON.parse(run.stdout.toString()) : { kind: "binary" };
}
