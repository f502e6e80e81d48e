// The tools by which the agent uses the desktop itself: its side panel and its terminal tabs.
import { Type } from "@sinclair/typebox";
import { defineTool, type NamedExtension, type ToolContext, textResult } from "@tolvan-ai/cli";
import type { LineRange } from "../../shared/files";
import type { AgentPane } from "../../shared/panes";
import { oneOf } from "../../shared/schema";
import { unreachable } from "../../shared/unreachable";
import { VISUAL_HTML_LIMIT } from "../../shared/visual";
import { type BrowserToolsHost, registerBrowserTools } from "../browser/browser-tools";
import { SHOW_VISUAL_TOOL_NAME } from "../conversation/transcript-cards";
import type { TerminalRunEnd, TerminalRunResult } from "../terminal/terminal-service";

const SHOW_PANE_TOOL_NAME = "show_pane";
const TERMINAL_READ_TOOL_NAME = "terminal_read";
export const TERMINAL_RUN_TOOL_NAME = "terminal_run";

/**
 * In seconds. Both the schema text and the default in execute use it, so the model is told the
 * wait that really applies.
 */
const RUN_TIMEOUT_SECONDS = 30;
const READ_LINES = 40;

/**
 * The Record type asks for a text for every AgentPane, so a new pane does not compile without one.
 * Just the texts of the panes in host.panes reach the model, joined into the description of
 * show_pane.
 */
const PANE_TEXT: Readonly<Record<AgentPane, string>> = {
  changes:
    "Changes (the uncommitted changes as diffs, to review, comment on, stage and commit; show it after editing files)",
  terminal: "Terminal (the session's terminal tabs; terminal_run shows it by itself)",
  browser: "Browser (the session's browser tabs; browser_open shows it by itself)",
  files: "Files (the session's folder and a read-only view of one file; give path, and line to point at a line)",
  design: "Design (the canvas of the session's designs; design_write and design_edit show it by themselves)",
};

/**
 * The parts are joined with spaces, so the model reads them as one paragraph.
 */
const VISUAL_DESCRIPTION = [
  "Show the user a page you write as a card in the conversation: a diagram, an animation or an interactive explanation of an algorithm, an architecture, a design, a data flow. The card fits the page's height (up to a limit, then it scrolls), can be opened large, and stays in the conversation.",
  "The page runs in a sandboxed frame: inline <script> and <style> work (SVG, canvas, CSS animations, requestAnimationFrame, buttons, sliders, keyboard), but nothing loads from outside: no URLs, CDNs, fonts or fetch; images only as data: URLs. No alert, forms, pop-ups, storage that lasts or links that navigate.",
  "Write it self-contained, without libraries. The CSS variables --bg, --surface, --surface2, --text, --muted, --faint, --border, --accent, --accent-bg, --ok, --warn, --err, --info, --font and --mono follow the app's light and dark theme; use them so the page fits both. The body has 16px padding; size content to the width (around 600-900px) rather than fixed widths, and keep it under about 700px tall.",
  "For a step-by-step explanation, give controls (play/pause, step, reset) and label each step. Write the labels in the user's language.",
].join(" ");

/**
 * One run as the host gets it, after execute has filled in the default timeout.
 */
export interface TerminalRun {
  readonly command: string;
  /** A tab's name or id; without one a new tab opens. */
  readonly tab: string | undefined;
  /**
   * The tool's parameter is in seconds and execute multiplies it by 1000: the default of 30
   * arrives here as 30000.
   */
  readonly timeoutMs: number;
}

/**
 * What the tools need from the desktop. The tools are made once for a host and learn the session
 * only from the context of a call, so the methods here take the session's id first.
 */
export interface DesktopToolsHost extends BrowserToolsHost {
  /** The panes that the model is offered. */
  readonly panes: readonly AgentPane[];
  showPane(sessionId: string, pane: AgentPane): void;
  subagentEnded(sessionId: string, subagentId: string): void;
  /** Gives the file's path in the session's folder. */
  showFile(sessionId: string, path: string, lines: LineRange | null): Promise<string>;
  /**
   * Without a tab the text is the list of tabs. An empty text is allowed: terminal_read then puts
   * a sentence in its place.
   */
  readTerminal(sessionId: string, tab: string | undefined, lines: number): Promise<string>;
  /** For whatever a call names it by: its name as the tab shows it, and whether a program is open in its shell. */
  terminalNow(sessionId: string, tab: string): Promise<{ name: string; runsProgram: boolean }>;
  /**
   * onOutput may be called while the command runs, with the tab's name and output to show; each
   * call becomes a partial result of the tool. The promise gives the tab, the output and how the
   * waiting ended.
   */
  runInTerminal(
    sessionId: string,
    run: TerminalRun,
    signal: AbortSignal,
    onOutput: (tab: string, output: string) => void,
  ): Promise<TerminalRunResult>;
}

/**
 * The host is captured here and handed to each tool maker. Its panes are read when the factory
 * runs, so a later change to them does not alter tools already registered.
 */
export function desktopTools(host: DesktopToolsHost): NamedExtension {
  return {
    name: "desktop",
    hidden: true,
    factory(api) {
      // All makers are called alike; showVisualTool takes no parameter and ignores the host.
      for (const tool of [showPaneTool, terminalReadTool, terminalRunTool, showVisualTool])
        api.registerTool(tool(host));
      // The browser tools go with their pane: a host that does not offer the pane does not get the
      // tools either.
      if (host.panes.includes("browser")) registerBrowserTools(api, host);
      api.on("subagent_end", ({ agentId }, ctx) => host.subagentEnded(sessionOf(ctx), agentId));
    },
  };
}

/**
 * The description and the schema's choices both come from host.panes, so the model reads about
 * exactly the panes it may pick.
 */
function showPaneTool(host: DesktopToolsHost) {
  const panes = host.panes.map((pane) => PANE_TEXT[pane]).join("; ");
  // Lines count from 1, and the schema refuses 0. Both line parameters are optional and share this
  // rule.
  const lineNumber = (description: string) => Type.Optional(Type.Integer({ minimum: 1, description }));
  return defineTool({
    name: SHOW_PANE_TOOL_NAME,
    label: "Show pane",
    description: `Show the user a pane of Tolvan Desktop's side panel, next to the conversation: ${panes}. The pane opens with a mark until the user looks at it; it does not replace a pane the user has on screen.`,
    reservedFor: "models",
    annotations: { readOnlyHint: true },
    parameters: Type.Object({
      pane: Type.Unsafe<AgentPane>({ ...oneOf(host.panes), description: "The pane to show" }),
      path: Type.Optional(
        Type.String({ description: "With files: the file to show, relative to the session's folder" }),
      ),
      line: lineNumber("With files and path: the line to scroll to and mark"),
      end_line: lineNumber("With files, path and line: the last line to mark"),
    }),
    // Takes one of two ways. Any pane but files, or files without a path (an empty one counts as
    // none), is just opened, and line and end_line are ignored. Files with a path goes through
    // showFile.
    async execute(_callId, { pane, path, line, end_line }, _signal, _onUpdate, ctx) {
      if (pane !== "files" || !path) {
        host.showPane(sessionOf(ctx), pane);
        return textResult(`The ${pane} pane is open in the user's side panel.`, { pane });
      }
      const lines = line === undefined ? null : { start: line, end: Math.max(line, end_line ?? line) };
      // Awaited first because the answer names the path that the host gives back, not the one the
      // model wrote. If the host rejects, the call fails and no pane is reported as shown.
      const shown = await host.showFile(sessionOf(ctx), path, lines);
      const text = `The Files pane shows ${shown}${atLines(lines)} in the user's side panel.`;
      return textResult(text, { pane, path: shown, lines });
    },
  });
}

function terminalReadTool(host: DesktopToolsHost) {
  return defineTool({
    name: TERMINAL_READ_TOOL_NAME,
    label: "Read terminal",
    description:
      "Read the last lines of a tab of Tolvan Desktop's Terminal pane, as the user sees them: the user's shells in the session's folder (and the ones terminal_run opened), and the read-only output of background commands. Without a tab, list the tabs with their shell and whether they still run.",
    annotations: { readOnlyHint: true },
    parameters: Type.Object({
      tab: Type.Optional(
        Type.String({ description: `The tab's name, such as "pwsh 1" or "bash 2"; leave it out to list the tabs` }),
      ),
      lines: Type.Optional(
        Type.Integer({
          minimum: 1,
          maximum: 1000,
          description: `How many of the last lines to read (default ${READ_LINES})`,
        }),
      ),
    }),
    // An empty text would tell the model nothing, so a sentence replaces it. The details hold null
    // for a missing tab.
    async execute(_callId, { tab, lines = READ_LINES }, _signal, _onUpdate, ctx) {
      const text = await host.readTerminal(sessionOf(ctx), tab, lines);
      return textResult(text || "(The tab shows nothing yet.)", { tab: tab ?? null, lines });
    },
  });
}

function terminalRunTool(host: DesktopToolsHost) {
  return defineTool({
    name: TERMINAL_RUN_TOOL_NAME,
    label: "Run in terminal",
    description: `Run a command in a tab of Tolvan Desktop's Terminal pane, as if the user typed it: in the tab named, or in a new tab with the session's shell in the session's folder. The user sees it run and can take over. Waits until the shell shows its prompt again or \`timeout\` seconds pass (default ${RUN_TIMEOUT_SECONDS}), and returns what the command printed, without its exit code. A command still running then (a dev server, a prompt waiting for input) keeps running in its tab; read it later with terminal_read. Use bash or powershell for ordinary non-interactive commands, including tests, builds and Git; the user can see those commands and their output in Overview → Background without opening a terminal. Use terminal_run only when the user needs to interact with the command or explicitly asks to run it in the terminal.`,
    parameters: Type.Object({
      command: Type.String({
        description: "One command line to type into the tab; join several commands with && or ;",
      }),
      tab: Type.Optional(
        Type.String({ description: `The tab's name, such as "pwsh 1"; leave it out to open a new tab` }),
      ),
      timeout: Type.Optional(
        Type.Integer({
          minimum: 1,
          maximum: 600,
          description: `Seconds to wait for the prompt to come back (default ${RUN_TIMEOUT_SECONDS})`,
        }),
      ),
    }),
    // What the call before it starts may read this one's line.
    executionMode: "sequential",
    // Completes the arguments with what approvalSubject needs: the tab's name as the user sees it,
    // in place of whatever the call named it by, and a reader when a program may take the line. A
    // call without a tab asks the host nothing, as a new tab will be opened.
    async settle(args, ctx, shown = {}) {
      const open = args.tab ? await host.terminalNow(sessionOf(ctx), args.tab) : undefined;
      // Once it has been shown so, the line may go to either.
      const isOpen = open?.runsProgram || "reader" in shown;
      // False or undefined when no program is open, and spreading that below adds no key. So the
      // presence of reader carries the meaning, and its text is only for reading.
      const reader = isOpen && "perhaps not the shell: a program is open in the tab";
      return { ...args, ...(open && { tab: open.name }), ...(reader && { reader }) };
    },
    // runsProgram follows from whether reader is there, so settle must have run on the arguments
    // for it to be true. Without a tab the subject is the command alone.
    approvalSubject: ({ command, tab, reader }) => ({
      kind: "command",
      command,
      ...(tab && { terminal: tab, runsProgram: reader !== undefined }),
    }),
    // Partial results carry the end "running", and the final one carries the kind of the real end,
    // so the details tell the two apart. The reader that settle may have added is not passed on to
    // the host.
    async execute(_callId, { command, tab, timeout = RUN_TIMEOUT_SECONDS }, signal, onUpdate, ctx) {
      const progress = (name: string, output: string) => onUpdate(textResult(output, { tab: name, end: "running" }));
      const run = await host.runInTerminal(
        sessionOf(ctx),
        { command, tab, timeoutMs: timeout * 1000 },
        signal,
        progress,
      );
      // The first line says how the waiting ended, and the output follows on the next. The tab
      // comes from the run, since a call without a tab learns its name only here.
      return textResult(`${endText(run.tab, run.end)}\n${run.output || "(no output)"}`, {
        tab: run.tab,
        end: run.end.kind,
      });
    },
  });
}

/** It does nothing itself: the transcript makes the card from the call. */
function showVisualTool() {
  return defineTool({
    name: SHOW_VISUAL_TOOL_NAME,
    label: "Show visual",
    description: VISUAL_DESCRIPTION,
    promptGuidelines: [
      "When an explanation is clearer drawn, animated or explored than written (how an algorithm runs step by step, a system's architecture, a data flow, a state machine, a comparison), show it with show_visual; for a plain flowchart a mermaid code block is enough.",
    ],
    reservedFor: "session",
    annotations: { readOnlyHint: true },
    parameters: Type.Object({
      title: Type.String({ description: "A short title for the card, in the user's language" }),
      html: Type.String({
        minLength: 1,
        maxLength: VISUAL_HTML_LIMIT,
        description: "The page's body: HTML with inline <style> and <script>, self-contained (no external URLs)",
      }),
    }),
    // Only the title is used; the page stays in the call's arguments, where the card is made from
    // it.
    execute: async (_callId, { title }) =>
      textResult(`The visual "${title}" is shown in the conversation as a card.`, { shown: true }),
  });
}

function sessionOf(ctx: ToolContext): string {
  return ctx.sessionManager.getSessionId();
}

function atLines(lines: LineRange | null): string {
  if (!lines) return "";
  return lines.end > lines.start ? ` at lines ${lines.start}-${lines.end}` : ` at line ${lines.start}`;
}

/**
 * Each text ends in a colon, as execute puts the output right below it. After a timeout or a stop
 * the command goes on in its tab, and the text says so, lest the model take it for finished.
 */
function endText(tab: string, end: TerminalRunEnd): string {
  switch (end.kind) {
    case "prompt":
      return `Ran in ${tab}; the prompt is back. Output:`;
    case "exited":
      return `The shell of ${tab} exited with code ${end.code}. Output:`;
    case "timeout":
      return `Still running in ${tab} after ${end.seconds}s, or waiting for input; it keeps running. Output so far (terminal_read reads more later):`;
    case "stopped":
      return `Stopped waiting: the run was stopped. The command keeps running in ${tab}. Output so far:`;
    default:
      return unreachable(end);
  }
}
