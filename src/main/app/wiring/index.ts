// The one place where services meet: every link between two of them is a callback written in this folder.

import { FileIndex } from "../../files/file-index";
import { GitService, localGitFiles } from "../../git/git-service";
import { runToolThrough } from "../../git/tool-runner";
import { ModelCatalog } from "../../models/model-catalog";
import { ModelSettings } from "../../models/model-settings";
import { CliSettings } from "../../settings/cli-settings";
import { Permissions } from "../../settings/permission-settings";
import { ProjectTrust } from "../../settings/project-trust";
import type { Frame } from "../frame";
import type { StartOptions } from "../system";
import { wireBrowser } from "./browser";
import { wireDesign, wireDesignTools } from "./design";
import { wireDesktop } from "./desktop";
import { wireEditor } from "./editor";
import { wireExtensions } from "./extensions";
import { wireModels } from "./models";
import { wirePlaces } from "./places";
import { wireRecovery } from "./recovery";
import { wireRemote } from "./remote";
import { wireSessions } from "./sessions";
import { wireSettings } from "./settings";
import { wireSupport } from "./support";

/** What the request handlers reach. */
export type Services = Awaited<ReturnType<typeof wire>>;

/**
 * Builds every service. Each line uses only what stands above it: what a session is made with comes before `sessions`,
 * and what follows the sessions comes after and listens to `sessions.events`.
 */
export async function wire(frame: Frame, { registerProviders }: StartOptions) {
  const { agentDir } = frame;
  const trust = new ProjectTrust(agentDir);
  const permissions = new Permissions(agentDir);
  const cliSettings = new CliSettings(agentDir);
  const modelSettings = new ModelSettings(agentDir);
  const catalog = await ModelCatalog.create({ agentDir, settings: modelSettings, registerProviders });
  const runTool = runToolThrough(() => modelSettings.requestSettings().proxy);
  const git = new GitService(runTool, localGitFiles, (folder) => trust.gitPrograms(folder));
  const fileIndex = new FileIndex();
  const browser = wireBrowser(frame);
  const designTools = wireDesignTools(frame);
  const remote = wireRemote(frame, fileIndex);
  const settings = wireSettings(frame, cliSettings);

  const sessions = wireSessions(frame, {
    ...designTools.hostOptions,
    git,
    fileIndex,
    createBrowser: browser.createBrowser,
    remote: remote.target,
    remoteFolders: remote.folders,
    trusted: (folder) => trust.trusted(folder),
    vouchedFor: (folder) => trust.vouchedFor(folder),
    registerProviders,
  });

  const design = wireDesign(frame, sessions, designTools);
  const desktop = wireDesktop(frame, sessions, () => remote.servers.dispose());
  const recovery = wireRecovery(frame, sessions);
  const places = wirePlaces(frame, { sessions, git, trust });
  const models = wireModels(frame, { sessions, catalog, modelSettings });
  const extensions = wireExtensions(frame, { sessions, trust });
  const editor = wireEditor(frame, { places, cliSettings });
  const support = wireSupport(frame, { sessions, catalog, modelSettings });

  return {
    browser,
    catalog,
    cliSettings,
    design,
    desktop,
    editor,
    extensions,
    fileIndex,
    git,
    models,
    modelSettings,
    permissions,
    places,
    recovery,
    remote,
    runTool,
    sessions,
    settings,
    support,
    trust,
    // Last, so that a key above that the frame has too does not compile.
    ...frame,
  };
}
