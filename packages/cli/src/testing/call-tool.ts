// Calls a tool without a session around it.
import { textOf } from "../api/messages";
import type { ToolResult } from "../api/records";
import type { ToolContext, ToolDefinition } from "../api/tool-definition";
import { SessionManager } from "../session-manager";
import { type Settings, SettingsManager } from "../settings";

interface CallOptions {
  readonly signal?: AbortSignal;
  readonly settings?: Settings;
  readonly onUpdate?: (text: string) => void;
}

/**
 * Runs the tool's execute directly. The arguments are not checked against its schema here, and a
 * failure in execute rejects the returned promise.
 */
export async function callTool(
  tool: ToolDefinition,
  args: Record<string, unknown>,
  { signal = new AbortController().signal, settings = {}, onUpdate }: CallOptions = {},
): Promise<ToolResult & { text: string }> {
  // Settings and session live in memory, and the project counts as not trusted.
  const ctx: ToolContext = {
    cwd: "/",
    agentDir: "/",
    sessionManager: SessionManager.inMemory("/"),
    settingsManager: SettingsManager.inMemory(settings, { projectTrusted: false }),
    model: undefined,
    thinkingLevel: "low",
    approvalMode: "default",
    signal,
    isIdle: () => false,
    // A getter, so that only a tool that reads it fails. Spreading this context would read it too,
    // and throw.
    get modelRuntime(): never {
      throw new Error("A tool that needs models is tested in a session.");
    },
    get ui(): never {
      throw new Error("A tool that needs the user is tested in a session.");
    },
  };
  // Partial results reach the caller as text only; without onUpdate they are dropped.
  const result = await tool.execute("call", args, signal, (partial) => onUpdate?.(textOf(partial.content)), ctx);
  return { ...result, text: textOf(result.content) };
}
