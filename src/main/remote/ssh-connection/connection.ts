// When a server is connected to: on demand, one attempt for all who wait, and not again at once after a failure.
import { type Sentence, sentencesOf } from "@tolvan-ai/base";
import { type ConnectionState, NOT_CONNECTED } from "../../../shared/servers";
import { Disconnected } from "../machine";
import type { MachinePrompts } from "../machine-prompts";
import { Chain } from "./chain";
import type { Route } from "./endpoint";
import { Link } from "./link";

const CONNECT_TIMEOUT_MS = 20_000;
const KEEPALIVE_INTERVAL_MS = 15_000;
/** More than a connection may miss, so that a dead link is told as such. */
const SILENT_KEEPALIVES = 5;
const MAX_BACKOFF_MS = 30_000;

export interface SshConnectionOptions {
  readonly serverId: string;
  /** The user may change it at any time. */
  name(): string;
  /** Asked at every attempt, so that an edit of the SSH configuration holds for the next. */
  route(): Route;
  readonly knownHosts: string;
  readonly prompts: MachinePrompts;
  /** `reason` is the state's own, for the user. */
  onState(state: ConnectionState, reason?: Disconnected): void;
  readonly connectTimeoutMs?: number;
  readonly keepaliveIntervalMs?: number;
}

interface Attempt {
  readonly ready: Promise<Link>;
  end(reason: Disconnected): void;
}

export class SshConnection {
  private current = NOT_CONNECTED;
  /** Stays while its connection is up. */
  private attempt: Attempt | undefined;
  private failures = 0;
  /** What the last of them told. */
  private failure: readonly Sentence[] = [];
  private retryAt = 0;

  constructor(private readonly options: SshConnectionOptions) {}

  get state(): ConnectionState {
    return this.current;
  }

  /** For a use: fails at once during the wait after a failure. No timer ever connects by itself. */
  link(): Promise<Link> {
    const seconds = Math.ceil((this.retryAt - Date.now()) / 1000);
    if (this.current.kind !== "failed" || seconds <= 0) return this.connect();
    return Promise.reject(new Disconnected(...this.failure, { key: "ssh.waiting", values: { seconds } }));
  }

  /** For the user, who need not wait after a failure. */
  connect(): Promise<Link> {
    if (this.attempt) return this.attempt.ready;
    const attempt = this.begin();
    this.attempt = attempt;
    this.setState({ kind: "connecting" });
    return attempt.ready;
  }

  disconnect(): void {
    this.failures = 0;
    if (this.current.kind !== "disconnected") this.end(new Disconnected({ key: "ssh.disconnected" }), NOT_CONNECTED);
  }

  private begin(): Attempt {
    const { serverId, name, prompts, knownHosts, route } = this.options;
    const { connectTimeoutMs = CONNECT_TIMEOUT_MS, keepaliveIntervalMs = KEEPALIVE_INTERVAL_MS } = this.options;
    const ended = new AbortController();
    const { signal } = ended;
    let link: Link | undefined;
    const ask = prompts.ask.bind(prompts, serverId, name());
    const chain = new Chain({ knownHosts, connectTimeoutMs, keepaliveIntervalMs, signal, ask }, (reason) => {
      if (link && !signal.aborted) this.endFor(new Disconnected(reason), "disconnected");
    });

    const open = async () => {
      const client = await chain.open(route());
      signal.throwIfAborted();
      link = new Link(client, name, SILENT_KEEPALIVES * keepaliveIntervalMs);
      this.failures = 0;
      this.setState({ kind: "connected" });
      return link;
    };
    const fail = (error: unknown): never => {
      if (signal.aborted) throw new Disconnected({ key: "ssh.disconnected" });
      const reason = new Disconnected(...sentencesOf(error));
      this.failure = reason.sentences;
      this.retryAt = Date.now() + Math.min(1000 * 2 ** this.failures++, MAX_BACKOFF_MS);
      this.endFor(reason, "failed");
      throw reason;
    };
    return {
      ready: open().catch(fail),
      end(reason) {
        ended.abort();
        link?.end(reason);
        chain.end();
      },
    };
  }

  private endFor(reason: Disconnected, kind: "disconnected" | "failed"): void {
    this.end(reason, { kind, reason: reason.message });
  }

  private end(reason: Disconnected, state: ConnectionState): void {
    const { attempt } = this;
    this.attempt = undefined;
    this.setState(state, reason);
    attempt?.end(reason);
  }

  private setState(state: ConnectionState, reason?: Disconnected): void {
    this.current = state;
    this.options.onState(state, reason);
  }
}
