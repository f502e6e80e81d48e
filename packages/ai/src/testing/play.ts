// Plays one scripted reply onto a response.
import { randomBytes } from "node:crypto";
import type { ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import type { Block, Dialect, RecordedRequest, ReplyScript, ReplyWriter } from "./script";

const CHARACTERS_PER_TOKEN = 4;

/**
 * Each piece keeps the whitespace before it, and whitespace at the end becomes its own piece, so
 * joining the pieces restores the text: "Hi there " gives "Hi", " there" and " ". A list passes
 * through as it is; an empty or absent text gives no pieces.
 */
function words(text: string | readonly string[] | undefined): readonly string[] {
  return typeof text === "string" ? (text.match(/\s*\S+|\s+/g) ?? []) : (text ?? []);
}

function blocksOf({ thinking, text, toolCalls = [] }: ReplyScript): Block[] {
  const calls = toolCalls.map(({ name, arguments: args, id = `call_${randomBytes(8).toString("hex")}` }): Block => {
    const json = typeof args === "string" ? args : JSON.stringify(args);
    // The `u` flag keeps a surrogate pair in one piece, and the `s` flag lets line breaks match,
    // which would otherwise be lost from arguments given as text.
    return { kind: "call", id, name, pieces: json.match(/.{1,16}/gsu) ?? [] };
  });
  const prose: Block[] = [
    { kind: "thinking", id: "", name: "", pieces: words(thinking) },
    { kind: "text", id: "", name: "", pieces: words(text) },
  ];
  // Prose without pieces gets no block, but a call stays even when its arguments are empty, since
  // its name must still be sent.
  return [...prose.filter(({ pieces }) => pieces.length > 0), ...calls];
}

export function sendError(response: ServerResponse, error: NonNullable<ReplyScript["error"]>): void {
  const { status, message = `Scripted failure ${status}.`, retryAfterSeconds } = error;
  // Headers must be set before `writeHead` sends them. Comparing with undefined lets a delay of 0
  // through.
  if (retryAfterSeconds !== undefined) response.setHeader("retry-after", retryAfterSeconds);
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify({ type: "error", error: { type: "scripted_error", message } }));
}

export async function play(script: ReplyScript, request: RecordedRequest, dialect: Dialect, response: ServerResponse) {
  if (script.holdAfter === undefined) await script.hold?.wait();
  // With `ref: false` a pending delay doesn't keep the process alive.
  if (script.delayMs) await sleep(script.delayMs, undefined, { ref: false });
  if (script.error) return sendError(response, script.error);
  if (script.nonsense === "html") {
    response.writeHead(200, { "content-type": "text/html" }).end("<html><body>Welcome to the network.</body></html>");
    return;
  }

  const blocks = blocksOf(script);
  const tokens = (text: string) => Math.max(1, Math.ceil(text.length / CHARACTERS_PER_TOKEN));
  // Scripted usage is spread last, so it replaces the estimates one by one. Ten characters count
  // as 3 tokens, and an empty reply as 1.
  const counts = {
    input: tokens(JSON.stringify(request.body)),
    output: tokens(blocks.flatMap(({ pieces }) => pieces).join("")),
    cacheRead: 0,
    cacheWrite: 0,
    ...script.usage,
  };
  const writer = dialect.writer(script.model ?? request.model, counts, request);
  response.writeHead(200, { "content-type": "text/event-stream" }).write(writer.start());
  await streamBlocks(blocks, script, writer, response);
  // Ending the socket, unlike destroying it, delivers what was written so far.
  if (script.cutAfter !== undefined) response.socket?.end();
  else response.end(ending(script, writer));
}

async function streamBlocks(blocks: Block[], script: ReplyScript, writer: ReplyWriter, response: ServerResponse) {
  let start = performance.now();
  let sent = 0;
  for (const [index, block] of blocks.entries()) {
    // A cut that falls between two blocks leaves the next one unopened.
    if (sent === script.cutAfter) return;
    response.write(writer.open(block, index));
    for (const piece of block.pieces) {
      if (sent === script.holdAfter) {
        const heldSince = performance.now();
        await script.hold?.wait();
        // Time spent on hold moves the schedule along; otherwise the pieces after it would count
        // as late and go out in a burst.
        start += performance.now() - heldSince;
      }
      // Each piece is due at a time reckoned from the start, so small delays don't add up: at 20
      // tokens per second, piece 10 is due after 500 ms.
      const early = script.tokensPerSecond ? start + (sent * 1000) / script.tokensPerSecond - performance.now() : 0;
      if (early > 0) await sleep(early);
      // Checked after the waits, because the client may have gone during them.
      if (sent === script.cutAfter || response.destroyed) return;
      script.onPiece?.(sent);
      response.write(writer.piece(block, index, piece));
      sent += 1;
    }
    response.write(writer.close(block, index));
  }
  // The loop checks for a hold before a piece, so a hold at or beyond the total, Infinity
  // included, is met here.
  if (script.holdAfter !== undefined && script.holdAfter >= sent) await script.hold?.wait();
}

function ending(script: ReplyScript, writer: ReplyWriter): string {
  // The first match wins: a truncated reply with tool calls ends with "length", not "toolUse".
  if (script.streamError) return writer.error(script.streamError);
  // The blank line completes the event, so a client receives it and fails on the JSON inside.
  if (script.nonsense === "broken-json") return 'data: {"unfinished\n\n';
  if (script.nonsense === "wrong-shape") return writer.wrongShape();
  if (script.refusal !== undefined) return writer.end("refusal", script.refusal);
  if (script.truncated) return writer.end("length");
  return writer.end(script.toolCalls?.length ? "toolUse" : "stop");
}
