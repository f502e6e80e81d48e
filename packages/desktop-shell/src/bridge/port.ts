// Runs first in every document of a window with a bridge: takes the raw binding away, and in the main frame makes the
// port of it and runs the app's bridge script.
import { type Deferred, deferred } from "../deferred";
import { Emitter } from "../emitter";
import type { ShellPort } from "../types";
import { type Head, inbox, Outbox, RAW_RECEIVER, RAW_SENDER } from "./wire";

/** Given by the function that this script is wrapped into. */
declare const shellBridge: { readonly platform: string; run(port: ShellPort): void };

const Channel = MessageChannel;

/** Unlike a timer, a message is not slowed down in a hidden page. */
function nextTurn(): Promise<unknown> {
  return new Promise((resolve) => {
    const { port1, port2 } = new Channel();
    port1.onmessage = resolve;
    port2.postMessage(null);
  });
}

function openPort(write: (frame: string) => void): ShellPort {
  const outbox = new Outbox(write, { pieceLength: 1_000_000, piecesPerBreath: 4, breathe: nextTurn });
  const channels = new Emitter<Record<string, unknown>>();
  const waiting = new Map<number, Deferred<unknown>>();
  let lastId = 0;

  const receive = inbox((head: Head, value) => {
    if (head.kind === "message") channels.emit(head.channel, value);
    if (head.kind !== "answer" && head.kind !== "failure") return;
    const request = waiting.get(head.id);
    waiting.delete(head.id);
    if (head.kind === "answer") request?.resolve(value);
    else request?.reject(new Error(String(value)));
  });
  // The main process takes it away as soon as it hears the greeting.
  Object.defineProperty(window, RAW_RECEIVER, { value: receive, configurable: true });
  outbox.post({ kind: "hello" }, null);

  return {
    platform: shellBridge.platform,
    async request(channel, message) {
      const id = ++lastId;
      outbox.post({ kind: "request", channel, id }, message);
      const answer = deferred<unknown>();
      waiting.set(id, answer);
      return answer.promise;
    },
    send: (channel, message) => outbox.post({ kind: "message", channel }, message),
    listen: (channel, listener) => channels.on(channel, listener),
    expose(name, value) {
      Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true });
    },
  };
}

const raw: (frame: string) => void = Reflect.get(window, RAW_SENDER);
Reflect.deleteProperty(window, RAW_SENDER);
if (window === window.top) shellBridge.run(openPort(raw));
