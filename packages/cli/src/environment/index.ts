// Where the agent's files are, and what this computer offers it.
export { recordCrash } from "./crashes";
export { type GitProgram, LIST_GIT_SETTINGS, parseGitPrograms, parseSubmodules } from "./git-programs";
export {
  type FilePlace,
  GUARDED_FOLDERS,
  MAX_PATH_LENGTH,
  placeOfFile,
  placesAround,
  plansFolder,
} from "./guarded-places";
export { isOpenToAll, isStrangers } from "./owners";
export { expandHome, folderKey, getAgentDir, getPackageDir, isOffline, PROJECT_DIR, VERSION } from "./places";
export { getPowerShellConfig, getShellConfig } from "./shells";
export {
  findTrustRequiringProjectResources,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  ProjectTrustStore,
  type TrustOption,
} from "./trust";
export { excludeWorktrees, linkIntoWorktree, requireWorktreePlace, worktreePlace } from "./worktrees";
