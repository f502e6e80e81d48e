// A tree watched with one of the system's watches for each folder that git does not ignore, or that is looked at.
import { type FSWatcher, watch } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { errorCode, isMissing } from "@tolvan-ai/base";
import { type IgnoreRules, ignoredIn, readRules } from "./repository";

/** Left out also where no ignore file says so. */
const NEVER_ENTERED = new Set([".git", "node_modules"]);

interface Listeners {
  readonly onNotice: (name: string | null) => void;
  readonly onError: (error: unknown) => void;
  /** Whether the folder, given by its path from the top, is watched even where it would be left out. */
  readonly isWanted: (path: string) => boolean;
}

export class WatchTree {
  private readonly watcher: FSWatcher;
  private readonly children = new Map<string, WatchTree>();
  private inherited: readonly IgnoreRules[] = [];
  /** Unknown until the folder was read. */
  private rules: readonly IgnoreRules[] | undefined;
  /** Changes to `children` are made one after another, in the order of their causes. */
  private work = Promise.resolve();
  private closed = false;
  /** This folder is watched only because it is wanted, so the same goes for those below. */
  private leftOut = false;

  /** `prefix` is the folder's path from the top of the tree, with a final "/" unless it is the top. */
  constructor(
    private readonly folder: string,
    private readonly prefix: string,
    private readonly listeners: Listeners,
  ) {
    this.watcher = watch(folder, (event, name) => this.noticed(event, name)).on("error", listeners.onError);
  }

  /** Watches the folders below. In a folder that is new, `announce` reports what was made before its watch began. */
  descend(inherited: readonly IgnoreRules[], announce = false): Promise<void> {
    this.inherited = inherited;
    return this.inTurn(async () => {
      const entries = await readdir(this.folder, { withFileTypes: true }).catch(() => []);
      const own = entries.some(({ name }) => name === ".gitignore") ? await readRules(this.folder) : [];
      if (this.closed) return;
      this.rules = [...inherited, ...own];
      if (announce) for (const { name } of entries) this.listeners.onNotice(this.prefix + name);
      const folders = entries.filter((entry) => entry.isDirectory());
      await this.enter(
        folders.map(({ name }) => name),
        announce,
      );
    });
  }

  /** Watches the folders along a path that has become wanted. */
  reach([name, ...rest]: readonly string[]): Promise<void> {
    if (name === undefined) return Promise.resolve();
    return this.inTurn(async () => {
      await (this.children.get(name)?.reach(rest) ?? this.lookAgain(name, false));
    });
  }

  close(): void {
    this.closed = true;
    this.watcher.close();
    for (const child of this.children.values()) child.close();
  }

  private inTurn(step: () => Promise<void>): Promise<void> {
    this.work = this.work.then(step).catch(this.listeners.onError);
    return this.work;
  }

  private noticed(event: string, name: string | null): void {
    this.listeners.onNotice(name === null ? null : this.prefix + name);
    if (name === null) return;
    if (name === ".gitignore" && this.rules) void this.descend(this.inherited);
    else if (event === "rename") void this.inTurn(() => this.lookAgain(name, true));
  }

  /** Something of this name came, went or was replaced. */
  private async lookAgain(name: string, announce: boolean): Promise<void> {
    this.leave(name);
    const found = await lstat(join(this.folder, name)).catch(() => null);
    if (found?.isDirectory()) await this.enter([name], announce);
  }

  private leave(name: string): void {
    this.children.get(name)?.close();
    this.children.delete(name);
  }

  private async enter(names: readonly string[], announce: boolean): Promise<void> {
    if (this.closed || !this.rules) return;
    const rules = this.rules;
    const ignored = ignoredIn(rules, this.folder, names);
    const isLeftOut = (name: string) => this.leftOut || NEVER_ENTERED.has(name) || ignored.has(name);
    await Promise.all(names.map((name) => this.enterOne(name, rules, isLeftOut(name), announce)));
  }

  private async enterOne(
    name: string,
    rules: readonly IgnoreRules[],
    leftOut: boolean,
    announce: boolean,
  ): Promise<void> {
    if (leftOut && !this.listeners.isWanted(this.prefix + name)) return this.leave(name);
    const folder = join(this.folder, name);
    try {
      const child = this.children.get(name) ?? new WatchTree(folder, `${this.prefix}${name}/`, this.listeners);
      child.leftOut = leftOut;
      this.children.set(name, child);
      await child.descend(rules, announce);
    } catch (error) {
      if (!isMissing(error) && errorCode(error) !== "EACCES") throw error;
    }
  }
}
