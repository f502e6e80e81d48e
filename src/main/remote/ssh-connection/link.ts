// A connection while it is up: its channels and its one SFTP session.
//
// A server allows only so many channels at once (OpenSSH ten), and tells its limit only by refusing one. What is
// refused waits in line. The SFTP session always takes its place first, and lends it out for stopping a command, which
// could otherwise wait for ever behind the very commands that it is to stop.
import { EventEmitter, once, setMaxListeners } from "node:events";
import { errorMessage, isRecord, rejectOnAbort, TaskQueue, UserError, within } from "@tolvan-ai/base";
import type { Client, ClientChannel, ExecOptions, SFTPWrapper } from "ssh2";
import { Disconnected } from "../machine";
import { isLate } from "./late";
import { lastHeard } from "./library";

const CHANNEL_WAIT_MS = 30_000;
/** A channel that the server refuses for so long while we hold none waits for nothing. */
const LONE_WAIT_MS = 3_000;
const SFTP_START_MS = 20_000;
/** The server frees a place a moment after the channel has closed, without a word. */
const RETRY_MS = 200;

/** The refusal of a channel as such, not of what was asked on it. */
function isRefusal(error: unknown): boolean {
  return isRecord(error) && typeof error["reason"] === "number";
}

export class Link {
  private readonly ending = new AbortController();
  private readonly events = new EventEmitter<{ "channel-closed": []; "sftp-idle": [] }>().setMaxListeners(0);
  private readonly line = new TaskQueue();
  private readonly loans = new TaskQueue();
  private sftp: Promise<SFTPWrapper> | undefined;
  private sftpUsers = 0;
  /** Of commands and terminals. */
  private channels = 0;
  /** Kept, since every further try would leave a channel open. */
  private noSftp: Error | undefined;
  /** A start that has not answered in time. It holds its channel, so it is awaited again and not made anew. */
  private stalled: Promise<SFTPWrapper> | undefined;

  /** `silenceMs` is how long the SFTP server may say nothing while somebody waits for it. */
  constructor(
    private readonly client: Client,
    readonly name: () => string,
    private readonly silenceMs: number,
  ) {
    setMaxListeners(0, this.ending.signal);
  }

  /** Fires with a `Disconnected` when the connection has dropped or was ended. */
  get lost(): AbortSignal {
    return this.ending.signal;
  }

  end(reason: Disconnected): void {
    this.ending.abort(reason);
  }

  /**
   * Runs a command line on a channel of its own. `use` gets the channel before any of its events, and must read it.
   * `signal` only ends the wait for a place.
   */
  async exec<Value>(
    line: string,
    { signal, ...options }: ExecOptions & { readonly signal?: AbortSignal | undefined },
    use: (channel: ClientChannel) => Value,
  ): Promise<Value> {
    const deadline = Date.now() + CHANNEL_WAIT_MS;
    const open = async () => {
      await this.keepPlaceForSftp();
      signal?.throwIfAborted();
      return this.openChannel(line, options, use);
    };
    if (!this.line.busy) {
      try {
        return await open();
      } catch (error) {
        if (!isRefusal(error)) throw error;
      }
    }
    return this.line.run(() => this.whenFree(open, deadline));
  }

  /** Runs a short command ahead of all that wait, and settles when it has ended. Its output is dropped. */
  execUrgently(line: string, input = ""): Promise<void> {
    const run = () => this.openChannel(line, {}, (channel) => this.drain(channel, input));
    return this.loans.run(async () => {
      try {
        await run();
      } catch (error) {
        if (!isRefusal(error)) throw error;
        await this.closeSftp();
        await this.whenFree(run);
      }
    });
  }

  async withSftp<Value>(work: (sftp: SFTPWrapper) => Promise<Value>): Promise<Value> {
    while (this.loans.busy) await this.loans.ended();
    this.sftpUsers++;
    try {
      const sftp = await rejectOnAbort(this.lost, () => this.openSftp());
      const working = rejectOnAbort(this.lost, () => work(sftp));
      return await this.whileAnswering(sftp, working);
    } finally {
      if (--this.sftpUsers === 0) this.events.emit("sftp-idle");
    }
  }

  /** One hung network folder holds the SFTP server up for everybody, on a link that is well. The next use gets a new one. */
  private async whileAnswering<Value>(sftp: SFTPWrapper, working: Promise<Value>): Promise<Value> {
    const session = this.sftp;
    const ending = working.then((value) => ({ value }));
    let left = this.silenceMs;
    while (left > 0) {
      const due = performance.now() + left;
      const ended = await within(left, ending);
      if (ended) return ended.value;
      const heardAt = isLate(due) ? performance.now() : lastHeard(sftp);
      left = heardAt + this.silenceMs - performance.now();
    }
    if (this.sftp === session) this.sftp = undefined;
    sftp.end();
    throw this.silent();
  }

  private silent(): Error {
    return new UserError({ key: "ssh.filesSilent", values: { name: this.name() } });
  }

  /** Some servers close a channel while a command on another ends, and may start its own all the same. */
  private unconfirmed(): Error {
    return new UserError({ key: "ssh.unconfirmed", values: { name: this.name() } });
  }

  private async keepPlaceForSftp(): Promise<void> {
    do {
      while (this.loans.busy) await this.loans.ended();
      // Commands run without it all the same; whoever needs a file hears why there is none.
      if (!this.stalled) await this.openSftp().catch(() => {});
    } while (this.loans.busy);
  }

  private async whenFree<Value>(open: () => Promise<Value>, deadline = Date.now() + CHANNEL_WAIT_MS): Promise<Value> {
    let aloneSince = Number.POSITIVE_INFINITY;
    for (;;) {
      try {
        return await open();
      } catch (error) {
        if (!isRefusal(error)) throw error;
      }
      aloneSince = this.channels === 0 ? Math.min(aloneSince, Date.now()) : Number.POSITIVE_INFINITY;
      if (Date.now() - aloneSince >= LONE_WAIT_MS) {
        throw new UserError({ key: "ssh.tooFewChannels", values: { name: this.name() } });
      }
      if (Date.now() >= deadline) {
        throw new UserError({ key: "ssh.noMoreChannels", values: { name: this.name() } });
      }
      await within(RETRY_MS, once(this.events, "channel-closed"));
    }
  }

  private openChannel<Value>(line: string, options: ExecOptions, use: (channel: ClientChannel) => Value) {
    return this.request<Value>((resolve, reject) =>
      this.client.exec(line, options, (error, channel) => {
        if (error) return reject(isRefusal(error) ? error : this.unconfirmed());
        this.channels++;
        channel.once("close", () => {
          this.channels--;
          this.events.emit("channel-closed");
        });
        // Only writing to a channel that has closed fails, and the close is told.
        channel.on("error", () => {});
        resolve(use(channel));
      }),
    );
  }

  private async drain(channel: ClientChannel, input: string): Promise<void> {
    channel.stderr.resume();
    await once(channel.resume().end(input), "close");
  }

  private openSftp(): Promise<SFTPWrapper> {
    if (this.sftp) return this.sftp;
    const forget = () => {
      if (this.sftp === opening) this.sftp = undefined;
    };
    const opening = this.whenFree(() => this.startSftp()).then((sftp) => sftp.on("error", forget).on("end", forget));
    opening.catch(forget);
    this.sftp = opening;
    return opening;
  }

  private async startSftp(): Promise<SFTPWrapper> {
    if (this.noSftp) throw this.noSftp;
    const starting =
      this.stalled ??
      this.request<SFTPWrapper>((resolve, reject) =>
        this.client.sftp((error, sftp) => (error ? reject(error) : resolve(sftp.on("error", () => {})))),
      );
    const sftp = await within(Math.min(SFTP_START_MS, this.silenceMs), starting).catch((error: unknown) => {
      if (isRefusal(error) || error instanceof Disconnected) throw error;
      this.noSftp = new UserError({ key: "ssh.noSftp", values: { name: this.name(), reason: errorMessage(error) } });
      throw this.noSftp;
    });
    this.stalled = sftp ? undefined : starting;
    if (!sftp) throw this.silent();
    return sftp;
  }

  private async closeSftp(): Promise<void> {
    if (this.sftpUsers > 0) await once(this.events, "sftp-idle");
    const sftp = await this.sftp?.catch(() => undefined);
    this.sftp = undefined;
    sftp?.end();
  }

  private request<Value>(send: (resolve: (value: Value) => void, reject: (error: Error) => void) => void) {
    return rejectOnAbort(this.lost, () => {
      return new Promise<Value>((resolve, reject) => {
        try {
          send(resolve, reject);
        } catch (error) {
          // The client knows that its socket has ended a moment before it says so.
          reject(new Disconnected(errorMessage(error)));
        }
      });
    });
  }
}
