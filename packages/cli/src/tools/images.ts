// Recognises images and brings them to a size that providers take.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { ImagePart } from "@tolvan-ai/ai";
import { errorMessage, TaskQueue } from "@tolvan-ai/base";

const MAX_SIDE = 2000;
// Five million characters of base64, the lowest limit among providers.
const MAX_BYTES = 3_750_000;
// A small file may claim a size whose pixels fill the memory.
const MAX_PIXELS = 120_000_000;

export const IMAGE_SIGNATURE_BYTES = 12;

export function imageMimeType(start: Buffer): string | undefined {
  const signature = start.toString("latin1", 0, IMAGE_SIGNATURE_BYTES);
  if (signature.startsWith("\x89PNG\r\n")) return "image/png";
  if (signature.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (/^GIF8[79]a/.test(signature)) return "image/gif";
  return /^RIFF.{4}WEBP/s.test(signature) ? "image/webp" : undefined;
}

type Size = readonly [width: number, height: number];

function jpegSize(bytes: Buffer): Size {
  for (let at = 2; ; ) {
    const marker = bytes.readUInt8(at + 1);
    const startsFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (startsFrame) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)];
    at += marker === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2);
  }
}

function webpSize(bytes: Buffer): Size {
  const format = bytes.toString("latin1", 12, 16);
  if (format === "VP8X") return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1];
  if (format === "VP8 ") return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff];
  const bits = bytes.readUInt32LE(21);
  return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1];
}

/** From the header alone, so that the usual image costs no thread. Throws for a cut header. */
function sizeOf(bytes: Buffer, mimeType: string): Size {
  if (mimeType === "image/png") return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  if (mimeType === "image/gif") return [bytes.readUInt16LE(6), bytes.readUInt16LE(8)];
  return mimeType === "image/jpeg" ? jpegSize(bytes) : webpSize(bytes);
}

const scalings = new TaskQueue();

/** One at a time: each takes hundreds of megabytes, and a message may bring twenty images. */
function scaleInWorker(bytes: Buffer, mimeType: string): Promise<ImagePart> {
  return scalings.run<ImagePart>(async () => {
    const workerData = { bytes, mimeType, maxSide: MAX_SIDE, maxBytes: MAX_BYTES };
    const worker = new Worker(new URL("./image.worker.js", import.meta.url), { workerData });
    const [scaled] = await once(worker, "message");
    return { type: "image", ...scaled };
  });
}

/** Makes an image fit what a model accepts. Throws for an image that is damaged or cannot be made to fit. */
export async function fittedImage(bytes: Buffer): Promise<ImagePart> {
  try {
    const mimeType = imageMimeType(bytes);
    if (!mimeType) throw new Error("It is no PNG, JPEG, GIF or WebP.");
    const [width, height] = sizeOf(bytes, mimeType);
    if (width * height > MAX_PIXELS) throw new Error(`It has ${width} × ${height} pixels.`);
    const fits = Math.max(width, height) <= MAX_SIDE && bytes.length <= MAX_BYTES;
    return fits ? { type: "image", data: bytes.toString("base64"), mimeType } : await scaleInWorker(bytes, mimeType);
  } catch (error) {
    throw new Error(`The image is damaged or too large: ${errorMessage(error)}`, { cause: error });
  }
}

/** Scales an image for the model. One that cannot be scaled goes as it is: the provider may still take it. */
export function fitImage(image: ImagePart): Promise<ImagePart> {
  return fittedImage(Buffer.from(image.data, "base64")).catch(() => image);
}
