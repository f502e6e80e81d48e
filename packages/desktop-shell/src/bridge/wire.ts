// How messages cross between a page and the main process; the same code runs on both sides.
// A frame is a line of JSON and a body. Long strings are lifted out of a message and sent before it in pieces: one
// huge text would stall both sides, and the engine drops a connection that carries 100 MB at once.

import { withFewMarks } from "@tolvan-ai/base/portable";

// Taken before a page's scripts could replace them.
const { parse, stringify } = JSON;

const LONG = 65_536;
/** Stands where a long string was taken out. */
const MARK = "\u0001";

export type Head =
  | { readonly kind: "hello" }
  | { readonly kind: "message"; readonly channel: string }
  | { readonly kind: "request"; readonly channel: string; readonly id: number }
  | { readonly kind: "answer" | "failure"; readonly id: number };

type Line = { readonly piece: number } | { readonly head: Head; readonly marked: boolean; readonly large: boolean };

interface Packed {
  readonly head: Head;
  readonly text: string;
  readonly long: readonly string[];
  readonly marked: boolean;
}

/** The binding through which a page sends, and the name under which it offers its receiving function. */
export const RAW_SENDER = "shellRawSender";
export const RAW_RECEIVER = "shellRawReceiver";

function pack(head: Head, value: unknown): Packed {
  const long: string[] = [];
  let marked = false;
  const text: string | undefined = stringify(value, (_key, part: unknown) => {
    if (typeof part !== "string") return part;
    const shown = withFewMarks(part);
    if (shown.length <= LONG && !shown.startsWith(MARK)) return shown;
    marked = true;
    return MARK + (shown.length > LONG ? long.push(shown) - 1 : MARK + shown);
  });
  return { head, text: text ?? "null", long, marked };
}

function unpack(text: string, long: readonly string[]): unknown {
  return parse(text, (_key, part: unknown) => {
    if (typeof part !== "string" || part[0] !== MARK) return part;
    return part[1] === MARK ? part.slice(2) : long[Number(part.slice(1))];
  });
}

function* piecesOf(text: string, size: number): Generator<string> {
  for (let from = 0; from < text.length; ) {
    let to = Math.min(text.length, from + size);
    const last = text.charCodeAt(to - 1);
    if (to < text.length && last >= 0xd800 && last < 0xdc00) to--; // never split a surrogate pair
    yield text.slice(from, to);
    from = to;
  }
}

const frame = (line: Line, body: string) => `${stringify(line)}\n${body}`;
const isLarge = ({ text, long }: Packed) => long.length > 0 || text.length > 2 * LONG;

export interface Pace {
  readonly pieceLength: number;
  readonly piecesPerBreath: number;
  /** Lets other work pass. */
  breathe(): Promise<unknown>;
}

/**
 * Messages leave in order, with one exception: a small request or answer passes large messages, so that an image on
 * its way does not hold up the interface. It never passes a small one, on which it may depend.
 */
export class Outbox {
  private readonly waiting: Packed[] = [];
  private smallWaiting = 0;

  constructor(
    private readonly write: (frame: string) => void,
    private readonly pace: Pace,
  ) {}

  /** Throws for a value that has no JSON text. */
  post(head: Head, value: unknown): void {
    const packed = pack(head, value);
    const small = !isLarge(packed);
    const free = this.waiting.length === 0 || (head.kind !== "message" && this.smallWaiting === 0);
    if (small && free) {
      this.writeSmall(packed);
      return;
    }
    if (small) this.smallWaiting++;
    if (this.waiting.push(packed) === 1) void this.drain();
  }

  private writeSmall({ head, marked, text }: Packed): void {
    this.write(frame({ head, marked, large: false }, text));
  }

  private async drain(): Promise<void> {
    for (let next = this.waiting[0]; next; next = this.waiting[0]) {
      if (isLarge(next)) {
        await this.writeLarge(next);
      } else {
        this.writeSmall(next);
        this.smallWaiting--;
      }
      this.waiting.shift();
    }
  }

  private async writeLarge({ head, marked, text, long }: Packed): Promise<void> {
    let written = 0;
    for (const [piece, whole] of [text, ...long].entries()) {
      for (const body of piecesOf(whole, this.pace.pieceLength)) {
        this.write(frame({ piece }, body));
        if (++written % this.pace.piecesPerBreath === 0) await this.pace.breathe();
      }
    }
    this.write(frame({ head, marked, large: true }, ""));
  }
}

/** Puts frames together into messages. Gives a function to feed with the frames of one outbox. */
export function inbox(onMessage: (head: Head, value: unknown) => void): (frame: string) => void {
  let pieces: string[][] = [];
  return (received) => {
    const end = received.indexOf("\n");
    const line: Line = parse(received.slice(0, end));
    const body = received.slice(end + 1);
    if ("piece" in line) {
      const earlier = pieces[line.piece] ?? [];
      earlier.push(body);
      pieces[line.piece] = earlier;
      return;
    }
    const [text = body, ...long] = line.large ? pieces.map((list) => list.join("")) : [];
    if (line.large) pieces = [];
    onMessage(line.head, line.marked ? unpack(text, long) : parse(text));
  };
}
