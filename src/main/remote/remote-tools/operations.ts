// What the agent's tools do to files and processes, done on a machine. They name every path by its mirror.
import { posix } from "node:path";
import { MAX_TIMER_MS } from "@tolvan-ai/base";
import type {
  BashOperations,
  EditOperations,
  FindOperations,
  LsOperations,
  ReadOperations,
  WriteOperations,
} from "@tolvan-ai/cli";
import { connectionLost, follow, type Machine, type MachineStat, remoteCall, shellQuote } from "../machine";
import { listRemoteFiles } from "../remote-files";
import type { RemotePaths } from "../remote-paths";
import { globMatcher } from "./glob";

const MAX_READ_BYTES = 52_428_800;
/**
 * `exec` passes on only these of the variables it is given; others, such as PATH, describe the
 * computer the agent runs on and not the machine.
 */
const COMMAND_VARIABLES = [
  "TOLVAN_SESSION_ID",
  "TOLVAN_PROVIDER",
  "TOLVAN_MODEL",
  "TOLVAN_REASONING_LEVEL",
  "GIT_EDITOR",
  "NO_UPDATE_NOTIFIER",
  "npm_config_update_notifier",
];
/**
 * The type is told from the extension in lower case, without reading the file. Any other extension
 * gives undefined.
 */
const IMAGE_TYPES = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".bmp", "image/bmp"],
]);

export interface RemoteToolOptions {
  readonly machine: Machine;
  readonly paths: RemotePaths;
  /** The server's. */
  readonly name: string;
}

type FileOperations = ReadOperations & WriteOperations & EditOperations & LsOperations & FindOperations;

/**
 * `path` is the machine's, as `on` has already translated it.
 */
function noEntry(call: string, path: string): Error {
  return new Error(`ENOENT: no such file or directory, ${call} '${path}'`);
}

/**
 * All operations but `glob` are wrapped whole by `on`, so their bodies see only paths of the
 * machine. They share `listed`, which `readdir` fills and `stat` reads.
 */
export function fileOperations({ machine, paths, name }: RemoteToolOptions): FileOperations {
  /** The folder that was listed last, so that `ls` need not ask about each of its entries. */
  let listed = new Map<string, MachineStat>();

  // Translates the first argument from the mirror to the machine and leaves the rest alone. The
  // translation happens inside `remoteCall`, so its errors take the same way as those of the
  // operation.
  function on<Rest extends unknown[], Value>(operation: (path: string, ...rest: Rest) => Promise<Value>) {
    return (local: string, ...rest: Rest) => remoteCall(name, () => operation(paths.toRemote(local), ...rest));
  }

  return {
    exists: on(async (path) => (await follow(machine, path)) !== undefined),
    access: on(async (path) => {
      // Tells only whether the entry exists, not whether it may be read or written.
      if (!(await machine.stat(path))) throw noEntry("access", path);
    }),
    readFile: on((path) => machine.readFile(path, MAX_READ_BYTES)),
    // A link stays a link.
    writeFile: on(async (path, content: string | Buffer) =>
      machine.writeFile((await follow(machine, path))?.path ?? path, content),
    ),
    mkdir: on((path) => machine.mkdir(path)),
    detectImageMimeType: on(async (path) => IMAGE_TYPES.get(posix.extname(path).toLowerCase())),
    readdir: on(async (path) => {
      const entries = await machine.list(path);
      // A link is left out because its entry describes the link itself; `stat` then follows it to
      // learn whether it leads to a folder.
      const plain = entries.filter(({ kind }) => kind !== "symlink");
      // The keys are full paths on the machine, the form in which `stat` asks. Each listing
      // replaces the one before, so the map never grows beyond one folder.
      listed = new Map(plain.map((entry) => [posix.join(path, entry.name), entry]));
      return entries.map((entry) => entry.name);
    }),
    stat: on(async (path) => {
      const found = listed.get(path) ?? (await follow(machine, path));
      if (!found) throw noEntry("stat", path);
      return { isDirectory: () => found.kind === "directory" };
    }),
    // The pattern comes first here, so `on` wraps just the listing of the folder. Matching stays
    // outside, and the complaint about a slow pattern reaches the model as it is.
    async glob(pattern, folder, limit, signal) {
      const files = await on((path) => listRemoteFiles(machine, path, signal))(folder);
      if (signal.aborted) throw new Error("Operation aborted");
      const matches = globMatcher(pattern)(files);
      return files.filter((_, at) => matches[at]).slice(0, limit);
    },
  };
}

/** The connection's channel looks like a pipe, which rg without a path would search in place of the folder. */
function bashLine(command: string): string {
  // The whole command becomes one quoted word, so the outer shell expands nothing in it.
  const word = shellQuote(command);
  const shell = `if command -v bash >/dev/null 2>&1; then exec bash -c ${word}; else exec sh -c ${word}; fi`;
  return `exec </dev/null; ${shell}`;
}

export function bashOperations({ machine, paths, name }: RemoteToolOptions): BashOperations {
  return {
    async exec(command, folder, { onData, signal, timeout, env, onLeftBehind }) {
      // The timeout comes in seconds: 30 becomes 30000 ms, capped at what a timer can hold. Zero
      // or none sets no limit.
      const end = await remoteCall(name, () =>
        machine.run(bashLine(command), {
          cwd: paths.toRemote(folder),
          env: Object.fromEntries(Object.entries(env).filter(([variable]) => COMMAND_VARIABLES.includes(variable))),
          signal,
          timeoutMs: timeout ? Math.min(timeout * 1000, MAX_TIMER_MS) : undefined,
          // Drops the argument that names the stream, so standard output and errors reach the
          // caller as one.
          onData: (chunk) => onData(chunk),
          onLeftBehind,
        }),
      );
      if (end.kind === "disconnected") {
        const { message } = connectionLost(name);
        // Losing the connection does not prove that the command ended, so the model gets the
        // process group with which it can look for it later.
        const state = end.leftRunning
          ? ` The command may still be running there, as process group ${end.leftRunning}.`
          : "";
        throw new Error(message + state);
      }
      // The machine reports a timeout as an abort too; the caller's signal tells them apart. After
      // 30 seconds the message is "timeout:30".
      if (end.kind === "aborted") throw new Error(signal.aborted ? "aborted" : `timeout:${timeout}`);
      // Null stands for a command that ended without an exit code, as by a signal.
      return { exitCode: end.kind === "exit" ? end.code : null };
    },
  };
}
