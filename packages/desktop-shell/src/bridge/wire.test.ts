/*
 * Joins an Outbox straight to an inbox and checks that values come out unchanged and in the
 * promised order. The pieces are far shorter than those of the bridge, so a large message is cut
 * many times. The tests poll for the arrivals, since large messages are written over several
 * turns.
 */
import { expect, test } from "vitest";
import { type Head, inbox, Outbox } from "./wire";

function line() {
  const arrived: [Head, unknown][] = [];
  const receive = inbox((head, value) => arrived.push([head, value]));
  // Through UTF-8, as over the pipe: half a surrogate pair would not survive.
  const outbox = new Outbox((frame) => receive(Buffer.from(frame).toString()), {
    pieceLength: 1001,
    piecesPerBreath: 4,
    breathe: () => Promise.resolve(),
  });
  return { arrived, outbox };
}

const message = (channel: string): Head => ({ kind: "message", channel });
/**
 * Longer than the 65,536 characters that may stay within a message, so it is lifted out and sent
 * in pieces.
 */
const LARGE = "x".repeat(100_000);

test.each<[string, unknown]>([
  ["long strings with surrogate pairs", { a: "😀".repeat(50_000), b: ["世".repeat(70_000), "short"] }],
  ["strings that look like a mark", ["\u00010", "\u0001\u0001", `\u0001${LARGE}`]],
  ["a large message of small strings", Array.from({ length: 30_000 }, (_, index) => `😀\n${index}`)],
])("%s arrive unchanged", async (_name, value) => {
  const { arrived, outbox } = line();
  outbox.post(message("one"), value);
  outbox.post(message("two"), value);
  await expect.poll(() => arrived.map(([, got]) => got)).toEqual([value, value]);
});

// The 128,000 marks after the "a" come out as 128, and the 128 after the "b" stay: the limit holds
// for a letter, not for the whole text.
test("a letter arrives with no more marks than an engine lays out at once", async () => {
  const { arrived, outbox } = line();
  const marks = "\u0323\u200d".repeat(64);
  outbox.post(message("one"), [`a${marks.repeat(1_000)}b${marks}`]);
  await expect.poll(() => arrived.map(([, got]) => got)).toEqual([[`a${marks}b${marks}`]]);
});

test("a request passes a large message, but never a small one that waits behind it", async () => {
  const { arrived, outbox } = line();
  outbox.post(message("large"), LARGE);
  // The large message pauses after four frames, and nothing small waits yet, so this one is
  // written at once.
  outbox.post({ kind: "request", channel: "passes", id: 1 }, undefined);
  outbox.post(message("unsubscribe"), null);
  // Has to wait, because the small "unsubscribe" already stands in the queue.
  outbox.post({ kind: "request", channel: "subscribe", id: 2 }, null);
  await expect
    .poll(() => arrived.map(([head]) => "channel" in head && head.channel))
    .toEqual(["passes", "large", "unsubscribe", "subscribe"]);
});
