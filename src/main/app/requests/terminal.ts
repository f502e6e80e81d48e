// The requests by which windows reach a session's terminal tabs.
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";

/**
 * Connects the terminal views in windows with the terminals of a session's panel. Opening a shell
 * returns a tab id, which later requests send back to name their terminal.
 */
export function terminalHandlers(services: Services) {
  const { host } = services.sessions;
  // The panel is looked up anew on each request. Writing and resizing also pass the page's id, so
  // the panel can tell which page they come from.
  const panel = (sessionId: string) => host.session(sessionId).panel;

  return {
    "terminal.shells": ({ sessionId }) => panel(sessionId).terminals.choices(),
    "terminal.open": ({ sessionId, shell }) => ({ tabId: panel(sessionId).openTerminal(shell) }),
    "terminal.signInGh": ({ sessionId }) => panel(sessionId).signInGh(),
    "terminal.write": ({ sessionId, tabId, data }, { page }) => panel(sessionId).writeToTerminal(tabId, data, page.id),
    "terminal.resize": ({ sessionId, tabId, cols, rows }, { page }) =>
      panel(sessionId).fitTerminal(tabId, cols, rows, page.id),
    "terminal.clear": ({ sessionId, tabId }) => panel(sessionId).terminals.clear(tabId),
    "terminal.runsProgram": ({ sessionId, tabId }) => panel(sessionId).terminals.runsProgram(tabId),
    "terminal.showCommand": ({ sessionId, source }) => panel(sessionId).showCommand(source),
  } satisfies RequestHandlers;
}
