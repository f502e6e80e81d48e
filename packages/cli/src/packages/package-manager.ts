// The packages that the user and a trusted project declare, and every resource that they and their folders provide.
import { join } from "node:path";
import { kindOfPath } from "@tolvan-ai/base";
import { PROJECT_DIR } from "../environment";
import type { PackageSource, Settings, SettingsManager } from "../settings";
import type { ResourceKind } from "./discover";
import { runNpm } from "./npm";
import {
  builtinResource,
  packageResources,
  type ResolvedResource,
  type ResourceScope,
  topLevelResources,
} from "./resolve";
import { identityOf, npmFolder, parseSource } from "./sources";

export type ResolvedResources = Record<ResourceKind, ResolvedResource[]>;

export interface ConfiguredPackage {
  readonly source: string;
  readonly scope: ResourceScope;
  readonly filtered: boolean;
  readonly installedPath?: string;
}

export interface PackageManagerOptions {
  readonly cwd: string;
  readonly agentDir: string;
  readonly settingsManager: SettingsManager;
  /** What npm writes never reaches a terminal; a failure's message holds its end. */
  readonly commandOutput?: "capture";
  readonly builtinExtensions?: readonly string[];
}

type OnMissing = (source: string) => "install" | "skip" | Promise<"install" | "skip">;

const sourceOf = (entry: PackageSource) => (typeof entry === "string" ? entry : entry.source);

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(keyOf(item))) first.set(keyOf(item), item);
  return [...first.values()];
}

export class DefaultPackageManager {
  private readonly options: PackageManagerOptions;

  constructor(options: PackageManagerOptions) {
    this.options = options;
  }

  /** The project's resources come before the user's, so they win where names collide. */
  async resolve(onMissing: OnMissing = () => "skip"): Promise<ResolvedResources> {
    for (const { source, scope, installedPath } of this.listConfiguredPackages()) {
      const isMissing = !installedPath && parseSource(source, this.folder(scope)).kind === "npm";
      if (isMissing && (await onMissing(source)) === "install") await this.install(source, scope);
    }
    const lists = { user: this.settings("user").extensions, project: this.settings("project").extensions };
    const builtins = (this.options.builtinExtensions ?? []).map((name) => builtinResource(name, lists));
    return {
      extensions: [...builtins, ...this.resources("extensions")],
      skills: this.resources("skills"),
      prompts: this.resources("prompts"),
      themes: this.resources("themes"),
    };
  }

  listConfiguredPackages(): ConfiguredPackage[] {
    return this.declared().map(({ entry, ...found }) => ({ ...found, filtered: typeof entry !== "string" }));
  }

  /** Another version of a declared package takes its place and keeps its filter. */
  async installAndPersist(source: string, { local = false }: { local?: boolean } = {}): Promise<void> {
    const scope = this.writableScope(local);
    const parsed = parseSource(source, this.folder(scope), this.options.cwd);
    const declared = parsed.kind === "local" && !source.startsWith("~") ? parsed.folder : source;
    await this.install(declared, scope);
    await this.changePackages(scope, (list) => {
      const at = list.findIndex((entry) => this.isSame(entry, declared, scope));
      const entry = list[at];
      if (entry === undefined) return [...list, declared];
      return list.with(at, typeof entry === "string" ? declared : { ...entry, source: declared });
    });
  }

  /** False when no package matched. A local folder stays where it is. */
  async removeAndPersist(source: string, { local = false }: { local?: boolean } = {}): Promise<boolean> {
    const scope = this.writableScope(local);
    const matches = (entry: PackageSource) => this.isSame(entry, source, scope);
    if (!this.settings(scope).packages?.some(matches)) return false;
    const parsed = parseSource(source, this.folder(scope));
    if (parsed.kind === "npm" && kindOfPath(parsed.folder)) {
      await runNpm("uninstall", parsed.name, npmFolder(this.folder(scope)));
    }
    await this.changePackages(scope, (list) => list.filter((entry) => !matches(entry)));
    return true;
  }

  private scopes(): ResourceScope[] {
    return this.options.settingsManager.isProjectTrusted() ? ["project", "user"] : ["user"];
  }

  private writableScope(local: boolean): ResourceScope {
    const scope = local ? "project" : "user";
    if (this.scopes().includes(scope)) return scope;
    throw new Error(`${this.options.cwd} is not trusted, so its packages cannot be changed.`);
  }

  private folder(scope: ResourceScope): string {
    return scope === "project" ? join(this.options.cwd, PROJECT_DIR) : this.options.agentDir;
  }

  private settings(scope: ResourceScope): Settings {
    return this.options.settingsManager.getScopeSettings(scope === "project" ? "project" : "global");
  }

  private isSame(entry: PackageSource, source: string, scope: ResourceScope): boolean {
    const folder = this.folder(scope);
    return (
      sourceOf(entry) === source || identityOf(sourceOf(entry), folder) === identityOf(source, folder, this.options.cwd)
    );
  }

  private declared(): { entry: PackageSource; source: string; scope: ResourceScope; installedPath?: string }[] {
    return this.scopes().flatMap((scope) =>
      (this.settings(scope).packages ?? []).map((entry) => {
        const parsed = parseSource(sourceOf(entry), this.folder(scope));
        const isThere = parsed.kind !== "refused" && kindOfPath(parsed.folder) === "folder";
        return { entry, source: sourceOf(entry), scope, ...(isThere && { installedPath: parsed.folder }) };
      }),
    );
  }

  private resources(kind: ResourceKind): ResolvedResource[] {
    const installed = this.declared().flatMap(({ installedPath, ...found }) =>
      installedPath ? [{ ...found, baseDir: installedPath }] : [],
    );
    const packages = firstOfEach(installed, ({ source, scope }) => identityOf(source, this.folder(scope)));
    const resources = this.scopes().flatMap((scope) => [
      ...topLevelResources(kind, scope, this.folder(scope), this.settings(scope)[kind]),
      ...packages
        .filter((found) => found.scope === scope)
        .flatMap(({ entry, ...found }) => packageResources(kind, found, typeof entry === "string" ? [] : entry[kind])),
    ]);
    return firstOfEach(resources, ({ path }) => path);
  }

  private async install(source: string, scope: ResourceScope): Promise<void> {
    const parsed = parseSource(source, this.folder(scope));
    if (parsed.kind === "refused") throw new Error(parsed.reason);
    if (parsed.kind === "npm") await runNpm("install", parsed.request, npmFolder(this.folder(scope)));
    else if (kindOfPath(parsed.folder) !== "folder") throw new Error(`${parsed.folder} is not a folder.`);
  }

  /** The list is written whole, so it is read right before: an install takes long enough for others to change it. */
  private async changePackages(
    scope: ResourceScope,
    change: (list: readonly PackageSource[]) => PackageSource[],
  ): Promise<void> {
    const settings = this.options.settingsManager;
    await settings.reload();
    const list = change(this.settings(scope).packages ?? []);
    if (scope === "project") settings.setProjectPackages(list);
    else settings.setPackages(list);
    await settings.flush();
    const failure = settings.drainErrors().find((problem) => (problem.scope === "project") === (scope === "project"));
    if (failure) throw failure.error;
  }
}
