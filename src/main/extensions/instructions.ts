// The files that are added to every prompt in a folder, in the order in which the prompt gets them.
import { dirname } from "node:path";
import { samePath } from "@tolvan-ai/base";
import { loadProjectContextFiles, loadSystemPromptFile } from "@tolvan-ai/cli";
import type { InstructionFile, InstructionFilesView } from "../../shared/extensions";

/**
 * The order counts: it sets the order of the prompt files in the view and that of the missing
 * kinds.
 */
const PROMPT_FILES = [
  { kind: "system", name: "SYSTEM.md" },
  { kind: "append", name: "APPEND_SYSTEM.md" },
] as const;

/**
 * Trust bears only on the two prompt files here; the context files are loaded without regard to
 * it.
 */
export function readInstructionFiles(folder: string, agentDir: string, trusted: boolean): InstructionFilesView {
  const place = { cwd: folder, agentDir };
  const isUsers = (path: string) => samePath(dirname(path), agentDir);
  // The user's folder is tested first, so a file there has the level "user" even when `folder` is
  // that same folder.
  const context = loadProjectContextFiles(place).map((file): InstructionFile => {
    const level = samePath(dirname(file.path), folder) ? "folder" : "parent";
    return { kind: "context", level: isUsers(file.path) ? "user" : level, ...file };
  });
  const prompts = PROMPT_FILES.flatMap(({ kind, name }): InstructionFile[] => {
    const file = loadSystemPromptFile(name, place, trusted);
    return file ? [{ kind, level: isUsers(file.path) ? "user" : "project", ...file }] : [];
  });
  // A kind is missing when its file was not loaded at either level.
  const missing = PROMPT_FILES.map(({ kind }) => kind).filter((kind) => !prompts.some((file) => file.kind === kind));
  return { folder, files: [...context, ...prompts], missing };
}

/**
 * Paths are compared as exact strings, so the caller has to pass one as the view spells it.
 */
export function isInstructionFile({ files }: InstructionFilesView, path: string): boolean {
  return files.some((file) => file.path === path);
}
