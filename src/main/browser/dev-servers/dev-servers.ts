// Runs a session's development servers in its terminal tabs and keeps track of how each stands.
import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { UserError } from "@tolvan-ai/base";
import type { DevServerConfig, DevServerState, DevServerStatus, LaunchFileState } from "../../../shared/dev-servers";
import type { TerminalOpener } from "../../../shared/terminals";
import type { TerminalService } from "../../terminal/terminal-service";
import { launchPath, NO_LAUNCH_FILE, readLaunchFile } from "./launch-config";

/** How long the agent waits for a server's port. */
export const SERVER_TIMEOUT_SECONDS = 60;
const POLL_MS = 500;
const PROBE_TIMEOUT_MS = 1_000;
const EXIT_LINES = 30;

export interface DevServersOptions {
  readonly cwd: () => string;
  /** The session works on another machine, whose ports the browser does not reach. */
  readonly isRemote?: boolean;
  readonly terminals: TerminalService;
  readonly onChange: () => void;
}

interface DevServerRun {
  readonly command: string;
  readonly tabId: string;
  status: DevServerStatus;
  stopping: boolean;
}

/**
 * The line of a server's last output that most likely says why it ended. npm adds words of its own to every failure:
 * the first of them name it, the last only where its log lies.
 */
function failureLine(output: readonly string[]): string | null {
  const isNpm = (line: string) => /^npm (error|ERR!)/.test(line);
  const lines = output.filter((line) => !isNpm(line));
  return (
    lines.findLast((line) => /^\w*Error: /.test(line)) ??
    lines.findLast((line) => /error|in use|failed|cannot|denied|not found/i.test(line)) ??
    // npm also repeats the command, behind ">".
    lines.findLast((line) => !line.startsWith("> ")) ??
    output.find(isNpm) ??
    lines.at(-1) ??
    null
  );
}

function answers(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port, timeout: PROBE_TIMEOUT_MS });
    const finish = (answered: boolean) => () => {
      socket.destroy();
      resolve(answered);
    };
    socket.on("connect", finish(true)).on("error", finish(false)).on("timeout", finish(false));
  });
}

/**
 * Whether something listens on the port. A server that listens on "localhost" may answer on one of the two loopback
 * addresses alone.
 */
async function probePort(port: number): Promise<boolean> {
  return (await Promise.all([answers("127.0.0.1", port), answers("::1", port)])).includes(true);
}

function isLive(run: DevServerRun): boolean {
  return run.status.kind === "starting" || run.status.kind === "running";
}

export class DevServers {
  private read = NO_LAUNCH_FILE;
  /** The latest run of each name. */
  private readonly runs = new Map<string, DevServerRun>();
  private readonly waiters = new Set<() => void>();

  constructor(private readonly options: DevServersOptions) {}

  file(): LaunchFileState {
    return this.read.file;
  }

  list(): DevServerState[] {
    return this.read.servers.map((server) => this.describe(server));
  }

  url(server: DevServerConfig): string {
    return `http://localhost:${server.port}${server.path}`;
  }

  /** Whether the page is of a server that runs here. */
  serves({ origin }: URL): boolean {
    return this.list().some(
      (server) => server.status.kind === "running" && new URL(this.url(server)).origin === origin,
    );
  }

  async reload(): Promise<void> {
    this.read = this.options.isRemote ? NO_LAUNCH_FILE : await readLaunchFile(this.options.cwd());
    this.changed();
  }

  /** What a start would run now; nothing when the server runs already. Fails as a start would. */
  async commandToStart(name: string): Promise<string | undefined> {
    await this.reload();
    const { command } = this.config(name);
    const run = this.runs.get(name);
    return run && isLive(run) ? undefined : command;
  }

  /**
   * Ends once the server's tab is open, before its port answers. With `approved` it runs that command and no other;
   * with null, none.
   */
  async start(name: string, openedBy: TerminalOpener, approved?: string | null): Promise<DevServerState> {
    await this.reload();
    // No waiting from here on, so that two starts that overlap open one tab.
    const server = this.config(name);
    const earlier = this.runs.get(name);
    if (earlier && isLive(earlier)) return this.describe(server);
    if (approved !== undefined && approved !== server.command)
      throw new Error(`The dev server ${name} has changed since its start was approved. Start it again.`);
    if (earlier && this.isOpen(earlier.tabId)) this.options.terminals.close(earlier.tabId);
    const tab = this.options.terminals.openCommand(name, server.command, openedBy);
    const run: DevServerRun = { command: server.command, tabId: tab.id, status: { kind: "starting" }, stopping: false };
    this.runs.set(name, run);
    this.changed();
    Promise.all([this.watchExit(run), this.watchPort(run, server.port)]).catch((error: unknown) =>
      console.error(`Could not follow the dev server ${name}`, error),
    );
    return this.describe(server);
  }

  /** Waits until the server no longer starts, the time has passed or the signal aborts. */
  async settled(name: string, timeoutMs: number, signal?: AbortSignal): Promise<DevServerState> {
    await new Promise<void>((resolve) => {
      const finish = () => {
        clearTimeout(timer);
        this.waiters.delete(check);
        signal?.removeEventListener("abort", finish);
        resolve();
      };
      const check = () => {
        if (signal?.aborted || this.runs.get(name)?.status.kind !== "starting") finish();
      };
      const timer = setTimeout(finish, timeoutMs);
      this.waiters.add(check);
      signal?.addEventListener("abort", finish);
      check();
    });
    return this.describe(this.config(name));
  }

  stop(name: string): void {
    const run = this.runs.get(name);
    if (!run || !isLive(run)) throw new Error(`${name} is not running.`);
    run.stopping = true;
    this.options.terminals.stop(run.tabId);
  }

  tabOf(name: string): string {
    const run = this.runs.get(name);
    if (!run || !this.isOpen(run.tabId)) throw new Error(`${name} has no open Terminal tab.`);
    return run.tabId;
  }

  private isOpen(tabId: string): boolean {
    return this.options.terminals.state().tabs.some((tab) => tab.id === tabId);
  }

  private config(name: string): DevServerConfig {
    const { file, servers } = this.read;
    const server = servers.find((candidate) => candidate.name === name);
    if (server) return server;
    if (this.options.isRemote) throw new Error("Dev servers run on this computer only; this folder is on a server.");
    const path = launchPath(this.options.cwd());
    if (file.kind === "missing")
      throw new Error(`There is no ${path}. Start the server with a background command, then open its url.`);
    if (file.kind === "invalid")
      throw new UserError({ key: "failure.launchFileInvalid", values: { path, error: file.error } });
    const names = servers.map((other) => other.name).join(", ");
    throw new Error(`${path} has no server named "${name}"${names ? `; it has ${names}` : ""}.`);
  }

  private describe(server: DevServerConfig): DevServerState {
    const run = this.runs.get(server.name);
    // How another command ended says nothing of this one, and would stand in its place.
    const isOfIt = run && (isLive(run) || run.command === server.command);
    return { ...server, status: isOfIt ? run.status : { kind: "stopped" } };
  }

  private async watchExit(run: DevServerRun): Promise<void> {
    const { terminals } = this.options;
    const code = await terminals.whenExited(run.tabId);
    if (code === null || run.stopping) {
      run.status = { kind: "stopped" };
    } else {
      // The tab may have been closed in the meantime; then nothing says why.
      const lines = await terminals.lastLines(run.tabId, EXIT_LINES).catch(() => []);
      run.status = { kind: "exited", code, line: failureLine(lines) };
    }
    this.changed();
  }

  private async watchPort(run: DevServerRun, port: number): Promise<void> {
    const starting = () => run.status.kind === "starting";
    while (starting() && !(await probePort(port))) await pause(POLL_MS, undefined, { ref: false });
    if (!starting()) return;
    run.status = { kind: "running" };
    this.changed();
  }

  private changed(): void {
    this.options.onChange();
    for (const check of [...this.waiters]) check();
  }
}
