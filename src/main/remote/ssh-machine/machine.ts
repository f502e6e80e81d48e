// Every operation of a machine, as a command or as requests of SFTP.
import { randomUUID } from "node:crypto";
import { posix } from "node:path";
import { requireRegular, UserError, within } from "@tolvan-ai/base";
import type { SFTPWrapper, Stats } from "ssh2";
import { PATH_PROBE, parseShellPath } from "../../frame/shell-path";
import {
  type CommandEnd,
  Disconnected,
  follow,
  MAX_PATH_LENGTH,
  type Machine,
  type MachineEntry,
  type MachineFacts,
  type MachineStat,
  type MachineTerminal,
  NotFound,
  type RunOptions,
  runChecked,
  runCollected,
  type ShellOptions,
  shellQuote,
  succeeded,
  unlessMissing,
} from "../machine";
import type { SshConnection } from "../ssh-connection";
import { Commands } from "./commands";
import { commandLine, programCheck, terminalScript } from "./scripts";
import { channelPty } from "./terminal";
import { call, download, readFolder, temporaryPath, upload } from "./transfer";

/** The user has asked for a tab to close, and waits. */
const PROGRAM_CHECK_MS = 3_000;
const LOGIN_SHELL_MS = 3_000;
/** Of a file within the server, whose disk may be slow. */
const COPY_LIMIT_MS = 600_000;
/** An exit code that none of the commands there has. */
const NOT_REPLACED = 99;

/** The old text is lost. The new one stays where it is. */
class HalfWritten extends UserError {
  constructor(path: string, copy: string) {
    super({ key: "ssh.halfWritten", values: { path, copy } });
  }
}

function toStat(found: Stats): MachineStat {
  const kind = found.isFile()
    ? "file"
    : found.isDirectory()
      ? "directory"
      : found.isSymbolicLink()
        ? "symlink"
        : "other";
  return { kind, size: found.size, mtimeMs: found.mtime * 1000, mode: found.mode };
}

export class SshMachine implements Machine {
  readonly kind = "ssh";
  private readonly commands: Commands;
  private learned: Promise<MachineFacts> | undefined;
  /** The user's own, where the server gives commands a bare one. */
  private path: string | undefined;
  /** Temporary files of writes that a lost connection cut off. */
  private readonly leftOver: string[] = [];

  constructor(readonly connection: SshConnection) {
    this.commands = new Commands(connection);
  }

  isConnected(): boolean {
    return this.connection.state.kind === "connected";
  }

  facts(): Promise<MachineFacts> {
    if (this.learned !== undefined) return this.learned;
    const learning = this.learn();
    this.learned = learning;
    learning.catch(() => {
      if (this.learned === learning) this.learned = undefined;
    });
    return learning;
  }

  run(command: string, options: RunOptions): Promise<CommandEnd> {
    const env = this.path ? { PATH: this.path, ...options.env } : options.env;
    return this.commands.run(command, { ...options, ...(env && { env }) });
  }

  async shell(options: ShellOptions): Promise<MachineTerminal> {
    const link = await this.connection.link();
    const pty = { cols: options.cols, rows: options.rows, term: "xterm-256color" };
    const tag = randomUUID();
    const terminal = await link.exec(commandLine(terminalScript(options, tag)), { pty }, (channel) =>
      channelPty(channel, link.lost, options.farewell),
    );
    const runsProgram = async () => {
      const check = runCollected(this, programCheck(tag), { cwd: "/", timeoutMs: PROGRAM_CHECK_MS });
      const checked = await within(PROGRAM_CHECK_MS, check);
      // Nobody knows what runs on a server that does not answer in time, so the user is asked.
      return !checked || succeeded(checked.end);
    };
    return { ...terminal, runsProgram };
  }

  readFile(path: string, maxBytes: number): Promise<Buffer> {
    return this.withSftp((sftp) => download(sftp, path, maxBytes));
  }

  async writeFile(path: string, data: string | Uint8Array, mode = 0o666): Promise<void> {
    const temporary = temporaryPath(path);
    const found = await unlessMissing(this.request<Stats>(path, (sftp, done) => sftp.stat(path, done)));
    // It would put a file in a device's place.
    if (found) requireRegular(path, found);
    try {
      const isAlike = await this.withSftp((sftp) => upload(sftp, temporary, Buffer.from(data), { path, found, mode }));
      const moved = isAlike ? this.rename(temporary, path) : this.moveInto(temporary, path);
      await moved.catch(async (error: unknown) => {
        if (await this.hasGone(temporary, error)) return;
        throw error instanceof Disconnected && !isAlike ? new HalfWritten(path, temporary) : error;
      });
    } catch (error) {
      if (error instanceof HalfWritten) throw error;
      if (error instanceof Disconnected) this.leftOver.push(temporary);
      else await this.request(temporary, (sftp, done) => sftp.unlink(temporary, done)).catch(() => {});
      throw error;
    }
  }

  stat(path: string): Promise<MachineStat | undefined> {
    return unlessMissing(this.request<Stats>(path, (sftp, done) => sftp.lstat(path, done)).then(toStat));
  }

  async list(path: string): Promise<MachineEntry[]> {
    const entries = await unlessMissing(this.withSftp((sftp) => readFolder(sftp, path)));
    // SFTP says "no such file" also of a file that is asked for its entries.
    if (!entries)
      throw (await follow(this, path))
        ? new UserError({ key: "failure.notFolder", values: { path } })
        : new NotFound(path);
    return entries.map(({ filename, attrs }) => ({ name: filename, ...toStat(attrs) }));
  }

  async mkdir(path: string): Promise<void> {
    await runChecked(this, `mkdir -p -- ${shellQuote(path)}`, "/");
  }

  async remove(path: string, recursive: boolean): Promise<void> {
    const found = await this.stat(path);
    if (!found) throw new NotFound(path);
    if (recursive) await runChecked(this, `rm -rf -- ${shellQuote(path)}`, "/");
    else await this.request(path, (sftp, done) => sftp[found.kind === "directory" ? "rmdir" : "unlink"](path, done));
  }

  async rename(from: string, to: string): Promise<void> {
    const move = `mv -f -- ${shellQuote(from)} ${shellQuote(to)}`;
    try {
      // The rename of SFTP itself refuses to replace a file.
      await this.request(from, (sftp, done) => sftp.ext_openssh_rename(from, to, done));
    } catch (error) {
      if (error instanceof Disconnected) throw error;
      await runChecked(this, move, "/");
    }
  }

  async realPath(path: string): Promise<string> {
    const [, real] = await Promise.all([
      // The server also resolves a path whose last name does not exist.
      this.request<Stats>(path, (sftp, done) => sftp.stat(path, done)),
      this.request<string>(path, (sftp, done) => sftp.realpath(path, done)),
    ]);
    // It may be stored as a workspace's folder, and mirrored on this computer.
    if (real?.startsWith("/") && real.length <= MAX_PATH_LENGTH) return real;
    throw new Error(`The server names no absolute path for ${path}.`);
  }

  home(): Promise<string> {
    return this.request<string>(".", (sftp, done) => sftp.realpath(".", done));
  }

  async hasCommand(name: string): Promise<boolean> {
    return succeeded((await runCollected(this, `command -v ${shellQuote(name)} >/dev/null 2>&1`, { cwd: "/" })).end);
  }

  /** For a new way to the server. What the agent has left running there goes on. */
  reconnect(): void {
    this.learned = undefined;
    this.connection.disconnect();
  }

  /** Unlike a lost connection, this also ends what the agent has left running. */
  close(): void {
    this.learned = undefined;
    void this.commands.hangUpAll().then(() => this.connection.disconnect());
  }

  private async learn(): Promise<MachineFacts> {
    // First: where a login shell runs no commands, SFTP hangs as well, and could not say why.
    const [uname = "", shell = ""] = (await runChecked(this, `uname -s; echo "\${SHELL:-/bin/sh}"`, "/")).split("\n");
    const home = await this.home();
    const os = uname.trim().split(/\s/)[0]?.toLowerCase() || "unknown";
    if (os === "darwin") this.path = await this.loginPath(shell.trim());
    return { os, shell: shell.trim() || "/bin/sh", pathStyle: "posix", home };
  }

  private async loginPath(shell: string): Promise<string | undefined> {
    const command = `${shellQuote(shell)} -ilc ${shellQuote(PATH_PROBE)}`;
    const options = { cwd: "/", env: { DISABLE_AUTO_UPDATE: "true" }, timeoutMs: LOGIN_SHELL_MS };
    return parseShellPath((await runCollected(this, command, options)).stdout.toString());
  }

  /**
   * Leaves the old file its owner and group, which not every account may give to a new one. Without them a web server
   * could no longer read it. A link, and what cannot be written to, is replaced. So is what the disk has no room to copy,
   * and where a sticky folder forbids that, nothing is copied.
   */
  private async moveInto(from: string, to: string): Promise<void> {
    const [source, target, folder] = [shellQuote(from), shellQuote(to), shellQuote(posix.dirname(to))];
    const replace = `mv -f -- ${source} ${target}`;
    const script = [
      `if [ -L ${target} ] || { [ -k ${folder} ] && [ ! -O ${folder} ] && [ ! -O ${target} ]; }; then`,
      `${replace} || exit ${NOT_REPLACED}`,
      "else",
      `cat -- ${source} >${target} && rm -f -- ${source} || ${replace}`,
      "fi",
    ].join("\n");
    const { end } = await runCollected(this, script, {
      cwd: "/",
      timeoutMs: COPY_LIMIT_MS,
      // With this it outlives a lost connection: ended half-way, it would leave half a file.
      onLeftBehind: (_hangUp, runs) => void runs(),
    });
    if (end.kind === "exit" && end.code === NOT_REPLACED) {
      throw new UserError({ key: "failure.permissionDenied", values: { path: to } });
    }
    if (!succeeded(end)) throw new HalfWritten(to, from);
  }

  /**
   * Whether the file was moved although the connection dropped before the answer. Told of a failure, a model would make
   * its edit twice, and the user would meet his own text as somebody else's change.
   */
  private async hasGone(file: string, error: unknown): Promise<boolean> {
    const { state } = this.connection;
    const endedByUser = state.kind === "disconnected" && state.reason === null;
    if (!(error instanceof Disconnected) || endedByUser) return false;
    return this.stat(file).then(
      (found) => found === undefined,
      () => false,
    );
  }

  private request<Value = void>(
    path: string,
    send: (sftp: SFTPWrapper, done: (error: Error | null | undefined, value: Value) => void) => void,
  ): Promise<Value> {
    return this.withSftp((sftp) => call<Value>(path, (done) => send(sftp, done)));
  }

  private async withSftp<Value>(work: (sftp: SFTPWrapper) => Promise<Value>): Promise<Value> {
    return (await this.connection.link()).withSftp((sftp) => {
      for (const path of this.leftOver.splice(0)) sftp.unlink(path, () => {});
      return work(sftp);
    });
  }
}
