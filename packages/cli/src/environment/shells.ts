/** Finding the programs that run commands, always by full path: Windows looks a bare name up in the working folder. */
import { accessSync, constants, statSync } from "node:fs";
import { basename, delimiter, dirname, isAbsolute, join } from "node:path";
import { expandHome } from "./places";

export interface ShellConfig {
  shell: string;
  /** The command follows these as one more argument. */
  args: string[];
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function allOnPath(name: string): string[] {
  const endings = process.platform === "win32" ? [".exe", ".cmd"] : [""];
  const folders = (process.env["PATH"] ?? "").split(delimiter).filter((folder) => isAbsolute(folder));
  return folders.flatMap((folder) => endings.map((ending) => join(folder, name + ending)));
}

/** `name` is given without a file ending. */
export function findOnPath(name: string): string | undefined {
  return allOnPath(name).find(isProgram);
}

function below(variable: string, ...parts: string[]): string[] {
  const folder = process.env[variable];
  return folder ? [join(folder, ...parts)] : [];
}

function windowsBashes(): string[] {
  const isWsl = (path: string) => /\\(system32|windowsapps)\\/i.test(path);
  const onPath = allOnPath("bash");
  return [
    ...below("ProgramFiles", "Git", "bin", "bash.exe"),
    ...below("ProgramFiles(x86)", "Git", "bin", "bash.exe"),
    ...below("LOCALAPPDATA", "Programs", "Git", "bin", "bash.exe"),
    ...allOnPath("git")
      .filter(isProgram)
      .map((git) => join(dirname(dirname(git)), "bin", "bash.exe")),
    ...onPath.filter((path) => !isWsl(path)),
    ...onPath.filter(isWsl),
  ];
}

function unixBashes(): string[] {
  // The model writes bash: the user's shell serves only when it reads that language.
  const own = process.env["SHELL"] ?? "";
  const readsBash = isAbsolute(own) && ["bash", "zsh"].includes(basename(own));
  return [...(readsBash ? [own] : []), "/bin/bash", ...allOnPath("bash"), "/bin/sh"];
}

export function getShellConfig(shellPath?: string): ShellConfig {
  if (shellPath) {
    const shell = expandHome(shellPath);
    if (!isProgram(shell)) throw new Error(`The shell ${shell} (shellPath in settings.json) was not found.`);
    return { shell, args: ["-c"] };
  }
  const shell = (process.platform === "win32" ? windowsBashes() : unixBashes()).find(isProgram);
  if (!shell)
    throw new Error("No bash was found: install one (Git Bash on Windows) or set shellPath in settings.json.");
  return { shell, args: ["-c"] };
}

export function getPowerShellConfig(): ShellConfig {
  const shell = [
    ...allOnPath("pwsh"),
    ...below("ProgramFiles", "PowerShell", "7", "pwsh.exe"),
    ...allOnPath("powershell"),
    ...below("SystemRoot", "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
  ].find(isProgram);
  if (!shell) throw new Error("PowerShell was not found on this computer.");
  return { shell, args: ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command"] };
}
