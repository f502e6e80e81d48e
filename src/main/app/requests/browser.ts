// The requests of the Browser pane: a session's tabs and dev servers, and what the browser has stored.
import { browsingData, clearBrowsingData } from "../../browser/browser-session";
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

/**
 * Passes the pane's requests to the browser of the session they name. That browser is looked up at
 * each request and never kept, so a handler holds on to no closed session. The dev servers hang on
 * the same browser object, while stored browsing data belongs to one profile and is read or
 * cleared without a session.
 */
export function browserHandlers(services: Services) {
  const { host } = services.sessions;
  const { profile } = services.browser;
  const browser = (sessionId: string) => host.session(sessionId).panel.requireBrowser();

  // A new tab is asked of the panel itself, not through `requireBrowser`, which the requests about
  // an existing tab go through.
  return {
    "browser.place": ({ sessionId, bounds }, window) => {
      // A pane goes on measuring until it has heard that its session is closed.
      if (host.isOpen(sessionId)) browser(sessionId).place(window, bounds);
    },
    "browser.newTab": ({ sessionId }) => ({ tabId: host.session(sessionId).panel.newBrowserTab() }),
    "browser.select": ({ sessionId, tabId }) => browser(sessionId).select(tabId),
    "browser.navigate": ({ sessionId, tabId, address }) => browser(sessionId).navigate(tabId, address),
    "browser.go": ({ sessionId, tabId, action }) => browser(sessionId).go(tabId, action),
    "browser.openOutside": ({ sessionId, tabId }) => browser(sessionId).openOutside(tabId),
    "browser.inspect": ({ sessionId, tabId }) => browser(sessionId).inspect(tabId),
    "browser.takeOver": ({ sessionId, tabId }) => browser(sessionId).takeOver(tabId),
    "browser.handBack": ({ sessionId, tabId }) => browser(sessionId).handBack(tabId),

    "browser.servers": ({ sessionId }) => browser(sessionId).devServers.reload(),
    "browser.startServer": async ({ sessionId, name, command }) => {
      // The block drops what `start` gives, so the page learns only that it finished or failed;
      // stopping a server hands its result on.
      await browser(sessionId).devServers.start(name, "user", command);
    },
    "browser.stopServer": ({ sessionId, name }) => browser(sessionId).devServers.stop(name),
    "browser.openServer": ({ sessionId, name }) => browser(sessionId).openServer(name),
    "browser.serverOutput": ({ sessionId, name }) => browser(sessionId).serverOutput(name),

    "browser.data": () => browsingData(profile),
    "browser.clearData": () => clearBrowsingData(profile),
  } satisfies RequestHandlers;
}
