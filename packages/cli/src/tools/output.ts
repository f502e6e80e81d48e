// Takes a command's output of any size: its end stays in memory, its beginning goes to a file of bounded size.
import { closeSync, openSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { StringDecoder } from "node:string_decoder";
import { stripVTControlCharacters } from "node:util";
import type { ToolResult, Truncation } from "../api/records";
import { LineCutter, LONGEST_LINE } from "./long-lines";
import { DEFAULT_MAX_BYTES, DEFAULT_MAX_LINES, formatSize, LINE_FEED, truncateHead } from "./truncate";
import { wholeOutputPath } from "./whole-outputs";

export const MAX_FILE_BYTES = 64 * 1024 ** 2;

export interface OutputView {
  readonly text: string;
  /** Only when something is left out. */
  readonly details?: { readonly truncation: Truncation; readonly fullOutputPath?: string };
}

/** A text as a tool's result. Of a long one the model gets the start, and the path of a file with the whole. */
export async function boundedText(tool: string, text: string): Promise<ToolResult<OutputView["details"]>> {
  const { content, truncation } = truncateHead(text);
  if (!truncation.truncated) return { content: [{ type: "text", text }] };
  const fullOutputPath = wholeOutputPath(tool);
  await writeFile(fullOutputPath, text, { mode: 0o600, flag: "wx" });
  // Whole lines would show nothing of one long line of JSON.
  const start = content || Buffer.from(text).toString("utf8", 0, DEFAULT_MAX_BYTES);
  const notice = `[Showing the start of ${formatSize(truncation.totalBytes)}. Full output: ${fullOutputPath}]`;
  return { content: [{ type: "text", text: `${start}\n\n${notice}` }], details: { truncation, fullOutputPath } };
}

/** The last bytes of a stream. */
export class Tail {
  private chunks: Buffer[] = [];
  private length = 0;

  constructor(private readonly capacity: number) {}

  push(chunk: Buffer): void {
    this.chunks.push(chunk);
    this.length += chunk.length;
    while (this.length - (this.chunks[0]?.length ?? 0) >= this.capacity) {
      this.length -= this.chunks.shift()?.length ?? 0;
    }
  }

  bytes(): Buffer {
    const bytes = Buffer.concat(this.chunks).subarray(-this.capacity);
    this.chunks = [bytes];
    this.length = bytes.length;
    return bytes;
  }

  /** Without the broken character that a cut may have left at either end. */
  text(): string {
    const bytes = this.bytes();
    const start = bytes.findIndex((byte) => (byte & 0xc0) !== 0x80);
    return new StringDecoder().write(bytes.subarray(Math.max(0, start)));
  }
}

export class CommandOutput {
  /** Of what is shown, which is all of it but the rest of long lines. */
  private readonly tail = new Tail(DEFAULT_MAX_BYTES);
  private readonly cutter = new LineCutter();
  private bytes = 0;
  private shownBytes = 0;
  private endsOpen = false;
  private path: string | undefined;
  private descriptor: number | undefined;
  private savedBytes = 0;

  constructor(private readonly tool: string) {}

  push(chunk: Buffer): void {
    if (chunk.length === 0) return;
    const wasWhole = this.isWhole();
    this.bytes += chunk.length;
    const shown = this.cutter.push(chunk);
    this.shownBytes += shown.length;
    this.endsOpen = chunk.at(-1) !== LINE_FEED;
    if (!this.isWhole()) this.save(wasWhole ? Buffer.concat([this.tail.bytes(), chunk]) : chunk, wasWhole);
    this.tail.push(shown);
  }

  close(): void {
    if (this.descriptor !== undefined) closeSync(this.descriptor);
    this.descriptor = undefined;
  }

  view(): OutputView {
    const lines = this.tail
      .text()
      .replace(/\r?\n$/, "")
      .split("\n");
    if (this.isWhole()) return { text: stripVTControlCharacters(lines.join("\n")) };
    const startsInsideLine = this.shownBytes > DEFAULT_MAX_BYTES && lines.length > 1;
    const shown = lines.slice(Number(startsInsideLine)).slice(-DEFAULT_MAX_LINES);
    const text = shown.join("\n");
    const truncation = {
      truncated: true,
      totalLines: this.lines(),
      outputLines: shown.length,
      totalBytes: this.bytes,
      outputBytes: Buffer.byteLength(text),
    };
    return {
      text: stripVTControlCharacters(text),
      details: { truncation, ...(this.path && { fullOutputPath: this.path }) },
    };
  }

  /** The view with a line that tells the model what it does not see. */
  report(): OutputView {
    const view = this.view();
    if (!view.details) return view;
    const { outputLines, totalLines } = view.details.truncation;
    const saved = this.savedBytes < this.bytes ? `Its first ${formatSize(this.savedBytes)}` : "All of it";
    const where = this.path ? ` ${saved}: ${this.path}` : "";
    const cut = this.cutter.hasCut ? ` Lines are cut after ${LONGEST_LINE} characters.` : "";
    const notice = `[Showing the end of the output: ${outputLines} of ${totalLines} lines, ${formatSize(this.bytes)} in all.${cut}${where}]`;
    return { ...view, text: `${view.text}\n\n${notice}` };
  }

  private lines(): number {
    return this.cutter.lineFeeds + Number(this.endsOpen);
  }

  private isWhole(): boolean {
    return !this.cutter.hasCut && this.bytes <= DEFAULT_MAX_BYTES && this.lines() <= DEFAULT_MAX_LINES;
  }

  // Synchronous, so that a fast command waits for the disk and nothing piles up in between.
  private save(bytes: Buffer, isFirst: boolean): void {
    try {
      if (isFirst) {
        const path = wholeOutputPath(this.tool);
        this.descriptor = openSync(path, "wx", 0o600);
        this.path = path;
      }
      if (this.descriptor === undefined) return;
      const part = bytes.subarray(0, MAX_FILE_BYTES - this.savedBytes);
      writeFileSync(this.descriptor, part);
      this.savedBytes += part.length;
      if (this.savedBytes === MAX_FILE_BYTES) this.close();
    } catch {
      // A full disk must not fail the command; the report says how much was kept.
      this.close();
    }
  }
}
