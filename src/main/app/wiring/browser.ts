// The browsing profile, and what each session's browser is made with. Nothing here starts the browser's engine.
import { BrowserService, type BrowserSessionContext } from "../../browser/browser-service";
import { BROWSER_PARTITION, setUpBrowserProfile } from "../../browser/browser-session";
import { allowedSites, allowSite } from "../../projects/workspaces";
import type { Frame } from "../frame";

/**
 * Sets up the one browsing profile and gives a factory that makes a browser service for each
 * session context. The services reach the shell, the store and the user's own browser only through
 * the callbacks passed here. Sites that are allowed are read and saved per workspace.
 */
export function wireBrowser({ shell, store, system }: Frame) {
  const profile = shell.profile(BROWSER_PARTITION);
  // A callback, so the downloads folder is looked up when it is asked for, not fixed at start.
  setUpBrowserProfile(profile, () => shell.folder("downloads"));

  function createBrowser(context: BrowserSessionContext): BrowserService {
    return new BrowserService(context, {
      partition: BROWSER_PARTITION,
      createView: (profile) => shell.createView({ profile }),
      openExternal: system.openIfWeb,
      allowedSites: (workspaceId) => allowedSites(store, workspaceId),
      allowSite: (workspaceId, site) => allowSite(store, workspaceId, site),
    });
  }

  return { profile, createBrowser };
}
