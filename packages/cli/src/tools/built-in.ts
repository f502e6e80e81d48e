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

export function createBuiltInTools(
  cwd: string,
  { background, beforeChange, taskStoppers }: BuiltInToolOptions,
): ToolDefinition[] {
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
