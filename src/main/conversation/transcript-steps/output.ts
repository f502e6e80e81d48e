// How much of a tool's output a step keeps, and where the rest lies.
import { tmpdir } from "node:os";
import { basename, dirname } from "node:path";
import { samePath } from "@tolvan-ai/base";
import type { OutputCut } from "../../../shared/transcript";
import { field, listField, numberField, stringField } from "../../base/fields";

/** Every partial result sends the whole row again, so a row holds no more than this. */
const OUTPUT_LIMIT = 8000;
const OUTPUT_FILE_NAME = /^tolvan-[a-z-]+-[0-9a-f]{16}\.(?:log|txt)$/;

/** Each part begins a line, as it does for the model. */
export function contentText(result: unknown): string {
  return listField(result, "content")
    .flatMap((part) => stringField(part, "text") ?? [])
    .join("\n");
}

export function tail(text: string): string {
  return text.length > OUTPUT_LIMIT ? text.slice(-OUTPUT_LIMIT) : text;
}

/** How much of a tool's output its row leaves out. `text` is the whole output, before `tail`. */
export function outputCut(details: unknown, text: string): OutputCut | null {
  const tool = toolCut(field(details, "truncation"));
  const characters = Math.max(0, text.length - OUTPUT_LIMIT);
  const full = fullOutputPath(details) !== undefined;
  return tool || characters > 0 || full ? { tool, characters, full } : null;
}

function toolCut(truncation: unknown): OutputCut["tool"] {
  if (field(truncation, "truncated") !== true) return null;
  const cut = (unit: "lines" | "bytes", totalName: string, keptName: string) => {
    const total = numberField(truncation, totalName) ?? 0;
    const hidden = total - (numberField(truncation, keptName) ?? 0);
    return hidden > 0 ? { unit, hidden, total } : null;
  };
  return cut("lines", "totalLines", "outputLines") ?? cut("bytes", "totalBytes", "outputBytes");
}

export function fullOutputPath(details: unknown): string | undefined {
  return stringField(details, "fullOutputPath") || undefined;
}

/** Whether the runtime could have written this file: a session file from elsewhere may name any path. */
export function isOutputFile(path: string): boolean {
  return OUTPUT_FILE_NAME.test(basename(path)) && samePath(dirname(path), tmpdir());
}
