// Packages and their resources, MCP servers and hooks.
import { Type } from "@sinclair/typebox";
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

const ResourceScope = { scope: oneOf(["user", "project"]), ...ProjectFolder };
const PackageRef = { source: text(1, 4096), ...ResourceScope };
const ResourceToggleSchema = Type.Object({
  kind: oneOf(["extensions", "skills", "prompts", "themes"]),
  path: FilePath,
  enabled: YesNo,
});

const McpScope = oneOf(["global", "project"]);
const McpServerName = matching("^[A-Za-z0-9_-]{1,64}$");
const McpServerRef = { ...ProjectFolder, name: McpServerName };
const NamedTexts = keyed(1, 200, text(0, 4096));
const McpServerSpecSchema = Type.Union([
  variant("stdio", { command: text(1, 4096), args: list(text(0, 4096), 100), env: NamedTexts }),
  variant("http", { url: text(1, 4096), headers: NamedTexts }),
]);

export const extensionRequests = {
  "extensions.read": request(ProjectFolder).answers<unknown>(),
  "extensions.plan": request(PackageRef).answers<unknown>(),
  "extensions.install": request(PackageRef),
  "extensions.update": request(PackageRef),
  "extensions.remove": request(PackageRef),
  "extensions.dismissTask": request({}),
  "extensions.checkUpdates": request(ProjectFolder).answers<unknown>(),
  "extensions.toggle": request({ change: ResourceToggleSchema, ...ResourceScope }),
  "extensions.choose": request({ ...PackageRef, choices: list(ResourceToggleSchema, 1000) }),
  "extensions.reloadSessions": request(ProjectFolder).answers<{ reloaded: number; busy: number }>(),

  "mcp.read": request({ ...ProjectFolder, sessionId: orNull(Id) }).answers<unknown>(),
  "mcp.save": request({ ...McpServerRef, scope: McpScope, spec: McpServerSpecSchema }),
  "mcp.remove": request({ ...McpServerRef, scope: McpScope }),
  "mcp.setEnabled": request({ ...McpServerRef, enabled: YesNo, where: oneOf(["server", "project"]) }),
  "mcp.setExposure": request({ ...McpServerRef, exposure: oneOf(["codemode", "deferred", "direct", "hidden"]) }),
  "mcp.log": request({ name: McpServerName }).answers<unknown>(),
  "mcp.command": request({ ...SessionId, name: McpServerName, action: oneOf(["login", "logout", "reconnect"]) }),

  "hooks.read": request(ProjectFolder).answers<unknown>(),
};
