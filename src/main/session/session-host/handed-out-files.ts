// A remote session's tools see only the server, yet the model is sent to some files of this computer: its skills, and
// the saved whole of a long output. Those, and no others, are read here.
import { basename, dirname, isAbsolute, resolve } from "node:path";
import { isInside, realPath } from "@tolvan-ai/base";
import { createGrepToolDefinition, createReadToolDefinition, type Skill, type ToolDefinition } from "@tolvan-ai/cli";
import { isOutputFile } from "../../conversation/transcript-steps";

function isOfSkill(path: string, { filePath, disableModelInvocation }: Skill): boolean {
  // A skill of a single file may lie anywhere, and its neighbours are no part of it.
  const root = basename(filePath) === "SKILL.md" ? dirname(filePath) : filePath;
  return !disableModelInvocation && (path === filePath || isInside(realPath(root), realPath(path)));
}

/** The server is asked first, since the model may be editing a file of the same path there. */
export function withHandedOutFiles(tools: readonly ToolDefinition[], cwd: string, skills: () => readonly Skill[]) {
  const readers = [createReadToolDefinition(cwd), createGrepToolDefinition(cwd)];
  const isHandedOut = (path: string) => isOutputFile(path) || skills().some((skill) => isOfSkill(path, skill));
  return tools.map((tool): ToolDefinition => {
    const here = readers.find(({ name }) => name === tool.name);
    if (!here) return tool;
    return {
      ...tool,
      execute: (callId, params, ...rest) =>
        tool.execute(callId, params, ...rest).catch((error: unknown) => {
          const { path } = params;
          if (typeof path !== "string" || !isAbsolute(path) || !isHandedOut(resolve(path))) throw error;
          return here.execute(callId, params, ...rest);
        }),
    };
  });
}
