// Cuts the long lines of a stream: one of a minified file would push everything else out of the agent's sight.
import { LINE_FEED } from "./truncate";

/** In characters. */
export const LONGEST_LINE = 2_000;

const MARK = Buffer.from("... [truncated]");

export class LineCutter {
  lineFeeds = 0;
  hasCut = false;
  /** How many characters of the present line have come. */
  private column = 0;

  /** Byte by byte, since searching for each line feed is far slower on output of short lines. */
  push(chunk: Buffer): Buffer {
    const kept: Buffer[] = [];
    let start = this.column > LONGEST_LINE ? chunk.length : 0;
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at] ?? 0;
      if (byte === LINE_FEED) {
        this.lineFeeds++;
        if (this.column > LONGEST_LINE) start = at;
        this.column = 0;
      } else if ((byte & 0xc0) !== 0x80 && ++this.column === LONGEST_LINE + 1) {
        kept.push(chunk.subarray(start, at), MARK);
        this.hasCut = true;
        start = chunk.length;
      }
    }
    return kept.length > 0 || start > 0 ? Buffer.concat([...kept, chunk.subarray(start)]) : chunk;
  }
}
