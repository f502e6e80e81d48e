// Packages and their resources, MCP servers and hooks.
import { Type } from "@sinclair/typebox";
import {
  type ExtensionsView,
  type HooksView,
  type InstallPlan,
  MCP_EXPOSURES,
  MCP_SERVER_NAME,
  type McpView,
  type PackageRef,
  RESOURCE_KINDS,
} from "../extensions";
import {
  FilePath,
  Id,
  keyed,
  list,
  matching,
  oneOf,
  orNull,
  ProjectFolder,
  request,
  SessionId,
  text,
  variant,
  YesNo,
} from "../schema";

/**
 * Spread into package requests and toggles alike, so the scope travels with the project's folder
 * even when it is "user".
 */
const ResourceScope = { scope: oneOf(["user", "project"]), ...ProjectFolder };
const Package = { source: text(1, 4096), ...ResourceScope };
const ResourceToggleSchema = Type.Object({
  kind: oneOf(RESOURCE_KINDS),
  path: FilePath,
  enabled: YesNo,
});

/**
 * Says "global" where ResourceScope says "user"; the two values cannot stand in for each other.
 */
const McpScope = oneOf(["global", "project"]);
const McpServerName = matching(MCP_SERVER_NAME);
const McpServerRef = { ...ProjectFolder, name: McpServerName };
/**
 * Serves both as a stdio server's environment and as an HTTP server's headers. A value may be
 * empty.
 */
const NamedTexts = keyed(1, 200, text(0, 4096));
/**
 * The `kind` decides which fields belong: "stdio" needs a command with up to 100 arguments, "http"
 * a URL. "mcp.save" carries the whole spec, not just the fields that changed.
 */
const McpServerSpecSchema = Type.Union([
  variant("stdio", { command: text(1, 4096), args: list(text(0, 4096), 100), env: NamedTexts }),
  variant("http", { url: text(1, 4096), headers: NamedTexts }),
]);

/**
 * "extensions.toggle" carries one change and no package source, while "extensions.choose" names
 * the package and sends up to 1,000 choices at once. "mcp.read" accepts a null session, but
 * "mcp.command" needs a real one for its login, logout or reconnect.
 */
export const extensionRequests = {
  "extensions.read": request(ProjectFolder).answers<ExtensionsView>(),
  "extensions.plan": request(Package).answers<InstallPlan>(),
  "extensions.install": request(Package),
  "extensions.update": request(Package),
  "extensions.remove": request(Package),
  "extensions.stopTask": request({}),
  "extensions.dismissTask": request({}),
  "extensions.checkUpdates": request(ProjectFolder).answers<PackageRef[]>(),
  "extensions.toggle": request({ change: ResourceToggleSchema, ...ResourceScope }),
  "extensions.choose": request({ ...Package, choices: list(ResourceToggleSchema, 1000) }),
  "extensions.reloadSessions": request(ProjectFolder).answers<{ reloaded: number; busy: number }>(),

  "mcp.read": request({ ...ProjectFolder, sessionId: orNull(Id) }).answers<McpView>(),
  "mcp.save": request({ ...McpServerRef, scope: McpScope, spec: McpServerSpecSchema }),
  "mcp.remove": request({ ...McpServerRef, scope: McpScope }),
  "mcp.setEnabled": request({ ...McpServerRef, enabled: YesNo, where: oneOf(["server", "project"]) }),
  "mcp.setExposure": request({ ...McpServerRef, exposure: oneOf(MCP_EXPOSURES) }),
  "mcp.log": request({ name: McpServerName }).answers<{ file: string; lines: string[] }>(),
  "mcp.command": request({ ...SessionId, name: McpServerName, action: oneOf(["login", "logout", "reconnect"]) }),

  "hooks.read": request(ProjectFolder).answers<HooksView>(),
};
