// One hop from its first byte until it is signed in: the host key, the sign-in, and the time that it may take.
import { existsSync } from "node:fs";
import type { Duplex } from "node:stream";
import { errorCode, type Sentence, type SentenceKey, sentencesOf, UserError } from "@tolvan-ai/base";
import type { AnyAuthMethod, Client, ClientErrorExtensions, ServerHostKeyAlgorithm } from "ssh2";
import type { HopQuestion, MachineAsk } from "../../../shared/servers";
import { addHostKey, checkHostKey, type KnownKey, knownKeys } from "../known-hosts";
import type { PromptReply } from "../machine-prompts";
import type { Endpoint } from "./endpoint";
import { signIn } from "./sign-in";

const KEEPALIVE_COUNT_MAX = 3;
/** The client's own order. */
const HOST_KEY_ALGORITHMS: readonly ServerHostKeyAlgorithm[] = [
  "ssh-ed25519",
  "ecdsa-sha2-nistp256",
  "ecdsa-sha2-nistp384",
  "ecdsa-sha2-nistp521",
  "rsa-sha2-512",
  "rsa-sha2-256",
  "ssh-rsa",
];

export interface HandshakeOptions {
  readonly knownHosts: string;
  readonly connectTimeoutMs: number;
  readonly keepaliveIntervalMs: number;
  /** Of the whole attempt. */
  readonly signal: AbortSignal;
  ask(question: MachineAsk, signal: AbortSignal): Promise<PromptReply>;
}

/** A server has keys of several types and shows the first that is offered, which should be one that can be checked. */
function knownTypesFirst(known: readonly KnownKey[]): ServerHostKeyAlgorithm[] {
  const isKnown = (algorithm: string) =>
    known.some(({ revoked, type }) => !revoked && type === algorithm.replace(/^rsa-sha2-.*/, "ssh-rsa"));
  return HOST_KEY_ALGORITHMS.toSorted((a, b) => Number(isKnown(b)) - Number(isKnown(a)));
}

/** The frequent causes, which not every language leaves to the words of the system. */
const UNREACHABLE = new Map<string | undefined, SentenceKey>([
  ["ENOTFOUND", "ssh.unknownAddress"],
  ["ECONNREFUSED", "ssh.refused"],
]);

function describe(
  error: Error & ClientErrorExtensions,
  { user, host, port, identityFiles }: Endpoint,
): readonly Sentence[] {
  if (error.level === "client-authentication") {
    // `ssh` would use it unasked.
    const certificate = identityFiles.map((file) => `${file}-cert.pub`).find(existsSync);
    const refused: Sentence = { key: "ssh.signInRefused", values: { user, host } };
    return certificate === undefined ? [refused] : [refused, { key: "ssh.certificate", values: { file: certificate } }];
  }
  if (error.level === "client-socket") {
    const code = errorCode(error);
    const key = UNREACHABLE.get(code) ?? "ssh.unreachable";
    // The failure of a name with several addresses has no message of its own.
    return [{ key, values: { address: `${host}:${port}`, reason: error.message || code } }];
  }
  return error.level === "protocol" && /before handshake/.test(error.message)
    ? [{ key: "ssh.closedByHost", values: { host } }]
    : [error.message];
}

/** The failure of a hop that the user's own `ssh` may reach, with the reason why we do not. */
function withHint(reason: readonly Sentence[], { notFollowed = [] }: Endpoint): readonly Sentence[] {
  if (notFollowed.length === 0) return reason;
  return [...reason, { key: "ssh.notFollowed", values: { settings: notFollowed.join(" and ") } }];
}

export class Handshake {
  /** Fires when the hop has ended either way, which withdraws its open question. */
  private readonly over = new AbortController();
  private timer: NodeJS.Timeout | undefined;
  /** The first one recorded wins. */
  private reason: readonly Sentence[] | undefined;
  private trusted: Buffer | undefined;
  private reject: (error: Error) => void = () => {};

  constructor(
    private readonly client: Client,
    private readonly endpoint: Endpoint,
    private readonly isJump: boolean,
    private readonly options: HandshakeOptions,
  ) {}

  /** Settles when the hop is signed in. Ending the client after a failure is the caller's task. */
  async run(reach: () => Promise<Duplex>): Promise<void> {
    const { client, endpoint, options } = this;
    const abort = () => this.fail([{ key: "ssh.disconnected" }]);
    options.signal.throwIfAborted();
    options.signal.addEventListener("abort", abort);
    try {
      await new Promise<void>((resolve, reject) => {
        this.reject = reject;
        const closed = () => this.failWithHint([{ key: "ssh.closedByHost", values: { host: endpoint.host } }]);
        client.once("ready", resolve).once("end", closed).once("close", closed);
        // An agent that is gone or refuses to sign is no failure: the next method follows.
        client.on("error", (error) => error.level === "agent" || this.failWithHint(describe(error, endpoint)));
        this.startTimer();
        this.connect(reach).catch(reject);
      });
    } finally {
      options.signal.removeEventListener("abort", abort);
      clearTimeout(this.timer);
      this.over.abort();
    }
  }

  private async connect(reach: () => Promise<Duplex>): Promise<void> {
    const { endpoint, options } = this;
    const known = await knownKeys(options.knownHosts, endpoint.host, endpoint.port);
    this.over.signal.throwIfAborted();
    const sock = await reach().catch((error: unknown) => {
      throw new UserError(...withHint(sentencesOf(error), endpoint));
    });
    const methods = signIn({
      endpoint,
      ask: (question) => this.ask(question),
      note: (reason) => {
        this.reason ??= [reason];
      },
    });
    this.client.connect({
      sock,
      username: endpoint.user,
      readyTimeout: 0,
      keepaliveInterval: options.keepaliveIntervalMs,
      keepaliveCountMax: KEEPALIVE_COUNT_MAX,
      algorithms: { serverHostKey: knownTypesFirst(known) },
      hostVerifier: (key: Buffer, verify: (accepted: boolean) => void) => {
        // The keys of a long connection are exchanged again and again.
        if (this.trusted) return verify(this.trusted.equals(key));
        this.whileOpen(this.trust(known, key), () => verify(true));
      },
      authHandler: (allowed, _partial, next) => {
        // The client's types do not know that `false` gives up.
        const offer = next as (method: AnyAuthMethod | false) => void;
        this.whileOpen(methods.next(allowed ?? []), (step) => offer(step.done ? false : step.value));
      },
    });
  }

  private whileOpen<Value>(work: Promise<Value>, use: (value: Value) => void): void {
    work
      .then((value) => this.over.signal.aborted || use(value))
      .catch((error: unknown) => this.fail(sentencesOf(error)));
  }

  /** Fails with the reason for which the key is refused. */
  private async trust(known: readonly KnownKey[], key: Buffer): Promise<void> {
    const { host, port } = this.endpoint;
    const check = checkHostKey(known, key);
    if (check.kind === "revoked") throw new UserError({ key: "ssh.hostKeyRevoked", values: { host } });
    if (check.kind === "changed") {
      const { keyType: type, fingerprint, line } = check;
      throw new UserError({ key: "ssh.hostKeyChanged", values: { host, type, fingerprint, line } });
    }
    if (check.kind === "unknown") {
      const reply = await this.ask({ ...check, kind: "host-key" });
      if (reply.kind !== "accepted") throw new UserError({ key: "ssh.cancelled" });
      await addHostKey(this.options.knownHosts, host, port, key);
    }
    this.trusted = Buffer.from(key);
  }

  /** The user's time does not count against the hop. */
  private async ask(question: HopQuestion): Promise<PromptReply> {
    const { isJump, endpoint } = this;
    const { user, port } = endpoint;
    const host = port === 22 ? endpoint.host : `${endpoint.host}:${port}`;
    clearTimeout(this.timer);
    const reply = await this.options.ask({ ...question, user, host, isJump }, this.over.signal);
    if (reply.kind === "cancelled") this.fail([{ key: "ssh.cancelled" }]);
    else if (reply.kind === "timeout") this.fail([{ key: "ssh.unanswered" }]);
    else if (!this.over.signal.aborted) this.startTimer();
    return reply;
  }

  private startTimer(): void {
    const late = () => this.failWithHint([{ key: "ssh.late", values: { host: this.endpoint.host } }]);
    this.timer = setTimeout(late, this.options.connectTimeoutMs);
  }

  private failWithHint(reason: readonly Sentence[]): void {
    this.fail(withHint(reason, this.endpoint));
  }

  private fail(reason: readonly Sentence[]): void {
    this.reason ??= reason;
    this.reject(new UserError(...this.reason));
  }
}
