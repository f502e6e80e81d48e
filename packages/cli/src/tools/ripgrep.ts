// Runs the search program that comes with the package.
import { delimiter, dirname } from "node:path";
import { startProgram } from "@tolvan-ai/base";
import { ABORTED, throwIfAborted } from "./files";

// Hidden files are a project's own; what git ignores, and its own folder, are not.
const WALK = ["--no-config", "--no-messages", "--hidden", "--no-require-git"];
const WITHOUT_GIT = "--glob=!.git";
const MAX_ERROR_CHARACTERS = 2000;
const EXIT_TROUBLE = 2;

export interface Search {
  readonly options: readonly string[];
  readonly folder: string;
  readonly target: string;
  readonly separator: string;
  readonly signal: AbortSignal;
}

/** Undefined on a platform for which the package has no program. */
export async function packagedRipgrep(): Promise<string | undefined> {
  return (await import("@vscode/ripgrep").catch(() => undefined))?.rgPath;
}

/** The variable that lets commands find the program, after one that the user may have installed. */
export async function pathWithRipgrep(): Promise<Record<string, string>> {
  const ripgrep = await packagedRipgrep();
  if (!ripgrep) return {};
  const spelled = process.platform === "win32" && Object.keys(process.env).find((name) => /^path$/i.test(name));
  const name = spelled || "PATH";
  return { [name]: [process.env[name], dirname(ripgrep)].filter(Boolean).join(delimiter) };
}

/** Runs a search. Gives the output record by record. Leaving the loop ends the search. */
export async function* ripgrep({ options, folder, target, separator, signal }: Search): AsyncGenerator<string> {
  const { rgPath } = await import("@vscode/ripgrep");
  throwIfAborted(signal);
  const args = [...WALK, "--path-separator=/", ...options, WITHOUT_GIT, "--", target];
  const { child, end: endSearch } = startProgram(rgPath, args, { cwd: folder });
  const stop = () => void endSearch();
  signal.addEventListener("abort", stop);
  child.stdin.destroy();
  let errors = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(0, MAX_ERROR_CHARACTERS);
  });
  const ended = new Promise<number | null | Error>((resolve) => child.on("error", resolve).on("close", resolve));
  try {
    let rest = "";
    for await (const text of child.stdout.setEncoding("utf8")) {
      const records = `${rest}${text}`.split(separator);
      rest = records.pop() ?? "";
      yield* records;
    }
    const end = await ended;
    if (signal.aborted) throw new Error(ABORTED);
    if (end instanceof Error) throw new Error(`The search could not start: ${end.message}`);
    // A file that cannot be read gives this code too, but no message; so does a glob that leaves no file to search.
    if (end === EXIT_TROUBLE && errors.trim() !== "") throw new Error(`The search failed: ${errors.trim()}`);
  } finally {
    signal.removeEventListener("abort", stop);
    stop();
  }
}
