export { DEFAULT_TOOLS } from "./merge";
export type { PackageSource, Settings, SettingsScope } from "./schema";

export { type SandboxSettings, SettingsManager } from "./settings-manager";
