// What the git service, the approvals and the designs need of a folder, on a machine.
import { isUtf8 } from "node:buffer";
import { posix } from "node:path";
import type { RepositoryHost } from "@tolvan-ai/cli";
import { DESIGN_FILE_LIMIT, type DesignFolder, designFolderOn, FolderUnreachable } from "../design/design-folder";
import type { GitFiles } from "../git/git-service";
import { TOOL_ENV, type ToolRunner } from "../git/tool-runner";
import {
  Disconnected,
  describeEnd,
  type Machine,
  NotRun,
  remoteCall,
  runCollected,
  shellQuote,
  succeeded,
  unlessMissing,
} from "./machine";

/** The shell's exit code for a program that it cannot find. */
const NOT_FOUND = 127;
/** Git's. */
const WRONG_USAGE = 129;
const MAX_READ_BYTES = 8_388_608;
const LOOK_LIMIT_MS = 10_000;
/** The rest of a large index would take long to arrive. Not every grep can read lines that end in a NUL. */
const LIST_SUBMODULES = [
  "git ls-files --stage -z",
  "tr '\\n\\000' '\\001\\n'",
  "grep '^160000 '",
  "tr '\\n\\001' '\\000\\n'",
].join(" | ");

/** Runs git; `gh` never runs on a machine. Unlike the local runner it fails as a call, when the connection is lost. */
export function machineToolRunner(machine: Machine, name: string): ToolRunner {
  return async (tool, { cwd, args, input, timeoutMs }) => {
    if (tool !== "git") return { kind: "missing" };
    const command = ["git", ...args.map(shellQuote)].join(" ");
    const options = { cwd, env: TOOL_ENV.git, stdin: input, timeoutMs };
    const run = await remoteCall(name, () => runCollected(machine, command, options)).catch((error: unknown) => {
      if (error instanceof NotRun) return error;
      throw error;
    });
    if (run instanceof NotRun) return { kind: "failed", code: null, stdout: "", stderr: run.message };
    const { end, stdout, stderr } = run;
    const code = end.kind === "exit" ? end.code : null;
    const texts = { stdout: stdout.toString(), stderr: stderr.toString() };
    if (code === 0) return { kind: "ok", ...texts, ...(!isUtf8(stdout) && { lossy: true }) };
    if (code === NOT_FOUND && stdout.length === 0 && texts.stderr.includes("git")) return { kind: "missing" };
    const [, unknown = ""] = /^git: '(\S+)' is not a git command/.exec(texts.stderr) ?? [];
    // Only an older git finds our own commands wrong, and its usage would tell nobody why.
    const isOld = code === WRONG_USAGE || args.includes(unknown);
    if (isOld) texts.stderr = `Git on ${name} is too old: Tolvan needs 2.26 or later.`;
    return { kind: "failed", code, ...texts };
  };
}

export function machineGitFiles(machine: Machine): GitFiles {
  return {
    path: posix,
    exists: async (path) => (await machine.stat(path)) !== undefined,
    async size(path) {
      const found = await machine.stat(path);
      return found?.kind === "file" ? found.size : null;
    },
    isFolder: async (path) => (await machine.stat(path))?.kind === "directory",
    readsWhole: true,
    read: async (path, count) => (await machine.readFile(path, MAX_READ_BYTES)).subarray(0, count),
    isUnreachable: (error) => error instanceof Disconnected,
    remove: (path) => unlessMissing(machine.remove(path, false)),
    realPath: (path) => machine.realPath(path).catch(() => path),
  };
}

export function machineRepositories(machine: Machine, name: string): RepositoryHost {
  const run = machineToolRunner(machine, name);
  return {
    path: posix,
    async git(cwd, args) {
      const result = await run("git", { cwd, args, timeoutMs: LOOK_LIMIT_MS });
      if (result.kind === "failed" && result.code === null) throw new Error(result.stderr);
      return result.kind === "ok" ? result.stdout : undefined;
    },
    async submodules(root) {
      const options = { cwd: root, env: { LC_ALL: "C" }, timeoutMs: LOOK_LIMIT_MS };
      const { end, stdout } = await runCollected(machine, LIST_SUBMODULES, options);
      if (!succeeded(end)) throw new Error(`The submodules could not be listed (${describeEnd(end)}).`);
      return stdout.toString();
    },
    exists: async (path) => (await machine.stat(path)) !== undefined,
  };
}

export function remoteDesignFolder(machine: Machine, folder: string): DesignFolder {
  const files = designFolderOn(() => folder, {
    path: posix,
    realPath: (path) => machine.realPath(path),
    find: (path) => unlessMissing(machine.realPath(path)),
    async facts(path) {
      const found = await machine.stat(path);
      return found && { isFile: found.kind === "file", size: found.size };
    },
    read: (file) => machine.readFile(file, DESIGN_FILE_LIMIT),
    list: async (path) => (await machine.list(path)).map(({ name }) => name),
    async write(file, data) {
      const parent = posix.dirname(file);
      // A command takes several round trips.
      if (!(await machine.stat(parent))) await machine.mkdir(parent);
      await machine.writeFile(file, data);
    },
  });
  const read = (path: string) =>
    files.read(path).catch((cause: unknown) => {
      throw cause instanceof Disconnected ? new FolderUnreachable(cause.message, { cause }) : cause;
    });
  return { ...files, read };
}
