// Packages from a git repository. Each version is a new clone, which takes the old one's place only once it is whole.
import { existsSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { join } from "node:path";
import {
  type Installer,
  type Job,
  LOOKUP_LIMIT_MS,
  prepareRoot,
  removeFolder,
  replaceFolder,
  runStep,
} from "./installer";
import { installDependencies } from "./npm";
import type { GitSource } from "./sources";

// Nobody is there to answer a prompt, and no redirect may lead to a transport that runs a program.
const GIT_VARIABLES = { GIT_TERMINAL_PROMPT: "0", GIT_ALLOW_PROTOCOL: "http:https:ssh:git" };
const SHORT_COMMIT = 7;

const isCommit = (ref: string) => /^[\da-f]{7,64}$/i.test(ref);

/** In the order in which a clone chooses; "^{}" is the commit that an annotated tag points at. */
function refNames(ref: string | undefined): string[] {
  return ref === undefined ? ["HEAD"] : [`refs/heads/${ref}`, `refs/tags/${ref}^{}`, `refs/tags/${ref}`];
}

export function gitInstaller({ url, ref, name, root, folder }: GitSource, job: Job): Installer {
  const step = { cwd: root, env: { ...job.env, ...GIT_VARIABLES }, signal: job.signal };
  const inClone = (clone: string, ...args: string[]) =>
    // Named outright: where it is missing, git would work on the project's own repository above it.
    runStep("git", ["--git-dir=.git", ...args], { ...step, cwd: clone, failure: `git could not read ${name}` });

  async function cloneInto(clone: string): Promise<void> {
    const fetching = { ...step, failure: `git could not fetch ${name}` };
    const pinned = ref !== undefined && isCommit(ref);
    // A server hands out no single commit by a short id, so that takes the whole history.
    const options = pinned ? ["--no-checkout"] : ["--depth=1", ...(ref ? [`--branch=${ref}`] : [])];
    await runStep("git", ["clone", "--quiet", ...options, "--", url, clone], fetching);
    if (pinned) await runStep("git", ["checkout", "--quiet", ref, "--"], { ...fetching, cwd: clone });
  }

  return {
    root,
    folder,
    async install() {
      if (existsSync(folder) && (await inClone(folder, "status", "--porcelain", "--", ".", ":!node_modules"))) {
        throw new Error(`Files in ${folder} were changed and would be lost. Undo that, or remove the package first.`);
      }
      prepareRoot(root);
      const work = await mkdtemp(join(root, ".installing-"));
      try {
        job.progress(`Fetching ${name} with git…`);
        await cloneInto(join(work, "new"));
        await installDependencies(join(work, "new"), name, job);
        await replaceFolder(folder, join(work, "new"), join(work, "old"));
      } finally {
        await removeFolder(work);
      }
    },
    remove: () => removeFolder(folder),
    async findUpdate() {
      const installed = await inClone(folder, "rev-parse", "HEAD");
      if (ref && isCommit(ref) && installed.startsWith(ref.toLowerCase())) return undefined;
      const lookup = { ...step, failure: `git could not reach ${name}`, timeoutMs: LOOKUP_LIMIT_MS };
      const listed = await runStep("git", ["ls-remote", "--", url, ...refNames(ref)], lookup);
      const lines = listed.split("\n").map((line) => line.split("\t"));
      const [found] = refNames(ref).flatMap((wanted) => lines.find(([, each]) => each === wanted)?.[0] ?? []);
      const newest = found ?? (ref && isCommit(ref) ? ref : undefined);
      if (!newest) throw new Error(`${name} has no branch or tag ${ref ?? "HEAD"}.`);
      if (newest === installed) return undefined;
      return { from: installed.slice(0, SHORT_COMMIT), to: newest.slice(0, SHORT_COMMIT) };
    },
  };
}
