// The extensions that every session has unless the user switches them off, in the order in which they load.
import type { NamedExtension } from "../api/extension-api";
import { agentsExtension } from "./agents";
import { approvalExtension } from "./approval";
import { codemodeExtension } from "./codemode";
import { cronExtension } from "./cron";
import { goalsExtension } from "./goals";
import { hooksExtension } from "./hooks";
import { LLAMA_EXTENSION, llamaExtension } from "./llama";
import { lspExtension } from "./lsp";
import { createMcpExtension } from "./mcp";
import { memoryExtension } from "./memory";
import { questionsExtension } from "./questions";
import { skillsExtension } from "./skills";
import { todoExtension } from "./todo";
import { toolSearchExtension } from "./tool-search";
import { webFetchExtension } from "./web-fetch";
import { webSearchExtension } from "./web-search";
import { worktreeExtension } from "./worktree";

export { AGENT_ENDED_ENTRY, AGENT_NOTIFICATION, DEFAULT_AGENT_TYPE, readAgentFiles, reportedAnswer } from "./agents";
export { EXIT_PLAN_MODE_TOOL_NAME } from "./approval";
export { hasLoops, loopDays, loopsAreOff } from "./cron";
export { goalBudgets, goalOf } from "./goals";
export { lookForLlamaServer } from "./llama";
export { ASK_USER_QUESTION_TOOL_NAME } from "./questions";
export { readBody } from "./read-body";

/**
 * The position in this array is the load order, so a new entry belongs where the extensions that
 * must load before it already stand. Each name is also what the user's settings refer to:
 * "-builtin:llama.cpp" switches the last entry off, so a renamed entry no longer answers to
 * settings written for the old name. The llama.cpp entry takes its name from a constant because
 * lookForLlamaServer looks up the same name to learn whether it may ask for a server at all. The
 * mcp factory is made by a call, which runs once when this module is loaded; the other entries are
 * the factories themselves.
 */
export const builtInExtensions: readonly NamedExtension[] = [
  { name: "approval", builtin: true, factory: approvalExtension },
  { name: "questions", builtin: true, factory: questionsExtension },
  { name: "todo", builtin: true, factory: todoExtension },
  { name: "agents", builtin: true, factory: agentsExtension },
  { name: "skills", builtin: true, factory: skillsExtension },
  { name: "mcp", builtin: true, factory: createMcpExtension() },
  { name: "goals", builtin: true, factory: goalsExtension },
  { name: "cron", builtin: true, factory: cronExtension },
  { name: "hooks", builtin: true, factory: hooksExtension },
  { name: "web-fetch", builtin: true, factory: webFetchExtension },
  { name: "tool-search", builtin: true, factory: toolSearchExtension },
  { name: "codemode", builtin: true, factory: codemodeExtension },
  { name: "memory", builtin: true, factory: memoryExtension },
  { name: "web-search", builtin: true, factory: webSearchExtension },
  { name: "worktree", builtin: true, factory: worktreeExtension },
  { name: "lsp", builtin: true, factory: lspExtension },
  { name: LLAMA_EXTENSION, builtin: true, factory: llamaExtension },
];
export { HOOK_EVENTS, type HookEvent, type HookRow, parseHooks } from "./hooks";
export {
  createMcpExtension,
  isMcpOverride,
  type McpServer,
  type McpServerSpec,
  mcpNamespace,
  projectMcpFile,
  readMcpServers,
} from "./mcp";
