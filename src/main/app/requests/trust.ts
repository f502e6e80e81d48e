// The requests about which folders are trusted.
import { existsSync } from "node:fs";
import type { RequestHandlers } from "../../frame/requests";
import { programsOfRepository } from "../../settings/project-trust";
import type { Services } from "../wiring";

/**
 * Reports and changes which folders are trusted. Checks and overviews combine what `trust` knows
 * with the programs that the folder's repository names. After a decision or the default is saved
 * here, the host reloads its settings.
 */
export function trustHandlers(services: Services) {
  const { store, trust } = services;
  const { remoteAt, requireLocation, projectOf } = services.places;
  const { host } = services.sessions;
  return {
    "workspace.untrusted": () =>
      store.state.workspaces
        .filter(({ remote, folder }) => !remote && existsSync(folder) && !trust.trusted(folder))
        .map(({ id }) => id),
    "trust.check": async ({ folder }) => {
      // Remote folders get no prompt, and the answer is then null.
      const prompt = remoteAt(folder) ? null : trust.prompt(folder);
      return prompt && { ...prompt, resources: [...prompt.resources, ...(await programsOfRepository(folder))] };
    },
    "trust.decide": ({ folder, choice }) => trust.decide(folder, choice),
    "trust.overview": async ({ folder }) => {
      // A folder outside any project gives null: the overview is then made without a project, and
      // the list of git programs is empty.
      const project = projectOf(folder)?.folder ?? null;
      return { ...trust.overview(project), gitPrograms: project ? await programsOfRepository(project) : [] };
    },
    "trust.save": ({ folder, trusted }) => {
      // A saved decision can be changed also when its folder is no longer a workspace.
      if (!trust.overview(null).decisions.some(({ path }) => path === folder)) requireLocation(folder);
      trust.save(folder, trusted);
      // The reload must follow the save, or the host would still read the old decision.
      return host.reloadSettings();
    },
    "trust.setDefault": ({ value }) => trust.setDefault(value).then(() => host.reloadSettings()),
  } satisfies RequestHandlers;
}
