// The tool "edit".
import { Type } from "@sinclair/typebox";
import { readRegularFile, withPathLock } from "@tolvan-ai/base";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { applyEdits } from "./apply-edits";
import { onPath, overwrite, requireRegularFile, throwIfAborted } from "./files";
import { unifiedPatch } from "./patch";
import { formatSize } from "./truncate";
import type { BeforeChange } from "./write";

/**
 * 33,554,432 bytes. `access` checks it for a helpful message, and the read is held to it again, as
 * the file may grow in between.
 */
const MAX_EDITED_BYTES = 32 * 1024 ** 2;
/** The session keeps each patch, and every window holds it. A file with an image in one line gives one of megabytes. */
const MAX_PATCH_LENGTH = 1024 ** 2;

/**
 * Where the file is kept. The tool calls these in the order access, read, write, all under one
 * lock.
 */
export interface EditOperations {
  access(path: string): Promise<unknown>;
  readFile(path: string): Promise<Buffer>;
  /** Bytes for a file that is not UTF-8. */
  writeFile(path: string, content: string | Buffer): Promise<unknown>;
}

const localOperations: EditOperations = {
  async access(path) {
    const size = await requireRegularFile(path);
    if (size > MAX_EDITED_BYTES) throw new Error(`The file has ${formatSize(size)}; change it with a command instead.`);
  },
  readFile: (path) => readRegularFile(path, MAX_EDITED_BYTES),
  writeFile: overwrite,
};

/**
 * The approval diff checks calls against this schema too. The minimum length matters: an empty
 * `oldText` would be found at every offset.
 */
export const EditArguments = Type.Object({
  path: Type.String({ minLength: 1, description: "The file, absolute or relative to the working folder" }),
  edits: Type.Array(
    Type.Object({
      oldText: Type.String({ minLength: 1, description: "Text that stands in the file exactly once" }),
      newText: Type.String({ description: "What takes its place; empty to delete it" }),
    }),
    { minItems: 1 },
  ),
});

export function createEditToolDefinition(
  cwd: string,
  { operations = localOperations, beforeChange }: { operations?: EditOperations; beforeChange?: BeforeChange } = {},
): ToolDefinition {
  return defineTool({
    name: "edit",
    label: "Edit",
    description:
      "Change a file by replacing exact pieces of text. Each oldText must stand in the file exactly once, with the " +
      "same indentation; add a neighbouring line where it is not unique, and otherwise keep it short. All edits of a " +
      "call are looked for in the file as it was before the call, must not overlap, and are applied together or not " +
      "at all. The file's line endings and encoding are kept.",
    promptGuidelines: ["Read a file before you edit it, and put all your changes to one file into one edit call."],
    parameters: EditArguments,
    execute: (_callId, { path, edits }, signal) =>
      onPath(path, cwd, async (file) => {
        // The lock spans reading and writing. Otherwise two calls on one file could start from the
        // same bytes, and the later write would undo the earlier.
        const { before, after } = await withPathLock(file, async () => {
          await operations.access(file);
          // Throws if any edit does not fit, before `beforeChange` has run and before anything is
          // written.
          const edited = applyEdits(await operations.readFile(file), edits, path);
          const changed = await beforeChange?.(file);
          // The last point at which an abort leaves the file alone. Once writing has begun, the
          // call goes through to its report.
          throwIfAborted(signal);
          await operations.writeFile(file, edited.content);
          await changed?.();
          return edited;
        });
        // Made from the two texts after the lock is released, so other calls on the file need not
        // wait for it.
        const patch = await unifiedPatch(before, after);
        const count = edits.length === 1 ? "1 edit" : `${edits.length} edits`;
        // Without a patch the edit still counts as done; the result merely lacks the details.
        const details = patch === undefined || patch.length > MAX_PATCH_LENGTH ? undefined : { patch };
        return textResult(`Applied ${count} to ${path}.`, details);
      }),
  });
}
