/** Where the agent's files are, and what this computer offers it. */
export { recordCrash } from "./crashes";
export { expandHome, getAgentDir, getPackageDir, isOffline, PROJECT_DIR, VERSION } from "./places";
export { findOnPath, getPowerShellConfig, getShellConfig, type ShellConfig } from "./shells";
