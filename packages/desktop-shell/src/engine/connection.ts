// The DevTools protocol over a pipe: each message is JSON text ended by a zero byte.
import type { Readable, Writable } from "node:stream";
import { type Deferred, deferred } from "../deferred";
import { Emitter } from "../emitter";
import { GoneError, logAs } from "../failures";
import type { ExceptionDetails, ExecutionContext, ProtocolEvents, ResultOf, TargetInfo } from "./protocol";

/** The engine drops the connection without a word at 100 MB. */
const LONGEST_MESSAGE = 99_000_000;

const GONE =
  /Session with given id not found|No session with given id|Target closed|Target crashed|No target with given id|navigated or closed|Not attached to an active page|Cannot find context|uniqueContextId not found|context was destroyed|Could not find object with given id|No frame for given id|Browser window not found|Invalid InterceptionId/i;

interface Incoming {
  id?: number;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
  method?: keyof ProtocolEvents;
  params: ProtocolEvents[keyof ProtocolEvents];
}

/**
 * Splits the pipe's bytes into messages. Gives a function to feed with chunks; pieces are joined once, as a growing
 * buffer would make 60 MB quadratic.
 */
function splitMessages(onMessage: (text: string) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  return (chunk) => {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      const last = chunk.subarray(from, end);
      const whole = pieces.length > 0 ? Buffer.concat([...pieces, last]) : last;
      pieces = [];
      from = end + 1;
      onMessage(whole.toString());
    }
    if (from < chunk.length) pieces.push(chunk.subarray(from));
  };
}

export function describeException({ exception, text }: ExceptionDetails): string {
  return exception?.description ?? String(exception?.value ?? text);
}

interface SessionEvents {
  attached: Session;
  /** Each one of the protocol. */
  event: { method: string; params: unknown };
  ended: undefined;
}

/** The commands and events of one page, frame or worker, or of the browser itself. */
export class Session extends Emitter<ProtocolEvents & SessionEvents> {
  private readonly waiting = new Map<number, Deferred<unknown> & { method: string }>();
  ended = false;

  constructor(
    private readonly write: (method: string, params: object) => number,
    readonly id: string | undefined,
    readonly target: TargetInfo,
  ) {
    super();
  }

  async send<Method extends string>(method: Method, params: object = {}): Promise<ResultOf<Method>> {
    if (this.ended) throw new GoneError(`${method}: the ${this.target.type} has gone.`);
    const answer = deferred<unknown>();
    this.waiting.set(this.write(method, params), { ...answer, method });
    return answer.promise as Promise<ResultOf<Method>>;
  }

  /** Sends without waiting; commands of one session are carried out in order. */
  tell(method: string, params?: object): void {
    this.send(method, params).catch(logAs("The engine refused a command"));
  }

  /** The expression's value as plain data, awaited. */
  evaluate<Value>(expression: string, options: object = {}): Promise<Value> {
    return this.valueOfCommand("Runtime.evaluate", { expression, ...options });
  }

  /** The same for a function of the context that `where` names. */
  call<Value>(name: string, values: readonly unknown[], where: object): Promise<Value> {
    return this.valueOfCommand("Runtime.callFunctionOn", {
      functionDeclaration: `(...values) => ${name}(...values)`,
      arguments: values.map((value) => ({ value })),
      ...where,
    });
  }

  /** Hears a binding. `open` is called once for each context that uses it, and gives that context's listener. */
  onBinding(binding: string, open: (context: ExecutionContext) => (payload: string) => void): void {
    const contexts = new Map<number, { context: ExecutionContext; hear?: (payload: string) => void }>();
    this.on("Runtime.executionContextCreated", ({ context }) => contexts.set(context.id, { context }));
    this.on("Runtime.executionContextDestroyed", ({ executionContextId }) => contexts.delete(executionContextId));
    this.on("Runtime.executionContextsCleared", () => contexts.clear());
    this.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const known = contexts.get(executionContextId);
      if (name !== binding || !known) return;
      known.hear ??= open(known.context);
      known.hear(payload);
    });
  }

  receive({ id, result, error, method, params }: Incoming): void {
    if (method) {
      this.emit(method, params);
      this.emit("event", { method, params });
    }
    const command = id === undefined ? undefined : this.waiting.get(id);
    if (id === undefined || !command) return;
    this.waiting.delete(id);
    if (!error) command.resolve(result);
    else command.reject(new (GONE.test(error.message) ? GoneError : Error)(`${command.method}: ${error.message}`));
  }

  end(): void {
    if (this.ended) return;
    this.ended = true;
    for (const { method, reject } of this.waiting.values())
      reject(new GoneError(`${method}: the ${this.target.type} has gone.`));
    this.waiting.clear();
    this.emit("ended", undefined);
  }

  private async valueOfCommand<Value>(method: "Runtime.evaluate" | "Runtime.callFunctionOn", params: object) {
    const { result, exceptionDetails } = await this.send(method, {
      returnByValue: true,
      awaitPromise: true,
      ...params,
    });
    if (exceptionDetails) throw new Error(describeException(exceptionDetails));
    return result.value as Value;
  }
}

/**
 * Speaks the protocol over the engine's two pipes. Gives the browser's own session; all others come as its, or their,
 * "attached" events.
 */
export function connect(commands: Writable, answers: Readable): Session {
  const sessions = new Map<string | undefined, Session>();
  let lastId = 0;

  function open(sessionId: string | undefined, target: TargetInfo): Session {
    const children = new Set<Session>();
    const session = new Session(
      (method, params) => {
        const message = Buffer.from(`${JSON.stringify({ id: ++lastId, sessionId, method, params })}\0`);
        if (message.length > LONGEST_MESSAGE) throw new Error(`${method}: too much data for one command.`);
        commands.write(message);
        return lastId;
      },
      sessionId,
      target,
    );
    sessions.set(sessionId, session);
    session.on("Target.attachedToTarget", (attached) => {
      const child = open(attached.sessionId, attached.targetInfo);
      children.add(child);
      child.on("ended", () => children.delete(child));
      session.emit("attached", child);
    });
    session.on("Target.detachedFromTarget", (detached) => sessions.get(detached.sessionId)?.end());
    session.on("ended", () => {
      sessions.delete(sessionId);
      for (const child of children) child.end();
    });
    return session;
  }

  const browser = open(undefined, { targetId: "", type: "browser", url: "" });
  answers.on(
    "data",
    splitMessages((text) => {
      const message: Incoming = JSON.parse(text);
      sessions.get(message.sessionId)?.receive(message);
    }),
  );
  answers.on("close", () => browser.end());
  for (const stream of [commands, answers]) stream.on("error", () => browser.end());
  return browser;
}
