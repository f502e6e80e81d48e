// Scales one image. Decoding takes seconds for a large one, which the main thread cannot spare.
import { readFile } from "node:fs/promises";
import { parentPort, workerData } from "node:worker_threads";
import { Jimp } from "jimp";

const JPEG_QUALITIES = [85, 65, 45];
/** The decoder by itself refuses photos and scans from 25 megapixels on. The caller has checked the size. */
const DECODING = { "image/jpeg": { maxResolutionInMP: 120, maxMemoryUsageInMB: 2048 } };

/** @type {{ bytes: Uint8Array, mimeType: string, maxSide: number, maxBytes: number }} */
const { bytes, mimeType, maxSide, maxBytes } = workerData;

/** @param {Buffer} file */
async function decode(file) {
  if (mimeType !== "image/webp") return Jimp.fromBuffer(file, DECODING);
  // The codec fetches its WebAssembly from a file address, which Node's fetch refuses. This holds for this thread only.
  globalThis.fetch = async (address) =>
    new Response(await readFile(new URL(String(address))), { headers: { "content-type": "application/wasm" } });
  const { default: webp } = await import("@jimp/wasm-webp");
  return Jimp.fromBitmap(await webp().decode(file));
}

async function scale() {
  const image = await decode(Buffer.from(bytes));
  const factor = maxSide / Math.max(image.width, image.height);
  if (factor < 1) {
    image.resize({
      w: Math.max(1, Math.round(image.width * factor)),
      h: Math.max(1, Math.round(image.height * factor)),
    });
  }
  if (mimeType !== "image/jpeg") {
    const png = await image.getBuffer("image/png");
    if (png.length <= maxBytes) return { data: png.toString("base64"), mimeType: "image/png" };
  }
  const onWhite = new Jimp({ width: image.width, height: image.height, color: 0xffffffff }).composite(image);
  for (const quality of JPEG_QUALITIES) {
    const jpeg = await onWhite.getBuffer("image/jpeg", { quality });
    if (jpeg.length <= maxBytes) return { data: jpeg.toString("base64"), mimeType: "image/jpeg" };
  }
  throw new Error("It stays too large at the lowest quality.");
}

parentPort?.postMessage(await scale());
