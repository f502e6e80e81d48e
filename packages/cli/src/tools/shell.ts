// The tools "bash" and "powershell".
import { Type } from "@sinclair/typebox";
import { MAX_TIMER_MS, within } from "@tolvan-ai/base";
import type { ToolResult } from "../api/records";
import { defineTool, type ToolContext, type ToolDefinition, textResult } from "../api/tool-definition";
import { getPowerShellConfig, getShellConfig } from "../environment";
import type { BackgroundCommands } from "./background";
import { type BashOperations, execFailureText, runShell } from "./process";
import { pathWithRipgrep } from "./ripgrep";
import { RunningCommand } from "./running-command";
import { throttle } from "./throttle";
import { DEFAULT_MAX_BYTES, DEFAULT_MAX_LINES, formatSize } from "./truncate";

/**
 * Runs ahead of each local PowerShell command, so that its output arrives as UTF-8; `$false`
 * leaves out the byte order mark.
 */
const POWERSHELL_IN_UTF8 = "[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)";

/** How long a call waits, unless its time-out is longer, before it leaves the command to the background. */
const PATIENCE_SECONDS = 120;

const SEARCH_GUIDELINE =
  "rg is always on the commands' PATH: search with `rg -n pattern`, and list files with `rg --files -g glob`.";

export interface ShellToolOptions {
  /**
   * Without it, each call builds operations for this machine from its context. Operations given
   * here get the bare command: the prefix and the PATH with rg are added only by the local ones.
   */
  readonly operations?: BashOperations;
  /** Without it, commands cannot go on in the background. */
  readonly background?: BackgroundCommands;
}

type Shell = "bash" | "powershell";

function localOperations(name: Shell, { settingsManager }: ToolContext): BashOperations {
  const { shell, args } = name === "bash" ? getShellConfig(settingsManager.getShellPath()) : getPowerShellConfig();
  // An empty or absent prefix leaves the command as it is. Otherwise it stands on a line of its
  // own before the command, in the same shell, so what it sets holds for the command.
  const prefix = name === "bash" ? settingsManager.getShellCommandPrefix() : POWERSHELL_IN_UTF8;
  return {
    exec: async (command, folder, options) =>
      runShell(shell, [...args, prefix ? `${prefix}\n${command}` : command], folder, {
        ...options,
        env: { ...options.env, ...(await pathWithRipgrep()) },
      }),
  };
}

/**
 * With no model, the spread adds nothing, and the provider and model variables are left out rather
 * than set to "undefined".
 */
function commandEnvironment({ sessionManager, model, thinkingLevel }: ToolContext): Record<string, string> {
  return {
    TOLVAN_SESSION_ID: sessionManager.getSessionId(),
    ...(model && { TOLVAN_PROVIDER: model.provider, TOLVAN_MODEL: model.id }),
    TOLVAN_REASONING_LEVEL: thinkingLevel,
    // An editor would wait for keys that nobody can type. With this one, git takes its own text as it stands.
    GIT_EDITOR: "true",
    NO_UPDATE_NOTIFIER: "1",
    // npm goes by its own setting alone.
    npm_config_update_notifier: "false",
  };
}

/**
 * Undefined stands for success. An exit code of 2 gives "Command exited with code 2"; null, which
 * means that there was no exit code, is told as a signal.
 */
function exitFailure({ exitCode }: { exitCode: number | null }): string | undefined {
  if (exitCode === 0) return undefined;
  return exitCode === null ? "Command was ended by a signal" : `Command exited with code ${exitCode}`;
}

/** The background is the session's, which alone hears of an end there. */
function inBackground(id: string, { subagentId }: ToolContext): string {
  const end = subagentId ? "Look with bash_output before you finish." : "You will be told when it ends.";
  // The text brings its own full stop, so a caller that goes on after it adds only a space.
  return `in the background with the id ${id}. ${end}`;
}

/** False when the command takes longer. A stop of the run ends it only until then. */
async function endsWithin(seconds: number, running: RunningCommand, signal: AbortSignal): Promise<boolean> {
  const stop = () => running.stop.abort();
  // A signal that was aborted earlier fires no event for a new listener, so that case is handled
  // here.
  if (signal.aborted) stop();
  signal.addEventListener("abort", stop);
  // A rejection counts as an end too. It is swallowed only in this derived promise; `resultOf`
  // reads the reason from `running.ended` itself.
  const ended = running.ended.then(
    () => true,
    () => true,
  );
  // The cap also makes an endless patience usable: Infinity becomes MAX_TIMER_MS, while 120
  // seconds become 120,000 ms.
  const isOver = await within(Math.min(seconds * 1000, MAX_TIMER_MS), ended);
  // From here on an abort of the run no longer reaches the command, which may be about to go on in
  // the background.
  signal.removeEventListener("abort", stop);
  // When the time ran out but the run was aborted, the command counts as ended: it has been told
  // to stop, and must not be handed to the background.
  return isOver ?? signal.aborted;
}

async function resultOf(running: RunningCommand): Promise<ToolResult> {
  // Both ways to end become a text or undefined, so a failed command gives an error result with
  // its output instead of a throw. The output is taken only after this wait.
  const failure = await running.ended.then(exitFailure, execFailureText);
  const { text, details } = running.takeUnread();
  if (failure === undefined) return textResult(text || "(no output)", details);
  // The transcript reads the outcome from this last line.
  return { ...textResult(text ? `${text}\n\n${failure}` : failure, details), isError: true };
}

function resultSoFar(running: RunningCommand, id: string, ctx: ToolContext): ToolResult {
  const { text, details } = running.takeUnread();
  const seconds = Math.round((Date.now() - running.startedAt) / 1000);
  const state = `This still runs after ${seconds} seconds and goes on ${inBackground(id, ctx)} If it waits for input, none will come: end it with task_stop.`;
  const result = textResult(text ? `${text}\n\n${state}` : state, { ...details, id });
  // A script would take the output for all of it.
  return ctx.inScript ? { ...result, isError: true } : result;
}

function createShellTool(name: Shell, label: string, cwd: string, options: ShellToolOptions): ToolDefinition {
  return defineTool({
    name,
    label,
    description:
      `Run a ${label} command in the working folder and get its output and errors. Each call starts a new shell, so ` +
      "the current folder and variables do not carry over. There is no terminal and no input: pass the options that " +
      `keep a program from asking or opening an editor. You get the last ${DEFAULT_MAX_LINES} lines or ` +
      `${formatSize(DEFAULT_MAX_BYTES)}; a longer output is saved to a file that the result names. What ` +
      `still runs after ${PATIENCE_SECONDS} seconds, or after a longer timeout, goes on in the background; start ` +
      "servers and watchers there at once, with run_in_background.",
    promptGuidelines: [
      "Commands start in the working folder, so do not cd to it. Keep each plain enough for the user to judge at a glance, and change files with edit and write, which the user can review and undo.",
      // Where commands run on another machine, nobody knows what it has.
      ...(options.operations ? [] : [SEARCH_GUIDELINE]),
    ],
    parameters: Type.Object({
      command: Type.String({ minLength: 1, description: "The command; it may have several lines" }),
      // Google's schemas know no "exclusiveMinimum".
      timeout: Type.Optional(
        Type.Number({
          minimum: 0.001,
          description: `Seconds after which it is stopped; from ${PATIENCE_SECONDS} on, left to the background`,
        }),
      ),
      run_in_background: Type.Optional(
        Type.Boolean({
          description:
            'Get an id at once, for bash_output and task_stop, and be told when the command ends. Do not add "&".',
        }),
      ),
    }),
    async execute(callId, { command, timeout = 0, run_in_background }, signal, onUpdate, ctx) {
      // Local operations are built anew for each call, so the shell path and prefix are read from
      // the settings each time.
      const { background, operations = localOperations(name, ctx) } = options;
      if (run_in_background && !background) throw new Error("This session cannot run commands in the background.");
      // A time-out of 300 then lengthens the wait instead of stopping the command: `exec` gets
      // none, and after 300 seconds the command goes to the background. One of 30 is passed on to
      // `exec`.
      const goesOn = background && !run_in_background && timeout >= PATIENCE_SECONDS;
      const running = new RunningCommand(command, name, (onData, stop) =>
        operations.exec(command, cwd, {
          onData,
          signal: stop,
          timeout: goesOn ? undefined : timeout,
          env: commandEnvironment(ctx),
          onLeftBehind: background?.endAtDisposal,
        }),
      );
      // Returns before `endsWithin` ties the run's signal to the command, so an abort of the run
      // does not stop it from here.
      if (run_in_background && background) {
        const id = background.add(running, callId);
        return textResult(`Started ${inBackground(id, ctx)}`, { id });
      }
      // Views the output without taking it, since the result at the end still has to contain it.
      const updates = throttle(() => {
        const { text, details } = running.viewUnread();
        onUpdate(textResult(text, details));
      });
      running.onData = updates.request;
      // Without a background there is nowhere to leave the command, so the call waits for its end.
      const patience = background ? Math.max(PATIENCE_SECONDS, timeout) : Number.POSITIVE_INFINITY;
      const isOver = await endsWithin(patience, running, signal);
      updates.cancel();
      // Without a background even a wait that hit the timer's cap leads to `resultOf`, which
      // awaits the end itself.
      return isOver || !background ? resultOf(running) : resultSoFar(running, background.add(running, callId), ctx);
    },
  });
}

type Execute = ToolDefinition["execute"];

/**
 * Keyed by the `execute` function, so a copy of a tool that still has the same one is found. The
 * weak keys let entries go with their tools.
 */
const remakers = new WeakMap<Execute, (background: BackgroundCommands) => Execute>();

export function createBashToolDefinition(cwd: string, options: ShellToolOptions = {}): ToolDefinition {
  const tool = createShellTool("bash", "Bash", cwd, options);
  remakers.set(tool.execute, (background) => createShellTool("bash", "Bash", cwd, { ...options, background }).execute);
  return tool;
}

/** A bash tool that was made before its session gets that session's background commands; any other stays as it is. */
export function withBackground(tool: ToolDefinition, background: BackgroundCommands): ToolDefinition {
  // A remade `execute` is not registered itself, so a second call with the resulting tool changes
  // nothing: the first background stays.
  const execute = remakers.get(tool.execute)?.(background);
  return execute ? { ...tool, execute } : tool;
}

/**
 * Registers no remaker, so `withBackground` leaves this tool alone; its background has to come
 * with the options.
 */
export function createPowerShellToolDefinition(cwd: string, options: ShellToolOptions = {}): ToolDefinition {
  return createShellTool("powershell", "PowerShell", cwd, options);
}
