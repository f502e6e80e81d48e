// Speaks with a server over its standard input and output. The library's own transport would start it by itself.
import { once } from "node:events";
import { getDefaultEnvironment } from "@modelcontextprotocol/sdk/client/stdio.js";
import { deserializeMessage, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import {
  errorMessage,
  isMissing,
  kindOfPath,
  type PipedProgram,
  recordSplitter,
  startProgram,
  UserError,
  within,
} from "@tolvan-ai/base";

/** How long a server has to end by itself once its input is closed. */
const GOODBYE_MS = 2000;
/** The library's own buffer ends a server at 10 MB. A large file is more, above all as servers that send one send it twice. */
export const MAX_MESSAGE_LENGTH = 64 * 1024 ** 2;

export class MessageTooLong extends UserError {
  constructor() {
    super({ key: "notice.mcpTooLong", values: { size: MAX_MESSAGE_LENGTH / 1024 ** 2 } });
  }
}

interface ServerProgram {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly cwd: string;
  onErrorLine(line: string): void;
}

export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  private program: PipedProgram | undefined;
  private closed: Promise<unknown> = Promise.resolve();

  constructor(private readonly server: ServerProgram) {}

  async start(): Promise<void> {
    const { command, args, env, cwd, onErrorLine } = this.server;
    // Only a few harmless variables are passed on, so that providers' keys stay here.
    this.program = startProgram(command, args, { cwd, env: { ...getDefaultEnvironment(), ...env } });
    const { child, end } = this.program;
    this.closed = new Promise((resolve) => child.once("close", resolve));
    child.once("close", () => {
      void end();
      this.onclose?.();
    });
    for (const source of [child, child.stdin, child.stdout]) source.on("error", (error) => this.report(error));
    const readAll = (lines: string[]) => {
      for (const line of lines) this.read(line);
    };
    const messages = recordSplitter("\n", readAll, MAX_MESSAGE_LENGTH);
    child.stdout.on("data", (chunk: Buffer) => {
      messages.write(chunk);
      // A server that says too much would else hold up everything with the many pieces that are read in one go.
      child.stdout.pause();
      setImmediate(() => child.stdout.resume());
    });
    const errorLines = recordSplitter("\n", (lines) => {
      for (const line of lines) onErrorLine(line);
    });
    child.stderr.on("data", errorLines.write).on("end", errorLines.end);
    await once(child, "spawn").catch((error) => {
      if (!isMissing(error)) throw error;
      // The system reports a missing folder as it does a missing program.
      throw new UserError({ key: "notice.mcpMissing", values: { name: kindOfPath(cwd) ? command : cwd } });
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.program?.child.stdin;
    if (!input) throw new Error("Not connected");
    // A failed write is reported as an error of the pipe, and the call ends with the connection.
    await new Promise((written) => input.write(serializeMessage(message), written));
  }

  async close(): Promise<void> {
    const { program } = this;
    this.program = undefined;
    if (!program) return;
    program.child.stdin.end();
    await within(GOODBYE_MS, this.closed);
    await program.end();
  }

  private read(line: string): void {
    try {
      this.onmessage?.(deserializeMessage(line));
    } catch (error) {
      // A line that is no message costs only itself. After one that was cut short, a call would wait in vain.
      const isCut = line.length >= MAX_MESSAGE_LENGTH;
      this.report(isCut ? new MessageTooLong() : error);
      if (isCut) void this.close();
    }
  }

  private report(error: unknown): void {
    this.onerror?.(error instanceof Error ? error : new Error(errorMessage(error)));
  }
}
