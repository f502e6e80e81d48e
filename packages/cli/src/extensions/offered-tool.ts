// A tool that a session has only while its settings or its model allow it.
import type { ExtensionAPI } from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import type { ToolDefinition } from "../api/tool-definition";

/** Decides anew before each run, so that the tools stay the same within one. */
export function offerWhile(api: ExtensionAPI, tool: ToolDefinition, applies: (ctx: ExtensionContext) => boolean): void {
  const decide = (_event: unknown, ctx: ExtensionContext) =>
    applies(ctx) ? api.registerTool(tool) : api.unregisterTool(tool.name);
  api.on("session_start", decide);
  api.on("before_agent_start", decide);
}
