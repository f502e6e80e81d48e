// A subagent: a conversation of its own in memory, whose calls take the same road as those of its session.
import { emptyUsage, fitThinkingLevel, type Usage } from "@tolvan-ai/ai";
import { errorMessage, unlessAborted } from "@tolvan-ai/base";
import type { ToolExecutionEvent } from "../api/events";
import { textOf } from "../api/messages";
import { Conversation, usageOf } from "../conversation";
import type { DefaultExtensionRunner } from "../extension-host/extension-runner";
import { SessionManager } from "../session-manager";
import { type CallScope, declarationOf, type Tool, type ToolCalls } from "../tool-calls";
import { controlsOf, extendContext, type SubagentEnd, type SubagentTask } from "./controls";
import { toolControls } from "./tool-controls";

/**
 * What a subagent needs from its session. It is passed on unchanged to subagents of subagents, so
 * they all share one lifetime and one set of extensions.
 */
export interface SubagentHost {
  readonly extensions: DefaultExtensionRunner;
  readonly toolCalls: ToolCalls;
  /** Fires when the session ends. */
  readonly lifetime: AbortSignal;
  emit(event: ToolExecutionEvent): void;
  reachableTools(): Tool[];
  systemPrompt(task: SubagentTask, scope: CallScope, firstDate: string): string;
}

/**
 * Adds up into a fresh object and leaves the inputs alone; no usages give zeros. The totals are
 * summed as reported, not worked out from the four kinds: totals of 100 and 50 give 150.
 */
export function totalUsage(usages: readonly Usage[]): Usage {
  const total = emptyUsage();
  for (const usage of usages) {
    for (const kind of ["input", "output", "cacheRead", "cacheWrite"] as const) {
      total[kind] += usage[kind];
      total.cost[kind] += usage.cost[kind];
    }
    total.totalTokens += usage.totalTokens;
    total.cost.total += usage.cost.total;
  }
  return total;
}

/**
 * Builds the scope in which the subagent's calls run. Tools are looked up through functions at
 * each use, so a change in the caller's tools shows at once.
 */
function scopeUnder(host: SubagentHost, caller: CallScope, task: SubagentTask, signal: AbortSignal): CallScope {
  const { model, toolNames } = task;
  // The session may name a tool that it has not switched on; a subagent can pass on only what it has itself.
  const candidates = () => (toolNames && !caller.parentCallId ? host.reachableTools() : caller.tools());
  // People write the names in either case, and a subagent without tools only talks.
  const given = toolNames && new Set(toolNames.map((name) => name.toLowerCase()));
  // No list of names means every candidate that is not reserved for the session; an empty list
  // means none. A tool also gets in when the one it stands in for, or is a companion of, was
  // named.
  const isGiven = ({ definition: { name, standsInFor = name, companionOf = [], reservedFor } }: Tool) =>
    reservedFor !== "session" &&
    (!given || [name.toLowerCase(), standsInFor, ...companionOf].some((each) => given.has(each)));
  // Fitted anew, since the task's model may differ from the caller's.
  const thinkingLevel = fitThinkingLevel(model, caller.context.thinkingLevel);
  // The controls and the scope need each other. They refer to `scope` inside functions, which run
  // after it is assigned below; using it directly here would throw.
  const controls = {
    ...controlsOf(caller.context),
    ...toolControls(host.toolCalls, () => scope),
    // Hands on this scope as the caller. Its `parentCallId` is set, so the next subagent chooses
    // from this one's tools and not from all that the session can reach.
    runSubagent: (next: SubagentTask) => runSubagent(host, scope, next),
  };
  const own = { cwd: caller.context.cwd, model, thinkingLevel, signal, subagentId: task.facts.agentId };
  const scope: CallScope = {
    parentCallId: task.callId,
    tools: () => candidates().filter(isGiven),
    // A tool named in the task can be switched on here while the caller still counts it as
    // undeclared. Leaving out the declared names keeps it from being in both lists.
    undeclared() {
      const declared = new Set(scope.tools().map(({ definition }) => definition.name));
      return caller.undeclared().filter((tool) => isGiven(tool) && !declared.has(tool.definition.name));
    },
    context: extendContext(caller.context, own, controls),
    emit(event) {
      host.emit(event);
      task.onCall(event);
    },
  };
  return scope;
}

/**
 * Holds the conversation and turns its outcome into a status and an answer for the caller. Errors
 * that are thrown pass through to `runSubagent`.
 */
async function converse(
  host: SubagentHost,
  scope: CallScope,
  { task, sessionManager, signal }: { task: SubagentTask; sessionManager: SessionManager; signal: AbortSignal },
): Promise<Omit<SubagentEnd, "usage">> {
  const { settingsManager, modelRuntime, thinkingLevel } = scope.context;
  /** It stays as it began, for the provider's cache: the refusal of a call tells of plan mode, too. */
  let prompt: string | undefined;
  const conversation = new Conversation({
    sessionManager,
    settingsManager,
    modelRuntime,
    // Only its calls are shown, and those go through the scope.
    emit: () => {},
    model: () => task.model,
    thinkingLevel: () => thinkingLevel,
    systemPrompt(firstDate) {
      // Later calls get the first text, whatever date they pass.
      prompt ??= host.systemPrompt(task, scope, firstDate);
      return prompt;
    },
    tools: () => scope.tools().map(declarationOf),
    runCalls: (calls, runSignal, onResult) => host.toolCalls.run(scope, calls, runSignal, onResult),
  });
  // Extensions may add context to the task. With the prompt "Find it" and the context "Use grep",
  // the content is the two with a blank line between, while `typed` stays "Find it".
  const read = async () => {
    const parts = [task.prompt];
    for await (const { context } of host.extensions.ask("subagent_start", () => task.facts))
      if (context) parts.push(context);
    return { kind: "user", typed: task.prompt, content: parts.join("\n\n") } as const;
  };
  const stop = () => void conversation.abort();
  signal.addEventListener("abort", stop);
  // A signal that has already fired does not call a listener added later, so it is checked again
  // here; undefined then means that there is nothing to send.
  const end = await conversation.send(async () => (signal.aborted ? undefined : unlessAborted(read(), signal)));
  signal.removeEventListener("abort", stop);

  // No end at all counts as stopped, too.
  if (!end || end.outcome === "aborted") return { status: "cancelled", answer: "The subagent was stopped." };
  if (end.outcome === "error")
    return { status: "failed", answer: `The subagent failed: ${end.lastReply?.errorMessage}` };
  if (end.outcome === "terminated")
    return { status: "failed", answer: "One of the subagent's calls ended it before it could answer." };
  // A reply of nothing but white space gets the stock sentence, so the caller never receives an
  // empty answer.
  return { status: "completed", answer: textOf(end.lastReply?.content ?? "").trim() || "The subagent gave no answer." };
}

/**
 * Runs the task to its end. When the conversation throws, the caller gets a failed end with the
 * message, not a rejection.
 */
export async function runSubagent(host: SubagentHost, caller: CallScope, task: SubagentTask): Promise<SubagentEnd> {
  // Stopping the task or ending the session stops the subagent, whichever comes first.
  const signal = AbortSignal.any([task.signal, host.lifetime]);
  const sessionManager = SessionManager.inMemory(caller.context.cwd);
  const end = await converse(host, scopeUnder(host, caller, task, signal), { task, sessionManager, signal }).catch(
    (error) => ({ status: "failed", answer: `The subagent failed: ${errorMessage(error)}` }) as const,
  );
  // Not awaited, so a slow extension does not hold up the answer.
  void host.extensions.tell("subagent_end", { ...task.facts, ...end });
  // Counted from the stored entries, so a run that failed or was stopped still reports what it had
  // used. Entries without usage add nothing.
  return { ...end, usage: totalUsage(sessionManager.getEntries().flatMap((entry) => usageOf(entry) ?? [])) };
}
