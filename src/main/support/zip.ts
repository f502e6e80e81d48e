// A ZIP archive of a few texts: deflated, named in UTF-8, without ZIP64.
import { promisify } from "node:util";
import { crc32, deflateRaw } from "node:zlib";
import { writeFileAtomic } from "@tolvan-ai/base";

const LOCAL_HEADER = 0x04034b50;
const CENTRAL_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;
const VERSION = 20;
const UTF8_NAME = 0x0800;
const DEFLATE = 8;
const FIRST_YEAR = 1980;

interface ZipEntry {
  readonly name: string;
  readonly text: string;
}

/** A write that fails leaves a file that was there as it was. */
export async function writeZip(path: string, entries: readonly ZipEntry[]): Promise<void> {
  await writeFileAtomic(path, await zipArchive(entries, new Date()), { shared: true });
}

/** Fails where a count, a size or the year does not fit its field. */
export async function zipArchive(entries: readonly ZipEntry[], time: Date): Promise<Buffer> {
  const records: Buffer[] = [];
  const headers: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const [name, data] = [Buffer.from(entry.name), Buffer.from(entry.text)];
    const packed = await promisify(deflateRaw)(data);
    const inBothHeaders = [
      ...shorts(VERSION, UTF8_NAME, DEFLATE, ...dosTime(time)),
      ...longs(crc32(data), packed.length, data.length),
      ...shorts(name.length, 0),
    ];
    const record = Buffer.concat([...longs(LOCAL_HEADER), ...inBothHeaders, name, packed]);
    records.push(record);
    // The zeros say: no comment, the first disk, no attributes.
    headers.push(...longs(CENTRAL_HEADER), ...shorts(VERSION), ...inBothHeaders);
    headers.push(...shorts(0, 0, 0), ...longs(0, offset), name);
    offset += record.length;
  }
  const directory = Buffer.concat(headers);
  const counts = shorts(0, 0, entries.length, entries.length);
  const end = [...longs(END_RECORD), ...counts, ...longs(directory.length, offset), ...shorts(0)];
  return Buffer.concat([...records, directory, ...end]);
}

/** In local time, to two seconds. */
function dosTime(at: Date): [time: number, date: number] {
  return [
    at.getHours() * 2048 + at.getMinutes() * 32 + Math.floor(at.getSeconds() / 2),
    Math.max(0, at.getFullYear() - FIRST_YEAR) * 512 + (at.getMonth() + 1) * 32 + at.getDate(),
  ];
}

const shorts = (...values: number[]) => values.map((value) => littleEndian(value, 2));
const longs = (...values: number[]) => values.map((value) => littleEndian(value, 4));

function littleEndian(value: number, width: number): Buffer {
  const bytes = Buffer.alloc(width);
  bytes.writeUIntLE(value, 0, width);
  return bytes;
}
