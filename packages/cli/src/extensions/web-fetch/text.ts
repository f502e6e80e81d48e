// What was downloaded, as text for a model.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { BINARY_PROBE_BYTES, errorMessage, findProgram, programOutput, TaskQueue } from "@tolvan-ai/base";
import type { Download } from "./download";

const READ_LIMIT_S = 30;
const WORKER_MEGABYTES = 768;
const CHARSET = /charset\s{0,9}=\s{0,9}["']?([\w-]+)/i;

/** One at a time: each may take hundreds of megabytes, and a reply may ask for twenty pages. */
const conversions = new TaskQueue();

async function markdownOf(html: string, url: string, stop: AbortSignal): Promise<string> {
  stop.throwIfAborted();
  const worker = new Worker(new URL("./page.worker.js", import.meta.url), {
    workerData: { html, url },
    resourceLimits: { maxOldGenerationSizeMb: WORKER_MEGABYTES },
  });
  // One that comes after the wait has ended would else be thrown in this thread.
  worker.on("error", () => {});
  const timeout = AbortSignal.timeout(READ_LIMIT_S * 1000);
  try {
    const [markdown] = await once(worker, "message", { signal: AbortSignal.any([stop, timeout]) });
    return markdown;
  } catch (error) {
    stop.throwIfAborted();
    const reason = timeout.aborted ? `It took more than ${READ_LIMIT_S} seconds.` : errorMessage(error);
    throw new Error(`The page at ${url} could not be read: ${reason}`);
  } finally {
    await worker.terminate();
  }
}

async function pdfText({ url, bytes }: Download, signal: AbortSignal): Promise<string> {
  const program = findProgram("pdftotext");
  if (!program) throw new Error(`${url} is a PDF, and pdftotext, which reads those, is not installed.`);
  const options = { input: bytes, signal, timeoutMs: READ_LIMIT_S * 1000 };
  return programOutput(program, ["-layout", "-enc", "UTF-8", "-", "-"], options).catch((error) => {
    throw new Error(`The PDF at ${url} could not be read: ${errorMessage(error).slice(0, 300)}`);
  });
}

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
  const start = bytes.toString("latin1", 0, BINARY_PROBE_BYTES);
  if (start.startsWith("%PDF-")) return pdfText(download, signal);
  if (start.includes("\0") && !contentType.includes("utf-16")) {
    throw new Error(`${url} is neither a page, a text nor a PDF.`);
  }
  const isPage = contentType ? contentType.includes("html") : /<(!doctype )?html/i.test(start);
  const text = decode(bytes, CHARSET.exec(contentType)?.[1] ?? (isPage ? CHARSET.exec(start)?.[1] : undefined));
  return isPage ? conversions.run(() => markdownOf(text, url, signal)) : text;
}
