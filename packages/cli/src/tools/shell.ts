// The tools "bash" and "powershell".
import { Type } from "@sinclair/typebox";
import type { ToolResult } from "../api/records";
import { defineTool, type ToolContext, type ToolDefinition, textResult } from "../api/tool-definition";
import { getPowerShellConfig, getShellConfig } from "../environment";
import type { BackgroundCommands } from "./background";
import { CommandOutput } from "./output";
import { type BashOperations, execFailureText, runShell } from "./process";
import { pathWithRipgrep } from "./ripgrep";
import { throttle } from "./throttle";
import { DEFAULT_MAX_BYTES, DEFAULT_MAX_LINES, formatSize } from "./truncate";

const POWERSHELL_IN_UTF8 = "[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)";

const SEARCH_GUIDELINE =
  "rg is always on the commands' PATH: search with `rg -n pattern`, and list files with `rg --files -g glob`.";

export interface ShellToolOptions {
  readonly operations?: BashOperations;
  /** Without it, commands cannot go on in the background. */
  readonly background?: BackgroundCommands;
}

type Shell = "bash" | "powershell";
type Run = (onData: (chunk: Buffer) => void, signal: AbortSignal) => ReturnType<BashOperations["exec"]>;

function localOperations(name: Shell, { settingsManager }: ToolContext): BashOperations {
  const { shell, args } = name === "bash" ? getShellConfig(settingsManager.getShellPath()) : getPowerShellConfig();
  const prefix = name === "bash" ? settingsManager.getShellCommandPrefix() : POWERSHELL_IN_UTF8;
  return {
    exec: async (command, folder, options) =>
      runShell(shell, [...args, prefix ? `${prefix}\n${command}` : command], folder, {
        ...options,
        env: { ...options.env, ...(await pathWithRipgrep()) },
      }),
  };
}

function commandEnvironment({ sessionManager, model, thinkingLevel }: ToolContext): Record<string, string> {
  return {
    TOLVAN_SESSION_ID: sessionManager.getSessionId(),
    ...(model && { TOLVAN_PROVIDER: model.provider, TOLVAN_MODEL: model.id }),
    TOLVAN_REASONING_LEVEL: thinkingLevel,
    // An editor would wait for keys that nobody can type. With this one, git takes its own text as it stands.
    GIT_EDITOR: "true",
  };
}

function exitFailure({ exitCode }: { exitCode: number | null }): string | undefined {
  if (exitCode === 0) return undefined;
  return exitCode === null ? "Command was ended by a signal" : `Command exited with code ${exitCode}`;
}

async function runToEnd(
  name: Shell,
  run: Run,
  signal: AbortSignal,
  onUpdate: (partial: ToolResult) => void,
): Promise<ToolResult> {
  const output = new CommandOutput(name);
  const updates = throttle(() => {
    const { text, details } = output.view();
    onUpdate(textResult(text, details));
  });
  const onData = (chunk: Buffer) => {
    output.push(chunk);
    updates.request();
  };
  const failure = await run(onData, signal).then(exitFailure, execFailureText);
  updates.cancel();
  output.close();
  const { text, details } = output.report();
  if (failure === undefined) return textResult(text || "(no output)", details);
  // The transcript reads the outcome from this last line.
  return { ...textResult(text ? `${text}\n\n${failure}` : failure, details), isError: true };
}

function createShellTool(name: Shell, label: string, cwd: string, options: ShellToolOptions): ToolDefinition {
  return defineTool({
    name,
    label,
    description:
      `Run a ${label} command in the working folder and get its output and errors. Each call starts a new shell, so ` +
      "the current folder and variables do not carry over. There is no terminal and no input: pass the options that " +
      `keep a program from asking or opening an editor. You get the last ${DEFAULT_MAX_LINES} lines or ` +
      `${formatSize(DEFAULT_MAX_BYTES)}; a longer output is saved to a file that the result names. Without a timeout ` +
      "the call waits until the command ends, so start servers and watchers with run_in_background.",
    promptSnippet: `Run a ${label} command`,
    promptGuidelines: [
      "Commands start in the working folder, so do not cd to it. Keep each plain enough for the user to judge at a glance, and change files with edit and write, which the user can review and undo.",
      // Where commands run on another machine, nobody knows what it has.
      ...(options.operations ? [] : [SEARCH_GUIDELINE]),
    ],
    parameters: Type.Object({
      command: Type.String({ minLength: 1, description: "The command; it may have several lines" }),
      // Google's schemas know no "exclusiveMinimum".
      timeout: Type.Optional(Type.Number({ minimum: 0.001, description: "Seconds after which it is stopped" })),
      run_in_background: Type.Optional(
        Type.Boolean({
          description:
            'Get an id at once, for bash_output and task_stop, and be told when the command ends. Do not add "&".',
        }),
      ),
    }),
    async execute(_callId, { command, timeout, run_in_background }, signal, onUpdate, ctx) {
      const operations = options.operations ?? localOperations(name, ctx);
      const env = commandEnvironment(ctx);
      const onLeftBehind = options.background?.endAtDisposal;
      const run: Run = (onData, stop) =>
        operations.exec(command, cwd, { onData, signal: stop, timeout, env, onLeftBehind });
      if (!run_in_background) return runToEnd(name, run, signal, onUpdate);
      if (!options.background) throw new Error("This session cannot run commands in the background.");
      const id = options.background.start(command, name, run);
      return textResult(`Started in the background with the id ${id}. You will be told when it ends.`, { id });
    },
  });
}

const remakers = new WeakMap<ToolDefinition, (background: BackgroundCommands) => ToolDefinition>();

export function createBashToolDefinition(cwd: string, options: ShellToolOptions = {}): ToolDefinition {
  const tool = createShellTool("bash", "Bash", cwd, options);
  remakers.set(tool, (background) => createShellTool("bash", "Bash", cwd, { ...options, background }));
  return tool;
}

/** A bash tool that was made before its session gets that session's background commands; any other stays as it is. */
export function withBackground(tool: ToolDefinition, background: BackgroundCommands): ToolDefinition {
  return remakers.get(tool)?.(background) ?? tool;
}

export function createPowerShellToolDefinition(cwd: string, options: ShellToolOptions = {}): ToolDefinition {
  return createShellTool("powershell", "PowerShell", cwd, options);
}
