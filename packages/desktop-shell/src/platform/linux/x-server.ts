// The X server of this computer, in the few requests that the shell needs. Having none is no error.
import { connect } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { readRegularFile } from "@tolvan-ai/base";
import { deferred } from "../../deferred";
import { userFolder } from "./user";

/** The first two bytes of each. */
const REQUESTS = {
  changeAttributes: 2,
  internAtom: 16,
  replaceProperty: 18,
  appendProperty: 18 + (2 << 8),
  getProperty: 20,
  sendEvent: 25,
};

type Request = keyof typeof REQUESTS;

export interface XServer {
  readonly root: number;
  /** A number is one word of four bytes. A failure, such as that the window has gone, goes unheard. */
  tell(request: Request, ...values: (number | Buffer)[]): void;
  /** For the requests that have an answer; undefined when they fail. */
  ask(request: Request, ...values: (number | Buffer)[]): Promise<Buffer | undefined>;
}

interface Listener {
  readonly signal: AbortSignal;
  onEvent(event: Buffer): void;
}

const COOKIE = "MIT-MAGIC-COOKIE-1";
const FAMILIES = { local: 256, any: 65_535 };
const PACKETS = { error: 0, answer: 1 };
const LARGEST_AUTHORITY_FILE = 1 << 20;
const PACKET_SIZE = 32;

const wholeWords = (size: number) => Math.ceil(size / 4) * 4;

function padded(value: number | Buffer): Buffer {
  if (typeof value !== "number") return Buffer.concat([value], wholeWords(value.length));
  const word = Buffer.alloc(4);
  word.writeUInt32LE(value);
  return word;
}

/** One word of two halves. */
export function halves(first: number, second: number): number {
  return first + second * 0x10000;
}

/** An authority file is a row of entries: a family, then host, display, method and secret, each after its length. */
function findCookie(file: Buffer, display: string): Buffer | undefined {
  let at = 0;
  const next = (size: number) => {
    at += size;
    return file.subarray(at - size, at);
  };
  const half = () => next(2).readUInt16BE();
  const field = () => next(half());
  while (at < file.length) {
    const [family, host, number, method, secret] = [half(), `${field()}`, `${field()}`, `${field()}`, field()];
    const here = family === FAMILIES.any || (family === FAMILIES.local && host === hostname());
    if (here && (number === "" || number === display) && method === COOKIE) return secret;
  }
  return undefined;
}

async function greeting(environment: NodeJS.ProcessEnv, display: string): Promise<Buffer> {
  const path = environment["XAUTHORITY"] ?? join(userFolder(environment, "home"), ".Xauthority");
  // Without a cookie the server may still know its user.
  const cookie = await readRegularFile(path, LARGEST_AUTHORITY_FILE)
    .then((file) => findCookie(file, display))
    .catch(() => undefined);
  const [method, secret] = cookie ? [Buffer.from(COOKIE), cookie] : [Buffer.alloc(0), Buffer.alloc(0)];
  const littleEndian = 0x6c;
  const head = [halves(littleEndian, 11), halves(0, method.length), secret.length];
  return Buffer.concat([...head, method, secret].map(padded));
}

/** Undefined when the server has refused, or its pixels are not the usual three bytes. */
function rootOf(welcome: Buffer): number | undefined {
  if (welcome[0] !== PACKETS.answer) return undefined;
  const screen = 40 + wholeWords(welcome.readUInt16LE(24)) + 8 * welcome.readUInt8(29);
  return welcome[screen + 38] === 24 ? welcome.readUInt32LE(screen) : undefined;
}

function sizeOfNext(bytes: Buffer, welcomed: boolean): number {
  if (bytes.length < 8) return Number.POSITIVE_INFINITY;
  if (!welcomed) return 8 + 4 * bytes.readUInt16LE(6);
  return PACKET_SIZE + (bytes[0] === PACKETS.answer ? 4 * bytes.readUInt32LE(4) : 0);
}

export async function connectX(environment: NodeJS.ProcessEnv, listener: Listener): Promise<XServer | undefined> {
  const [, display] = /^(?:unix)?:(\d+)(?:\.0)?$/.exec(environment["DISPLAY"] ?? "") ?? [];
  if (display === undefined) return undefined;
  const hello = await greeting(environment, display);
  const socket = connect({ path: `/tmp/.X11-unix/X${display}`, signal: listener.signal }).unref();
  const welcome = deferred<Buffer | undefined>();
  const waiting = new Map<number, (answer: Buffer | undefined) => void>();
  let welcomed = false;
  let sequence = 0;
  let bytes = Buffer.alloc(0);

  function take(packet: Buffer): void {
    if (packet.readUInt8(0) > PACKETS.answer) return void listener.onEvent(packet);
    const asked = packet.readUInt16LE(2);
    waiting.get(asked)?.(packet[0] === PACKETS.error ? undefined : packet);
    waiting.delete(asked);
  }

  const tell: XServer["tell"] = (request, ...values) => {
    const body = Buffer.concat(values.map(padded));
    sequence = (sequence + 1) & 0xffff;
    socket.write(Buffer.concat([padded(halves(REQUESTS[request], 1 + body.length / 4)), body]));
  };

  const ask: XServer["ask"] = async (request, ...values) => {
    if (socket.destroyed) return undefined;
    tell(request, ...values);
    return new Promise((resolve) => waiting.set(sequence, resolve));
  };

  socket.on("data", (piece) => {
    bytes = Buffer.concat([bytes, piece]);
    for (let size = sizeOfNext(bytes, welcomed); size <= bytes.length; size = sizeOfNext(bytes, welcomed)) {
      (welcomed ? take : welcome.resolve)(bytes.subarray(0, size));
      welcomed = true;
      bytes = bytes.subarray(size);
    }
  });
  socket.on("error", () => socket.destroy());
  socket.on("close", () => {
    for (const settle of [welcome.resolve, ...waiting.values()]) settle(undefined);
  });
  socket.write(hello);

  const answer = await welcome.promise;
  const root = answer && rootOf(answer);
  if (root !== undefined) return { root, tell, ask };
  socket.destroy();
  return undefined;
}
