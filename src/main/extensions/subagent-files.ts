// The Markdown files that define subagents, also those that the agent tool leaves out.
import { join } from "node:path";
import { readAgentFiles } from "@tolvan-ai/cli";
import type { ResourceScope, SubagentFile, SubagentFilesView } from "../../shared/extensions";
import type { ProjectRef } from "../../shared/settings";

/**
 * The project's files come before the user's. For an untrusted project the folder is null and
 * nothing in it is read.
 */
export function readSubagentFiles(agentDir: string, project: ProjectRef | null): SubagentFilesView {
  const userFolder = join(agentDir, "agents");
  const projectFolder = project?.trusted ? join(project.folder, ".tolvan", "agents") : null;
  const projects = projectFolder === null ? [] : readFolder(projectFolder, "project");
  return { userFolder, projectFolder, files: [...projects, ...readFolder(userFolder, "user")] };
}

/**
 * A file without a description is still listed, marked as unreadable. The defaults turn absent
 * fields into null, so the view has no undefined ones.
 */
function readFolder(folder: string, level: ResourceScope): SubagentFile[] {
  return readAgentFiles(folder).map(({ path, name, description = null, tools = null, model = null }) => ({
    name,
    description,
    tools,
    model,
    level,
    path,
    unreadable: description === null,
  }));
}
