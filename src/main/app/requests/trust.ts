// The requests about which folders are trusted.
import { existsSync } from "node:fs";
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

export function trustHandlers(services: Services) {
  const { store, trust } = services;
  const { remoteAt, requireLocation, projectOf } = services.places;
  const { host } = services.sessions;
  return {
    "workspace.untrusted": () =>
      store.state.workspaces
        .filter(({ remote, folder }) => !remote && existsSync(folder) && !trust.trusted(folder))
        .map(({ id }) => id),
    "trust.check": ({ folder }) => (remoteAt(folder) ? null : trust.prompt(folder)),
    "trust.decide": ({ folder, choice }) => trust.decide(folder, choice),
    "trust.overview": ({ folder }) => trust.overview(projectOf(folder)?.folder ?? null),
    "trust.save": ({ folder, trusted }) => {
      // A saved decision can be changed also when its folder is no longer a workspace.
      if (!trust.overview(null).decisions.some(({ path }) => path === folder)) requireLocation(folder);
      trust.save(folder, trusted);
      return host.reloadSettings();
    },
    "trust.setDefault": ({ value }) => trust.setDefault(value).then(() => host.reloadSettings()),
  } satisfies RequestHandlers;
}
