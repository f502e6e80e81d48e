// The least that makes a PNG file: 8-bit RGBA, unfiltered, in one data chunk.
import { crc32, deflateSync } from "node:zlib";

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const BIT_DEPTH = 8;
const RGBA = 6;

/** A square image; its rows come from the top. */
export function png(size: number, pixels: Uint8Array): Buffer {
  const rowBytes = size * 4;
  const raw = Buffer.alloc(size * (rowBytes + 1));
  // Each row follows a byte that names its filter, and 0 is none.
  for (let row = 0; row < size; row++) {
    raw.set(pixels.subarray(row * rowBytes, (row + 1) * rowBytes), row * (rowBytes + 1) + 1);
  }
  const header = Buffer.concat([uint32(size), uint32(size), Buffer.from([BIT_DEPTH, RGBA, 0, 0, 0])]);
  return Buffer.concat([SIGNATURE, chunk("IHDR", header), chunk("IDAT", deflateSync(raw)), chunk("IEND", Buffer.of())]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, "ascii"), data]);
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
