// An app started from the macOS dock inherits a bare PATH, and so does a command that comes to a Mac by SSH. The user's
// own is the one that their login shell builds.
import { runProgram } from "@tolvan-ai/base";

const MARKER = "__TOLVAN_PATH__";
// The markers keep the path apart from whatever the shell's start-up files print.
export const PATH_PROBE = `printf %s ${MARKER}; printenv PATH; printf %s ${MARKER}`;

/** What the probe told. */
export function parseShellPath(output: string): string | undefined {
  const first = output.indexOf(MARKER);
  const last = output.lastIndexOf(MARKER);
  if (last <= first) return undefined;
  return output.slice(first + MARKER.length, last).trim() || undefined;
}

function mergePath(login: string, inherited: string): string {
  return [...new Set(`${login}:${inherited}`.split(":").filter(Boolean))].join(":");
}

/**
 * The PATH as the user's login shell sets it. Never fails: without an answer from the shell the inherited path stands.
 */
export async function loginShellPath(shell: string, inherited: string, timeoutMs: number): Promise<string> {
  const env = { ...process.env, DISABLE_AUTO_UPDATE: "true" };
  // Interactive shells ignore the request to end.
  const run = await runProgram(shell, ["-ilc", PATH_PROBE], { env, timeoutMs, graceMs: 0 });
  const login = run.kind === "exited" && run.code === 0 && parseShellPath(run.stdout.toString());
  return login ? mergePath(login, inherited) : inherited;
}
