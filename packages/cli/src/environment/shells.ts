// Finding the programs that run commands, always by full path: Windows looks a bare name up in the working folder.

import { basename, dirname, isAbsolute, join } from "node:path";
import { isProgram, pathCandidates, runProgramSync } from "@tolvan-ai/base";
import { expandHome } from "./places";

export interface ShellConfig {
  shell: string;
  /** The command follows these as one more argument. */
  args: string[];
}

function below(variable: string, ...parts: string[]): string[] {
  const folder = process.env[variable];
  return folder ? [join(folder, ...parts)] : [];
}

/** Windows' own bash.exe only starts the user's Linux, and is there without one. Docker's has no bash. */
function hasLinux(): boolean {
  const place = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Lxss`;
  const names = runProgramSync("reg", ["query", place, "/s", "/v", "DistributionName"]);
  return /REG_SZ\s+(?!docker-desktop)\S/.test(names ?? "");
}

function windowsBash(): string | undefined {
  const startsLinux = (path: string) => /\\(system32|windowsapps)\\/i.test(path);
  const onPath = pathCandidates("bash").filter(isProgram);
  const ofGit = [
    ...below("ProgramFiles", "Git", "bin", "bash.exe"),
    ...below("ProgramFiles(x86)", "Git", "bin", "bash.exe"),
    ...below("LOCALAPPDATA", "Programs", "Git", "bin", "bash.exe"),
    ...pathCandidates("git")
      .filter(isProgram)
      .map((git) => join(dirname(dirname(git)), "bin", "bash.exe")),
  ];
  return ofGit.find(isProgram) ?? onPath.find((path) => !startsLinux(path)) ?? onPath.find(hasLinux);
}

function unixBashes(): string[] {
  // The model writes bash: the user's shell serves only when it reads that language.
  const own = process.env["SHELL"] ?? "";
  const readsBash = isAbsolute(own) && ["bash", "zsh"].includes(basename(own));
  return [...(readsBash ? [own] : []), "/bin/bash", ...pathCandidates("bash"), "/bin/sh"];
}

export function getShellConfig(shellPath?: string): ShellConfig {
  if (shellPath) {
    const shell = expandHome(shellPath);
    if (!isProgram(shell)) throw new Error(`The shell ${shell} (shellPath in settings.json) was not found.`);
    return { shell, args: ["-c"] };
  }
  const shell = process.platform === "win32" ? windowsBash() : unixBashes().find(isProgram);
  if (!shell)
    throw new Error("No bash was found: install one (Git Bash on Windows) or set shellPath in settings.json.");
  return { shell, args: ["-c"] };
}

export function getPowerShellConfig(): ShellConfig {
  const shell = [
    ...pathCandidates("pwsh"),
    ...below("ProgramFiles", "PowerShell", "7", "pwsh.exe"),
    ...pathCandidates("powershell"),
    ...below("SystemRoot", "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
  ].find(isProgram);
  if (!shell) throw new Error("PowerShell was not found on this computer.");
  return { shell, args: ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command"] };
}
