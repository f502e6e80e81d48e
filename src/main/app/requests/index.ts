// The request table: one file of handlers for each family.
import type { RequestHandlers } from "../../frame/requests";
import type { Services } from "../wiring";
import { agentSettingsHandlers } from "./agent-settings";
import { filesHandlers } from "./files";
import { desktopSettingsHandlers, frameHandlers } from "./frame";
import { gitHandlers } from "./git";
import { modelHandlers } from "./models";
import { panelHandlers } from "./panel";
import { sessionHandlers } from "./session";
import { sessionListHandlers } from "./session-list";
import { terminalHandlers } from "./terminal";
import { trustHandlers } from "./trust";
import { workspaceHandlers } from "./workspaces";
import { worktreeHandlers } from "./worktrees";

export function requestTable(services: Services): RequestHandlers {
  return {
    ...frameHandlers(services),
    ...desktopSettingsHandlers(services),
    ...workspaceHandlers(services),
    ...sessionListHandlers(services),
    ...sessionHandlers(services),
    ...panelHandlers(services),
    ...gitHandlers(services),
    ...worktreeHandlers(services),
    ...filesHandlers(services),
    ...terminalHandlers(services),
    ...modelHandlers(services),
    ...trustHandlers(services),
    ...agentSettingsHandlers(services),
  };
}
