// Which editors this computer has, and which one is in force.
import { findProgram, isProgram } from "@tolvan-ai/base";
import { splitCommand } from "../../../shared/command-line";
import type { EditorCandidate } from "../../../shared/files";
import { programName, runsInTerminal, TERMINAL_EDITORS } from "./programs";

interface Family {
  readonly name: string;
  /**
   * Tried in this order on the PATH. They also serve to find the display name of a command that
   * came from elsewhere, so alternative program names belong here too.
   */
  readonly commands: readonly string[];
  /** Where it is installed on each system, for when its command is not on the PATH. */
  readonly paths: { readonly [Platform in NodeJS.Platform]?: string };
}

/** In the order of preference. */
const FAMILIES: readonly Family[] = [
  {
    name: "Visual Studio Code",
    commands: ["code"],
    paths: {
      darwin: "/Applications/Visual Studio Code.app/Contents/Resources/app/bin/code",
      win32: "%LOCALAPPDATA%\\Programs\\Microsoft VS Code\\bin\\code.cmd",
    },
  },
  {
    name: "Visual Studio Code Insiders",
    commands: ["code-insiders"],
    paths: {
      darwin: "/Applications/Visual Studio Code - Insiders.app/Contents/Resources/app/bin/code-insiders",
      win32: "%LOCALAPPDATA%\\Programs\\Microsoft VS Code Insiders\\bin\\code-insiders.cmd",
    },
  },
  {
    name: "Cursor",
    commands: ["cursor"],
    paths: {
      darwin: "/Applications/Cursor.app/Contents/Resources/app/bin/cursor",
      win32: "%LOCALAPPDATA%\\Programs\\cursor\\resources\\app\\bin\\cursor.cmd",
    },
  },
  {
    name: "Windsurf",
    commands: ["windsurf"],
    paths: {
      darwin: "/Applications/Windsurf.app/Contents/Resources/app/bin/windsurf",
      win32: "%LOCALAPPDATA%\\Programs\\Windsurf\\bin\\windsurf.cmd",
    },
  },
  {
    name: "VSCodium",
    commands: ["codium"],
    paths: { darwin: "/Applications/VSCodium.app/Contents/Resources/app/bin/codium" },
  },
  { name: "Zed", commands: ["zed"], paths: { darwin: "/Applications/Zed.app/Contents/MacOS/zed" } },
  {
    name: "Sublime Text",
    commands: ["subl", "sublime_text"],
    paths: { darwin: "/Applications/Sublime Text.app/Contents/SharedSupport/bin/subl" },
  },
  {
    name: "IntelliJ IDEA",
    commands: ["idea", "idea64"],
    paths: { darwin: "/Applications/IntelliJ IDEA.app/Contents/MacOS/idea" },
  },
  {
    name: "WebStorm",
    commands: ["webstorm", "webstorm64"],
    paths: { darwin: "/Applications/WebStorm.app/Contents/MacOS/webstorm" },
  },
  {
    name: "PyCharm",
    commands: ["pycharm", "pycharm64"],
    paths: { darwin: "/Applications/PyCharm.app/Contents/MacOS/pycharm" },
  },
  {
    name: "GoLand",
    commands: ["goland", "goland64"],
    paths: { darwin: "/Applications/GoLand.app/Contents/MacOS/goland" },
  },
  { name: "Notepad++", commands: ["notepad++"], paths: { win32: "%ProgramFiles%\\Notepad++\\notepad++.exe" } },
];

/**
 * Gives a name in every case, even if nothing is found: "nano" is returned unchecked when neither
 * it nor any other terminal editor is on the PATH.
 */
function lastResort(platform: NodeJS.Platform, onPath: (program: string) => boolean): string {
  if (platform === "win32") return "notepad";
  return ["nano", ...TERMINAL_EDITORS].find(onPath) ?? "nano";
}

/** The editors found on this computer, the best first; never empty. */
export function detectEditors(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  exists: (path: string) => boolean = isProgram,
): EditorCandidate[] {
  const onPath = (program: string) => findProgram(program, { env, platform, exists }) !== undefined;
  const installed = FAMILIES.flatMap((family) => {
    // Variables such as %LOCALAPPDATA% are filled in from `env`. One that is not set stays as
    // written, and the path then normally fails the check below.
    const path = family.paths[platform]?.replace(/%(\w+)%/g, (written, name: string) => env[name] ?? written);
    // The known place is tried before the PATH. The quotes keep a path with spaces in one piece
    // when the command is split later. A family found in neither way adds nothing.
    return path && exists(path) ? `"${path}"` : (family.commands.find(onPath) ?? []);
  });
  // VISUAL goes before EDITOR. A value whose program cannot be found is dropped, as is an unset or
  // blank one.
  const preferred = [env["VISUAL"], env["EDITOR"]]
    .map((command) => command?.trim() ?? "")
    .filter((command) => onPath(splitCommand(command)[0] ?? ""));

  // The first command for a program wins, and the map keeps the order of insertion. If "code" was
  // found as installed and EDITOR is "code --wait", both have the same key and the second is
  // skipped, along with its argument.
  const candidates = new Map<string, EditorCandidate>();
  for (const command of [...installed, ...preferred, lastResort(platform, onPath)]) {
    const [program = "", ...args] = splitCommand(command);
    const key = programName(program);
    if (key === "" || candidates.has(key)) continue;
    // A program outside the families, such as one named only in EDITOR, is shown under its key.
    const name = FAMILIES.find((family) => family.commands.includes(key))?.name ?? key;
    candidates.set(key, { command, name, terminal: runsInTerminal(key, args) });
  }
  return [...candidates.values()];
}

/** The command in force: the desktop's choice, else the one in the agent's settings, else the best one found. */
export function chooseEditor(chosen: string, shared: () => string | undefined): string {
  // A function, so that the search of the disk runs only if both settings are blank.
  const detected = () => detectEditors(process.platform, process.env)[0]?.command;
  return chosen.trim() || shared()?.trim() || detected() || "";
}
