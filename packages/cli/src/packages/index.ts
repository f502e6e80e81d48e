export { resourceFiles } from "./discover";
export { type ConfiguredPackage, DefaultPackageManager, type ResolvedResources } from "./package-manager";
export { BUILTIN, type ResolvedResource } from "./resolve";
