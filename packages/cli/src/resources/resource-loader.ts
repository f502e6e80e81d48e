// Gathers what a session works with: extensions, skills, prompt templates and the files that shape its system prompt.
import { resolve } from "node:path";
import { errorMessage } from "@tolvan-ai/base";
import type { DiscoveredResources, ExtensionDescriptor, NamedExtension } from "../api/extension-api";
import { isOffline } from "../environment";
import type { ExtensionLoadError, ExtensionSource } from "../extension-host/extension-loading";
import { DefaultPackageManager, type ResolvedResource, resourceFiles } from "../packages";
import type { SettingsManager } from "../settings";
import { BUILTIN } from "../shared/resource-kinds";
import { type ContextFile, loadProjectContextFiles, loadSystemPromptFile } from "./context-files";
import { importExtension } from "./extension-files";
import { invokeSkill, type LoadedSkills, loadSkills } from "./skills";
import { fillTemplate, type LoadedPrompts, loadTemplates } from "./templates";

export interface ResourceLoaderOptions {
  /** The application's own extensions, in order. */
  readonly extensionFactories?: readonly ExtensionDescriptor[];
  /**
   * Names without the built-in prefix. A name here stays out even when the settings enable it.
   */
  readonly disabledBuiltins?: readonly string[];
  /** Gets the files that were found and gives those to use. */
  readonly contextFiles?: (found: ContextFile[]) => ContextFile[];
  /**
   * Leaves out extension files and built-ins alike, since a built-in must be among the resolved
   * ones. Inline factories still load.
   */
  readonly noExtensions?: boolean;
  /**
   * Also leaves out skills that extensions bring, because it is applied when the skills are
   * loaded.
   */
  readonly noSkills?: boolean;
  readonly noPromptTemplates?: boolean;
  /** Themes colour a terminal; no session here loads one. */
  readonly noThemes?: boolean;
  /**
   * Comes after the text of APPEND_SYSTEM.md.
   */
  readonly appendSystemPrompt?: string | readonly string[];
}

interface Place {
  readonly cwd: string;
  readonly agentDir: string;
  readonly settingsManager: SettingsManager;
}

/**
 * `errors` holds failed imports and what was reported later; `warnings` names declared packages
 * that are not installed.
 */
export interface FoundExtensions {
  readonly extensions: readonly ExtensionSource[];
  readonly errors: readonly ExtensionLoadError[];
  readonly warnings: readonly { readonly path?: string; readonly text: string }[];
}

const enabledPaths = (resources: readonly ResolvedResource[]) =>
  resources.filter((resource) => resource.enabled).map((resource) => resource.path);

/**
 * Call `reload` first: until then there are no extensions and no paths. It sets the paths,
 * `extendResources` adds to them, and skills and templates are read from them when first asked
 * for. Context and prompt files are not kept.
 */
export class DefaultResourceLoader {
  private readonly own: readonly NamedExtension[];
  private readonly packages: DefaultPackageManager;
  private extensions: FoundExtensions = { extensions: [], errors: [], warnings: [] };
  private skillPaths: readonly string[] = [];
  private promptPaths: readonly string[] = [];
  /**
   * Undefined means not loaded since the paths last changed. Whatever changes the paths must reset
   * this and `prompts`, or the old lists stay in use.
   */
  private skills: LoadedSkills | undefined;
  private prompts: LoadedPrompts | undefined;

  constructor(private readonly options: Place & ResourceLoaderOptions) {
    // A bare function is named by its place in the whole list, counted from 1: the second entry
    // becomes "2" and later has the path "inline:2".
    this.own = (options.extensionFactories ?? []).map((descriptor, index) =>
      typeof descriptor === "function" ? { name: String(index + 1), factory: descriptor } : descriptor,
    );
    // The package manager gets these names so that the settings can switch built-ins on and off
    // like files.
    const builtinExtensions = this.own.filter(({ builtin }) => builtin).map(({ name }) => name);
    this.packages = new DefaultPackageManager({ ...options, builtinExtensions });
  }

  /** Finds everything anew and imports the extensions' files. Their factories are the session's to run. */
  async reload(): Promise<void> {
    const resolved = await this.packages.resolve();
    this.extensions = await this.findExtensions(this.options.noExtensions ? [] : resolved.extensions);
    // This replaces the paths, so what `extendResources` added is gone after a reload and must be
    // added again.
    this.skillPaths = enabledPaths(resolved.skills);
    this.promptPaths = enabledPaths(resolved.prompts);
    this.skills = undefined;
    this.prompts = undefined;
  }

  /** Installs the packages that are declared but not there. True when a reload would now find more. */
  async installMissingPackages(): Promise<boolean> {
    // The warnings date from the last reload and stand for missing packages, so without one there
    // is nothing to install.
    if (isOffline() || this.extensions.warnings.length === 0) return false;
    let wasMissing = false;
    // The callback runs for a missing package and answers that it is to be installed. The resolved
    // result is dropped, so new resources appear only after a `reload`.
    await this.packages.resolve(() => {
      wasMissing = true;
      return "install";
    });
    return wasMissing;
  }

  /** What extensions bring comes last, so that the user's own of the same name wins. */
  extendResources({ skillPaths = [], promptPaths = [] }: DiscoveredResources): void {
    this.skillPaths = [...this.skillPaths, ...skillPaths];
    this.promptPaths = [...this.promptPaths, ...promptPaths];
    this.skills = undefined;
    this.prompts = undefined;
  }

  reportExtensionError(path: string, error: unknown): void {
    // A new object is made because `getExtensions` hands out the current one, and whoever holds
    // that must not see it change.
    const errors = [...this.extensions.errors, { path, error: errorMessage(error) }];
    this.extensions = { ...this.extensions, errors };
  }

  getExtensions(): FoundExtensions {
    return this.extensions;
  }

  getSkills(): LoadedSkills {
    const { cwd, agentDir, noSkills } = this.options;
    // The default folders are already among the paths that the package manager resolved, with the
    // project's trust taken into account. Including them here would bypass that.
    this.skills ??= loadSkills({
      cwd,
      agentDir,
      skillPaths: noSkills ? [] : this.skillPaths,
      includeDefaults: false,
    });
    return this.skills;
  }

  getPrompts(): LoadedPrompts {
    const { cwd, noPromptTemplates } = this.options;
    const paths = noPromptTemplates ? [] : this.promptPaths;
    // One path may stand for several files, and relative paths count from the working directory.
    // The order is kept, as the first template of a name wins.
    this.prompts ??= loadTemplates(paths.flatMap((path) => resourceFiles("prompts", resolve(cwd, path))));
    return this.prompts;
  }

  /** Read at each call, like the two below: an edit applies from the next message. */
  getContextFiles(): ContextFile[] {
    const found = loadProjectContextFiles(this.options);
    return this.options.contextFiles?.(found) ?? found;
  }

  /** What takes the place of the default system prompt. */
  getSystemPrompt(): string | undefined {
    return this.promptFile("SYSTEM.md");
  }

  getAppendSystemPrompt(): string[] {
    // A missing file gives an empty list, which `flat` removes; it also lets the option be one
    // text or several.
    return [this.promptFile("APPEND_SYSTEM.md") ?? [], this.options.appendSystemPrompt ?? []].flat();
  }

  /** "/skill:<name> words" and "/<template> arguments" as the model gets them; any other text as it is. */
  expandPrompt(text: string): string {
    // The command ends at the first white space and the rest may span lines: "/skill:deploy
    // to\nstaging" gives "skill:deploy" and "to\nstaging". A lone "/" is no command.
    const [, command, rest = ""] = /^\/(\S+)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
    if (command === undefined) return text;
    // Skills are tried before templates, including those hidden from the model. The skill's file
    // is read again on use, so this throws if it has become unreadable.
    const skill = this.getSkills().skills.find(({ name }) => `skill:${name}` === command);
    if (skill) return invokeSkill(skill, rest);
    const template = this.getPrompts().prompts.find(({ name }) => name === command);
    return template ? fillTemplate(template.content, rest) : text;
  }

  private promptFile(name: string): string | undefined {
    const trusted = this.options.settingsManager.isProjectTrusted();
    // A file with nothing but white space counts as none, so a blank SYSTEM.md does not replace
    // the default prompt.
    return loadSystemPromptFile(name, this.options, trusted)?.content.trim() || undefined;
  }

  private async findExtensions(resolved: readonly ResolvedResource[]): Promise<FoundExtensions> {
    const enabled = resolved.filter((resource) => resource.enabled);
    // The application's own extensions come first, in their given order; those that are switched
    // off yield nothing.
    const extensions = this.own.flatMap((extension) => this.ownSource(extension, enabled) ?? []);
    const errors: ExtensionLoadError[] = [];
    // A built-in has no file to import: its factory is in `own` and was dealt with above.
    for (const { path, metadata } of enabled.filter((resource) => !resource.path.startsWith(BUILTIN))) {
      const { source, scope, origin } = metadata;
      // Imports run one after another, which keeps the resolved order. One that fails becomes an
      // error entry and the rest still load.
      try {
        extensions.push({
          path,
          source,
          scope,
          origin,
          hidden: false,
          own: false,
          factory: await importExtension(path),
        });
      } catch (error) {
        errors.push({ path, error: errorMessage(error) });
      }
    }
    // A source may carry a login between "//" and "@". It is cut out, so that the warning does not
    // show it.
    const warnings = this.packages
      .listConfiguredPackages()
      .filter(({ installedPath }) => installedPath === undefined)
      .map(({ source }) => ({ text: `The package ${source.replace(/\/\/[^/]*@/, "//")} is not installed.` }));
    return { extensions, errors, warnings };
  }

  private ownSource(
    { name, builtin, hidden = false, factory }: NamedExtension,
    enabled: readonly ResolvedResource[],
  ): ExtensionSource | undefined {
    const facts = { origin: "top-level", hidden, own: true, factory };
    // Inline extensions are not looked up among the resolved ones, so the settings cannot switch
    // them off.
    if (!builtin) return { path: `inline:${name}`, source: "inline", scope: "user", ...facts };
    // The match is by prefix and name. A built-in that is disabled or was not resolved is not
    // found and stays out.
    const found = enabled.find(({ path }) => path === `${BUILTIN}${name}`);
    if (!found || this.options.disabledBuiltins?.includes(name)) return undefined;
    return { path: found.path, source: found.metadata.source, scope: found.metadata.scope, ...facts };
  }
}
