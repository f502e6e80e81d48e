// The tool "ls".
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { exists, onPath } from "./files";
import { listingResult } from "./listing";

/**
 * Lists one folder by name, with a slash after each subfolder. The handler resolves the path
 * through onPath, checks that it is an existing folder, sorts the names, cuts them to the limit
 * and only then looks up which are folders. File access goes through the operations, which a
 * caller can replace.
 */
const DEFAULT_LIMIT = 500;

export interface LsOperations {
  exists(path: string): Promise<boolean>;
  /** May fail for a broken link. */
  stat(path: string): Promise<{ isDirectory(): boolean }>;
  readdir(path: string): Promise<string[]>;
}

const localOperations: LsOperations = { exists, stat: (path) => stat(path), readdir: (path) => readdir(path) };

export function createLsToolDefinition(
  cwd: string,
  { operations = localOperations }: { operations?: LsOperations } = {},
): ToolDefinition {
  // A name whose lookup fails is listed bare, so one broken link does not fail the whole listing.
  const marked = (folder: string, name: string) =>
    operations.stat(join(folder, name)).then(
      (facts) => (facts.isDirectory() ? `${name}/` : name),
      () => name,
    );
  return defineTool({
    name: "ls",
    label: "List",
    description: 'List what one folder holds, hidden names included, in alphabetical order. Folders end in "/".',
    parameters: Type.Object({
      path: Type.Optional(Type.String({ description: "The folder; the working folder when left out" })),
      limit: Type.Optional(Type.Integer({ minimum: 1, description: `The most names to list (${DEFAULT_LIMIT})` })),
    }),
    annotations: { readOnlyHint: true },
    execute: (_callId, { path = ".", limit = DEFAULT_LIMIT }) =>
      onPath(path, cwd, async (folder) => {
        if (!(await operations.exists(folder))) throw new Error(`Path not found: ${path}`);
        // This error carries no code, so onPath passes its wording on unchanged.
        if (!(await operations.stat(folder)).isDirectory()) throw new Error(`${path} is a file, not a folder.`);
        // The fixed locale keeps the order the same whatever the system's language is.
        const names = (await operations.readdir(folder)).toSorted(new Intl.Collator("en").compare);
        if (names.length === 0) return textResult("[The folder is empty.]");
        // With 2000 names and a limit of 500, only 500 lookups are made. Promise.all keeps the
        // sorted order.
        return listingResult(
          await Promise.all(names.slice(0, limit).map((name) => marked(folder, name))),
          names.length > limit && `Showing ${limit} of ${names.length} names. Use a higher limit for more`,
        );
      }),
  });
}
