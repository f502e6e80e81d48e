// The request table: one file of handlers for each family.
import { joinTables } from "../../../shared/join-tables";
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";
import { agentSettingsHandlers } from "./agent-settings";
import { browserHandlers } from "./browser";
import { designHandlers } from "./design";
import { extensionHandlers, mcpHandlers } from "./extensions";
import { editorHandlers, filesHandlers } from "./files";
import { desktopSettingsHandlers, frameHandlers } from "./frame";
import { gitHandlers, pullRequestHandlers } from "./git";
import { modelDefaultsHandlers, modelHandlers, providerHandlers } from "./models";
import { panelHandlers } from "./panel";
import { serverHandlers } from "./servers";
import { sessionHandlers } from "./session";
import { sessionListHandlers } from "./session-list";
import { supportHandlers } from "./support";
import { terminalHandlers } from "./terminal";
import { trustHandlers } from "./trust";
import { workspaceHandlers } from "./workspaces";
import { worktreeHandlers } from "./worktrees";

/**
 * Builds the single table that maps a request name to the function that answers it. An entry here
 * is a factory: given the shared services, it returns an object of handlers for its family, and
 * the results are merged into one flat table. A family that is not in this list adds nothing to
 * the table, even if its module exists. The `as const` keeps the list a fixed tuple, with the type
 * of each factory preserved.
 */
const FAMILIES = [
  agentSettingsHandlers,
  browserHandlers,
  designHandlers,
  desktopSettingsHandlers,
  editorHandlers,
  extensionHandlers,
  filesHandlers,
  frameHandlers,
  gitHandlers,
  mcpHandlers,
  modelDefaultsHandlers,
  modelHandlers,
  panelHandlers,
  providerHandlers,
  pullRequestHandlers,
  serverHandlers,
  sessionHandlers,
  sessionListHandlers,
  supportHandlers,
  terminalHandlers,
  trustHandlers,
  workspaceHandlers,
  worktreeHandlers,
] as const;

/** Joins the handlers of all families. Throws when two of them handle the same request. */
export function requestTable(services: Services): Required<RequestHandlers> {
  // Calling the factories here means that what a family keeps in its closure, such as the import
  // files picked per window, belongs to this one table. A second call would build handlers with
  // their own empty state.
  return joinTables(FAMILIES.map((family) => family(services)));
}
