// The requests of the first-run setup and of the About and Report pages.
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { readTextFile, samePath } from "@tolvan-ai/base";
import { getPackageDir, isOffline, VERSION } from "@tolvan-ai/cli";
import type { FolderChoice } from "../../../shared/onboarding";
import { type AboutInfo, parseChangelog } from "../../../shared/support";
import { nameOfFolder } from "../../../shared/workspace-look";
import type { RequestHandlers } from "../../frame/requests";
import { readWorkspaceGit } from "../../git/git";
import { isDefaultFolder } from "../../projects/workspaces";
import { recentFolders } from "../../support/onboarding";
import { checkTools } from "../../support/tool-check";
import type { Services } from "../wiring";

/**
 * Supplies the first-run setup with folders and tool checks, the About page with its facts, and
 * passes update and report requests to their services. The helpers below read the CLI settings on
 * every call, so a changed sessions folder or shell takes effect with the next request. The
 * sessions folder found that way is used in three places: to open it, to look for recent folders,
 * and to show it in the About data.
 */
const RECENT_FOLDERS = 5;
/**
 * Passed to the changelog parser as its limit on releases.
 */
const RELEASES_SHOWN = 6;

export function supportHandlers(services: Services) {
  const { system, agentDir } = services;
  const { onboarding, reports, updater } = services.support;
  return {
    "onboarding.folders": () => folderChoices(services),
    "onboarding.tools": () => tools(services),
    "onboarding.finish": () => onboarding.finish(),

    "about.info": () => aboutInfo(services),
    "about.openFolder": async ({ folder }) => {
      // Any value other than `agent` means the sessions folder.
      const path = folder === "agent" ? agentDir : await sessionsDir(services);
      // Before the first session neither need exist.
      await mkdir(path, { recursive: true, mode: 0o700 });
      await system.openPath(path);
    },

    "update.check": () => void updater.check(),
    "update.install": () => updater.install(services.desktop.mayQuit),

    "report.info": () => reports.info(),
    "report.summarize": ({ sessionId, description }) => reports.summarize(sessionId, description),
    "report.build": (draft) => reports.build(draft),
    "report.save": ({ reportId }, window) => reports.save(reportId, (name) => system.dialogs.saveFile(window, name)),
    "report.send": ({ reportId }) => reports.send(reportId),
  } satisfies RequestHandlers;
}

/**
 * The configured folder wins. Only when the setting is null or undefined does it fall back to
 * `sessions` inside the agent folder.
 */
async function sessionsDir({ cliSettings, agentDir }: Services): Promise<string> {
  return (await cliSettings.read(null)).settings.sessionDir.value ?? join(agentDir, "sessions");
}

async function tools({ cliSettings }: Services) {
  // A null shell path becomes undefined, so `checkTools` sees an unset setting as an argument that
  // was left out.
  return checkTools((await cliSettings.read(null)).settings.shellPath.value ?? undefined);
}

/** The projects, then the folders of recent sessions that could become one. */
async function folderChoices(services: Services): Promise<FolderChoice[]> {
  // Only projects the user can pick here are kept: not the default workspace, not remote, not
  // archived, and with a folder that is not missing.
  const projects = services.sessions.directory
    .snapshot()
    .workspaces.filter(
      ({ isDefault, remote, archivedAt, missing }) => !isDefault && !remote && archivedAt === null && !missing,
    )
    .map(({ id, folder, name }) => ({ folder, name, workspaceId: id }));
  // The limit applies before the filters, so fewer may remain: of 5 recent folders, 1 default
  // folder and 2 that are already projects leave 2. `samePath` does the comparison, as the same
  // folder may be written in different ways.
  const others = (await recentFolders(await sessionsDir(services), RECENT_FOLDERS))
    .filter((folder) => !isDefaultFolder(services.store, folder))
    .filter((folder) => !projects.some((project) => samePath(project.folder, folder)))
    .map((folder) => ({ folder, name: nameOfFolder(folder), workspaceId: null }));
  // The branches are read in parallel, yet the order stays: projects first, then the others. If
  // one read rejects, the whole list does.
  return Promise.all(
    [...projects, ...others].map(async (choice) => ({
      ...choice,
      branch: (await readWorkspaceGit(choice.folder)).branch,
    })),
  );
}

/**
 * Collects the parts one after another. If any of them cannot be read, the request fails as a
 * whole instead of returning partial data.
 */
async function aboutInfo(services: Services): Promise<AboutInfo> {
  const { shell, agentDir, permissions } = services;
  // `updates` and `gateway` are taken out so that `links`, which is sent to the page, does not
  // contain them.
  const { updates, gateway: _, ...links } = services.maker;
  // There may be no updates at all, or no feed for this platform. In both cases `feed` is
  // undefined and the page gets a null host.
  const feed = updates?.feeds[shell.facts.platform];
  return {
    version: shell.facts.version,
    agentVersion: VERSION,
    agentDir,
    sessionsDir: await sessionsDir(services),
    tools: await tools(services),
    sandbox: (await permissions.read(null)).sandbox,
    releases: parseChangelog(await readTextFile(join(getPackageDir(), "CHANGELOG.md")), RELEASES_SHOWN),
    offline: isOffline(),
    links,
    feedHost: feed ? new URL(feed).host : null,
  };
}
