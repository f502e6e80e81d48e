// What npm and git each do for a package, and how either program is run.
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage, programOutput, whenFree } from "@tolvan-ai/base";

const INSTALL_LIMIT_MS = 300_000;
export const LOOKUP_LIMIT_MS = 45_000;
const SHOWN_ERROR_CHARACTERS = 2000;

export interface Job {
  /** Laid over the environment of npm and git. */
  readonly env: Readonly<Record<string, string>>;
  readonly signal: AbortSignal | undefined;
  progress(message: string): void;
}

interface Update {
  readonly from: string;
  readonly to: string;
}

/** One package. Its callers take turns for each `root`. */
export interface Installer {
  readonly root: string;
  readonly folder: string;
  /** What was installed before stays when this fails. */
  install(update?: Update): Promise<void>;
  remove(): Promise<void>;
  /** Undefined when what is installed is what the source names now. */
  findUpdate(): Promise<Update | undefined>;
}

/** Makes a scope's folder for packages, which a project's repository is not to pick up. */
export function prepareRoot(root: string): void {
  mkdirSync(root, { recursive: true });
  if (!existsSync(join(root, ".gitignore"))) writeFileSync(join(root, ".gitignore"), "*\n");
}

export const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 3 });

export async function replaceFolder(folder: string, next: string, aside: string): Promise<void> {
  const replaces = existsSync(folder);
  if (replaces) await whenFree(() => rename(folder, aside));
  try {
    await whenFree(() => rename(next, folder));
  } catch (error) {
    if (replaces) await whenFree(() => rename(aside, folder));
    throw error;
  }
}

export interface Step {
  /** Begins the sentence of a failure, as in "git could not fetch x". */
  readonly failure: string;
  readonly cwd: string;
  readonly env: Job["env"];
  readonly signal: Job["signal"];
  readonly timeoutMs?: number;
  /** Picks the reason out of all that the program said. */
  readonly reasonIn?: (said: string) => string;
}

/** Gives what the program printed. A failure's message ends with the end of its own words. */
export async function runStep(program: string, args: readonly string[], step: Step): Promise<string> {
  const { failure, cwd, env, signal, timeoutMs = INSTALL_LIMIT_MS, reasonIn } = step;
  try {
    return (await programOutput(program, args, { cwd, env: { ...process.env, ...env }, signal, timeoutMs })).trim();
  } catch (error) {
    const said = errorMessage(error).replace(/\/\/[^\s/]*@/g, "//");
    throw new Error(`${failure}: ${(reasonIn?.(said) ?? said).slice(-SHOWN_ERROR_CHARACTERS)}`, { cause: error });
  }
}
