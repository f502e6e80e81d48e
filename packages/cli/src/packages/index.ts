export { resourceFiles } from "./discover";
export {
  type ConfiguredPackage,
  DefaultPackageManager,
  type PackageProgress,
  type PackageUpdate,
  type ResolvedResources,
} from "./package-manager";
export { builtinResource, type ResolvedResource } from "./resolve";
export { parseSource, sourceKind } from "./sources";
