// An app started from the macOS dock inherits a bare PATH; the user's own is the one their login shell builds.
import { execFile } from "node:child_process";
import { promisify } from "node:util";

const MARKER = "__TOLVAN_PATH__";
// The markers keep the path apart from whatever the shell's start-up files print.
const PROBE = `printf %s ${MARKER}; printenv PATH; printf %s ${MARKER}`;

export function parseShellPath(output: string): string | undefined {
  const first = output.indexOf(MARKER);
  const last = output.lastIndexOf(MARKER);
  if (last <= first) return undefined;
  return output.slice(first + MARKER.length, last).trim() || undefined;
}

export function mergePath(login: string, inherited: string): string {
  return [...new Set(`${login}:${inherited}`.split(":").filter(Boolean))].join(":");
}

/** Never fails: without an answer from the shell the inherited path stands. */
export async function loginShellPath(shell: string, inherited: string, timeoutMs: number): Promise<string> {
  try {
    const { stdout } = await promisify(execFile)(shell, ["-ilc", PROBE], {
      env: { ...process.env, DISABLE_AUTO_UPDATE: "true" },
      timeout: timeoutMs,
      // Interactive shells ignore SIGTERM.
      killSignal: "SIGKILL",
    });
    const login = parseShellPath(stdout);
    return login ? mergePath(login, inherited) : inherited;
  } catch {
    return inherited;
  }
}
