// How a switch is written into the lists of a settings file: as "+target" or "-target", after all other entries.
import { dirname, relative } from "node:path";
import type { PackageSource, ResolvedResource, SettingsManager } from "@tolvan-ai/cli";
import { BUILTIN, type ResourceKind, type ResourceScope } from "../../../shared/extensions";

export interface Switch {
  readonly kind: ResourceKind;
  readonly resource: ResolvedResource;
  readonly enabled: boolean;
}

const SETTERS = {
  extensions: { user: "setExtensionPaths", project: "setProjectExtensionPaths" },
  skills: { user: "setSkillPaths", project: "setProjectSkillPaths" },
  prompts: { user: "setPromptTemplatePaths", project: "setProjectPromptTemplatePaths" },
  themes: { user: "setThemePaths", project: "setProjectThemePaths" },
} as const;

function listsOf(settings: SettingsManager, scope: ResourceScope) {
  return settings.getScopeSettings(scope === "project" ? "project" : "global");
}

function entryTarget(entry: string): string {
  return entry.replace(/^[+!-]/, "");
}

function without(list: readonly string[] = [], target: string): string[] {
  return list.filter((entry) => entryTarget(entry) !== target);
}

function signed(target: string, enabled: boolean): string {
  return `${enabled ? "+" : "-"}${target}`;
}

function switched(list: readonly string[] | undefined, target: string, enabled: boolean): string[] {
  return [...without(list, target), signed(target, enabled)];
}

/** Sets one resource's switch in a scope's settings. Fails for a resource that the other scope declares. */
export function setSwitch(settings: SettingsManager, scope: ResourceScope, scopeFolder: string, change: Switch): void {
  const { kind, resource, enabled } = change;
  const { path, metadata } = resource;
  const isBuiltin = path.startsWith(BUILTIN);
  if (isBuiltin && scope === "project") {
    setProjectBuiltin(settings, path, enabled);
  } else if (metadata.scope !== scope) {
    throw new Error(`${path} belongs to the other scope.`);
  } else if (metadata.origin === "package") {
    setPackageSwitches(settings, scope, [change]);
  } else {
    const target = isBuiltin ? path : relative(metadata.baseDir ?? scopeFolder, path);
    settings[SETTERS[kind][scope]](switched(listsOf(settings, scope)[kind], target, enabled));
  }
}

/** The project's file holds an entry only while it differs from the user's choice. */
function setProjectBuiltin(settings: SettingsManager, path: string, enabled: boolean): void {
  const usersEntry = listsOf(settings, "user").extensions?.findLast((entry) => entryTarget(entry) === path);
  const usersChoice = !/^[!-]/.test(usersEntry ?? "");
  const list = listsOf(settings, "project").extensions;
  settings.setProjectExtensionPaths(enabled === usersChoice ? without(list, path) : switched(list, path, enabled));
}

/** Sets switches of packages' files, as filters on their entries. */
export function setPackageSwitches(settings: SettingsManager, scope: ResourceScope, changes: readonly Switch[]): void {
  const packages = changes.reduce(withFilter, listsOf(settings, scope).packages ?? []);
  if (scope === "project") settings.setProjectPackages(packages);
  else settings.setPackages(packages);
}

function withFilter(packages: readonly PackageSource[], { kind, resource, enabled }: Switch): PackageSource[] {
  const { source, baseDir = dirname(resource.path) } = resource.metadata;
  const records = packages.map((entry) => (typeof entry === "string" ? { source: entry } : entry));
  const at = records.findIndex((record) => record.source === source);
  const record = records[at];
  if (!record) throw new Error(`${source} is not declared in this scope.`);
  const target = relative(baseDir, resource.path);
  // A filter with an unsigned entry takes only what it names: without its last one, every other file would load.
  const kept = record[kind]?.filter((entry) => entry === target || entryTarget(entry) !== target) ?? [];
  return packages.with(at, { ...record, [kind]: [...kept, signed(target, enabled)] });
}
