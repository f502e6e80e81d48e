// The main process's side of the bridge.
import { readFileSync } from "node:fs";
import { errorMessage } from "@tolvan-ai/base";
import { Emitter } from "../emitter";
import type { ExecutionContext, Session } from "../engine";
import { logAs } from "../failures";
import type { Bridge, Sender } from "../types";
import portScript from "./port?script";
import { type Head, inbox, Outbox, RAW_RECEIVER, RAW_SENDER } from "./wire";

/** The engine takes long texts slowly beyond proportion: this size runs at five times the speed of 28 MB at once. */
const CALL_LENGTH = 65_536;
/** A call costs the page far more than a message does, so after a burst a steady flow gets one call for each drawing. */
const CALL_MS = 16;
const BURST_MS = 20 * CALL_MS;

/** Who answers and who listens on which channel; one for all pages. */
export class Channels implements Bridge {
  private readonly answers = new Map<string, (message: unknown, sender: Sender) => unknown>();
  private readonly listeners = new Emitter<Record<string, { message: unknown; sender: Sender }>>();

  handle(channel: string, answer: (message: unknown, sender: Sender) => unknown): void {
    this.answers.set(channel, answer);
  }

  listen(channel: string, listener: (message: unknown, sender: Sender) => void): void {
    this.listeners.on(channel, ({ message, sender }) => listener(message, sender));
  }

  answer(channel: string, message: unknown, sender: Sender): unknown {
    const answer = this.answers.get(channel);
    if (!answer) throw new Error(`Nobody answers on the channel "${channel}".`);
    return answer(message, sender);
  }

  hear(channel: string, message: unknown, sender: Sender): void {
    this.listeners.emit(channel, { message, sender });
  }
}

/** The way to one document. Answers go to the document that asked, never to the one that has replaced it. */
class DocumentLink {
  readonly outbox = new Outbox((frame) => this.write(frame), {
    pieceLength: CALL_LENGTH,
    piecesPerBreath: 16,
    breathe: () => this.flush(),
  });
  private readonly receiver: Promise<string | undefined>;
  private batch: string[] = [];
  private batchLength = 0;
  private lastCall: Promise<unknown> = Promise.resolve();
  /** When the calls so far would have been made at the steady pace. */
  private pacedUntil = 0;
  private pause: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly session: Session,
    context: ExecutionContext,
  ) {
    this.receiver = session
      .send("Runtime.evaluate", {
        expression: `((receive) => (delete window.${RAW_RECEIVER}, receive))(window.${RAW_RECEIVER})`,
        uniqueContextId: context.uniqueId,
      })
      .then(({ result }) => result.objectId)
      .catch((error: unknown) => void logAs("Failed to reach a page's bridge")(error));
  }

  /** Somebody waits for an answer and for what comes of it, such as a key's echo: the pace begins anew. */
  answer(head: Head, value: unknown): void {
    this.pacedUntil = 0;
    if (this.pause) setImmediate(() => this.flush());
    this.outbox.post(head, value);
  }

  /** What is written in one turn of the event loop goes in one call. */
  private write(frame: string): void {
    if (this.batch.push(frame) === 1) {
      const early = this.pacedUntil - BURST_MS - performance.now();
      if (early > 0) this.pause = setTimeout(() => this.flush(), early);
      else setImmediate(() => this.flush());
    }
    this.batchLength += frame.length;
    if (this.batchLength >= CALL_LENGTH) void this.flush();
  }

  private flush(): Promise<unknown> {
    const frames = this.batch;
    if (frames.length === 0) return this.lastCall;
    this.batch = [];
    this.batchLength = 0;
    clearTimeout(this.pause);
    this.pause = undefined;
    const now = performance.now();
    this.pacedUntil = Math.min(Math.max(this.pacedUntil, now), now + BURST_MS) + CALL_MS;
    this.lastCall = this.receiver
      .then((objectId) =>
        objectId === undefined
          ? undefined
          : this.session.send("Runtime.callFunctionOn", {
              objectId,
              functionDeclaration: "function (...frames) { for (const frame of frames) this(frame); }",
              arguments: frames.map((value) => ({ value })),
            }),
      )
      .catch(logAs("Failed to send to a page"));
    return this.lastCall;
  }
}

interface PageBridgeOptions {
  readonly scriptFile: string;
  readonly channels: Channels;
  senderOf(context: ExecutionContext): Sender;
}

/** The bridge of one page, over all the documents that it shows. */
export class PageBridge {
  private current: DocumentLink | undefined;
  /** Sent before the page had its first document. */
  private early: [channel: string, message: unknown][] = [];

  constructor(private readonly options: PageBridgeOptions) {}

  send(channel: string, message: unknown): void {
    if (this.current) this.current.outbox.post({ kind: "message", channel }, message);
    else this.early.push([channel, message]);
  }

  install(session: Session): void {
    const script = readFileSync(this.options.scriptFile, "utf8");
    const given = `{ platform: "${process.platform}", run(shellPort) {\n${script}\n} }`;
    session.tell("Runtime.addBinding", { name: RAW_SENDER });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: `((shellBridge) => {${portScript}})(${given})` });
    session.onBinding(RAW_SENDER, (context) => {
      const link = new DocumentLink(session, context);
      return inbox((head, value) => this.receive(link, head, value, this.options.senderOf(context)));
    });
  }

  private receive(link: DocumentLink, head: Head, value: unknown, sender: Sender): void {
    if (sender.page.isDestroyed()) return;
    if (head.kind === "message") this.options.channels.hear(head.channel, value, sender);
    if (head.kind === "request") void this.answer(link, head, value, sender);
    if (head.kind !== "hello" || !sender.frame?.main) return;
    this.current = link;
    for (const [channel, message] of this.early.splice(0)) this.send(channel, message);
  }

  private async answer(link: DocumentLink, request: { channel: string; id: number }, value: unknown, sender: Sender) {
    const { channel, id } = request;
    try {
      link.answer({ kind: "answer", id }, await this.options.channels.answer(channel, value, sender));
    } catch (error) {
      link.answer({ kind: "failure", id }, errorMessage(error));
    }
  }
}
