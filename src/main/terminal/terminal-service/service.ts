// The terminal tabs of one session: which exist, which one the pane shows, and which the user has not looked at.
import { TaskQueues } from "@tolvan-ai/base";
import { plainOutput } from "../../../shared/plain-text";
import type { BackgroundCommand } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import type {
  CommandSource,
  ShellChoice,
  ShellKind,
  ShellTabView,
  TerminalOpener,
  TerminalOutputEvent,
  TerminalsState,
  TerminalTabView,
} from "../../../shared/terminals";
import { withoutBlankEnd } from "../terminal-screen";
import type { ShellEntry } from "../terminal-shells";
import type { TerminalSpawner } from "./pty";
import { clip, runCommand, type TerminalRunResult } from "./run";
import { COLS, ROWS, ShellTab } from "./shell-tab";

const MAX_NAME_CHARS = 40;

export interface TerminalServiceOptions {
  readonly cwd: () => string;
  /** The session's own shell first. Asked once, at the first need. */
  readonly shells: () => readonly ShellEntry[];
  readonly spawn: TerminalSpawner;
  readonly env: NodeJS.ProcessEnv;
  readonly t: Translate;
  readonly readCommand: (source: CommandSource) => string | undefined;
  /** Whether the user has a terminal tab on screen. */
  readonly watching: () => boolean;
  readonly onChange: (state: TerminalsState) => void;
  readonly onOutput: (tabId: string, event: TerminalOutputEvent) => void;
}

/**
 * The first line of the trimmed command. With 41 characters or more it keeps 39 and an ellipsis,
 * so no name is longer than 40; a blank command gives an empty name.
 */
function outputTabName(command: string): string {
  const [line = ""] = command.trim().split(/\r?\n/, 1);
  return line.length > MAX_NAME_CHARS ? `${line.slice(0, MAX_NAME_CHARS - 1)}…` : line;
}

/**
 * `tabs` holds shell and output tabs in the order of the pane, while `shellTabs` has a process and
 * a screen for the shell tabs alone. The arrays are replaced and not changed in place, so a state
 * that was handed out stays as it was.
 */
export class TerminalService {
  private readonly shellTabs = new Map<string, ShellTab>();
  private readonly commands = new Map<string, BackgroundCommand>();
  /** By tab: of two commands at once, the second would be typed into the program of the first. */
  private readonly runs = new TaskQueues();
  private knownShells: readonly ShellEntry[] | undefined;
  private tabs: readonly TerminalTabView[] = [];
  private active: string | null = null;
  private unseen: readonly string[] = [];
  /**
   * Goes up with every shell tab and never down, so an id is not used again: after t1 and t2,
   * closing t1 makes the next one t3.
   */
  private opened = 0;

  constructor(private readonly options: TerminalServiceOptions) {}

  state(): TerminalsState {
    return { tabs: this.tabs, active: this.active, unseen: this.unseen };
  }

  choices(): ShellChoice[] {
    return this.shells().map(({ kind, name }) => ({ kind, name }));
  }

  shellKind(): ShellKind | null {
    return this.shells()[0]?.kind ?? null;
  }

  /** An interactive shell: of that kind, or the session's own. */
  open(kind: ShellKind | null, openedBy: TerminalOpener): ShellTabView {
    // Looked up before the counter moves, so a kind that is not there throws without using up a
    // number.
    const shell = this.shell(kind);
    this.opened++;
    return this.start(shell, `${shell.label} ${this.opened}`, openedBy, {});
  }

  /** A tab whose shell runs one command and ends with it. */
  openCommand(
    name: string,
    command: string,
    openedBy: TerminalOpener,
    variables: NodeJS.ProcessEnv = {},
  ): ShellTabView {
    const shell = this.shell(null);
    // The name stays as given here, but `start` builds the id from this counter.
    this.opened++;
    return this.start({ ...shell, args: [...shell.commandArgs, command] }, name, openedBy, variables);
  }

  /** An interactive shell into which the command is typed as soon as it is ready. */
  openWith(command: string): ShellTabView {
    const view = this.open(null, "user");
    const tab = this.shellTab(view.id);
    // The view is returned before anything is typed. The wait also ends when the tab closes or its
    // time runs out; `write` then ignores a tab that no longer runs.
    void tab.whenQuiet().then(() => tab.write(`${command}\r`));
    return view;
  }

  isShell(id: string): boolean {
    return this.shellTabs.has(id);
  }

  /** The text from which a new view starts; nothing for an id that is no shell tab. */
  output(id: string): string | undefined {
    return this.shellTabs.get(id)?.output;
  }

  /**
   * Throws for an output tab or an unknown id, unlike `isShell` and `output`, which just answer
   * for them.
   */
  write(id: string, data: string): void {
    this.shellTab(id).write(data);
  }

  resize(id: string, cols: number, rows: number): void {
    this.shellTab(id).resize(cols, rows);
  }

  clear(id: string): void {
    this.shellTab(id).clear();
  }

  stop(id: string): void {
    this.shellTab(id).stop();
  }

  /** Output tabs run nothing themselves. */
  async runsProgram(id: string): Promise<boolean> {
    return this.shellTabs.get(id)?.runsProgram() ?? false;
  }

  runsEditor(): boolean {
    return [...this.shellTabs.values()].some((tab) => tab.runsEditor);
  }

  async whenExited(id: string): Promise<number | null> {
    return this.shellTab(id).whenExited();
  }

  async lastLines(id: string, count: number): Promise<string[]> {
    return this.shellTab(id).lastLines(count);
  }

  select(id: string): void {
    // Called for its error alone: an unknown id must not become the active one.
    this.indexOf(id);
    // The active tab can still be unseen, when the agent opened it while the user was not
    // watching. Selecting it then has to clear the mark.
    if (this.active === id && !this.unseen.includes(id)) return;
    this.place(id, "user");
    this.changed();
  }

  close(id: string): void {
    const index = this.indexOf(id);
    const tab = this.shellTabs.get(id);
    // Once closed, the ShellTab ignores the exit of its process, so `onExit` does not look for a
    // tab that has left the list.
    this.shellTabs.delete(id);
    tab?.close();
    this.tabs = this.tabs.toSpliced(index, 1);
    // After the removal, `index` points at the right neighbour. Of a, b and c, closing b shows c,
    // closing c shows b, and closing the last tab left gives null.
    if (this.active === id) this.active = (this.tabs[index] ?? this.tabs[index - 1])?.id ?? null;
    this.unseen = this.unseen.filter((other) => other !== id);
    this.changed();
  }

  /**
   * A later object with the same id replaces the earlier one, and `describe` takes the status from
   * it.
   */
  followCommand(command: BackgroundCommand): void {
    this.commands.set(command.id, command);
  }

  /** Another conversation took this one's place: its output tabs go, the shells stay. */
  resetCommands(commands: readonly BackgroundCommand[]): void {
    this.commands.clear();
    for (const command of commands) this.followCommand(command);
    this.tabs = this.tabs.filter((tab) => tab.kind === "shell");
    // Only shells are left in `tabs` by now, so an active output tab gives way to the first shell,
    // or to null if there is none.
    if (this.active !== null && !this.shellTabs.has(this.active)) this.active = this.tabs[0]?.id ?? null;
    this.unseen = this.unseen.filter((id) => this.shellTabs.has(id));
    this.changed();
  }

  showCommand(id: string): string {
    const command = this.commands.get(id);
    if (!command) throw new Error(`No background command ${id}.`);
    return this.showOutput({ kind: "background", id }, command.command);
  }

  showStep(itemId: string, command: string): string {
    return this.showOutput({ kind: "step", id: itemId }, command);
  }

  /** Closes the tabs of all other steps. */
  keepSteps(itemIds: ReadonlySet<string>): void {
    // `close` puts a new array into `this.tabs`, while this loop goes on over the old one, so no
    // tab is skipped.
    for (const tab of this.tabs) {
      if (tab.kind === "command" && tab.source.kind === "step" && !itemIds.has(tab.source.id)) this.close(tab.id);
    }
  }

  /** The tab in which the agent runs a command: the one it names, or a new one. */
  target(name?: string): ShellTabView {
    if (!name) return this.open(null, "tolvan");
    const tab = this.find(name);
    // Both refusals come before `place`, so a failed call leaves the pane and the unseen marks
    // alone.
    if (tab.kind === "command") throw new Error(`${tab.name} is read-only command output; it takes no input.`);
    if (tab.status.kind === "exited") throw new Error(`The shell of ${tab.name} has exited.`);
    this.place(tab.id, "tolvan");
    this.changed();
    return tab;
  }

  async run(
    id: string,
    command: string,
    timeoutMs: number,
    signal?: AbortSignal,
    onOutput?: (output: string) => void,
  ): Promise<TerminalRunResult> {
    // The tab is looked up when the command's turn comes, so one that was closed during the wait
    // rejects here. The timeout is handed over at that point too, not when the command joins the
    // queue.
    return this.runs.run(id, () => runCommand(this.shellTab(id), command, { timeoutMs, signal, onOutput }));
  }

  /** The last lines of a tab; without a name, the list of tabs. */
  async read(name: string | undefined, count: number): Promise<string> {
    if (!name) return this.list();
    const tab = this.find(name);
    if (tab.kind === "command") {
      const lines = plainOutput(this.options.readCommand(tab.source) ?? "").split("\n");
      // The blank end goes first, or it would use up part of `count`.
      return clip(withoutBlankEnd(lines).slice(-count));
    }
    await this.shellTab(tab.id).screen.settled();
    // Looked up again because the tab may have been closed during the wait, which disposes its
    // screen; that ends in an error instead of a read.
    return clip(this.shellTab(tab.id).screen.tail(count));
  }

  list(): string {
    if (this.tabs.length === 0) return "The session has no terminal tabs.";
    // A line reads, for example, "- bash 1: bash, running, opened by you, shown in the pane".
    const lines = this.tabs.map(
      (tab) => `- ${tab.name}: ${this.describe(tab)}${tab.id === this.active ? ", shown in the pane" : ""}`,
    );
    return ["Terminal tabs of this session:", ...lines].join("\n");
  }

  /** By id, or by name in any case. */
  find(name: string): TerminalTabView {
    const wanted = name.trim().toLowerCase();
    // Names are compared trimmed and in lower case, so " BASH 1 " finds "bash 1", but an id has to
    // match exactly. Of two tabs with the same name, the first in the list wins.
    const found = this.tabs.find((tab) => tab.id === name || tab.name.toLowerCase() === wanted);
    if (found) return found;
    const names = this.tabs.map((tab) => tab.name).join(", ");
    throw new Error(`No terminal tab "${name}". ${names ? `The tabs are: ${names}.` : "There are no tabs."}`);
  }

  /**
   * Ends the processes without announcing a change; whoever waits for an exit gets null.
   */
  dispose(): void {
    for (const tab of this.shellTabs.values()) tab.close();
    this.shellTabs.clear();
  }

  private shells(): readonly ShellEntry[] {
    // An empty list is kept as well, so a computer without shells is not searched again.
    this.knownShells ??= this.options.shells();
    return this.knownShells;
  }

  private shell(kind: ShellKind | null): ShellEntry {
    // For null the first entry matches, which is the session's own shell.
    const shell = this.shells().find((entry) => kind === null || entry.kind === kind);
    if (!shell) throw new Error(kind ? `No ${kind} shell was found.` : "No shell was found for a terminal.");
    return shell;
  }

  private shellTab(id: string): ShellTab {
    const tab = this.shellTabs.get(id);
    if (!tab) throw new Error(`No shell tab ${id}.`);
    return tab;
  }

  private indexOf(id: string): number {
    const index = this.tabs.findIndex((tab) => tab.id === id);
    if (index === -1) throw new Error(`No terminal tab ${id}.`);
    return index;
  }

  private start(shell: ShellEntry, name: string, openedBy: TerminalOpener, variables: NodeJS.ProcessEnv): ShellTabView {
    const { cwd, env, spawn, t, onOutput } = this.options;
    // The caller must have raised `opened` just before, or two tabs would share an id.
    const id = `t${this.opened}`;
    const view: ShellTabView = { kind: "shell", id, name, shell: shell.kind, status: { kind: "running" }, openedBy };
    // `variables` comes last and so wins over the same name in `env`.
    const pty = spawn(shell, { cwd: cwd(), cols: COLS, rows: ROWS, env: { ...env, ...variables } });
    const tab = new ShellTab(view, pty, {
      exitNote: (code) => t("terminal.exited", { code }),
      onOutput: (event) => onOutput(id, event),
      onExit: () => {
        // The exited tab keeps its place in the list until it is closed. ShellTab has put the exit
        // code into a new view, so the old one here has to be replaced.
        this.tabs = this.tabs.with(this.indexOf(id), tab.view);
        this.changed();
      },
    });
    // Registered before `add`, whose change event may lead a listener to ask for this tab's output
    // at once.
    this.shellTabs.set(id, tab);
    this.add(view, openedBy);
    return view;
  }

  private showOutput(source: CommandSource, command: string): string {
    // Derived from the source, as in "step:42", so showing the same output twice selects the tab
    // that is there. The colon keeps these ids apart from those of shells, such as t1.
    const id = `${source.kind === "background" ? "command" : "step"}:${source.id}`;
    if (this.tabs.some((tab) => tab.id === id)) this.select(id);
    else this.add({ kind: "command", id, source, name: outputTabName(command) }, "user");
    return id;
  }

  private add(tab: TerminalTabView, openedBy: TerminalOpener): void {
    this.tabs = [...this.tabs, tab];
    this.place(tab.id, openedBy);
    this.changed();
  }

  /** A tab of the agent never pushes aside the terminal that the user is looking at. */
  private place(id: string, openedBy: TerminalOpener): void {
    if (openedBy === "user") {
      this.active = id;
      this.unseen = this.unseen.filter((other) => other !== id);
      return;
    }
    const watching = this.options.watching();
    if (watching && this.active === id) return;
    // With another tab on screen, the agent's tab is only marked unseen. With nobody watching it
    // becomes active too, yet stays marked until the user selects it.
    if (this.active === null || !watching) this.active = id;
    if (!this.unseen.includes(id)) this.unseen = [...this.unseen, id];
  }

  private describe(tab: TerminalTabView): string {
    if (tab.kind === "command") {
      // Steps are not followed, so they have no status to tell and read as "command output".
      const command = tab.source.kind === "background" ? this.commands.get(tab.source.id) : undefined;
      return `${command ? `background command, ${command.status}` : "command output"}, read-only`;
    }
    const shell = this.shells().find((entry) => entry.kind === tab.shell)?.name ?? tab.shell;
    const status = tab.status.kind === "running" ? "running" : `exited with code ${tab.status.code}`;
    // The text is written for the agent, hence "you".
    return `${shell}, ${status}, ${tab.openedBy === "user" ? "opened by the user" : "opened by you"}`;
  }

  /**
   * Call this after all fields are set, since listeners get the whole state and not a difference.
   */
  private changed(): void {
    this.options.onChange(this.state());
  }
}
