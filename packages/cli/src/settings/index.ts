export { DEFAULT_TOOLS } from "./merge";
export type { PackageSource, Settings, SettingsScope } from "./schema";
export type { SettingsError } from "./settings-files";
export { type CompactionSettings, type SandboxSettings, SettingsManager } from "./settings-manager";
