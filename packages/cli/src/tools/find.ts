// The tool "find".

import { stat } from "node:fs/promises";
import { posix } from "node:path";
import { Type } from "@sinclair/typebox";
import { boundedMatcher, TOO_SLOW } from "@tolvan-ai/base";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { exists, onPath } from "./files";
import { listingResult } from "./listing";
import { ripgrep } from "./ripgrep";

/**
 * Turns a glob into a sorted, capped list of paths relative to the searched folder. The handler
 * resolves the folder through onPath, has the operations collect one path more than the limit,
 * then sorts and cuts what came back. The local operations stream file names from ripgrep and
 * match them in batches, so that a search can stop early. Other operations can be passed in place
 * of the local ones, and the limit notice then depends on their honouring the extra path.
 */
const DEFAULT_LIMIT = 1000;
const BATCH_SIZE = 256;

export interface FindOperations {
  exists(path: string): Promise<boolean>;
  /** Gives paths relative to the folder. */
  glob(pattern: string, folder: string, limit: number, signal: AbortSignal): Promise<string[]>;
}

/** Gives the function that keeps those of some paths that the glob matches. */
async function globFilter(pattern: string): Promise<(paths: readonly string[]) => string[]> {
  const { default: picomatch } = await import("picomatch");
  let matches: ((path: string) => boolean) | undefined;
  const filter = boundedMatcher((paths: readonly string[]) => {
    // Built at the first batch and kept for the later ones. "*.md" also finds README.MD, while
    // "*.MD" has a capital and so matches case exactly.
    matches ??= picomatch(pattern, { dot: true, nocase: pattern === pattern.toLowerCase(), windows: false });
    return paths.filter((path) => matches?.(pattern.includes("/") ? path : posix.basename(path)));
  });
  return (paths) => {
    const kept = filter(paths);
    if (kept === TOO_SLOW) throw new Error("The pattern takes too long to match. Use one with fewer wildcards.");
    return kept;
  };
}

const localOperations: FindOperations = {
  exists,
  // The pattern is matched here: given to the search program, "*" would bring back all that git ignores.
  async glob(pattern, folder, limit, signal) {
    if (!(await stat(folder)).isDirectory()) throw new Error("The path must be a folder, but it names a file.");
    const matching = await globFilter(pattern);
    const found: string[] = [];
    const batch: string[] = [];
    for await (const record of ripgrep({
      options: ["--files", "--null"],
      folder,
      target: ".",
      separator: "\0",
      signal,
    })) {
      batch.push(record.replace(/^\.\//, ""));
      // splice(0) hands over the names and empties the array in one step, ready for the next
      // batch.
      if (batch.length === BATCH_SIZE) found.push(...matching(batch.splice(0)));
      // A full batch can overshoot the limit, so the return cuts again.
      if (found.length >= limit) break;
    }
    return [...found, ...matching(batch)].slice(0, limit);
  },
};

export function createFindToolDefinition(
  cwd: string,
  { operations = localOperations }: { operations?: FindOperations } = {},
): ToolDefinition {
  return defineTool({
    name: "find",
    label: "Find",
    description:
      'Find files by a glob. One without "/" ("*.test.ts") matches file names at any depth; one with "/" ' +
      '("src/**/*.ts") matches the path relative to the searched folder. A glob in lower case ignores case. ' +
      "Gives relative paths of files only, and leaves out what .gitignore does.",
    parameters: Type.Object({
      pattern: Type.String({ minLength: 1, description: "The glob" }),
      path: Type.Optional(Type.String({ description: "The folder to search; the working folder when left out" })),
      limit: Type.Optional(Type.Integer({ minimum: 1, description: `The most files to give (${DEFAULT_LIMIT})` })),
    }),
    annotations: { readOnlyHint: true },
    execute: (_callId, { pattern, path = ".", limit = DEFAULT_LIMIT }, signal) =>
      onPath(path, cwd, async (folder) => {
        if (!(await operations.exists(folder))) throw new Error(`Path not found: ${path}`);
        // With a limit of 1000, a 1001st path proves that there are more, while exactly 1000 bring
        // no notice. Sorting comes after the search has stopped, so a capped list holds the first
        // paths found, not the first of the alphabet.
        const found = await operations.glob(pattern, folder, limit + 1, signal);
        if (found.length === 0) return textResult("No files found");
        return listingResult(
          found.toSorted().slice(0, limit),
          found.length > limit && `${limit} results limit reached. Use limit=${limit * 2} for more, or refine pattern`,
        );
      }),
  });
}
