// The agent's packages and resources, and the one place that changes them. Nothing is kept between requests but the
// package task, of which one runs at a time.
import { isAbsolute, join, resolve } from "node:path";
import { sentencesOf, UserError } from "@tolvan-ai/base";
import {
  DefaultPackageManager,
  isOffline,
  parseSource,
  type ResolvedResources,
  SettingsManager,
  sourceKind,
} from "@tolvan-ai/cli";
import type {
  ExtensionsView,
  InstallPlan,
  PackageJob,
  PackageRef,
  PackageTask,
  ResourceScope,
  ResourceToggle,
} from "../../../shared/extensions";
import type { ExtensionIssue } from "../../../shared/session";
import type { ProjectRef } from "../../../shared/settings";
import { inWords, type Translate } from "../../../shared/strings";
import { Stream } from "../../base/streams";
import { projectSettingsFile, takeProblems, userSettingsFile } from "../../settings/agent-settings";
import { setPackageSwitches, setSwitch } from "./switches";
import { belongsTo, describePackage, readBuiltins, readPrompts, readSkills } from "./views";

interface ExtensionsOptions {
  readonly t: Translate;
  readonly agentDir: string;
  /** The names of the built-in extensions. */
  readonly builtins: readonly string[];
  /** What the open sessions of a folder report; null stands for all folders. */
  readonly issues: (folder: string | null) => ExtensionIssue[];
  /**
   * A failure here is treated in two ways: a switch rejects with it though its file is written,
   * while a package task only logs it and still ends as done.
   */
  readonly reload: (folder: string | null) => Promise<unknown>;
  /** The short commit of a clone. */
  readonly commit: (folder: string) => Promise<string | null>;
  /** Runs before anything is written into a project, which must not lose its trust by that. */
  readonly keepTrust: (folder: string) => Promise<void>;
}

/**
 * Null when no project is concerned: the agent's own folder is then the working folder, and only
 * the user scope can be changed.
 */
type Project = ProjectRef | null;

/**
 * Requests open the settings afresh and take one of three ways: reading and planning write
 * nothing, switches go through `change`, and package work goes through `run`, which reports by the
 * stream instead of a promise.
 */
export class Extensions {
  /**
   * Assigned in `setTask` alone, so that the stream's subscribers hear of each new state. It is
   * also the lock that keeps a second task from starting.
   */
  private task: PackageTask = { kind: "idle" };
  /**
   * Each task gets a new one. This first one only lets `stopTask` be called before there was any
   * task.
   */
  private stopper = new AbortController();
  readonly stream = new Stream<PackageTask>("packages", null, () => this.task);

  constructor(private readonly options: ExtensionsOptions) {}

  async read(project: Project): Promise<ExtensionsView> {
    const { agentDir, commit, issues } = this.options;
    const { cwd, settings, packages } = this.open(project);
    const resolved = await packages.resolve();
    // These are promises, all started here and awaited together below, as the commit of a clone
    // has to be asked for.
    const described = packages.listConfiguredPackages().map((entry) => describePackage(entry, resolved, commit));
    return {
      scope: project ? "project" : "user",
      userFile: userSettingsFile(agentDir),
      project: project && { folder: cwd, file: projectSettingsFile(cwd), trusted: settings.isProjectTrusted() },
      packages: await Promise.all(described),
      builtins: readBuiltins(resolved.extensions),
      skills: readSkills(resolved.skills, cwd, agentDir),
      prompts: readPrompts(resolved.prompts),
      issues: issues(project?.folder ?? null),
      offline: isOffline(),
      errors: takeProblems(settings),
    };
  }

  /** What installing a source would do. Fails for a source that would be refused. */
  plan(source: string, scope: ResourceScope, project: Project): InstallPlan {
    // Comes first, so a missing or untrusted project is refused before the source is looked at.
    const scopeFolder = this.scopeFolder(scope, project);
    const parsed = parseSource(source, scopeFolder);
    if (parsed.kind === "refused") throw new UserError({ key: parsed.reason });
    const kind = sourceKind(source);
    const planned = kind === "local" ? localSource(source, project) : source;
    // A local package is used where it lies; any other goes into a folder of the scope that is
    // named after its kind.
    const folder = kind === "local" ? planned : join(scopeFolder, kind);
    return { source: planned, scope, kind, folder, settingsFile: join(scopeFolder, "settings.json") };
  }

  install(given: string, scope: ResourceScope, project: Project): void {
    // Planned first, so that a bad source throws to the caller instead of ending as a failed task,
    // and so that a relative path is stored as an absolute one.
    const { source } = this.plan(given, scope, project);
    this.run({ action: "install", source, scope }, project, (packages) =>
      packages.installAndPersist(source, { local: scope === "project" }),
    );
  }

  update(source: string, scope: ResourceScope, project: Project): void {
    this.run({ action: "update", source, scope }, project, (packages) => packages.update(source));
  }

  remove(source: string, scope: ResourceScope, project: Project): void {
    this.run({ action: "remove", source, scope }, project, async (packages) => {
      const matched = await packages.removeAndPersist(source, { local: scope === "project" });
      // Without this, removing a package that is not listed would end as done.
      if (!matched) throw new Error(`No matching package found for ${source}`);
    });
  }

  /** Ends the npm or git of the running task, which then leaves no outcome. */
  stopTask(): void {
    // Only gives the signal. The state turns idle once the work has rejected, in `run`; work that
    // completes all the same still ends as done.
    this.stopper.abort();
  }

  dismissTask(): void {
    // A running task stays, since forgetting it would let a second one start beside it.
    if (this.task.kind !== "running") this.setTask({ kind: "idle" });
  }

  checkUpdates(project: Project): Promise<PackageRef[]> {
    return this.open(project).packages.checkForAvailableUpdates();
  }

  toggle({ kind, path, enabled }: ResourceToggle, scope: ResourceScope, project: Project): Promise<void> {
    return this.change(scope, project, (settings, resolved) => {
      const resource = resolved[kind].find((found) => found.path === path);
      if (!resource) throw new Error(`${path} is not a ${kind} resource here.`);
      // Set and reported as a change even if the resource is in that state already, unlike in
      // `choose`.
      setSwitch(settings, scope, this.scopeFolder(scope, project), { kind, resource, enabled });
      return true;
    });
  }

  /** Switches files of one package in one write. */
  choose(source: string, scope: ResourceScope, choices: readonly ResourceToggle[], project: Project): Promise<void> {
    return this.change(scope, project, (settings, resolved) => {
      // Every choice is looked up before any is set, so one unknown path leaves the settings
      // untouched. Choices that match the present state drop out: of two, one of them already as
      // wanted, one change remains, and with none left nothing is written or reloaded.
      const changes = choices.flatMap(({ kind, path, enabled }) => {
        const resource = resolved[kind].find((found) => found.path === path && belongsTo(found, { source, scope }));
        if (!resource) throw new Error(`${path} is not a file of ${source}.`);
        return resource.enabled === enabled ? [] : [{ kind, resource, enabled }];
      });
      if (changes.length > 0) setPackageSwitches(settings, scope, changes);
      return changes.length > 0;
    });
  }

  /**
   * Made anew for each request, so edits to the files from elsewhere are seen. Without a project
   * nothing counts as trusted. Only a package task passes a signal.
   */
  private open(project: Project, signal?: AbortSignal) {
    const { agentDir, builtins } = this.options;
    const cwd = project?.folder ?? agentDir;
    const settings = SettingsManager.create(cwd, agentDir, { projectTrusted: project?.trusted ?? false });
    const place = { cwd, agentDir, settingsManager: settings, signal };
    const packages = new DefaultPackageManager({ ...place, commandOutput: "capture", builtinExtensions: builtins });
    return { cwd, settings, packages };
  }

  /**
   * The folder of a scope's settings file, and the gate for project changes: it throws when there
   * is no project or it is not trusted.
   */
  private scopeFolder(scope: ResourceScope, project: Project): string {
    if (scope === "user") return this.options.agentDir;
    if (!project) throw new Error("The Project scope needs a session's or workspace's folder.");
    if (!project.trusted) throw new UserError({ key: "failure.untrustedSettings", values: { folder: project.folder } });
    return join(project.folder, ".tolvan");
  }

  /** The folder whose sessions a change reaches; null for all. Fails for a scope that cannot be written. */
  private reach(scope: ResourceScope, project: Project): string | null {
    // Called only for what it throws.
    this.scopeFolder(scope, project);
    return scope === "project" && project ? project.folder : null;
  }

  /** Edits a scope's lists in their file's turn, then has the sessions reload. `edit` tells whether it set anything. */
  private async change(
    scope: ResourceScope,
    project: Project,
    edit: (settings: SettingsManager, resolved: ResolvedResources) => boolean,
  ): Promise<void> {
    // Before `keepTrust`, so that a refused scope has no effects at all.
    const folder = this.reach(scope, project);
    if (folder !== null) await this.options.keepTrust(folder);
    const { settings, packages } = this.open(project);
    const changed = await packages.inTurn(scope, async () => {
      // Resolved inside the turn and not before it, since another change may have been written
      // while this one waited.
      if (!edit(settings, await packages.resolve())) return false;
      await settings.flush();
      // Problems with the file are collected by the settings, not thrown by them. Raising them
      // here fails the request and skips the reload.
      const problems = takeProblems(settings);
      if (problems.length > 0) throw new UserError(...problems);
      return true;
    });
    // Outside the turn, so the next change to the file need not wait for the sessions.
    if (changed) await this.options.reload(folder);
  }

  /** Starts a task and returns; the stream tells how it goes. */
  private run(job: PackageJob, project: Project, work: (packages: DefaultPackageManager) => Promise<void>): void {
    // Nothing is awaited between this check and the state set to running below, so two calls
    // cannot both pass. Whatever throws in between reaches the caller and leaves the earlier state
    // standing.
    if (this.task.kind === "running")
      throw new UserError({ key: "failure.packageBusy", values: { source: this.task.source } });
    const folder = this.reach(job.scope, project);
    // An aborted controller cannot be used again.
    this.stopper = new AbortController();
    const { signal } = this.stopper;
    const { packages } = this.open(project, signal);
    const results: string[] = [];
    // Results are gathered for the final state; any other message replaces the one on show. Empty
    // ones are dropped.
    packages.setProgressCallback(({ type, message }) => {
      if (message && type === "result") results.push(message);
      else if (message) this.setTask({ kind: "running", ...job, message });
    });
    const carryOut = async () => {
      if (folder !== null) await this.options.keepTrust(folder);
      await work(packages);
      // By now the package work is done, so sessions that fail to reload do not make the task a
      // failed one.
      await this.options.reload(folder).catch((error: unknown) => {
        console.error(`Sessions could not reload after the ${job.action} of ${job.source}`, error);
      });
    };
    // Set before the work starts, so that no progress message can come ahead of it.
    this.setTask({ kind: "running", ...job, message: null });
    // Not awaited, so both outcomes are handled here. The signal is looked at only on a failure:
    // that tells a stopped task, which goes back to idle, from one that broke.
    carryOut().then(
      () => this.setTask({ kind: "done", ...job, results }),
      (error: unknown) =>
        this.setTask(
          signal.aborted
            ? { kind: "idle" }
            : { kind: "failed", ...job, error: inWords(sentencesOf(error), this.options.t) },
        ),
    );
  }

  private setTask(task: PackageTask): void {
    // Stored before it is published, so whoever reads the state on hearing of it finds the same
    // one.
    this.task = task;
    this.stream.publish(task);
  }
}

/**
 * A path from `~` is passed on as given. A relative one counts from the project's folder,
 * whichever scope it is for: `../kit` in `/work/app` becomes `/work/kit`. Without a project there
 * is nothing to count from, so it is refused.
 */
function localSource(source: string, project: Project): string {
  if (isAbsolute(source) || source.startsWith("~")) return source;
  if (!project) throw new UserError({ key: "failure.relativePackage", values: { source } });
  return resolve(project.folder, source);
}
