import { randomBytes } from "node:crypto";

let lastTime = 0;
let sequence = 0;

/** A UUID that sorts by the time it was made, also within one millisecond and when the clock steps back. */
export function uuidv7(): string {
  const now = Date.now();
  if (now > lastTime || sequence === 0xfff) {
    lastTime = Math.max(now, lastTime + 1);
    sequence = 0;
  } else {
    sequence += 1;
  }
  const bytes = randomBytes(16);
  bytes.writeUIntBE(lastTime, 0, 6);
  bytes.writeUInt16BE(0x7000 | sequence, 6);
  bytes.writeUInt8(0x80 | (bytes.readUInt8(8) & 0x3f), 8);
  return bytes.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
