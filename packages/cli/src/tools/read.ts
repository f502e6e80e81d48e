// The tool "read". It goes through a file in pieces, so that a page of a huge log costs no more memory than any other.
import { StringDecoder } from "node:string_decoder";
import { Type } from "@sinclair/typebox";
import { BINARY_PROBE_BYTES, MAX_FILE_BYTES, readFileChunks, readFileStart, readRegularFile } from "@tolvan-ai/base";
import type { ToolResult } from "../api/records";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { onPath, requireRegularFile, throwIfAborted } from "./files";
import { fittedImage, IMAGE_SIGNATURE_BYTES, imageMimeType } from "./images";
import {
  countLineFeeds,
  DEFAULT_MAX_BYTES,
  DEFAULT_MAX_LINES,
  formatSize,
  LINE_FEED,
  truncateHead,
  withNotices,
} from "./truncate";

// Enough to fill a page and to tell that more follows.
const PAGE_BYTES = DEFAULT_MAX_BYTES + 8;
/** To count the lines of a log of gigabytes would take longer than anybody waits for its first page. */
const MAX_COUNTED_BYTES = 16 * 1024 ** 2;

/** A write of what was read would lose them, and the user could not see it: the diff shows both sides alike. */
const NOT_UTF8 =
  "The file is not UTF-8: each \uFFFD stands for bytes that would be lost if you wrote it back. " +
  "Use edit around them, or a command that knows the encoding";

/**
 * `execute` calls access first, then detectImageMimeType, then readFile. A set given by the caller
 * delivers a text as one Buffer; the local set needs readFile for images alone, as local text
 * comes in pieces from readFileChunks.
 */
export interface ReadOperations {
  /** Fails when nothing is there. */
  access(path: string): Promise<unknown>;
  readFile(path: string): Promise<Buffer>;
  detectImageMimeType(path: string): Promise<string | null | undefined>;
}

const localOperations: ReadOperations = {
  access: requireRegularFile,
  readFile: (path) => readRegularFile(path, MAX_FILE_BYTES),
  detectImageMimeType: async (path) => imageMimeType(await readFileStart(path, IMAGE_SIGNATURE_BYTES)),
};

type Chunks = AsyncIterable<Buffer> | Iterable<Buffer>;

/**
 * Gives the file as UTF-8 without a byte order mark. The start of the first piece decides: after
 * FF FE, all pieces pass through one UTF-16LE decoder, which holds back a character split between
 * two pieces until its rest arrives.
 */
async function* asUtf8(chunks: Chunks, path: string): AsyncGenerator<Buffer> {
  let isFirst = true;
  let utf16: StringDecoder | undefined;
  for await (const chunk of chunks) {
    if (isFirst && chunk[0] === 0xff && chunk[1] === 0xfe) utf16 = new StringDecoder("utf16le");
    const bytes = utf16 ? Buffer.from(utf16.write(chunk)) : chunk;
    // Checked after the decoding, because UTF-16 text is full of zero bytes: "A" is stored as 41
    // 00.
    if (isFirst && bytes.subarray(0, BINARY_PROBE_BYTES).includes(0)) {
      throw new Error(`${path} is a binary file. Inspect it with a command such as file or xxd.`);
    }
    yield isFirst && bytes.toString("utf8", 0, 3) === "\uFEFF" ? bytes.subarray(3) : bytes;
    isFirst = false;
  }
}

/** Where the line after so many line feeds begins. */
function afterLineFeeds(bytes: Buffer, count: number): number {
  // `bytes` must hold at least `count` line feeds: a failed search gives -1, and the next would
  // start again from 0. For "a\nb\nc" and 2, `at` goes 0, 2, 4. A count below 1 gives 0.
  let at = 0;
  for (let passed = 0; passed < count; passed++) at = bytes.indexOf(LINE_FEED, at) + 1;
  return at;
}

/**
 * Fills a page from the start of `firstLine`, counted from 1, then reads on just to count. With
 * `more` set, `fileLines` and `bytesFromPage` are lower bounds.
 */
async function scan(chunks: AsyncIterable<Buffer>, firstLine: number, signal: AbortSignal) {
  let page = Buffer.alloc(0);
  let lineFeeds = 0;
  let bytesFromPage = 0;
  let endsOpen = false;
  let counted = 0;
  let more = false;
  for await (const chunk of chunks) {
    throwIfAborted(signal);
    // Tested only when another piece has arrived, so reaching the end of the file does not set it.
    // Both conditions are needed: a page that begins beyond MAX_COUNTED_BYTES must still be
    // reached and filled.
    more = page.length >= PAGE_BYTES && counted > MAX_COUNTED_BYTES;
    if (more) break;
    counted += chunk.length;
    const toSkip = firstLine - 1 - lineFeeds;
    const found = countLineFeeds(chunk);
    lineFeeds += found;
    // A last line without a line feed is a line too: "a\nb" has one line feed and two lines.
    if (chunk.length > 0) endsOpen = chunk.at(-1) !== LINE_FEED;
    if (found < toSkip) continue;
    const wanted = chunk.subarray(afterLineFeeds(chunk, toSkip));
    bytesFromPage += wanted.length;
    if (page.length < PAGE_BYTES) page = Buffer.concat([page, wanted.subarray(0, PAGE_BYTES - page.length)]);
  }
  return { page, bytesFromPage, fileLines: lineFeeds + Number(endsOpen), more };
}

async function readText(
  chunks: Chunks,
  { path, offset = 1, limit = Number.POSITIVE_INFINITY }: { path: string; offset?: number; limit?: number },
  signal: AbortSignal,
): Promise<ToolResult> {
  const { page, bytesFromPage, fileLines, more } = await scan(asUtf8(chunks, path), offset, signal);
  // Must come before the check of the offset, which would reject even the default 1 against 0
  // lines.
  if (fileLines === 0) return textResult("[The file is empty.]");
  if (offset > fileLines)
    throw new Error(`Offset ${offset} is beyond the end of ${path}, which has ${fileLines} lines.`);

  const head = truncateHead(page.toString(), { maxLines: Math.min(limit, DEFAULT_MAX_LINES) });
  const lineIsCut = head.truncation.outputLines === 0;
  const content = lineIsCut ? new StringDecoder().write(page.subarray(0, DEFAULT_MAX_BYTES)) : head.content;
  // A cut line counts as shown, so that reading can go on after it: at offset 5, `last` is 5 and
  // the note offers 6.
  const outputLines = Math.max(1, head.truncation.outputLines);
  const last = offset + outputLines - 1;
  const shown = Buffer.from(content);
  const isUtf8 = page.subarray(0, shown.length).equals(shown);
  const text = withNotices(content, [
    !isUtf8 && NOT_UTF8,
    lineIsCut &&
      `Line ${offset} is cut after ${formatSize(DEFAULT_MAX_BYTES)}; a command such as cut can show its rest`,
    last < fileLines &&
      `Showing lines ${offset}-${last} of ${more ? "at least " : ""}${fileLines}. Use offset=${last + 1} to continue.`,
  ]);
  // Offset 11 and limit 20 in a file of 15 lines give 5. A page that holds all of these carries no
  // truncation details, even when its note says that the file goes on.
  const totalLines = Math.min(limit, fileLines - offset + 1);
  if (!lineIsCut && outputLines === totalLines) return textResult(text);
  return textResult(text, {
    truncation: { truncated: true, totalLines, outputLines, totalBytes: bytesFromPage, outputBytes: shown.length },
  });
}

export function createReadToolDefinition(cwd: string, options: { operations?: ReadOperations } = {}): ToolDefinition {
  const operations = options.operations ?? localOperations;
  return defineTool({
    name: "read",
    label: "Read",
    description:
      "Read a text file or look at an image (PNG, JPEG, GIF, WebP). Text comes as it is, without line numbers: " +
      `at most ${DEFAULT_MAX_LINES} lines or ${formatSize(DEFAULT_MAX_BYTES)} a call, and then a note in brackets ` +
      "with the offset to go on from. Give offset and limit when you need only a part of a large file.",
    promptGuidelines: ["Use read, not cat or sed, to look at files, and read several files in one reply when you can."],
    parameters: Type.Object({
      path: Type.String({ minLength: 1, description: "The file, absolute or relative to the working folder" }),
      offset: Type.Optional(Type.Integer({ minimum: 1, description: "The first line to read, counted from 1" })),
      limit: Type.Optional(Type.Integer({ minimum: 1, description: "How many lines to read" })),
    }),
    annotations: { readOnlyHint: true },
    execute: (_callId, args, signal, _onUpdate, ctx) =>
      onPath(args.path, cwd, async (file): Promise<ToolResult> => {
        await operations.access(file);
        const mimeType = await operations.detectImageMimeType(file);
        if (!mimeType) {
          // Looks at `options.operations`, since `operations` is always set: only local files can
          // be read in pieces.
          return readText(options.operations ? [await operations.readFile(file)] : readFileChunks(file), args, signal);
        }
        const bytes = await operations.readFile(file);
        const image = ctx.settingsManager.getImageAutoResize()
          ? await fittedImage(bytes)
          : { type: "image" as const, data: bytes.toString("base64"), mimeType };
        return { content: [{ type: "text", text: `Image ${args.path} (${image.mimeType})` }, image] };
      }),
  });
}
