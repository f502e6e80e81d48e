// The user's and a project's settings file, with the changes that are held until a flush.
import {
  errorMessage,
  isRecord,
  ownValue,
  readJsonObject,
  setOwnValue,
  TaskQueue,
  updateJsonFile,
} from "@tolvan-ai/base";
import { mergeSettings } from "./merge";
import { checkSettings, type Settings, type SettingsScope } from "./schema";

type RawSettings = Record<string, unknown>;

export interface SettingsError {
  scope: SettingsScope;
  error: Error;
  /** The file could be read earlier, and what it held then stays in use. Otherwise nobody knows its hooks and rules. */
  keptLast: boolean;
}

export interface SettingsSources {
  projectTrusted: boolean;
  /** Asked at each use: a folder that needed no trust may hold prompts, hooks and extensions after a checkout. */
  stillTrusted?: (() => boolean) | undefined;
  /** A scope without a file lives in memory. */
  files: Partial<Record<SettingsScope, string>>;
  initial?: Settings;
}

interface Change {
  path: readonly string[];
  /** Undefined removes the key. */
  value: unknown;
}

const SCOPES = ["global", "project"] as const;

/** What each file last held, for all managers: a slip of the pen must not switch the sandbox and the rules off. */
const lastRead = new Map<string, RawSettings>();

export class SettingsFiles {
  private readonly raw: Record<SettingsScope, RawSettings>;
  private readonly held: Record<SettingsScope, Change[]> = { global: [], project: [] };
  private merged: Settings | undefined;
  private errors: SettingsError[] = [];
  private readonly operations = new TaskQueue();

  protected constructor(private readonly sources: SettingsSources) {
    this.raw = { global: structuredClone(sources.initial ?? {}), project: {} };
    for (const scope of SCOPES) this.read(scope);
  }

  isProjectTrusted(): boolean {
    return this.sources.projectTrusted && this.sources.stillTrusted?.() !== false;
  }

  /** The project's settings over the user's. */
  getSettings(): Readonly<Settings> {
    this.merged ??= mergeSettings(this.getScopeSettings("global"), this.getScopeSettings("project"));
    return this.merged;
  }

  /** One file's settings, less the values of a wrong shape. */
  getScopeSettings(scope: SettingsScope): Settings {
    return checkSettings(structuredClone(this.raw[scope]));
  }

  getGlobalSettings(): RawSettings {
    return structuredClone(this.raw.global);
  }

  getProjectSettings(): RawSettings {
    return structuredClone(this.raw.project);
  }

  /** A file could not be read, now or earlier: nobody knows which hooks and rules it holds. */
  protected hidesRules(): boolean {
    const { global, project } = this.sources.files;
    const used = [global, this.isProjectTrusted() ? project : undefined];
    return used.some((file) => file !== undefined && !lastRead.has(file));
  }

  reload(): Promise<void> {
    return this.inTurn(async (scope) => this.read(scope));
  }

  flush(): Promise<void> {
    return this.inTurn((scope) => this.write(scope));
  }

  drainErrors(): SettingsError[] {
    return this.errors.splice(0);
  }

  protected set(path: readonly [keyof Settings, ...string[]], value: unknown, scope: SettingsScope = "global"): void {
    if (scope === "project" && !this.isProjectTrusted()) {
      throw new Error("A project's settings can be changed only when the project is trusted.");
    }
    const change = { path, value: structuredClone(value) };
    if (this.sources.files[scope]) this.held[scope].push(change);
    applyChange(this.raw[scope], change);
    this.merged = undefined;
  }

  protected read(scope: SettingsScope): void {
    const file = this.sources.files[scope];
    if (!file) return;
    this.raw[scope] = scope === "project" && !this.isProjectTrusted() ? {} : this.readFile(scope, file);
    for (const change of this.held[scope]) applyChange(this.raw[scope], change);
    this.merged = undefined;
  }

  /** Takes one key anew from the user's file. The others wait for a reload, which tells those who follow them. */
  protected readUserKey(key: keyof Settings): void {
    const file = this.sources.files.global;
    if (!file) return;
    applyChange(this.raw.global, { path: [key], value: this.readFile("global", file)[key] });
    this.merged = undefined;
  }

  private readFile(scope: SettingsScope, file: string): RawSettings {
    try {
      lastRead.set(file, readJsonObject(file));
    } catch (error) {
      this.report(scope, file, error);
    }
    return structuredClone(lastRead.get(file) ?? {});
  }

  private async write(scope: SettingsScope): Promise<void> {
    const file = this.sources.files[scope];
    const changes = [...this.held[scope]];
    if (!file || changes.length === 0) return;
    try {
      await updateJsonFile(file, (content) => {
        for (const change of changes) applyChange(content, change);
      });
    } catch (error) {
      this.report(scope, file, error);
    }
    // Also after a failure: a value that was not stored must not go on looking set.
    this.held[scope].splice(0, changes.length);
    this.read(scope);
  }

  private inTurn(operation: (scope: SettingsScope) => Promise<void>): Promise<void> {
    return this.operations.run(async () => {
      for (const scope of SCOPES) await operation(scope);
    });
  }

  private report(scope: SettingsScope, file: string, failure: unknown): void {
    const message = errorMessage(failure);
    if (this.errors.some((known) => known.scope === scope && known.error.message === message)) return;
    const error = failure instanceof Error ? failure : new Error(message);
    this.errors.push({ scope, error, keptLast: lastRead.has(file) });
  }
}

function applyChange(record: RawSettings, { path: [key, ...rest], value }: Change): void {
  if (key === undefined) return;
  if (rest.length > 0) {
    const found = ownValue(record, key);
    const inner = isRecord(found) ? found : {};
    applyChange(inner, { path: rest, value });
    if (inner !== found && value !== undefined) setOwnValue(record, key, inner);
  } else if (value === undefined) {
    delete record[key];
  } else {
    setOwnValue(record, key, structuredClone(value));
  }
}
