// The tools that every session has, on this computer.

import type { TaskStopper } from "../api/extension-api";
import type { ToolDefinition } from "../api/tool-definition";
import { getPowerShellConfig } from "../environment";
import type { BackgroundCommands } from "./background";
import { createBashOutputToolDefinition, createTaskStopToolDefinition } from "./background-tools";
import { createEditToolDefinition } from "./edit";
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
    execute(callId, args, signal, onUpdate, ctx) {
      const moved = ctx.cwd === cwd ? undefined : toolsIn(ctx.cwd, options).find(({ name }) => name === tool.name);
      return (moved ?? tool).execute(callId, args, signal, onUpdate, ctx);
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
