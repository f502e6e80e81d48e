// Which shells a terminal tab on this computer can run.
import { userInfo } from "node:os";
import { posix, win32 } from "node:path";
import { getPowerShellConfig, getShellConfig } from "@tolvan-ai/cli";
import type { ShellKind } from "../../shared/terminals";

export interface ShellEntry {
  readonly kind: ShellKind;
  readonly file: string;
  /** For an interactive tab. */
  readonly args: readonly string[];
  /** Placed before a command, to run it and exit. */
  readonly commandArgs: readonly string[];
  /** How lists name the shell. */
  readonly name: string;
  /** How the names of its tabs start. */
  readonly label: string;
}

/** The shells of this computer, the session's own first. On Windows there may be none. */
export function findShells(platform: NodeJS.Platform, shellPath?: string): ShellEntry[] {
  if (platform !== "win32") return [loginShell()];
  return windowsShells(
    ifThere(() => getShellConfig(shellPath).shell),
    ifThere(() => getPowerShellConfig().shell),
  );
}

/** Each of these look-ups throws to say that there is no such shell. */
function ifThere(lookUp: () => string | null): string | null {
  try {
    return lookUp();
  } catch {
    return null;
  }
}

function loginShell(): ShellEntry {
  const file = process.env["SHELL"] || ifThere(() => userInfo().shell) || "/bin/zsh";
  const name = posix.basename(file);
  // A login shell may set the PATH anew, as on Debian, and only an interactive one would add the user's own folders.
  return { kind: "login", file, args: ["-l"], commandArgs: ["-c"], name, label: name };
}

export function windowsShells(bash: string | null, powerShell: string | null): ShellEntry[] {
  return [...(bash ? [windowsBash(bash)] : []), ...(powerShell ? [windowsPowerShell(powerShell)] : [])];
}

function windowsLabel(file: string): string {
  return win32.basename(file).replace(/\.exe$/i, "");
}

function windowsBash(file: string): ShellEntry {
  const label = windowsLabel(file);
  const name = /(?:^|[\\/])git[\\/]/i.test(file) ? "Git Bash" : label;
  // The bash in system32 only starts the Linux subsystem, which logs in by itself.
  if (/[\\/]system32[\\/]bash\.exe$/i.test(file)) {
    return { kind: "bash", file, args: [], commandArgs: ["-c"], name, label };
  }
  return { kind: "bash", file, args: ["--login", "-i"], commandArgs: ["--login", "-c"], name, label };
}

function windowsPowerShell(file: string): ShellEntry {
  const commandArgs = ["-NoLogo", "-Command"];
  return { kind: "powershell", file, args: ["-NoLogo"], commandArgs, name: "PowerShell", label: windowsLabel(file) };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences are made of control characters
const ESCAPE_START = /^\x1b(?:\][^\x07\x1b]*(?:\x07|\x1b\\)|\[[0-?]*[ -/]*[@-~]|[@-Z\\^_])/;

/**
 * A new shell's output without the line breaks before its first visible character: some prompts start with an
 * empty line, which would leave the tab's first row empty. `printed` tells that a visible character came.
 */
export function startedOutput(chunk: string): { readonly data: string; readonly printed: boolean } {
  let escapes = "";
  let rest = chunk;
  while (rest !== "") {
    const sequence = ESCAPE_START.exec(rest)?.[0];
    if (!sequence && rest[0] !== "\r" && rest[0] !== "\n") return { data: escapes + rest, printed: true };
    escapes += sequence ?? "";
    rest = rest.slice(sequence?.length ?? 1);
  }
  return { data: escapes, printed: false };
}
