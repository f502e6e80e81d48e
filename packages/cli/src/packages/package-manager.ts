// The packages that the user and a trusted project declare, and every resource that they and their folders provide.
import { join } from "node:path";
import { proxyVariables } from "@tolvan-ai/ai";
import { comparablePath, errorMessage, kindOfPath, TaskQueues, UserError, withPathLock } from "@tolvan-ai/base";
import { isOffline, PROJECT_DIR } from "../environment";
import type { PackageSource, Settings, SettingsManager } from "../settings";
import { RESOURCE_KINDS, type ResourceKind, type ResourceScope } from "../shared/resource-kinds";
import { gitInstaller } from "./git";
import type { Installer } from "./installer";
import { npmInstaller } from "./npm";
import { builtinResource, packageResources, type ResolvedResource, topLevelResources } from "./resolve";
import { identityOf, parseSource } from "./sources";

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
  /** What npm and git write never reaches a terminal; a failure's message holds its end. */
  readonly commandOutput?: "capture";
  readonly builtinExtensions?: readonly string[];
  /** Ends the npm or git that is at work, whose operation then fails. */
  readonly signal?: AbortSignal | undefined;
}

export interface PackageUpdate {
  readonly source: string;
  readonly scope: ResourceScope;
}

/** A "result" says what an update changed; a package that was up to date gives none. */
export interface PackageProgress {
  readonly type: "start" | "progress" | "result";
  readonly message?: string;
}

/** By the scope's folder, for all managers of this process. */
const settingsTurns = new TaskQueues();

type OnMissing = (source: string) => "install" | "skip" | Promise<"install" | "skip">;

const sourceOf = (entry: PackageSource) => (typeof entry === "string" ? entry : entry.source);

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(keyOf(item))) first.set(keyOf(item), item);
  return [...first.values()];
}

/** Waits for every task, so that one package's failure costs no other its turn. */
async function settle<Value>(tasks: readonly Promise<Value>[]): Promise<{ values: Value[]; failure?: Error }> {
  const ends = await Promise.allSettled(tasks);
  const values = ends.flatMap((end) => (end.status === "fulfilled" ? [end.value] : []));
  const problems = ends.flatMap((end) => (end.status === "rejected" ? errorMessage(end.reason) : []));
  return { values, ...(problems.length > 0 && { failure: new Error(problems.join("\n")) }) };
}

export class DefaultPackageManager {
  private onProgress: ((event: PackageProgress) => void) | undefined;

  constructor(private readonly options: PackageManagerOptions) {}

  setProgressCallback(callback: ((event: PackageProgress) => void) | undefined): void {
    this.onProgress = callback;
  }

  /** The project's resources come before the user's, so they win where names collide. */
  async resolve(onMissing: OnMissing = () => "skip"): Promise<ResolvedResources> {
    await this.installMissing(onMissing);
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
    if (parsed.kind === "refused") throw new UserError({ key: parsed.reason });
    if (parsed.kind === "local" && kindOfPath(parsed.folder) !== "folder") {
      throw new UserError({ key: "failure.notFolder", values: { path: parsed.folder } });
    }
    this.onProgress?.({ type: "start", message: `Installing ${declared}…` });
    await this.withInstaller(declared, scope, (installer) => installer.install());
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
    this.onProgress?.({ type: "start", message: `Removing ${source}…` });
    await this.withInstaller(source, scope, async ({ folder, remove }) => kindOfPath(folder) && remove());
    await this.changePackages(scope, (list) => list.filter((entry) => !matches(entry)));
    return true;
  }

  /** Brings a package, in each scope that declares it, to the newest version that its source allows. */
  async update(source: string): Promise<void> {
    const matching = this.declared().filter(({ entry, scope }) => this.isSame(entry, source, scope));
    if (matching.length === 0) throw new Error(`No matching package found for ${source}`);
    if (isOffline()) return;
    for (const { source: declared, scope } of matching) {
      const parsed = parseSource(declared, this.folder(scope));
      if (parsed.kind === "refused") throw new UserError({ key: parsed.reason });
      this.onProgress?.({ type: "start", message: `Checking ${declared}…` });
      await this.withInstaller(declared, scope, async ({ folder, findUpdate, install }) => {
        const isThere = kindOfPath(folder) === "folder";
        const update = isThere ? await findUpdate() : undefined;
        if (isThere && !update) return;
        await install(update);
        const message = update ? `${declared}: ${update.from} → ${update.to}` : `${declared}: installed`;
        this.onProgress?.({ type: "result", message });
      });
    }
  }

  /** Fails when a package could not be checked and no other has an update: an empty list would say that all is new. */
  async checkForAvailableUpdates(): Promise<PackageUpdate[]> {
    if (isOffline()) return [];
    const checks = this.declared().map(async ({ source, scope, installedPath }) =>
      installedPath && (await this.installer(source, scope)?.findUpdate()) ? [{ source, scope }] : [],
    );
    const { values, failure } = await settle(checks);
    if (failure && values.flat().length === 0) throw failure;
    return values.flat();
  }

  /**
   * Runs a change of a scope's lists after those begun before it, with the settings read anew: a list is written
   * whole, so two changes side by side would lose one. `change` must have flushed when it ends.
   */
  inTurn<Value>(scope: ResourceScope, change: () => Promise<Value>): Promise<Value> {
    return settingsTurns.run(comparablePath(this.folder(scope)), async () => {
      await this.options.settingsManager.reload();
      this.requireSoundLists(scope);
      return change();
    });
  }

  /** A list with one entry of a wrong shape is read as none, and writing it would lose the other entries. */
  private requireSoundLists(scope: ResourceScope): void {
    const { settingsManager } = this.options;
    const written = scope === "project" ? settingsManager.getProjectSettings() : settingsManager.getGlobalSettings();
    const read = this.settings(scope);
    const broken = (["packages", ...RESOURCE_KINDS] as const).find((list) => written[list] && !read[list]);
    if (broken)
      throw new Error(
        `Mend "${broken}" in ${join(this.folder(scope), "settings.json")} first: it is not a valid list.`,
      );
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

  /** Undefined for a package that is not ours to fetch or delete. */
  private installer(source: string, scope: ResourceScope): Installer | undefined {
    const parsed = parseSource(source, this.folder(scope));
    if (parsed.kind !== "npm" && parsed.kind !== "git") return undefined;
    const job = {
      env: proxyVariables(this.options.settingsManager.getRequestSettings().proxy),
      signal: this.options.signal,
      progress: (message: string) => this.onProgress?.({ type: "progress", message }),
    };
    return parsed.kind === "npm" ? npmInstaller(parsed, job) : gitInstaller(parsed, job);
  }

  private async withInstaller(source: string, scope: ResourceScope, work: (installer: Installer) => Promise<unknown>) {
    const installer = this.installer(source, scope);
    if (installer) await withPathLock(installer.root, () => work(installer));
  }

  private async installMissing(onMissing: OnMissing): Promise<void> {
    const missing = this.declared().filter(({ installedPath }) => !installedPath);
    const installs = missing.map(async ({ source, scope }) => {
      const { kind } = parseSource(source, this.folder(scope));
      if ((kind !== "npm" && kind !== "git") || (await onMissing(source)) !== "install") return;
      // Another session may have installed it while this one waited.
      await this.withInstaller(source, scope, async ({ folder, install }) => kindOfPath(folder) || install());
    });
    const { failure } = await settle(installs);
    if (failure) throw failure;
  }

  private changePackages(scope: ResourceScope, change: (list: readonly PackageSource[]) => PackageSource[]) {
    const settings = this.options.settingsManager;
    return this.inTurn(scope, async () => {
      const list = change(this.settings(scope).packages ?? []);
      if (scope === "project") settings.setProjectPackages(list);
      else settings.setPackages(list);
      await settings.flush();
      const failure = settings.drainErrors().find((problem) => (problem.scope === "project") === (scope === "project"));
      if (failure) throw failure.error;
    });
  }
}
