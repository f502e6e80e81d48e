// What a write or an edit would change, for the user who is asked to approve it.
import { Value } from "@sinclair/typebox/value";
import { readRegularFile } from "@tolvan-ai/base";
import { applyEdits } from "./apply-edits";
import { EditArguments } from "./edit";
import { exists, resolveToolPath } from "./files";
import { unifiedPatch } from "./patch";
import { WriteArguments } from "./write";

const MAX_COMPARED_BYTES = 1_048_576;

async function comparableContent(file: string): Promise<Buffer> {
  return (await exists(file)) ? readRegularFile(file, MAX_COMPARED_BYTES) : Buffer.alloc(0);
}

async function diffOf(toolName: string, args: unknown, cwd: string): Promise<string | undefined> {
  if (toolName === "write" && Value.Check(WriteArguments, args) && args.content.length <= MAX_COMPARED_BYTES) {
    const bytes = await comparableContent(resolveToolPath(args.path, cwd));
    return unifiedPatch(args.path, bytes.toString(), args.content);
  }
  if (toolName !== "edit" || !Value.Check(EditArguments, args)) return undefined;
  const bytes = await comparableContent(resolveToolPath(args.path, cwd));
  const edited = applyEdits(bytes, args.edits, args.path);
  return unifiedPatch(args.path, edited.before, edited.after);
}

/**
 * The change that a write or an edit would make, for the user to approve. Absent for other tools, a file that is too
 * large, and a call that will fail: the call itself then says why.
 */
export function approvalDiff(toolName: string, args: unknown, cwd: string): Promise<string | undefined> {
  return diffOf(toolName, args, cwd).catch(() => undefined);
}
