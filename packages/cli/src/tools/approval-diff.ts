// What a write or an edit would change, for the user who is asked to approve it.
import { Value } from "@sinclair/typebox/value";
import { readRegularFile } from "@tolvan-ai/base";
import { applyEdits } from "./apply-edits";
import { EditArguments } from "./edit";
import { exists, resolveToolPath } from "./files";
import { unifiedPatch } from "./patch";
import { WriteArguments } from "./write";

const MAX_COMPARED_BYTES = 1_048_576;

/** What the file at a path of a call holds; undefined where there is none. Fails for one that is larger. */
type ContentAt = (path: string, maxBytes: number) => Promise<Buffer | undefined>;

/**
 * The change that a write or an edit would make, for the user to approve. Absent for other tools and for a file that
 * cannot be compared. An edit that does not apply fails as its call would: nobody need be asked about that.
 */
export async function approvalDiffWith(
  toolName: string,
  args: unknown,
  contentAt: ContentAt,
): Promise<string | undefined> {
  const read = (path: string) => contentAt(path, MAX_COMPARED_BYTES).catch(() => null);
  if (toolName === "write" && Value.Check(WriteArguments, args) && args.content.length <= MAX_COMPARED_BYTES) {
    const bytes = await read(args.path);
    return bytes === null ? undefined : unifiedPatch(bytes?.toString() ?? "", args.content);
  }
  if (toolName !== "edit" || !Value.Check(EditArguments, args)) return undefined;
  const bytes = await read(args.path);
  if (bytes === null) return undefined;
  if (!bytes) throw new Error(`Path not found: ${args.path}`);
  const { before, after } = applyEdits(bytes, args.edits, args.path);
  return unifiedPatch(before, after);
}

/** The same on this computer. */
export function approvalDiff(toolName: string, args: unknown, cwd: string): Promise<string | undefined> {
  return approvalDiffWith(toolName, args, async (path, maxBytes) => {
    const file = resolveToolPath(path, cwd);
    return (await exists(file)) ? readRegularFile(file, maxBytes) : undefined;
  });
}
