// A session's side panel, kept in step with the terminals and the browser that own some of its tabs.
import { posix } from "node:path";
import type { BrowserState } from "../../../shared/browser";
import { itemKey } from "../../../shared/channels";
import { type AgentPane, activeTab, type Pane, type PanelState, type PanelTab, tabKey } from "../../../shared/panes";
import { itemById } from "../../../shared/session";
import { isReport } from "../../../shared/terminal-emulator";
import type { CommandSource, ShellKind, TerminalOpener, TerminalOutputEvent } from "../../../shared/terminals";
import { Stream } from "../../base/streams";
import type { BrowserService } from "../../browser/browser-service";
import { DevServers } from "../../browser/dev-servers";
import { EDITOR_TARGET_VARIABLE, type EditorLaunch, editorShellLine } from "../../files/editor";
import { spawnPty, type TerminalRunResult, TerminalService } from "../../terminal/terminal-service";
import { findShells, type ShellEntry } from "../../terminal/terminal-shells";
import type { DecisionQueue } from "../decisions";
import type { TerminalRun } from "../desktop-tools";
import { closeTab, hasTab, type OwnedTabs, openTab, popPanel, seeTab, showTab, syncTabs, togglePanel } from "../panel";
import { siteSpec } from "../ui-bridge";
import type { SessionHub } from "./options";

const GH_SIGN_IN = "gh auth login";

/**
 * Tabs of these kinds belong to a service that has its own list and its own selection. For the
 * other kinds the panel's strip is all there is to keep in step here.
 */
type OwnerKind = "terminal" | "browser";

interface PanelOptions {
  readonly decisions: DecisionQueue;
  /** The one shell of a remote session. */
  readonly loginShell: string | undefined;
  /** The user closed a tab whose content the panel does not own. */
  onClosed(tab: PanelTab): void;
}

/**
 * Changes run both ways. An action of the user or the agent computes a new panel state, `change`
 * publishes it and passes the selection on to the owning service. That service reports its list
 * back through `onChange`, `follow` merges it into the strip, and the circle ends when the merge
 * yields the very same state object.
 */
export class SessionPanel {
  readonly terminals: TerminalService;
  readonly devServers: DevServers;
  readonly browser: BrowserService | undefined;
  readonly terminalStreams = new Map<string, Stream<string, TerminalOutputEvent>>();
  /** By terminal tab, the page whose size it has. */
  private readonly fittedTo = new Map<string, number>();
  /** The key of a tab that has left the strip while its owner still lists it. */
  private closing: string | undefined;

  constructor(
    private readonly session: SessionHub,
    private readonly options: PanelOptions,
  ) {
    // The order counts: the dev servers take the terminals, and the browser takes the dev servers.
    this.terminals = this.createTerminals();
    this.devServers = new DevServers({
      cwd: () => session.folder,
      isRemote: session.remote !== null,
      terminals: this.terminals,
      onChange: () => session.publish({ kind: "browser", browser: this.browserState() }),
    });
    this.browser = this.createBrowser();
  }

  get state(): PanelState {
    return this.session.snapshot.panel;
  }

  browserState(): BrowserState {
    const { browser, devServers } = this;
    // Without a browser the state still carries the dev servers and their launch file, with no
    // tabs.
    return browser?.state() ?? { tabs: [], active: null, servers: devServers.list(), launch: devServers.file() };
  }

  /** For the user: the tab shows at once. */
  open(tab: PanelTab): void {
    // Selected first, so that `change` finds the terminals already on this tab. A browser tab gets
    // its selection from `change` itself.
    if (tab.kind === "terminal") this.terminals.select(tab.id);
    this.change(openTab(this.state, tab));
  }

  /** For the agent: the tab waits behind the one on screen. */
  show(tab: PanelTab): void {
    this.change(showTab(this.state, tab));
  }

  openPane(pane: Pane): void {
    this.open(this.tabOf(pane, "user"));
  }

  showPane(pane: AgentPane): void {
    this.show(this.tabOf(pane, "tolvan"));
  }

  selectTab(tab: PanelTab): void {
    this.open(this.require(tab));
  }

  seeTab(tab: PanelTab): void {
    this.change(seeTab(this.state, tab));
    // The terminals have their own list of unseen tabs, which is cleared by selecting the tab
    // there.
    if (tab.kind === "terminal" && this.terminals.state().unseen.includes(tab.id)) this.terminals.select(tab.id);
  }

  /**
   * The strip loses the tab before its owner does. With t1, t2 and t3 open and t2 closing, the
   * strip moves to t3 and selects it in the terminals, whose report still lists t2; `closing`
   * keeps that from bringing t2 back. Once the owner has closed t2, its reports no longer name it.
   */
  closeTab(tab: PanelTab): PanelState {
    this.closing = tabKey(this.require(tab));
    try {
      this.change(closeTab(this.state, tab));
    } finally {
      // Cleared even when a listener throws, or a later tab with this key would stay hidden.
      this.closing = undefined;
    }
    if (tab.kind === "terminal") this.terminals.close(tab.id);
    else if (tab.kind === "browser") this.browser?.close(tab.id);
    else this.options.onClosed(tab);
    return this.state;
  }

  toggle(): PanelState {
    return this.change(togglePanel(this.state));
  }

  setPoppedOut(poppedOut: boolean): PanelState {
    return this.change(popPanel(this.state, poppedOut));
  }

  openTerminal(shell: ShellKind | null): string {
    // A remote session has one shell, so a chosen kind is dropped.
    return this.openTerminalTab(this.terminals.open(this.session.remote ? null : shell, "user").id);
  }

  signInGh(): void {
    this.openTerminalTab(this.terminals.openWith(this.session.options.ghSignIn ?? GH_SIGN_IN).id);
  }

  /** Opens a read-only tab with a command's output. */
  showCommand({ kind, id }: CommandSource): void {
    if (kind === "background") {
      this.openTerminalTab(this.terminals.showCommand(id));
      return;
    }
    // A step that has left the branch, or whose command went to the background, is refused before
    // a tab is opened.
    const step = this.commandStep(id);
    if (!step) throw new Error(`No shell command ${id} on this branch.`);
    this.openTerminalTab(this.terminals.showStep(id, step.command));
  }

  openEditorTab(launch: Extract<EditorLaunch, { kind: "terminal" }>): void {
    // The shell must be known first, because the command line is built for its kind.
    const shell = this.terminals.shellKind();
    if (!shell) throw new Error("No shell was found for a terminal.");
    const env = { [EDITOR_TARGET_VARIABLE]: launch.target };
    this.openTerminalTab(this.terminals.openCommand(launch.name, editorShellLine(launch, shell), "user", env).id);
  }

  runInTerminal(
    run: TerminalRun,
    signal: AbortSignal,
    onOutput: (tab: string, output: string) => void,
  ): Promise<TerminalRunResult> {
    const { id, name } = this.terminals.target(run.tab);
    // Shown before the command starts and without taking the screen from what the user reads. The
    // service works by the tab's id, while output is reported under the tab's name.
    this.show({ kind: "terminal", id });
    return this.terminals.run(id, run.command, run.timeoutMs, signal, (output) => onOutput(name, output));
  }

  fitTerminal(tabId: string, cols: number, rows: number, pageId: number): void {
    // The page that fitted the tab last sets its size and becomes the one that answers for it.
    this.fittedTo.set(tabId, pageId);
    this.terminals.resize(tabId, cols, rows);
  }

  /** Of several pages that show the tab only one answers its program, which would take more answers for typing. */
  writeToTerminal(tabId: string, data: string, pageId: number): void {
    // Say pages 1 and 2 show t1 and page 2 fitted it last. A terminal report from page 1 is
    // dropped while page 2 follows the stream, but keys typed on page 1 go through. If page 2 no
    // longer follows, or no page has fitted the tab, the sender's reports pass too.
    const speaker = this.fittedTo.get(tabId) ?? pageId;
    if (speaker !== pageId && isReport(data) && this.terminalStream(tabId)?.follows(speaker)) return;
    this.terminals.write(tabId, data);
  }

  /** Only a shell tab has one. */
  terminalStream(tabId: string): Stream<string, TerminalOutputEvent> | undefined {
    if (!this.terminalStreams.has(tabId) && this.terminals.isShell(tabId)) {
      const key = itemKey(this.session.id, tabId);
      // Made at the first request. The function gives a follower the output so far, read when it
      // is called, or an empty text when there is none.
      this.terminalStreams.set(tabId, new Stream("terminal", key, () => this.terminals.output(tabId) ?? ""));
    }
    return this.terminalStreams.get(tabId);
  }

  newBrowserTab(): string {
    const id = this.requireBrowser().newTab();
    this.open({ kind: "browser", id });
    return id;
  }

  subagentEnded(subagentId: string): void {
    this.browser?.subagentEnded(subagentId);
    // While the main agent is still streaming, its own run goes on and will report its end to the
    // browser when it settles.
    if (!this.session.agent.isStreaming) this.browser?.runEnded();
  }

  requireBrowser(): BrowserService {
    if (!this.browser) throw new Error("This session has no browser.");
    return this.browser;
  }

  dispose(): void {
    this.browser?.dispose();
    this.terminals.dispose();
  }

  private change(panel: PanelState): PanelState {
    // Identity is the test, so the functions that compute a panel state must return the one they
    // were given when nothing changes. Otherwise the reports of the owners would go round without
    // end.
    if (panel === this.state) return panel;
    this.session.publish({ kind: "panel", panel });
    // The owner reports the selection back, and then finds the panel in step.
    const tab = activeTab(panel);
    // Selecting can lead back into `change` through the owner's report. For that reason the owner
    // is left alone when it already has this tab, and the state is read afresh at the end instead
    // of returning `panel`.
    if (tab?.kind === "terminal" && this.terminals.state().active !== tab.id) this.terminals.select(tab.id);
    if (tab?.kind === "browser" && this.browser?.state().active !== tab.id) this.browser?.select(tab.id);
    this.session.options.onPanelChange?.(this.session.id);
    return this.state;
  }

  private follow(kind: OwnerKind, tabs: readonly { id: string }[], owned: Omit<OwnedTabs, "ids">): void {
    // Leaves out the tab that is being closed, which its owner still lists.
    const ids = tabs.map(({ id }) => id).filter((id) => tabKey({ kind, id }) !== this.closing);
    this.change(syncTabs(this.state, kind, { ids, active: owned.active, unseen: owned.unseen }));
  }

  private openTerminalTab(id: string): string {
    this.open({ kind: "terminal", id });
    return id;
  }

  /** The tab that its owner shows, or a new one. */
  private tabOf(pane: Pane, opener: TerminalOpener): PanelTab {
    if (pane === "browser") {
      const browser = this.requireBrowser();
      return { kind: pane, id: browser.state().active ?? browser.newTab() };
    }
    if (pane !== "terminal") return { kind: pane };
    const { tabs, active } = this.terminals.state();
    // A user who opens the pane wants to type, so when the terminals hold nothing but command
    // output a new shell is opened. The agent gets the active tab whatever its kind, and a new one
    // only when none is active.
    const needsShell = opener === "user" && !tabs.some(({ kind }) => kind === "shell");
    return { kind: pane, id: active === null || needsShell ? this.terminals.open(null, opener).id : active };
  }

  private require(tab: PanelTab): PanelTab {
    if (!hasTab(this.state, tab)) throw new Error(`The panel has no tab ${tabKey(tab)}.`);
    return tab;
  }

  private watching(kind: OwnerKind): boolean {
    return this.state.shown && activeTab(this.state)?.kind === kind;
  }

  /** The output of a command that went to the background belongs to its background command. */
  private commandStep(itemId: string): { command: string; output: string } | undefined {
    const item = itemById(this.session.snapshot.items, itemId);
    if (item?.kind !== "tool" || item.step.kind !== "command") return undefined;
    // A background call that failed still counts as a step, with its output on its own item.
    if (item.step.background && item.status !== "failed") return undefined;
    return { command: item.step.command, output: item.output };
  }

  private createTerminals(): TerminalService {
    const { session } = this;
    const { t, terminalEnv } = session.options;
    const program = this.options.loginShell;
    return new TerminalService({
      t,
      // A function and not a value, as the folder is the hub's and may change with the session
      // behind it.
      cwd: () => session.folder,
      shells: () =>
        program === undefined
          ? findShells(process.platform, session.agent.settingsManager.getShellPath())
          : [remoteShell(program)],
      spawn: session.remote?.spawn ?? session.options.spawnPty ?? spawnPty,
      env: { ...process.env, TERM: "xterm-256color", COLORTERM: "truecolor", ...terminalEnv },
      // Output is looked up at each call. A step that is no longer on the branch gives undefined.
      readCommand: ({ kind, id }) =>
        kind === "background" ? session.agent.readBackgroundOutput(id) : this.commandStep(id)?.output,
      watching: () => this.watching("terminal"),
      onChange: (terminals) => {
        // The terminals go out before the strip, so that a new tab in the strip already has its
        // terminal in the snapshot.
        session.publish({ kind: "terminals", terminals });
        this.follow("terminal", terminals.tabs, terminals);
      },
      // Output without a stream is not lost: a stream made later begins with what the terminal
      // holds.
      onOutput: (tabId, event) => this.terminalStreams.get(tabId)?.publish(event),
    });
  }

  private createBrowser(): BrowserService | undefined {
    const { session } = this;
    return session.options.createBrowser?.({
      workspaceId: session.workspaceId,
      t: session.options.t,
      devServers: this.devServers,
      askSite: (url, site, signal) => this.options.decisions.ask(siteSpec(url, site), { signal }),
      // The tab waits behind the one on screen, whereas a terminal tab asked for by the browser
      // opens at once.
      showTab: (id) => this.show({ kind: "browser", id }),
      showTerminalTab: (id) => this.openTerminalTab(id),
      watching: () => this.watching("browser"),
      onChange: (browser) => {
        session.publish({ kind: "browser", browser });
        // The browser reports no list of unseen tabs, hence null.
        this.follow("browser", browser.tabs, { active: browser.active, unseen: null });
      },
    });
  }
}

function remoteShell(program: string): ShellEntry {
  // The path belongs to the other machine, so it is split by POSIX rules whatever this computer
  // runs. "/usr/bin/zsh" gives "zsh"; an empty path or "/" has no base name and gives "sh".
  const name = posix.basename(program) || "sh";
  return { kind: "login", name, label: name, file: program, args: [], commandArgs: ["-c"] };
}
