// The one place where services meet: every link between two of them is a callback written in this folder.

import { FileIndex } from "../../files/file-index";
import { GitService, localGitFiles } from "../../git/git-service";
import { runTool } from "../../git/tool-runner";
import { ModelCatalog } from "../../models/model-catalog";
import { ModelSettings } from "../../models/model-settings";
import { CliSettings } from "../../settings/cli-settings";
import { Permissions } from "../../settings/permission-settings";
import { ProjectTrust } from "../../settings/project-trust";
import type { Frame } from "../frame";
import type { StartOptions } from "../system";
import { wireDesktop } from "./desktop";
import { wireEditor } from "./editor";
import { wireModels } from "./models";
import { wirePlaces } from "./places";
import { wireRecovery } from "./recovery";
import { wireSessions } from "./sessions";
import { wireSettings } from "./settings";

/** What the request handlers reach. */
export type Services = Awaited<ReturnType<typeof wire>>;

export async function wire(frame: Frame, { registerProviders }: StartOptions) {
  const { agentDir } = frame;
  const trust = new ProjectTrust(agentDir);
  const cliSettings = new CliSettings(agentDir);
  const modelSettings = new ModelSettings(agentDir);
  const catalog = await ModelCatalog.create({ agentDir, settings: modelSettings, registerProviders });
  const agent = { trust, cliSettings, modelSettings, catalog, permissions: new Permissions(agentDir) };
  const git = new GitService(runTool, localGitFiles, (folder) => trust.vouchedFor(folder));
  const engines = { fileIndex: new FileIndex(), runTool, git };
  const sessions = wireSessions(frame, {
    ...engines,
    trusted: (folder) => trust.trusted(folder),
    registerProviders,
    onChange() {
      desktop.refreshTray();
      noteRuns();
    },
    // Should the process end first, it comes back in the session's message box.
    onUnsent: (sessionId, place, text) => recovery.unfinished.keep(place, { kind: "text", sessionId, text }),
    notify: (sessionId, titleKey) => desktop.notify(sessionId, titleKey),
  });
  const desktop: ReturnType<typeof wireDesktop> = wireDesktop(frame, sessions.host);
  const { recovery, noteRuns }: ReturnType<typeof wireRecovery> = wireRecovery(frame, sessions);
  const places = wirePlaces(frame, { ...engines, ...sessions, trust });
  return {
    ...frame,
    ...agent,
    ...engines,
    ...sessions,
    ...desktop,
    ...places,
    recovery,
    ...wireModels(frame, { ...agent, ...sessions }),
    ...wireEditor(frame, { ...places, cliSettings }),
    ...wireSettings(frame, cliSettings),
  };
}
