// What was downloaded, as text for a model.
import { tmpdir } from "node:os";
import { fileURLToPath } from "node:url";
import {
  BINARY_PROBE_BYTES,
  errorMessage,
  findProgram,
  programOutput,
  type RunResult,
  runProgram,
  TaskQueue,
} from "@tolvan-ai/base";
import type { Download } from "./download";

const READ_LIMIT_S = 30;
const HEAP_MEGABYTES = 768;
/**
 * Serves both the header and a page's own meta element: `charset=gbk` and `charset="gbk"` each
 * give `gbk`.
 */
const CHARSET = /charset\s{0,9}=\s{0,9}["']?([\w-]+)/i;

/** One at a time: each may take hundreds of megabytes, and a reply may ask for twenty pages. */
const conversions = new TaskQueue();

/** In a process of its own: a thread that outgrows its heap in one step takes the whole application with it. */
async function markdownOf(html: string, url: string, signal: AbortSignal): Promise<string> {
  const converter = fileURLToPath(new URL("./page.worker.js", import.meta.url));
  // The flag stands before the program's path, as Node would hand anything after it to the program
  // as an argument.
  const args = [`--max-old-space-size=${HEAP_MEGABYTES}`, converter];
  const options = { input: JSON.stringify({ html, url }), cwd: tmpdir(), signal, timeoutMs: READ_LIMIT_S * 1000 };
  const run = await runProgram(process.execPath, args, options);
  // Comes before the run is judged, so that a stop surfaces as the signal's own reason and not as
  // a page that could not be read.
  signal.throwIfAborted();
  if (run.kind === "exited" && run.code === 0) return run.stdout.toString();
  throw new Error(`The page at ${url} could not be read: ${conversionFailure(run)}`);
}

function conversionFailure(run: RunResult): string {
  if (run.kind === "timed-out") return `It took more than ${READ_LIMIT_S} seconds.`;
  if (run.kind === "not-started") return run.message;
  // Takes the first line on the error stream that starts with an error's name, such as `TypeError:
  // ...`. A process that ran out of heap prints no such line, which is why the fallback speaks of
  // size.
  const thrown = /^\w*Error\b.{0,300}/m.exec(run.stderr.toString())?.[0];
  return thrown ?? "It is too large as text.";
}

async function pdfText({ url, bytes }: Download, signal: AbortSignal): Promise<string> {
  const program = findProgram("pdftotext");
  if (!program) throw new Error(`${url} is a PDF, and pdftotext, which reads those, is not installed.`);
  const options = { input: bytes, signal, timeoutMs: READ_LIMIT_S * 1000 };
  // The two dashes make the program read the PDF from its input and write the text to its output,
  // so no file is needed.
  return programOutput(program, ["-layout", "-enc", "UTF-8", "-", "-"], options).catch((error) => {
    throw new Error(`The PDF at ${url} could not be read: ${errorMessage(error).slice(0, 300)}`);
  });
}

/**
 * Bytes that are wrong for the encoding become replacement characters; only an unknown encoding
 * name throws. An undefined charset means UTF-8.
 */
function decode(bytes: Buffer, charset = "utf-8"): string {
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // Servers name encodings that do not exist.
    return bytes.toString();
  }
}

export async function textOfDownload(download: Download, signal: AbortSignal): Promise<string> {
  const { url, contentType, bytes } = download;
  // Latin-1 gives one character for each byte, so the searches below work before the encoding is
  // known.
  const start = bytes.toString("latin1", 0, BINARY_PROBE_BYTES);
  // Goes before the test for zero bytes, which a PDF may well contain, and does not rely on the
  // declared type.
  if (start.startsWith("%PDF-")) return pdfText(download, signal);
  // In UTF-16 each ASCII character carries a zero byte, so a text declared as such must pass.
  if (start.includes("\0") && !contentType.includes("utf-16")) {
    throw new Error(`${url} is neither a page, a text nor a PDF.`);
  }
  // A declared type decides alone: `text/plain` that starts with `<html>` stays text. The content
  // is looked at only when no type was sent.
  const isPage = contentType ? contentType.includes("html") : /<(!doctype )?html/i.test(start);
  // The header's charset goes before the one the page names, and that one is looked for only in
  // pages.
  const text = decode(bytes, CHARSET.exec(contentType)?.[1] ?? (isPage ? CHARSET.exec(start)?.[1] : undefined));
  return isPage ? conversions.run(() => markdownOf(text, url, signal)) : text;
}
