// What is known about editors by the name of their program.

export const TERMINAL_EDITORS = ["vim", "vi", "nvim", "nano", "pico", "micro", "hx", "helix", "kak", "ne", "joe", "mg"];
/**
 * These count as graphical unless a flag below is among the words of the command.
 */
const EMACS = ["emacs", "emacsclient"];
const EMACS_TERMINAL_FLAGS = ["-nw", "-t", "--tty", "--no-window-system"];

const GOTO = ["code", "code-insiders", "codium", "vscodium", "cursor", "windsurf"];
const COLON = ["subl", "sublime_text", "zed", "hx", "helix"];
/**
 * Each name is listed with its 64-bit launcher too, since `programName` drops ".exe" but leaves
 * the "64": "idea64.exe" becomes "idea64".
 */
const LINE_FLAG = ["idea", "webstorm", "pycharm", "goland", "rider", "clion", "phpstorm", "rubymine", "studio"].flatMap(
  (name) => [name, `${name}64`],
);
const SHORT_LINE_FLAG = ["mate", "kate"];
const PLUS = [
  ...EMACS,
  "vim",
  "vi",
  "nvim",
  "gvim",
  "mvim",
  "nano",
  "pico",
  "micro",
  "kak",
  "gedit",
  "ne",
  "joe",
  "mg",
];

export function programName(program: string): string {
  // The folder goes first, with either slash, then one extension, then the case: "C:\My
  // Apps\Code.exe" becomes "code", the spelling that the lists above use.
  return program
    .replace(/^.*[\\/]/, "")
    .replace(/\.(?:exe|cmd|bat|com)$/i, "")
    .toLowerCase();
}

export function runsInTerminal(name: string, args: readonly string[]): boolean {
  return (
    TERMINAL_EDITORS.includes(name) || (EMACS.includes(name) && args.some((arg) => EMACS_TERMINAL_FLAGS.includes(arg)))
  );
}

/** How the editor is told to open a file at a line. One that is not known gets the file alone. */
export function lineOption(name: string, file: string, line: number): { args: string[]; target: string } {
  // `--goto` works on the argument after it, so it has to stay last in `args`, with the target
  // following directly.
  if (GOTO.includes(name)) return { args: ["--goto"], target: `${file}:${line}` };
  if (COLON.includes(name)) return { args: [], target: `${file}:${line}` };
  if (LINE_FLAG.includes(name)) return { args: ["--line", `${line}`], target: file };
  if (SHORT_LINE_FLAG.includes(name)) return { args: ["-l", `${line}`], target: file };
  if (name === "notepad++") return { args: [`-n${line}`], target: file };
  // An unknown name gets no option, as a wrong one could be taken for a file to open.
  return { args: PLUS.includes(name) ? [`+${line}`] : [], target: file };
}
