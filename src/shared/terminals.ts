// A session's terminal tabs as the snapshot and the terminal stream carry them.

export const SHELL_KINDS = ["bash", "powershell", "login"] as const;
export type ShellKind = (typeof SHELL_KINDS)[number];

/** The characters of output that are kept for each shell tab. */
export const TERMINAL_OUTPUT_LIMIT = 524_288;

export interface ShellChoice {
  readonly kind: ShellKind;
  readonly name: string;
}

/** "tolvan" is the agent. */
export type TerminalOpener = "user" | "tolvan";

type ShellStatus = { readonly kind: "running" } | { readonly kind: "exited"; readonly code: number };

export interface CommandSource {
  readonly kind: "background" | "step";
  readonly id: string;
}

export interface ShellTabView {
  readonly kind: "shell";
  readonly id: string;
  readonly name: string;
  readonly shell: ShellKind;
  readonly status: ShellStatus;
  readonly openedBy: TerminalOpener;
}

/** The read-only output of a background command or of a shell command step. */
interface CommandTabView {
  readonly kind: "command";
  readonly id: string;
  readonly source: CommandSource;
  readonly name: string;
}

export type TerminalTabView = ShellTabView | CommandTabView;

export interface TerminalsState {
  readonly tabs: readonly TerminalTabView[];
  readonly active: string | null;
  /** The tabs with a dot: opened by the agent and not looked at yet. */
  readonly unseen: readonly string[];
}

export type TerminalOutputEvent = { readonly kind: "data"; readonly data: string } | { readonly kind: "clear" };

/** The end of a long output, from the start of a line where there is one. */
export function keepEnd(output: string): string {
  if (output.length <= TERMINAL_OUTPUT_LIMIT) return output;
  const end = output.slice(-TERMINAL_OUTPUT_LIMIT);
  return end.slice(end.indexOf("\n") + 1);
}
