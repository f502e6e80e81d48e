// A repository's own configuration can name programs that git runs for a mere status or diff, and a folder that came
// in an archive brings that configuration along. Reading runs none of them until the user has vouched for the folder.
import { succeeded, type ToolRunner } from "../tool-runner";
import { type GitFiles, holdsRepository } from "./git-files";

const OWN_SCOPES = new Set(["local", "worktree"]);
const CONTENT_PROGRAMS = /^(core\.fsmonitor|filter\..*\.(clean|smudge|process))$/s;
/** A partial clone fetches what a diff lacks. */
const FETCH_PROGRAMS =
  /^(core\.(sshcommand|askpass|gitproxy|alternaterefscommand)|remote\..*\.(uploadpack|vcs)|credential\.(.*\.)?helper|protocol\.(.*\.)?allow)$/s;
const NO_FETCHING = ["", "file.", "git.", "ssh.", "http.", "https.", "ext."].map(
  (protocol) => `protocol.${protocol}allow=never`,
);
const NESTED_REPOSITORY = /(?<![^\0])160000 \w+ \d\t([^\0]+)/g;

export const NO_HOOKS = "core.hooksPath=/dev/null";

interface Setting {
  readonly own: boolean;
  readonly key: string;
  readonly value: string;
}

/** Reads `git config --list --show-scope -z`. */
function parseSettings(output: string): Setting[] {
  return Array.from(output.matchAll(/([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g), ([, scope = "", key = "", value = ""]) => ({
    own: OWN_SCOPES.has(scope),
    key,
    value,
  }));
}

function refuse(folder: string): never {
  throw new Error(`Git's settings in ${folder} may run programs. Trust the folder to see its changes.`);
}

/** What puts the user's own programs, or none, in the place of the repository's. */
function overrides(settings: readonly Setting[], root: string): string[] {
  return settings.flatMap(({ own, key }) => {
    if (own && FETCH_PROGRAMS.test(key)) return NO_FETCHING;
    if (!own || !CONTENT_PROGRAMS.test(key)) return [];
    // Such a name cannot be written on a command line.
    if (/[=\uFFFD]/.test(key)) refuse(root);
    const usersOwn = settings.findLast((other) => !other.own && other.key === key)?.value;
    if (usersOwn) return `${key}=${usersOwn}`;
    return key.startsWith("filter.") ? [`${key}=`, `${key.replace(/\w+$/, "required")}=false`] : `${key}=`;
  });
}

/** A status also runs in each submodule, with that one's configuration. */
async function overridesBelow(run: ToolRunner, files: GitFiles, root: string): Promise<string[]> {
  const git = async (...args: string[]) => succeeded(await run("git", { cwd: root, args }), args);
  const [config, index] = await Promise.all([
    git("config", "--list", "--show-scope", "-z"),
    git(...settingOptions(["core.fsmonitor=", ...NO_FETCHING]), "ls-files", "--stage", "-z"),
  ]);
  const nested = Array.from(index.stdout.matchAll(NESTED_REPOSITORY), async ([, path = ""]) => {
    if (index.lossy && path.includes("\uFFFD")) refuse(root);
    const folder = files.path.resolve(root, path);
    if (!(await files.isFolder(folder)) || !(await holdsRepository(files, folder))) return [];
    // One that keeps its files elsewhere ("core.worktree") has its own submodules where they would be missed.
    const top = (await git("-C", folder, "rev-parse", "--show-toplevel")).stdout.slice(0, -1);
    if (files.path.relative(top, await files.realPath(folder)) !== "") refuse(folder);
    return overridesBelow(run, files, folder);
  });
  return [...overrides(parseSettings(config.stdout), root), ...(await Promise.all(nested)).flat()];
}

/** The options, to stand before a command, with which git reads the repository in `root` without running its programs. */
export async function safeGitOptions(run: ToolRunner, files: GitFiles, root: string): Promise<string[]> {
  return settingOptions(new Set([NO_HOOKS, ...(await overridesBelow(run, files, root))]));
}

function settingOptions(settings: Iterable<string>): string[] {
  return [...settings].flatMap((setting) => ["-c", setting]);
}
