// The tool "write".
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { Type } from "@sinclair/typebox";
import { withPathLock } from "@tolvan-ai/base";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { exists, onPath, overwrite, throwIfAborted } from "./files";

/** Awaited right before a file is written, so that what it held can be kept for an undo. Gives what to await after it. */
export type BeforeChange = (path: string) => Promise<() => Promise<void>>;

export interface WriteOperations {
  writeFile(path: string, content: string): Promise<unknown>;
  /** With its parents. */
  mkdir(folder: string): Promise<unknown>;
}

const localOperations: WriteOperations = {
  writeFile: overwrite,
  mkdir: (folder) => mkdir(folder, { recursive: true }),
};

export const WriteArguments = Type.Object({
  path: Type.String({ minLength: 1, description: "The file, absolute or relative to the working folder" }),
  content: Type.String({ description: "The whole content of the file" }),
});

export function createWriteToolDefinition(
  cwd: string,
  { operations = localOperations, beforeChange }: { operations?: WriteOperations; beforeChange?: BeforeChange } = {},
): ToolDefinition {
  return defineTool({
    name: "write",
    label: "Write",
    description:
      "Create a file, or replace all that it holds. Missing folders are made. To change a part of a file, use edit.",
    parameters: WriteArguments,
    execute: (_callId, { path, content }, signal) =>
      onPath(path, cwd, (file) =>
        withPathLock(file, async () => {
          // Making the parents would bring a project that was moved or removed back as a folder with one file.
          if (operations === localOperations && !(await exists(cwd)))
            throw new Error("The working folder no longer exists.");
          const changed = await beforeChange?.(file);
          throwIfAborted(signal);
          await operations.mkdir(dirname(file));
          await operations.writeFile(file, content);
          await changed?.();
          return textResult(`Wrote ${Buffer.byteLength(content)} bytes to ${path}.`);
        }),
      ),
  });
}
