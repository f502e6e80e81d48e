// A log for each subagent and each script of a session: filled from live events, and rebuilt from the stored results.
import type { NestedCallRecord, ToolResultMessage } from "@tolvan-ai/ai";
import {
  AGENT_NOTIFICATION,
  type AgentSessionEvent,
  reportedAnswer,
  type SessionEntry,
  type ToolOutput,
} from "@tolvan-ai/cli";
import { itemKey } from "../../shared/channels";
import { applySubagentEvent, type SubagentEvent, type SubagentLog } from "../../shared/session";
import type { ToolItem } from "../../shared/transcript";
import { stringField } from "../base/fields";
import { Stream } from "../base/streams";
import { AGENT_TOOL_NAME } from "../conversation/agent-rows";
import { messageText } from "../conversation/message-text";
import { contentText, endStep, outputCut, startStep, tail } from "../conversation/transcript-steps";

const CALL_LIMIT = 256;
/** The tools that make calls of their own, each with the argument that holds its task. */
const TASK_ARGUMENTS = new Map([
  [AGENT_TOOL_NAME, "prompt"],
  ["codemode", "code"],
]);

type EventOf<Type> = Extract<AgentSessionEvent, { type: Type }>;

interface LogEntry {
  log: SubagentLog;
  /** Set for a subagent that runs in the background. */
  taskId: string | undefined;
  readonly stream: Stream<SubagentLog, SubagentEvent>;
}

/** What subagents in the background have reported, by their task. */
type Reports = ReadonlyMap<string | undefined, string>;

function withNested(ids: Iterable<string>, parent: string): string[] {
  return [...ids].filter((id) => id === parent || id.startsWith(`${parent}/`));
}

export class SubagentLogs {
  private readonly logs = new Map<string, LogEntry>();

  constructor(
    private readonly sessionId: string,
    private readonly cwd: string,
  ) {}

  stream(agentId: string): Stream<SubagentLog, SubagentEvent> | undefined {
    return this.logs.get(agentId)?.stream;
  }

  taskId(agentId: string): string | undefined {
    return this.logs.get(agentId)?.taskId;
  }

  /** The calls that were made under one, which may also be named by its task in the background. */
  callsUnder(id: string): ToolItem[] {
    const callId = [...this.logs].find(([, { taskId }]) => taskId === id)?.[0] ?? id;
    return withNested(this.logs.keys(), callId).flatMap((each) => this.logs.get(each)?.log.calls ?? []);
  }

  /** Gives the background tasks whose calls are no longer on the branch. */
  read(branch: readonly SessionEntry[]): string[] {
    const gone = new Set(this.logs.keys());
    const reports = new Map(branch.flatMap(reportIn));
    for (const [id, { task, result }] of loggedCalls(branch)) {
      if (result && this.keepsWatched(id, result, reports)) {
        for (const kept of withNested(gone, id)) gone.delete(kept);
        continue;
      }
      const records = result?.nestedCalls?.calls ?? [];
      const callsOf = (parentId: string) =>
        records
          .filter((record) => record.id.slice(0, Math.max(0, record.id.lastIndexOf("/"))) === parentId)
          .slice(-CALL_LIMIT)
          .map((record) => this.recordedCall(record, result?.timestamp ?? 0));
      const taskId = result && taskIdOf(result);
      const end =
        result && inBackground(result)
          ? { answer: reports.get(taskId) ?? null, background: true as const }
          : { answer: result ? contentText(result) : null };
      this.put(id, { task, calls: callsOf(id), ...end }, taskId);
      gone.delete(id);
      for (const nested of records.filter((record) => TASK_ARGUMENTS.has(record.name))) {
        this.put(nested.id, { task: taskOf(nested.name, nested.arguments), calls: callsOf(nested.id), answer: null });
        gone.delete(nested.id);
      }
    }
    const left = [...gone].flatMap((id) => this.taskId(id) ?? []);
    for (const id of gone) this.logs.delete(id);
    return left;
  }

  /** No record holds what a subagent did in the background: only the log that watched it. */
  private keepsWatched(id: string, result: ToolOutput, reports: Reports): boolean {
    const known = this.logs.get(id);
    if (!known || !inBackground(result)) return false;
    const report = reports.get(taskIdOf(result));
    if (report !== undefined) publish(known, { kind: "answer", text: report });
    return true;
  }

  map(event: AgentSessionEvent): void {
    if (event.type === "tool_execution_start") this.started(event);
    else if (event.type === "tool_execution_update") this.changeCall(event, () => outputOf(event.partialResult));
    else if (event.type === "tool_execution_end") this.ended(event);
    else if (event.type === "entry_appended") this.reported(event.entry);
  }

  private reported(appended: SessionEntry): void {
    for (const [taskId, text] of reportIn(appended)) {
      const entry = [...this.logs.values()].find((each) => each.taskId === taskId);
      if (entry) publish(entry, { kind: "answer", text });
    }
  }

  private started({ toolCallId: id, toolName, args, parentToolCallId }: EventOf<"tool_execution_start">): void {
    if (TASK_ARGUMENTS.has(toolName) && !this.logs.has(id))
      this.put(id, { task: taskOf(toolName, args), calls: [], answer: null });
    const parent = this.logs.get(parentToolCallId ?? "");
    if (parent) publish(parent, { kind: "call", item: this.newCall(id, toolName, args, Date.now()) });
  }

  private ended(event: EventOf<"tool_execution_end">): void {
    const { result } = event;
    this.changeCall(event, (call) => {
      const { output, cut } = outputOf(result);
      const step = endStep(call.step, result.details, output);
      return { step, output, cut, status: event.isError ? "failed" : "done", durationMs: Date.now() - call.startedAt };
    });
    const entry = this.logs.get(event.toolCallId);
    if (!entry) return;
    if (inBackground(result)) this.put(event.toolCallId, { ...entry.log, background: true }, taskIdOf(result));
    else publish(entry, { kind: "answer", text: contentText(result) });
  }

  private changeCall(
    ids: { toolCallId: string; parentToolCallId?: string },
    change: (call: ToolItem) => Partial<ToolItem>,
  ): void {
    const parent = this.logs.get(ids.parentToolCallId ?? "");
    const call = parent?.log.calls.findLast(({ id }) => id === ids.toolCallId);
    if (parent && call) publish(parent, { kind: "call", item: { ...call, ...change(call) } });
  }

  private put(agentId: string, log: SubagentLog, taskId?: string): void {
    const known = this.logs.get(agentId);
    if (known) {
      known.taskId = taskId;
      publish(known, { kind: "reset", log });
      return;
    }
    const stream = new Stream<SubagentLog, SubagentEvent>(
      "subagent",
      itemKey(this.sessionId, agentId),
      () => entry.log,
    );
    const entry: LogEntry = { log, taskId, stream };
    this.logs.set(agentId, entry);
  }

  private newCall(id: string, toolName: string, args: unknown, startedAt: number): ToolItem {
    const step = startStep(toolName, args, this.cwd);
    const nothingYet = { output: "", cut: null, images: [], approval: null, durationMs: null };
    return { kind: "tool", id, step, status: "running", startedAt, ...nothingYet };
  }

  private recordedCall(record: NestedCallRecord, endedAt: number): ToolItem {
    const call = this.newCall(record.id, record.name, record.arguments, endedAt - (record.durationMs ?? 0));
    const output = record.error ?? "";
    const status = record.status === "ok" ? "done" : "failed";
    return {
      ...call,
      step: endStep(call.step, undefined, output),
      status,
      output,
      durationMs: record.durationMs ?? null,
    };
  }
}

function publish(entry: LogEntry, event: SubagentEvent): void {
  const log = applySubagentEvent(entry.log, event);
  entry.log = { ...log, calls: log.calls.slice(-CALL_LIMIT) };
  entry.stream.publish(event);
}

/** The calls of a branch that have a log, by id, each with its result once that came. */
function loggedCalls(branch: readonly SessionEntry[]) {
  const calls = new Map<string, { task: string; result?: ToolResultMessage }>();
  for (const entry of branch) {
    if (entry.type !== "message") continue;
    const { message } = entry;
    if (message.role === "toolResult") {
      const call = calls.get(message.toolCallId);
      if (call) call.result = message;
    }
    if (message.role !== "assistant") continue;
    for (const part of message.content) {
      if (part.type === "toolCall" && TASK_ARGUMENTS.has(part.name))
        calls.set(part.id, { task: taskOf(part.name, part.arguments) });
    }
  }
  return calls;
}

/** The task and the answer that a background subagent's notification tells of; none for any other entry. */
function reportIn(entry: SessionEntry): [taskId: string | undefined, answer: string][] {
  if (entry.type !== "custom_message" || entry.customType !== AGENT_NOTIFICATION) return [];
  const taskId = stringField(entry.details, "id");
  return taskId === undefined ? [] : [[taskId, reportedAnswer(messageText(entry.content))]];
}

function taskOf(toolName: string, args: unknown): string {
  return stringField(args, TASK_ARGUMENTS.get(toolName) ?? "") ?? "";
}

function inBackground(result: ToolOutput): boolean {
  return stringField(result.details, "status") === "background";
}

function taskIdOf(result: ToolOutput): string | undefined {
  return inBackground(result) ? stringField(result.details, "taskId") : undefined;
}

/** A nested call has no file with its whole output to offer. */
function outputOf(result: ToolOutput): Pick<ToolItem, "output" | "cut"> {
  const text = contentText(result);
  const cut = outputCut(result.details, text);
  return { output: tail(text), cut: cut && (cut.tool || cut.characters > 0) ? { ...cut, full: false } : null };
}
