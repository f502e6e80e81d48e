// The tools that every session has, on this computer.

import { isAbsolute, relative, sep } from "node:path";
import { isRecord } from "@tolvan-ai/base";
import type { TaskStopper } from "../api/extension-api";
import type { ToolDefinition } from "../api/tool-definition";
import { getPowerShellConfig } from "../environment";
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
  readonly beforeChange: BeforeChange;
  taskStoppers(): readonly TaskStopper[];
}

function hasPowerShell(): boolean {
  try {
    return Boolean(getPowerShellConfig());
  } catch {
    return false;
  }
}

/** Each call works in the folder of its context, which is `cwd` unless the agent has entered a worktree. */
export function createBuiltInTools(cwd: string, options: BuiltInToolOptions): ToolDefinition[] {
  return toolsIn(cwd, options).map((tool) => ({
    ...tool,
    async execute(callId, args, signal, onUpdate, ctx) {
      const moved = ctx.cwd === cwd ? undefined : toolsIn(ctx.cwd, options).find(({ name }) => name === tool.name);
      const result = await (moved ?? tool).execute(callId, args, signal, onUpdate, ctx);
      const { path } = args;
      if (!moved || typeof path !== "string" || isAbsolute(path)) return result;
      // Whoever reads the session takes the argument from the session's folder, and would open another file.
      const pathFromSession = relative(cwd, resolveToolPath(path, ctx.cwd)).replaceAll(sep, "/");
      return { ...result, details: { ...(isRecord(result.details) && result.details), pathFromSession } };
    },
  }));
}

function toolsIn(cwd: string, { background, beforeChange, taskStoppers }: BuiltInToolOptions): ToolDefinition[] {
  return [
    createReadToolDefinition(cwd),
    createWriteToolDefinition(cwd, { beforeChange }),
    createEditToolDefinition(cwd, { beforeChange }),
    createLsToolDefinition(cwd),
    createFindToolDefinition(cwd),
    createGrepToolDefinition(cwd),
    createBashToolDefinition(cwd, { background }),
    ...(hasPowerShell() ? [createPowerShellToolDefinition(cwd, { background })] : []),
    createBashOutputToolDefinition(background),
    createTaskStopToolDefinition(background, taskStoppers),
  ];
}
