// Where a push sends a branch, decided by git's settings alone.
import type { GitSettings } from "../git-output";

export interface PushRoute {
  /** A remote's name, or an address. */
  readonly remote: string;
  /** Such as "refs/heads/topic". */
  readonly to: string;
  /** For the push to name: without any, settings can send other branches along and leave this one out. */
  readonly refspec: string;
  /** To another repository than the one in which `gh` opens pull requests. */
  readonly apart: boolean;
}

/**
 * Null without a remote. A branch that follows one of another name, such as "upstream/main", does not go there: that may
 * be the repository that the user has forked.
 */
export function pushRoute(head: string, remotes: readonly string[], settings: GitSettings): PushRoute | null {
  const setting = (key: string) => {
    const value = settings.get(key)?.at(-1);
    // As a remote, "." is this repository itself, for a branch that follows another one here.
    return value === "." ? undefined : value;
  };
  const branch = `refs/heads/${head}`;
  const followed = setting(`branch.${head}.merge`) ?? branch;
  const source = setting(`branch.${head}.remote`);
  const usual = remotes.includes("origin") ? "origin" : (source ?? remotes[0]);
  const named = setting(`branch.${head}.pushremote`) ?? setting("remote.pushdefault");
  const remote = named ?? (followed === branch && source ? source : usual);
  if (remote === undefined) return null;
  const apart = ![undefined, remote].includes(homeOfPullRequests(remotes, setting));

  for (const refspec of settings.get(`remote.${remote}.push`) ?? []) {
    const to = destination(refspec, branch);
    if (to) return { remote, to, apart, refspec: `${refspec.startsWith("+") ? "+" : ""}${branch}:${to}` };
  }
  // The checkout of somebody's pull request follows an address, and maybe their "main" under another name.
  const asFollowed =
    remote === source &&
    (!remotes.includes(source) || ["upstream", "tracking"].includes(setting("push.default") ?? ""));
  const to = asFollowed ? followed : branch;
  return { remote, to, apart, refspec: `${branch}:${to}` };
}

/** As `gh` chooses. The user may have told it of a repository that is no remote here, such as "team/app". */
function homeOfPullRequests(remotes: readonly string[], setting: (key: string) => string | undefined) {
  for (const name of remotes) {
    const chosen = setting(`remote.${name}.gh-resolved`);
    if (chosen) return chosen === "base" ? name : chosen;
  }
  return ["upstream", "github", "origin"].find((name) => remotes.includes(name));
}

/** Where a refspec such as "HEAD:refs/for/main" or "refs/heads/*:refs/heads/ada/*" sends the branch; null when it means others. */
function destination(refspec: string, branch: string): string | null {
  const [from = "", to = ""] = refspec.replace(/^\+/, "").split(":");
  const [start = "", end] = from.split("*");
  if (end === undefined) return ["HEAD", "@", branch].includes(from) ? to || branch : null;
  if (!branch.startsWith(start) || !branch.endsWith(end)) return null;
  return to.replace("*", () => branch.slice(start.length, branch.length - end.length)) || branch;
}
