// An answer over HTTP may have no end. Each of its messages has the limit that a program's have.
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { MAX_MESSAGE_LENGTH, MessageTooLong } from "./program-transport";

const LINE_FEED = 0x0a;
const RETURN = 0x0d;

/** Writes each line end as one line feed, also one that is cut in two. The library is very slow with the others. */
function plainLineEnds(): (chunk: Uint8Array) => Buffer {
  let afterReturn = false;
  return (chunk) => {
    const text = Buffer.from(afterReturn && chunk[0] === LINE_FEED ? chunk.subarray(1) : chunk);
    afterReturn = chunk.at(-1) === RETURN;
    return text.includes(RETURN) ? Buffer.from(text.toString("latin1").replace(/\r\n?/g, "\n"), "latin1") : text;
  };
}

/** A stream of events may go on for as long as it likes: there the limit is for each event, which ends in an empty line. */
function limiter(isStream: boolean, onTooLong: (error: Error) => void): TransformStream<Uint8Array, Uint8Array> {
  const read = isStream ? plainLineEnds() : (chunk: Uint8Array) => chunk;
  let length = 0;
  let last = new Uint8Array();
  return new TransformStream({
    transform(chunk, controller) {
      const bytes = read(chunk);
      const text = Buffer.concat([last, bytes]);
      last = text.subarray(-1);
      const eventEnd = isStream ? text.lastIndexOf("\n\n") : -1;
      length = eventEnd < 0 ? length + bytes.length : text.length - eventEnd;
      if (length <= MAX_MESSAGE_LENGTH) return controller.enqueue(bytes);
      const error = new MessageTooLong();
      controller.error(error);
      onTooLong(error);
    },
  });
}

export function boundedFetch(fetch: FetchLike, onTooLong: (error: Error) => void = () => {}): FetchLike {
  return async (url, init) => {
    const response = await fetch(url, init);
    if (!response.body) return response;
    const isStream = /^text\/event-stream\b/i.test(response.headers.get("content-type") ?? "");
    return new Response(response.body.pipeThrough(limiter(isStream, onTooLong)), response);
  };
}
