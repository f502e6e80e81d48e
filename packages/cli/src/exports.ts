// Everything the package offers, to the application and to installed extensions alike.
export * from "./api/decisions";
export type * from "./api/events";
export type * from "./api/extension-api";
export type * from "./api/extension-context";
export * from "./api/messages";
export type * from "./api/records";
export { currentTheme, initTheme, type Theme } from "./api/theme";
export * from "./api/tool-definition";
export * from "./api/ui-context";
export { CLASSIFIER_TIMEOUT_MS, repositoryNamesPrograms } from "./approvals";
export {
  excludeWorktrees,
  findTrustRequiringProjectResources,
  type GitProgram,
  getAgentDir,
  getPackageDir,
  getPowerShellConfig,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  getShellConfig,
  isOffline,
  LIST_GIT_SETTINGS,
  linkIntoWorktree,
  ProjectTrustStore,
  parseGitPrograms,
  parseSubmodules,
  placeOfFile,
  recordCrash,
  requireWorktreePlace,
  type TrustOption,
  VERSION,
  worktreePlace,
} from "./environment";
export { exportHtml } from "./export-html";
export {
  AGENT_ENDED_ENTRY,
  AGENT_NOTIFICATION,
  ASK_USER_QUESTION_TOOL_NAME,
  builtInExtensions,
  createMcpExtension,
  DEFAULT_AGENT_TYPE,
  EXIT_PLAN_MODE_TOOL_NAME,
  goalOf,
  HOOK_EVENTS,
  type HookEvent,
  type HookRow,
  hasLoops,
  isMcpOverride,
  lookForLlamaServer,
  type McpServer,
  type McpServerSpec,
  mcpNamespace,
  parseHooks,
  projectMcpFile,
  readAgentFiles,
  readBody,
  readMcpServers,
  reportedAnswer,
} from "./extensions";
export {
  type ConfiguredPackage,
  DefaultPackageManager,
  type PackageProgress,
  type PackageUpdate,
  parseSource,
  type ResolvedResource,
  type ResolvedResources,
  sourceKind,
} from "./packages";
export {
  type ContextFile,
  DefaultResourceLoader,
  loadProjectContextFiles,
  loadSkills,
  loadSystemPromptFile,
  loadTemplates,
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
  splitUserMessage,
  type TreeNode,
  titleWords,
  type UserWords,
} from "./session-manager";
export {
  type PackageSource,
  type SandboxSettings,
  type Settings,
  SettingsManager,
  type SettingsScope,
} from "./settings";
export {
  approvalDiffWith,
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
  GREP_LIMIT,
  GrepArguments,
  type GrepHit,
  grepResult,
  type LsOperations,
  overwrite,
  packagedRipgrep,
  type ReadOperations,
  SeenFiles,
  shownPath,
  truncateHead,
  truncateLine,
  type WriteOperations,
} from "./tools";
export {
  type FileChange,
  readSnapshot,
  readTurnRecord,
  snapshotDirOf,
  TURN_FILES_ENTRY,
  type TurnRecord,
} from "./turn-records";
