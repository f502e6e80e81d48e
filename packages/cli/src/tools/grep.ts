// The tool "grep".
import { stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { type Static, Type } from "@sinclair/typebox";
import type { ToolResult } from "../api/records";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { onPath, requireRegularFile } from "./files";
import { ripgrep } from "./ripgrep";
import {
  DEFAULT_MAX_BYTES,
  formatSize,
  MAX_LINE_CHARACTERS,
  truncateHead,
  truncateLine,
  withNotices,
} from "./truncate";

/**
 * Searches file contents with ripgrep and turns its records into lines that carry file and line
 * number. The handler settles which folder and target to search, searchOptions builds the
 * arguments, collect reads records until a match or size limit stops it, and grepResult sorts,
 * cuts and adds notices. The record parser depends on the output format that the options ask for,
 * so the two must change together.
 */
export const GREP_LIMIT = 100;

export const GrepArguments = Type.Object({
  pattern: Type.String({
    minLength: 1,
    description: "A regular expression without look-around, or plain text with literal",
  }),
  path: Type.Optional(Type.String({ description: "The file or folder to search; the working folder when left out" })),
  glob: Type.Optional(
    Type.String({ description: 'Search only files that match, such as "*.ts" or "src/**/*.{js,jsx}"' }),
  ),
  ignoreCase: Type.Optional(Type.Boolean()),
  literal: Type.Optional(Type.Boolean({ description: "Take the pattern as plain text" })),
  context: Type.Optional(Type.Integer({ minimum: 0, description: "Lines to show before and after each match" })),
  limit: Type.Optional(Type.Integer({ minimum: 1, description: `The most matches to give (${GREP_LIMIT})` })),
});
export type GrepArguments = Static<typeof GrepArguments>;

/**
 * One line of output, either a match or context around one. Only matches count towards the limit.
 */
export interface GrepHit {
  readonly file: string;
  readonly text: string;
  readonly isMatch: boolean;
  readonly isCut: boolean;
}

/**
 * The folder that a glob such as "src/**" names. It is searched in the glob's place: a glob that matches folders would
 * bring back those that git ignores.
 */
function folderOfGlob(glob = ""): string | undefined {
  return /^(?:\.?\/)?([^*?[{\\!]+)\/\*\*(?:\/\*)?$/.exec(glob)?.[1];
}

/**
 * The pattern is joined to its option with "=", so one that begins with "-" is not read as an
 * option itself.
 */
function searchOptions({ pattern, glob, ignoreCase, literal, context = 0 }: GrepArguments): string[] {
  return [
    ...["--null", "--line-number", "--with-filename", "--no-heading", "--no-context-separator", "--crlf"],
    // Counted in bytes; it keeps a minified file's one line out of our memory.
    ...[`--max-columns=${MAX_LINE_CHARACTERS * 4}`, "--max-columns-preview", `--context=${context}`],
    // A glob that matches every folder would bring back those that git ignores.
    ...(glob && /[^*/]/.test(glob) ? [`--glob=${glob}`] : []),
    ...(ignoreCase ? ["--ignore-case"] : []),
    ...(literal ? ["--fixed-strings"] : []),
    `--regexp=${pattern}`,
  ];
}

function readHit(record: string): GrepHit {
  const [, file, line, mark, content] = /^(?:\.\/)?([^\0]*)\0(\d+)([:-])(.*?)\r?$/s.exec(record) ?? [];
  // The program's own remark that a binary file matches.
  if (file === undefined || content === undefined) return { file: record, text: record, isMatch: true, isCut: false };
  const { text, truncated } = truncateLine(content);
  return { file, text: `${file}${mark}${line}${mark} ${text}`, isMatch: mark === ":", isCut: truncated };
}

/**
 * Gathers hits in the order they arrive. Stopping early also ends the reading of the records.
 */
async function collect(records: AsyncIterable<string>, { limit = GREP_LIMIT, context = 0 }: GrepArguments) {
  const hits: GrepHit[] = [];
  let matches = 0;
  let characters = 0;
  for await (const record of records) {
    const hit = readHit(record);
    // The match past the limit only proves that there are more, and is not kept.
    if (hit.isMatch && ++matches > limit) {
      const last = hits.findLastIndex((each) => each.isMatch);
      // Context ahead of the surplus match is already in the list and has to go. With limit 1 and
      // context 2, the list may hold the match at 0 and context at 1 to 4: 1 and 2 follow the kept
      // match, 3 and 4 lead up to the dropped one. The file check does the same where the next
      // match lies in another file.
      const kept = hits.filter((each, at) => at <= last || (at <= last + context && each.file === hits[last]?.file));
      return { hits: kept, reachedLimit: limit };
    }
    hits.push(hit);
    characters += hit.text.length;
    // A character takes at least one byte in UTF-8, so the text is past the byte limit by now and
    // reading on would gain nothing.
    if (characters > DEFAULT_MAX_BYTES) break;
  }
  return { hits, reachedLimit: undefined };
}

export function grepResult(hits: readonly GrepHit[], reachedLimit: number | undefined): ToolResult {
  if (hits.length === 0) return textResult("No matches found");
  // Files are searched side by side and end in any order.
  const sorted = hits.toSorted((a, b) => Number(a.file > b.file) - Number(a.file < b.file));
  // The sort is stable, so the lines of one file stay in the order in which they were found.
  const lines = sorted.map((hit) => hit.text).join("\n");
  const { content, truncation } = truncateHead(lines, { maxLines: Number.POSITIVE_INFINITY });
  // Counts output lines as hits, which holds while each hit is one line. A shortened line that the
  // size limit removed brings no notice.
  const linesTruncated = sorted.slice(0, truncation.outputLines).some((hit) => hit.isCut);
  const text = withNotices(content, [
    reachedLimit !== undefined &&
      `${reachedLimit} matches limit reached. Use limit=${reachedLimit * 2} for more, or refine pattern`,
    truncation.truncated && `${formatSize(DEFAULT_MAX_BYTES)} limit reached`,
    linesTruncated && `Some lines truncated to ${MAX_LINE_CHARACTERS} chars. Use read tool to see full lines`,
  ]);
  const details = {
    ...(reachedLimit !== undefined && { matchLimitReached: reachedLimit }),
    ...(truncation.truncated && { truncation }),
    ...(linesTruncated && { linesTruncated }),
  };
  return textResult(text, Object.keys(details).length > 0 ? details : undefined);
}

export function createGrepToolDefinition(cwd: string): ToolDefinition {
  return defineTool({
    name: "grep",
    label: "Search",
    description:
      'Search the contents of files, line by line. Gives "file:line: text" for a match and "file-line- text" for ' +
      "context, with paths relative to the searched folder. Leaves out binary files and what .gitignore does.",
    parameters: GrepArguments,
    annotations: { readOnlyHint: true },
    execute: (_callId, args, signal) =>
      onPath(args.path ?? ".", cwd, async (path) => {
        const isFolder = (await stat(path)).isDirectory();
        // Comes before the search starts, so that a pipe or a device is refused instead of being
        // waited on.
        if (!isFolder) await requireRegularFile(path);
        const below = isFolder ? folderOfGlob(args.glob) : undefined;
        const place = isFolder
          ? { folder: path, target: below ? `./${below}` : "." }
          : { folder: dirname(path), target: `./${basename(path)}` };
        // The folder already does the glob's work, and an empty glob adds no option.
        const options = searchOptions(below ? { ...args, glob: "" } : args);
        const records = ripgrep({ ...place, options, separator: "\n", signal });
        const { hits, reachedLimit } = await collect(records, args);
        return grepResult(hits, reachedLimit);
      }),
  });
}
