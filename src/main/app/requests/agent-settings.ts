// The requests about the settings shared with the agent.
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { projectMcpFile } from "@tolvan-ai/cli";
import type { RequestParams } from "../../../shared/ipc";
import { editorLaunch, startEditor } from "../../files/editor";
import type { RequestHandlers } from "../../frame/requests";
import { projectSettingsFile, userSettingsFile } from "../../settings/agent-settings";
import type { Services } from "../wiring";

export function agentSettingsHandlers(services: Services) {
  const { t, trust, cliSettings, permissions } = services;
  const { projectOf, requireLocation } = services.places;
  const { host } = services.sessions;
  return {
    "settings.shared": ({ folder }) => cliSettings.read(projectOf(folder)),
    "settings.setShared": async ({ change }) => {
      await cliSettings.change(change);
      await services.models.settingsChanged();
      if (change.key === "outputPad") services.settings.publish();
    },
    "settings.openFile": async ({ folder, file }) => {
      const path = settingsFilePath(services, folder, file);
      const project = projectOf(folder)?.folder ?? null;
      const launch = editorLaunch(services.editor.command(project), path, null);
      if (launch.kind === "terminal") throw new Error(t("settings.terminalEditor", { editor: launch.name }));
      // On a fresh machine the file's folder is yet to be made, and an editor could not save there.
      await mkdir(dirname(path), { recursive: true });
      await startEditor(launch, project ?? dirname(path));
    },
    "settings.permissions": ({ folder }) => permissions.read(projectOf(folder)),
    "settings.setApprovalMode": async ({ mode, folder }) => {
      if (folder !== null) {
        requireLocation(folder);
        await trust.keepThroughWrite(folder);
      }
      await permissions.setApprovalMode(mode, folder);
      await host.reloadSettings();
    },
  } satisfies RequestHandlers;
}

/** The page names a file by its kind; the path is always found here. */
function settingsFilePath(
  { agentDir, places: { projectOf, requireLocation } }: Services,
  folder: string | null,
  file: RequestParams<"settings.openFile">["file"],
): string {
  // A path counts only when a page has listed it, and no page lists such files.
  if ("path" in file) throw new Error(`${file.path} is not a ${file.kind} listed here.`);
  if (file.kind === "user-settings") return userSettingsFile(agentDir);
  if (file.kind === "mcp-log") return join(agentDir, "mcp.log");
  if (file.kind === "mcp") {
    if (file.scope === "global") return join(agentDir, "mcp.json");
    const project = projectOf(folder);
    if (!project?.trusted) throw new Error("The project's mcp.json loads only in a trusted project.");
    return projectMcpFile(project.folder);
  }
  if (folder === null) throw new Error("This file belongs to a project; open a session or workspace first.");
  requireLocation(folder);
  return file.kind === "lsp" ? join(folder, ".lsp.json") : projectSettingsFile(folder);
}
