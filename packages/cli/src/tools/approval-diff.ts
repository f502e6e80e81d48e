// What a write or an edit would change, for the user who is asked to approve it.
import { Value } from "@sinclair/typebox/value";
import { readRegularFile } from "@tolvan-ai/base";
import { applyEdits } from "./apply-edits";
import { EditArguments } from "./edit";
import { exists, resolveToolPath } from "./files";
import { unifiedPatch } from "./patch";
import { WriteArguments } from "./write";

const MAX_COMPARED_BYTES = 1_048_576;

/** What the file at a path of a call holds; empty where there is none. Fails for one that is larger. */
type ContentAt = (path: string, maxBytes: number) => Promise<Buffer>;

async function diffOf(toolName: string, args: unknown, contentAt: ContentAt): Promise<string | undefined> {
  if (toolName === "write" && Value.Check(WriteArguments, args) && args.content.length <= MAX_COMPARED_BYTES) {
    const bytes = await contentAt(args.path, MAX_COMPARED_BYTES);
    return unifiedPatch(bytes.toString(), args.content);
  }
  if (toolName !== "edit" || !Value.Check(EditArguments, args)) return undefined;
  const bytes = await contentAt(args.path, MAX_COMPARED_BYTES);
  const edited = applyEdits(bytes, args.edits, args.path);
  return unifiedPatch(edited.before, edited.after);
}

/**
 * The change that a write or an edit would make, for the user to approve. Absent for other tools, a file that is too
 * large, and a call that will fail: the call itself then says why.
 */
export function approvalDiffWith(toolName: string, args: unknown, contentAt: ContentAt): Promise<string | undefined> {
  return diffOf(toolName, args, contentAt).catch(() => undefined);
}

/** The same on this computer. */
export function approvalDiff(toolName: string, args: unknown, cwd: string): Promise<string | undefined> {
  return approvalDiffWith(toolName, args, async (path, maxBytes) => {
    const file = resolveToolPath(path, cwd);
    return (await exists(file)) ? readRegularFile(file, maxBytes) : Buffer.alloc(0);
  });
}
