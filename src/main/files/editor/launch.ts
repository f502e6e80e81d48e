// What an editor command starts for a file, and starting it.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { findProgram, sentencesOf, startIndependentProgram, UserError } from "@tolvan-ai/base";
import { splitCommand } from "../../../shared/command-line";
import type { ShellKind } from "../../../shared/terminals";
import { lineOption, programName, runsInTerminal } from "./programs";

/** Carries the file to an editor that a shell starts, so that no path is ever read as a part of a command line. */
export const EDITOR_TARGET_VARIABLE = "TOLVAN_EDITOR_TARGET";

interface GuiLaunch {
  readonly kind: "gui";
  readonly program: string;
  readonly args: readonly string[];
  /** The file, with ":" and the line for editors that take it so. */
  readonly target: string;
}

interface TerminalLaunch {
  readonly kind: "terminal";
  readonly name: string;
  /** As the user typed it. */
  readonly command: string;
  /** Only those that name the line. */
  readonly args: readonly string[];
  readonly target: string;
}

export type EditorLaunch = GuiLaunch | TerminalLaunch;

interface EditorSpawnPlan {
  readonly file: string;
  readonly args: readonly string[];
  /** The arguments are quoted already. */
  readonly verbatim: boolean;
  readonly env: Readonly<Record<string, string>>;
}

export function editorLaunch(command: string, file: string, line: number | null): EditorLaunch {
  const [program, ...words] = splitCommand(command);
  if (!program) throw new UserError({ key: "failure.noEditor" });
  const name = programName(program);
  const { args, target } = line === null ? { args: [], target: file } : lineOption(name, file, line);
  if (runsInTerminal(name, words)) return { kind: "terminal", name, command: command.trim(), args, target };
  return { kind: "gui", program, args: [...words, ...args], target };
}

export function editorShellLine(launch: TerminalLaunch, shell: ShellKind): string {
  const quoted = (quote: string) => launch.args.map((arg) => `'${arg.replaceAll("'", quote)}'`);
  if (shell === "powershell") return ["&", launch.command, ...quoted("''"), `$env:${EDITOR_TARGET_VARIABLE}`].join(" ");
  return [launch.command, ...quoted("'\\''"), `"$${EDITOR_TARGET_VARIABLE}"`].join(" ");
}

function cmdWord(word: string): string {
  return /[\s&|<>^()]/.test(word) ? `"${word}"` : word;
}

/** The program and arguments that start an editor. Windows starts a batch file only through its command interpreter. */
export function editorSpawn(
  resolved: string,
  launch: GuiLaunch,
  platform: NodeJS.Platform,
  comspec = "cmd.exe",
): EditorSpawnPlan {
  if (platform !== "win32" || !/\.(?:cmd|bat)$/i.test(resolved)) {
    return { file: resolved, args: [...launch.args, launch.target], verbatim: false, env: {} };
  }
  const line = [...[resolved, ...launch.args].map(cmdWord), `"%${EDITOR_TARGET_VARIABLE}%"`].join(" ");
  const env = { [EDITOR_TARGET_VARIABLE]: launch.target };
  return { file: comspec, args: ["/d", "/s", "/c", `"${line}"`], verbatim: true, env };
}

/** Starts an editor that outlives the app, and returns once it runs. */
export async function startEditor(launch: GuiLaunch, cwd: string): Promise<void> {
  // A file that may not be executed is tried too, so that the system says what is wrong with it.
  const resolved = findProgram(launch.program) ?? findProgram(launch.program, { exists: existsSync });
  if (!resolved) throw new UserError({ key: "failure.editorMissing", values: { program: launch.program } });
  const plan = editorSpawn(resolved, launch, process.platform, process.env["ComSpec"]);
  try {
    const editor = startIndependentProgram(plan.file, plan.args, {
      cwd,
      env: { ...process.env, ...plan.env },
      verbatim: plan.verbatim,
    });
    await once(editor, "spawn");
  } catch (cause) {
    throw new UserError({ key: "failure.editorNotStarted" }, ...sentencesOf(cause));
  }
}
