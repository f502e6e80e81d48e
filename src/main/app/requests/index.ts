// The request table: one file of handlers for each family.
import type { RequestHandlers } from "../../requests";
import type { Services } from "../wiring";
import { desktopSettingsHandlers, frameHandlers } from "./frame";
import { panelHandlers } from "./panel";
import { sessionHandlers } from "./session";
import { sessionListHandlers } from "./session-list";
import { workspaceHandlers } from "./workspaces";

export function requestTable(services: Services): RequestHandlers {
  return {
    ...frameHandlers(services),
    ...desktopSettingsHandlers(services),
    ...workspaceHandlers(services),
    ...sessionListHandlers(services),
    ...sessionHandlers(services),
    ...panelHandlers(services),
  };
}
