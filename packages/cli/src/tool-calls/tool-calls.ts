// The one road of every tool call, a subagent's too: checked, shown to extensions, approved, run, reported.
import type { NestedCallRecord, ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import { comparablePath, errorMessage, unlessAborted } from "@tolvan-ai/base";
import type { ToolExecutionEvent } from "../api/events";
import { textOf } from "../api/messages";
import type { ToolResult } from "../api/records";
import { type ToolContext, textResult } from "../api/tool-definition";
import type { DefaultExtensionRunner } from "../extension-host/extension-runner";
import { fitImage, isOnOtherHost, resolveToolPath, throttle } from "../tools";
import { checkArguments } from "./arguments";
import { Repeats } from "./repeats";
import { SCRIPT_TOOL, SEARCH_TOOL, type Tool } from "./toolbox";

/** Whose calls these are: the session's own, or those of the subagent or script under `parentCallId`. */
export interface CallScope {
  readonly parentCallId?: string;
  tools(): Tool[];
  /** Those that a script or the tool search leads to. */
  undeclared(): Tool[];
  readonly context: ToolContext;
  emit(event: ToolExecutionEvent): void;
}

export interface CallPermit {
  readonly tool: Tool;
  readonly callId: string;
  readonly args: Record<string, unknown>;
  readonly context: ToolContext;
  readonly signal: AbortSignal;
  /** An extension wants the user asked, whatever the mode. */
  readonly askedFor?: { reason?: string } | undefined;
}

interface ToolCallsOptions {
  readonly extensions: DefaultExtensionRunner;
  /** Gives the arguments to run the call with, or throws the sentence for the model when it may not run. */
  permit(call: CallPermit): Promise<CallPermit["args"]>;
}

interface CallEnd {
  readonly message: ToolResultMessage;
  readonly terminate: boolean;
}

interface Ending {
  readonly result: ToolResult;
  /** Absent when the tool did not run. */
  readonly durationMs?: number;
}

/** How long a tool may take to end after the run was stopped. */
const STOP_GRACE_MS = 5_000;
const MOST_NAMED_TOOLS = 80;
const STOPPED = "The run was stopped before this call finished.";

function failure(text: string): ToolResult {
  return { ...textResult(text), isError: true };
}

function noSuchTool(name: string, scope: CallScope): string {
  const names = scope.tools().map(({ definition }) => definition.name);
  const way = names.includes(SCRIPT_TOOL) ? "Call it from a codemode script." : `Find it with ${SEARCH_TOOL} first.`;
  const isUndeclared = scope.undeclared().some(({ definition }) => definition.name === name);
  if (isUndeclared && (names.includes(SCRIPT_TOOL) || names.includes(SEARCH_TOOL))) {
    return `The tool ${name} is not declared. ${way}`;
  }
  const more = names.length > MOST_NAMED_TOOLS ? `, and more that ${SEARCH_TOOL} finds` : "";
  return `There is no tool "${name}". The tools are: ${names.slice(0, MOST_NAMED_TOOLS).join(", ")}${more}.`;
}

/** Undefined for a call that changes no file. */
function changedFile({ name, arguments: { path } }: ToolCallPart, cwd: string): string | undefined {
  if (name !== "edit" && name !== "write") return undefined;
  try {
    const file = resolveToolPath(String(path), cwd);
    return isOnOtherHost(file, cwd) ? file : comparablePath(file);
  } catch {
    // The call itself will say what is wrong with its path.
    return String(path);
  }
}

/**
 * Calls run side by side, but a sequential one runs alone, after those before it. And what follows a change of a file
 * waits for it: the tests in "edit, then test" would otherwise run on the old code, while the user reads the diff.
 * Only changes of different files go together; the diff of a second change needs the first to have happened.
 */
function batches(calls: readonly ToolCallPart[], { tools, context }: CallScope): ToolCallPart[][] {
  const alone = new Set(tools().map(({ definition }) => definition.executionMode === "sequential" && definition.name));
  const groups: ToolCallPart[][] = [[]];
  const changing = new Set<string>();
  for (const call of calls) {
    const file = changedFile(call, context.cwd);
    if (alone.has(call.name) || (file === undefined ? changing.size > 0 : changing.has(file))) {
      groups.push([]);
      changing.clear();
    }
    groups.at(-1)?.push(call);
    if (alone.has(call.name)) groups.push([]);
    else if (file !== undefined) changing.add(file);
  }
  return groups;
}

export class ToolCalls {
  /** For each of the session's own calls that runs, the calls under it in the order of their starts; null until one ends. */
  private readonly nested = new Map<string, Map<string, NestedCallRecord | null>>();

  /** By the signal of the run that makes the calls. */
  private readonly repeats = new WeakMap<AbortSignal, Repeats>();

  constructor(private readonly options: ToolCallsOptions) {}

  async run(
    scope: CallScope,
    calls: readonly ToolCallPart[],
    signal: AbortSignal,
    onResult: (result: ToolResultMessage) => void,
  ): Promise<boolean> {
    let terminated = false;
    for (const batch of batches(calls, scope)) {
      const skipped: boolean = terminated;
      const running: Promise<CallEnd>[] = batch.map((call) => this.runOne(scope, call, signal, skipped));
      try {
        for (const call of running) {
          const { message, terminate } = await call;
          terminated ||= terminate;
          onResult(message);
        }
      } finally {
        // Even when a result cannot be stored, no call may outlive its run.
        await Promise.allSettled(running);
      }
    }
    return terminated;
  }

  private async runOne(scope: CallScope, call: ToolCallPart, signal: AbortSignal, skipped: boolean): Promise<CallEnd> {
    const { parentCallId } = scope;
    const { name: toolName } = call;
    const toolCallId = parentCallId === undefined ? call.id : `${parentCallId}/${call.id}`;
    const ids = { toolCallId, ...(parentCallId && { parentToolCallId: parentCallId }) };
    const [rootId = ""] = toolCallId.split("/");
    const under = new Map<string, NestedCallRecord | null>();
    if (parentCallId) this.nested.get(rootId)?.set(toolCallId, null);
    else this.nested.set(toolCallId, under);

    scope.emit({ type: "tool_execution_start", ...ids, toolName, args: call.arguments });
    const onUpdate = (partialResult: ToolResult) =>
      scope.emit({ type: "tool_execution_update", ...ids, partialResult });
    const { result: given, ...timing }: Ending = skipped
      ? { result: failure("This call was not run: an earlier one ended the run.") }
      : await this.attempt(scope, { ...call, id: toolCallId }, signal, onUpdate);
    const tool = scope.tools().find(({ definition }) => definition.name === toolName);
    const acts = tool?.definition.annotations?.readOnlyHint === false;
    // No model pays for what a script repeats.
    const result = scope.context.inScript
      ? given
      : this.repeatsOf(signal, scope.context).mark(call, given, { ...timing, acts });
    const { content, details, usage } = result;
    const output = { content, ...(details === undefined ? {} : { details }) };
    const isError = result.isError === true;
    scope.emit({ type: "tool_execution_end", ...ids, toolName, result: output, isError, ...timing });

    this.nested.delete(toolCallId);
    const outcome = isError ? ({ status: "error", error: textOf(content) } as const) : ({ status: "ok" } as const);
    const record = { id: toolCallId, name: toolName, arguments: call.arguments, ...outcome, ...timing };
    this.nested.get(rootId)?.set(toolCallId, record);
    const nested = [...under.values()].filter((each) => each !== null);
    const message: ToolResultMessage = {
      role: "toolResult",
      toolCallId: call.id,
      toolName,
      ...output,
      isError,
      ...(usage && { usage }),
      ...(nested.length > 0 && { nestedCalls: { calls: nested } }),
      timestamp: Date.now(),
      ...timing,
    };
    return { message, terminate: result.terminate === true };
  }

  private repeatsOf(signal: AbortSignal, { ui }: ToolContext): Repeats {
    const repeats = this.repeats.get(signal) ?? new Repeats(ui);
    this.repeats.set(signal, repeats);
    return repeats;
  }

  private async attempt(
    scope: CallScope,
    call: ToolCallPart,
    signal: AbortSignal,
    onUpdate: (partial: ToolResult) => void,
  ): Promise<Ending> {
    try {
      const admitted = signal.aborted ? undefined : await unlessAborted(this.admit(scope, call, signal), signal);
      if (!admitted || signal.aborted) return { result: failure(STOPPED) };
      const { asked, args } = admitted;
      const startedAt = Date.now();
      const result = await execute({ ...asked, args }, onUpdate);
      const durationMs = Date.now() - startedAt;
      return { result: (await unlessAborted(this.review(asked, result), signal)) ?? result, durationMs };
    } catch (error) {
      return { result: failure(signal.aborted ? STOPPED : errorMessage(error)) };
    }
  }

  /** The call as it was asked for, which extensions see, and the arguments that it is allowed to run with. */
  private async admit(scope: CallScope, call: ToolCallPart, signal: AbortSignal) {
    const { id: callId, name } = call;
    const { context } = scope;
    const tool = scope.tools().find(({ definition }) => definition.name === name);
    if (!tool) throw new Error(noSuchTool(name, scope));
    if (call.argumentsFault)
      throw new Error(`The arguments were not a valid JSON object, so the call was not run. ${call.argumentsFault}`);
    // Copies all the way: nobody who kept a reference can change what was stored, or what the user approved.
    let args = structuredClone(call.arguments);
    await checkArguments(tool, args);
    let askedFor: CallPermit["askedFor"];
    const { standsInFor } = tool.definition;
    const event = () => ({ toolName: name, standsInFor, toolCallId: callId, input: structuredClone(args) });
    for await (const { block, ask, reason, input } of this.options.extensions.ask("tool_call", event, context)) {
      if (block) throw new Error(reason ?? "An extension blocked this call.");
      if (ask) askedFor = reason === undefined ? {} : { reason };
      if (!input) continue;
      args = structuredClone(input);
      await checkArguments(tool, args);
    }
    signal.throwIfAborted();
    const asked: CallPermit = { tool, callId, args, context, signal, askedFor };
    return { asked, args: await this.options.permit(asked) };
  }

  private async review({ tool, callId, args, context }: CallPermit, first: ToolResult): Promise<ToolResult> {
    const { isError: failed, ...rest } = first;
    let result = { details: undefined, ...rest, isError: failed === true };
    const { name: toolName, standsInFor } = tool.definition;
    const event = () => ({ toolName, standsInFor, toolCallId: callId, input: args, ...result });
    for await (const answer of this.options.extensions.ask("tool_result", event, context)) {
      const { content = result.content, details = result.details, isError = result.isError } = answer;
      result = { ...result, content, details, isError };
    }
    const { isError, ...reviewed } = result;
    return isError ? { ...reviewed, isError } : reviewed;
  }
}

/** For one image that is too large a provider refuses the request, and every later one with that image in it. */
async function withFittedImages(result: ToolResult, { settingsManager }: ToolContext): Promise<ToolResult> {
  const hasImages = result.content.some(({ type }) => type === "image");
  if (!hasImages || !settingsManager.getImageAutoResize()) return result;
  const content = await Promise.all(result.content.map((part) => (part.type === "image" ? fitImage(part) : part)));
  return { ...result, content };
}

async function execute(
  { tool, callId, args, context, signal }: CallPermit,
  onUpdate: (partial: ToolResult) => void,
): Promise<ToolResult> {
  let latest: ToolResult | undefined;
  let ended = false;
  const updates = throttle(() => latest && onUpdate(latest));
  const update = (partial: ToolResult) => {
    latest = partial;
    if (!ended) updates.request();
  };
  try {
    const running = Promise.resolve(tool.definition.execute(callId, args, signal, update, context));
    const result = await unlessAborted(running, signal, STOP_GRACE_MS);
    if (result && Array.isArray(result.content)) return await withFittedImages(result, context);
    return failure(signal.aborted ? STOPPED : `The tool ${tool.definition.name} gave no result.`);
  } catch (error) {
    return failure(errorMessage(error));
  } finally {
    ended = true;
    updates.cancel();
  }
}
