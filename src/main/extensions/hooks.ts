// The hooks of the user's and the project's settings files, with what is wrong in them.
import { parseHooks } from "@tolvan-ai/cli";
import type { HooksView } from "../../shared/extensions";
import type { ProjectRef } from "../../shared/settings";
import {
  projectSettings,
  projectSettingsFile,
  takeProblems,
  userSettings,
  userSettingsFile,
} from "../settings/agent-settings";

/** An untrusted project's hooks are listed too, for the user to judge; it has no say in whether hooks run. */
export function readHooks(agentDir: string, project: ProjectRef | null): HooksView {
  const manager = project ? projectSettings(project.folder, agentDir) : userSettings(agentDir);
  const users = manager.getGlobalSettings();
  const projects = project && manager.getProjectSettings();
  const problems = takeProblems(manager);
  const warnings: string[] = [];
  const deciding = (project?.trusted ? projects?.["disableAllHooks"] : null) ?? users["disableAllHooks"];
  return {
    hooks: [...parseHooks(projects?.["hooks"], "project", warnings), ...parseHooks(users["hooks"], "user", warnings)],
    disabled: deciding === true,
    userFile: userSettingsFile(agentDir),
    project: project && { folder: project.folder, file: projectSettingsFile(project.folder), trusted: project.trusted },
    warnings: [...problems, ...new Set(warnings)],
  };
}
