// The settings with which a repository has git run a program. A folder that came in an archive brings them along.

/** When git runs the program. */
type GitProgramUse =
  /** For every status. */
  | "monitor"
  /** Whenever a file's content goes in or out. */
  | "filter"
  /** To reach a remote. */
  | "transport"
  /** A partial clone reaches its remote for whatever a diff lacks. */
  | "lazy-fetch"
  /** For a diff, a merge or a signature. */
  | "driver"
  /** A hook outside the hooks folder, or settings that count only on another branch or in another worktree. */
  | "hidden";

const USES: readonly (readonly [GitProgramUse, RegExp])[] = [
  ["monitor", /^core\.fsmonitor$/],
  ["filter", /^filter\..*\.(clean|smudge|process)$/s],
  ["transport", /^core\.(sshcommand|askpass|gitproxy|alternaterefscommand)$/],
  ["transport", /^(remote\..*\.(uploadpack|receivepack|vcs)|credential\.(.*\.)?helper|protocol\.(.*\.)?allow)$/s],
  ["lazy-fetch", /^(extensions\.partialclone|remote\..*\.promisor)$/s],
  ["driver", /^(diff\.external|(diff|merge|gpg)\.(.*\.)?(command|textconv|driver|program|defaultkeycommand))$/s],
  // "git log --help" starts the viewer that the configuration names.
  ["driver", /^(man|browser)\..*\.(cmd|path)$/s],
  // Has a diff open the repositories of submodules, also of those that only the history names.
  ["driver", /^diff\.submodule$/],
  ["hidden", /^(hook\..*\.command|includeif\..*\.path)$/s],
];
const OWN_SCOPES = ["local", "worktree"];

export const LIST_GIT_SETTINGS = ["config", "--list", "--show-scope", "-z"];

export interface GitProgram {
  readonly key: string;
  readonly value: string;
  readonly use: GitProgramUse;
  /** It came with the folder, not from the user's or the system's configuration. */
  readonly own: boolean;
}

/** Reads what git prints for `LIST_GIT_SETTINGS`, and gives the settings that name a program, in order. */
export function parseGitPrograms(output: string): GitProgram[] {
  return [...output.matchAll(/(?<![^\0])([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g)].flatMap(
    ([, scope = "", key = "", value = "true"]) => {
      const use = USES.find(([, keys]) => keys.test(key))?.[0];
      // As a switch it means git's own monitor.
      if (!use || (use === "monitor" && ["true", "false"].includes(value))) return [];
      return { key, value, use, own: OWN_SCOPES.includes(scope) };
    },
  );
}

/** The paths of the submodules in what `git ls-files --stage -z` prints. */
export function parseSubmodules(index: string): string[] {
  return Array.from(index.matchAll(/(?<![^\0])160000 \w+ \d\t([^\0]+)/g), ([, path = ""]) => path);
}
