export * from "./decisions";
export { getAgentDir, getPackageDir, getPowerShellConfig, getShellConfig, recordCrash, VERSION } from "./environment";
export type * from "./events";
export type * from "./extension-api";
export { ASK_USER_QUESTION_TOOL_NAME, builtInExtensions, EXIT_PLAN_MODE_TOOL_NAME } from "./extensions";
export { HOOK_EVENTS, type HookEvent, type HookRow, parseHooks } from "./extensions/hooks";
export {
  createMcpExtension,
  type McpServer,
  type McpServerSpec,
  projectMcpFile,
  readMcpServers,
} from "./extensions/mcp";
export * from "./messages";
export {
  type ConfiguredPackage,
  DefaultPackageManager,
  type ResolvedResource,
  type ResolvedResources,
} from "./packages";
export { changeAlone } from "./paths";
export type * from "./records";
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
export { currentTheme, initTheme, type Theme } from "./theme";
export * from "./tool-definition";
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
export {
  findTrustRequiringProjectResources,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  ProjectTrustStore,
  type TrustOption,
} from "./trust";
export { type FileChange, readSnapshot, TURN_FILES_ENTRY } from "./turn-files";
export * from "./ui-context";
