// The requests about the settings shared with the agent.
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { UserError } from "@tolvan-ai/base";
import type { RequestParams } from "../../../shared/ipc";
import { unreachable } from "../../../shared/unreachable";
import { isInstructionFile, readInstructionFiles } from "../../extensions/instructions";
import { mcpFile, mcpLogFile } from "../../extensions/mcp-config";
import { readSubagentFiles } from "../../extensions/subagent-files";
import { editorLaunch, startEditor } from "../../files/editor";
import type { RequestHandlers } from "../../frame/requests";
import { projectSettingsFile, userSettingsFile } from "../../settings/agent-settings";
import type { Services } from "../wiring";

/**
 * Answers the settings pages through a table of handlers keyed by request name, each turning the
 * folder it was sent into a project and leaving the work to a service. A change is written first
 * and the models or sessions are told afterwards, since they would else read the old values.
 * Opening a file runs in three steps: `settingsFilePath` finds the path for the kind the page
 * named, the editor's command is made into a launch, and the launch is started.
 */
export function agentSettingsHandlers(services: Services) {
  const { trust, cliSettings, permissions } = services;
  const { projectOf, requireLocation } = services.places;
  const { host } = services.sessions;
  return {
    "settings.shared": ({ folder }) => cliSettings.read(projectOf(folder)),
    "settings.setShared": async ({ change }) => {
      await cliSettings.change(change);
      await services.models.settingsChanged();
      // Only these two keys concern the desktop's published settings as well: a change of
      // "mermaid" is sent to the windows, one of another key ends with the models.
      if (change.key === "outputPad" || change.key === "mermaid") services.settings.publish();
    },
    "settings.openFile": async ({ folder, file }) => {
      const path = await settingsFilePath(services, folder, file);
      const project = projectOf(folder)?.folder ?? null;
      const launch = editorLaunch(services.editor.command(project), path, null);
      // No session is named here, so there is no panel to hold a terminal tab. Refusing before
      // `mkdir` also leaves no empty folder behind.
      if (launch.kind === "terminal")
        throw new UserError({ key: "settings.terminalEditor", values: { editor: launch.name } });
      // On a fresh machine the file's folder is yet to be made, and an editor could not save there.
      await mkdir(dirname(path), { recursive: true });
      await startEditor(launch, project ?? dirname(path));
    },
    "settings.permissions": ({ folder }) => permissions.read(projectOf(folder)),
    "settings.setApprovalMode": async ({ mode, folder }) => {
      if (folder !== null) {
        requireLocation(folder);
        // Has to come before the write, as in the edit of an MCP file. A null folder has no
        // project whose trust is at stake.
        await trust.keepThroughWrite(folder);
      }
      await permissions.setApprovalMode(mode, folder);
      await host.reloadSettings();
    },
  } satisfies RequestHandlers;
}

type SettingsFile = RequestParams<"settings.openFile">["file"];

/** The page names a file by its kind. Its path is found here, or counts only when a page lists it. */
async function settingsFilePath(services: Services, folder: string | null, file: SettingsFile): Promise<string> {
  const { agentDir, extensions } = services;
  const { projectOf, requireLocation } = services.places;
  // A function, so that only the kinds that need a project fail without one: "user-settings" and
  // "mcp-log" open with a null folder.
  const inProject = () => {
    if (folder === null) throw new Error("This file belongs to a project; open a session or workspace first.");
    requireLocation(folder);
    return folder;
  };
  switch (file.kind) {
    case "user-settings":
      return userSettingsFile(agentDir);
    case "mcp-log":
      return mcpLogFile(agentDir);
    case "mcp":
      return mcpFile(agentDir, file.scope, projectOf(folder));
    case "project-settings":
      return projectSettingsFile(inProject());
    case "lsp":
      return join(inProject(), ".lsp.json");
    case "skill":
    case "prompt": {
      // The kind "skill" reads the list `skills`. It is read anew for each request, and the path
      // must equal a listed one exactly.
      const listed = (await extensions.read(projectOf(folder)))[`${file.kind}s`];
      if (listed.some(({ path }) => path === file.path)) return file.path;
      throw new Error(`${file.path} is not a ${file.kind} listed here.`);
    }
    case "instruction": {
      const project = inProject();
      const view = readInstructionFiles(project, agentDir, services.trust.trusted(project));
      if (isInstructionFile(view, file.path)) return file.path;
      throw new Error(`${file.path} is not an instruction file of ${project}.`);
    }
    case "subagent": {
      // The user's own definitions are listed without a project too.
      if (readSubagentFiles(agentDir, projectOf(folder)).files.some(({ path }) => path === file.path)) return file.path;
      // With a null folder `inProject()` throws first, so the user reads that a project is needed.
      throw new Error(`${file.path} is not a subagent definition of ${inProject()}.`);
    }
    default:
      return unreachable(file);
  }
}
