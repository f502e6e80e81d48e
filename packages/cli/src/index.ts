export * from "./api/decisions";
export type * from "./api/events";
export type * from "./api/extension-api";
export * from "./api/messages";
export type * from "./api/records";
export { currentTheme, initTheme, type Theme } from "./api/theme";
export * from "./api/tool-definition";
export * from "./api/ui-context";
export { getAgentDir, getPackageDir, getPowerShellConfig, getShellConfig, recordCrash, VERSION } from "./environment";
export {
  findTrustRequiringProjectResources,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  ProjectTrustStore,
  type TrustOption,
} from "./environment/trust";
export { ASK_USER_QUESTION_TOOL_NAME, builtInExtensions, EXIT_PLAN_MODE_TOOL_NAME } from "./extensions";
export { HOOK_EVENTS, type HookEvent, type HookRow, parseHooks } from "./extensions/hooks";
export {
  createMcpExtension,
  type McpServer,
  type McpServerSpec,
  projectMcpFile,
  readMcpServers,
} from "./extensions/mcp";
export {
  type ConfiguredPackage,
  DefaultPackageManager,
  type ResolvedResource,
  type ResolvedResources,
} from "./packages";
export { changeAlone } from "./paths";
export {
  type ContextFile,
  DefaultResourceLoader,
  loadProjectContextFiles,
  loadSkills,
  type PromptTemplate,
  parseFrontmatter,
  parseSkillBlock,
  type ResourceLoader,
  type ResourceLoaderOptions,
  type Skill,
} from "./resources";
export {
  type AgentSession,
  type AgentSessionRuntime,
  type AgentSessionServices,
  type ContextUsage,
  createAgentSession,
  createAgentSessionFromServices,
  createAgentSessionRuntime,
  createAgentSessionServices,
  type SessionFactory,
  type ToolInfo,
} from "./session";
export {
  CURRENT_SESSION_VERSION,
  damagedSessionFiles,
  type EntryContent,
  type EntryOf,
  type SessionEntry,
  type SessionHeader,
  type SessionListItem,
  SessionManager,
  type TreeNode,
} from "./session-manager";
export {
  type PackageSource,
  type SandboxSettings,
  type Settings,
  SettingsManager,
  type SettingsScope,
} from "./settings";
export {
  type BashOperations,
  createBashToolDefinition,
  createEditToolDefinition,
  createFindToolDefinition,
  createGrepToolDefinition,
  createLsToolDefinition,
  createReadToolDefinition,
  createWriteToolDefinition,
  DEFAULT_MAX_BYTES,
  type EditOperations,
  type FindOperations,
  formatReadLineRange,
  formatSize,
  type LsOperations,
  overwrite,
  type ReadOperations,
  truncateHead,
  truncateLine,
  type WriteOperations,
} from "./tools";
export { type FileChange, readSnapshot, TURN_FILES_ENTRY } from "./turn-files";
