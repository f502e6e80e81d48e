// The tools that every session has, on this computer.

import { stat } from "node:fs/promises";
import { isAbsolute, relative, sep } from "node:path";
import { isRecord } from "@tolvan-ai/base";
import type { TaskStopper } from "../api/extension-api";
import type { ToolDefinition } from "../api/tool-definition";
import { getPowerShellConfig, getShellConfig } from "../environment";
import type { BackgroundCommands } from "./background";
import { createBashOutputToolDefinition, createTaskStopToolDefinition } from "./background-tools";
import { createEditToolDefinition } from "./edit";
import { resolveToolPath } from "./files";
import { createFindToolDefinition } from "./find";
import { createGrepToolDefinition } from "./grep";
import { createLsToolDefinition } from "./ls";
import { createReadToolDefinition } from "./read";
import { createBashToolDefinition, createPowerShellToolDefinition } from "./shell";
import { type BeforeChange, createWriteToolDefinition } from "./write";

export interface BuiltInToolOptions {
  readonly background: BackgroundCommands;
  /** The user's choice of a shell. */
  readonly shellPath: string | undefined;
  readonly beforeChange: BeforeChange;
  taskStoppers(): readonly TaskStopper[];
}

const FILE_TOOLS = ["read", "write", "edit"];

/** Another one after each change. Undefined where there is no file. */
function stampOf(file: string): Promise<string | undefined> {
  return stat(file).then(
    ({ mtimeMs, size }) => `${mtimeMs} ${size}`,
    () => undefined,
  );
}

/** How the agent last saw each file, so that it writes over nothing that the user has saved there since. */
export class SeenFiles {
  private readonly stamps = new Map<string, string | undefined>();
  private readonly stampOf: typeof stampOf;

  constructor(stamp: typeof stampOf) {
    this.stampOf = stamp;
  }

  async during<Result>(tool: string, path: string, file: string, run: () => Promise<Result>): Promise<Result> {
    const before = await this.stampOf(file);
    const isStale = this.stamps.has(file) && this.stamps.get(file) !== before;
    if (tool === "write" && isStale && before)
      throw new Error(`${path} has changed since you last read it. Read it again, and keep what is new in it.`);
    const result = await run();
    if (tool === "read") this.stamps.set(file, before);
    else if (!isStale) this.stamps.set(file, await this.stampOf(file));
    return result;
  }
}

function isFound(find: () => unknown): boolean {
  try {
    return Boolean(find());
  } catch {
    return false;
  }
}

interface FoundShells {
  readonly bash: boolean;
  readonly powerShell: boolean;
}

/** Windows has a bash only with Git: without it, PowerShell takes its place. */
export function createCommandTools(cwd: string, background: BackgroundCommands, found: FoundShells): ToolDefinition[] {
  const powerShell = found.powerShell ? [createPowerShellToolDefinition(cwd, { background })] : [];
  // Where there is neither, its failure says what to install.
  return found.bash || !found.powerShell
    ? [createBashToolDefinition(cwd, { background }), ...powerShell]
    : powerShell.map((tool) => ({ ...tool, standsInFor: "bash" }));
}

/** Each call works in the folder of its context, which is `cwd` unless the agent has entered a worktree. */
export function createBuiltInTools(cwd: string, options: BuiltInToolOptions): ToolDefinition[] {
  const seen = new SeenFiles(stampOf);
  return toolsIn(cwd, options).map((tool) => ({
    ...tool,
    async execute(callId, args, signal, onUpdate, ctx) {
      const { path } = args;
      const moved = ctx.cwd === cwd ? undefined : toolsIn(ctx.cwd, options).find(({ name }) => name === tool.name);
      const run = () => (moved ?? tool).execute(callId, args, signal, onUpdate, ctx);
      const isOfFile = FILE_TOOLS.includes(tool.name) && typeof path === "string";
      const result = await (isOfFile ? seen.during(tool.name, path, resolveToolPath(path, ctx.cwd), run) : run());
      if (!moved || typeof path !== "string" || isAbsolute(path)) return result;
      // Whoever reads the session takes the argument from the session's folder, and would open another file.
      const pathFromSession = relative(cwd, resolveToolPath(path, ctx.cwd)).replaceAll(sep, "/");
      return { ...result, details: { ...(isRecord(result.details) && result.details), pathFromSession } };
    },
  }));
}

function toolsIn(cwd: string, options: BuiltInToolOptions): ToolDefinition[] {
  const { background, shellPath, beforeChange, taskStoppers } = options;
  // A chosen one that is missing is no reason to take another: the user is told.
  const found = { bash: Boolean(shellPath) || isFound(getShellConfig), powerShell: isFound(getPowerShellConfig) };
  return [
    createReadToolDefinition(cwd),
    createWriteToolDefinition(cwd, { beforeChange }),
    createEditToolDefinition(cwd, { beforeChange }),
    createLsToolDefinition(cwd),
    createFindToolDefinition(cwd),
    createGrepToolDefinition(cwd),
    ...createCommandTools(cwd, background, found),
    createBashOutputToolDefinition(background),
    createTaskStopToolDefinition(background, taskStoppers),
  ];
}
