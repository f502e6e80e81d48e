// The approval mode that new sessions start in, the auto-approve rules and the sandbox.
import { CLASSIFIER_TIMEOUT_MS, type Settings } from "@tolvan-ai/cli";
import type { ApprovalMode } from "../../shared/decisions";
import type { AutoModeView, PermissionsView, ProjectRef } from "../../shared/settings";
import {
  projectSettings,
  projectSettingsFile,
  SettingsQueue,
  settingsFor,
  userSettings,
  userSettingsFile,
} from "./agent-settings";

export class Permissions {
  private readonly user: SettingsQueue;

  constructor(private readonly agentDir: string) {
    this.user = new SettingsQueue(userSettings(agentDir));
  }

  async read(project: ProjectRef | null): Promise<PermissionsView> {
    const { agentDir, user } = this;
    await user.reload();
    return {
      approvalMode: user.manager.getApprovalMode(),
      startsIn: settingsFor(project, agentDir).getApprovalMode(),
      project: project && {
        folder: project.folder,
        file: projectSettingsFile(project.folder),
        trusted: project.trusted,
        approvalMode: projectSettings(project.folder, agentDir).getScopeSettings("project").approvalMode ?? null,
      },
      autoMode: autoModeOf(user.manager.getScopeSettings("global")),
      sandbox: user.manager.getSandboxSettings(),
      file: userSettingsFile(agentDir),
    };
  }

  /** The caller has checked that the project is trusted. */
  setApprovalMode(mode: ApprovalMode, project: string | null): Promise<void> {
    const settings = project === null ? this.user : new SettingsQueue(projectSettings(project, this.agentDir));
    return settings.change((manager) => manager.setApprovalMode(mode, project === null ? "global" : "project"));
  }
}

function autoModeOf({ permissions }: Settings): AutoModeView {
  const { hints = {}, environment = [], classifyAllShell = false, classifier } = permissions?.autoMode ?? {};
  const { allow = [], softDeny = [], deny = [], hardDeny = [] } = hints;
  return {
    allow,
    softDeny: [...softDeny, ...deny],
    hardDeny,
    environment,
    classifyAllShell,
    timeoutMs: classifier?.timeouts?.stage1Ms ?? CLASSIFIER_TIMEOUT_MS,
  };
}
