// The clients of one attempt, each reached through the one before it.
import { connect, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { type Sentence, UserError } from "@tolvan-ai/base";
import type { Client } from "ssh2";
import type { Endpoint, Route } from "./endpoint";
import { Handshake, type HandshakeOptions } from "./handshake";
import { sshLibrary } from "./library";

/** For the goodbye to be sent. A link that has gone silent would keep its socket for ever. */
const LINGER_MS = 1_000;

function forward(client: Client, { host, port }: Endpoint): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    client.forwardOut("127.0.0.1", 0, host, port, (error, stream) => {
      const values = { address: `${host}:${port}`, reason: error?.message };
      if (error) reject(new UserError({ key: "ssh.unreachableByJump", values }));
      else resolve(stream);
    });
  });
}

export class Chain {
  private readonly clients: Client[] = [];
  private socket: Socket | undefined;
  private lastError: Sentence | undefined;

  /** `onClose` hears of every hop that closes or stops answering, also during the attempt and after `end`. */
  constructor(
    private readonly options: HandshakeOptions,
    private readonly onClose: (reason: Sentence) => void,
  ) {}

  /** Gives the client of the target. */
  async open({ jumps, target }: Route): Promise<Client> {
    for (const jump of jumps) await this.hop(jump, true);
    return this.hop(target, false);
  }

  end(): void {
    const { socket } = this;
    for (const client of this.clients.splice(0).reverse()) client.end();
    if (socket?.connecting) socket.destroy();
    else if (socket) setTimeout(() => socket.destroy(), LINGER_MS).unref();
    socket?.unref();
  }

  private async hop(endpoint: Endpoint, isJump: boolean): Promise<Client> {
    const client = new (await sshLibrary()).Client();
    const before = this.clients.at(-1);
    const closed = () => this.onClose(this.lastError ?? { key: "ssh.closed" });
    this.clients.push(client);
    // A forwarded stream only ends when the other side has gone; it does not close by itself.
    client
      .on("end", closed)
      .on("close", closed)
      .on("error", (error) => {
        const isSilent = error.level === "client-timeout";
        this.lastError = isSilent ? { key: "ssh.silent" } : { key: "ssh.dropped", values: { words: error.message } };
        if (isSilent) closed();
      });
    await new Handshake(client, endpoint, isJump, this.options).run(async () => {
      if (before) return forward(before, endpoint);
      this.socket = connect({ host: endpoint.host, port: endpoint.port, noDelay: true });
      return this.socket;
    });
    // What went wrong on the way in does not explain a later drop.
    this.lastError = undefined;
    return client;
  }
}
