// A repository's own configuration can name programs that git runs for a mere status or diff, and a folder that came
// in an archive brings that configuration along. None of them runs until the user has vouched for the folder.
import { UserError } from "@tolvan-ai/base";
import { type GitProgram, LIST_GIT_SETTINGS, parseGitPrograms, parseSubmodules } from "@tolvan-ai/cli";
import { succeeded, type ToolRunner } from "../tool-runner";
import { type GitFiles, holdsRepository } from "./git-files";

/** A partial clone fetches what a diff lacks. */
const NO_FETCHING = ["", "file.", "git.", "ssh.", "http.", "https.", "ext."].map(
  (protocol) => `protocol.${protocol}allow=never`,
);
/** Those that a commit or a push runs. */
const HOOKS = `pre-commit prepare-commit-msg commit-msg post-commit post-index-change pre-auto-gc pre-push
  reference-transaction`.split(/\s+/);

export const NO_HOOKS = "core.hooksPath=/dev/null";

/** Of repositories that are looked into together. Some hold thousands, and each look starts git several times. */
export const LOOKS_AT_ONCE = 8;

/** "change" writes files or the index; "fetch" also needs the remote. */
export type GitPurpose = "look" | "change" | "fetch";

/** What cannot be done without. A file that skipped its filter would be stored wrong: a secret, say, in the clear. */
const NEEDED: Readonly<Record<GitPurpose, readonly GitProgram["use"][]>> = {
  look: [],
  change: ["filter", "hidden"],
  fetch: ["filter", "hidden", "transport"],
};

function refuse(folder: string, purpose: GitPurpose): never {
  const key = purpose === "look" ? "failure.trustToLook" : "failure.trustToChange";
  throw new UserError({ key, values: { folder } });
}

/** What puts the user's own programs, or none, in the place of the repository's. */
function overrides(programs: readonly GitProgram[], root: string, purpose: GitPurpose): string[] {
  const ofUser = new Map(programs.flatMap(({ own, key, value }) => (own ? [] : [[key, value]])));
  return programs.flatMap(({ own, key, value, use }) => {
    const usersOwn = ofUser.get(key);
    // A repository that repeats the user's own program adds none.
    if (!own || (use !== "hidden" && value === usersOwn)) return [];
    if (NEEDED[purpose].includes(use)) refuse(root, purpose);
    if (use === "transport") return NO_FETCHING;
    if (use !== "filter" && use !== "monitor") return [];
    // Such a name cannot be written on a command line.
    if (/[=\uFFFD]/.test(key)) refuse(root, purpose);
    if (usersOwn) return `${key}=${usersOwn}`;
    return use === "filter" ? [`${key}=`, `${key.replace(/(?<=\.)\w+$/, "required")}=false`] : `${key}=`;
  });
}

/** The programs that one repository names, and where its submodules lie. */
async function look(run: ToolRunner, files: GitFiles, root: string, purpose: GitPurpose) {
  const git = async (...args: string[]) => succeeded(await run("git", { cwd: root, args }), args);
  const [config, index] = await Promise.all([
    git(...LIST_GIT_SETTINGS),
    git(...settingOptions(["core.fsmonitor=", ...NO_FETCHING]), "ls-files", "--stage", "-z"),
  ]);
  const submodules = parseSubmodules(index.stdout).map(async (path) => {
    if (index.lossy && path.includes("\uFFFD")) refuse(root, purpose);
    const folder = files.path.resolve(root, path);
    return (await files.isFolder(folder)) && (await holdsRepository(files, folder)) ? folder : [];
  });
  return { programs: parseGitPrograms(config.stdout), submodules: (await Promise.all(submodules)).flat() };
}

/** The programs of the repository and of each submodule: a status also runs in those, with their configuration. */
async function programsBelow(
  run: ToolRunner,
  files: GitFiles,
  root: string,
  purpose: GitPurpose,
): Promise<GitProgram[][]> {
  const seen = new Set<string>();
  async function lookBelow(folder: string) {
    const place = await files.realPath(folder);
    // Links on the way can make submodules hold each other without end.
    if (seen.has(place)) return [];
    seen.add(place);
    // One that keeps its files elsewhere ("core.worktree") has its own submodules where they would be missed.
    const args = ["rev-parse", "--show-toplevel"];
    const top = succeeded(await run("git", { cwd: folder, args }), args).stdout.slice(0, -1);
    if (files.path.relative(top, place) !== "") refuse(folder, purpose);
    return look(run, files, folder, purpose);
  }
  const looks = [await look(run, files, root, purpose)];
  const ahead = looks.flatMap(({ submodules }) => submodules);
  while (ahead.length > 0) {
    const found = (await Promise.all(ahead.splice(0, LOOKS_AT_ONCE).map(lookBelow))).flat();
    looks.push(...found);
    ahead.push(...found.flatMap(({ submodules }) => submodules));
  }
  return looks.map(({ programs }) => programs);
}

/**
 * The options, to stand before a command, with which git works on the repository in `root` without running its programs
 * or any hook. Fails where the purpose needs one of those programs.
 */
export async function safeGitOptions(
  run: ToolRunner,
  files: GitFiles,
  root: string,
  purpose: GitPurpose = "look",
): Promise<string[]> {
  const repositories = await programsBelow(run, files, root, purpose);
  return settingOptions(new Set([NO_HOOKS, ...repositories.flatMap((programs) => overrides(programs, root, purpose))]));
}

/** For a commit or a push, whose checks must not be skipped in silence: fails where there is any program or hook. */
export async function requireNoPrograms(run: ToolRunner, files: GitFiles, root: string): Promise<void> {
  const args = ["rev-parse", "--git-path", "hooks"];
  const hooks = files.path.resolve(root, succeeded(await run("git", { cwd: root, args }), args).stdout.slice(0, -1));
  const present = await Promise.all(HOOKS.map((name) => files.exists(files.path.join(hooks, name))));
  const programs = (await programsBelow(run, files, root, "change")).flat();
  if (present.includes(true) || programs.some(({ own }) => own)) refuse(root, "change");
}

function settingOptions(settings: Iterable<string>): string[] {
  return [...settings].flatMap((setting) => ["-c", setting]);
}
