// The rows of subagents: how one starts, follows its progress and ends, in the background too.

import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import type { ExtensionAPI, ExtensionDescriptor } from "@tolvan-ai/cli";
import { AGENT_ENDED_ENTRY, AGENT_NOTIFICATION, DEFAULT_AGENT_TYPE } from "@tolvan-ai/cli";
import type { AgentCall, AgentItem } from "../../shared/transcript";

export const AGENT_TOOL_NAME = "agent";

/**
 * How a run can end, in the wording of the subagent's details. Rows say "done" for "completed", so
 * both readers below translate it.
 */
const EndStatus = Type.Union([Type.Literal("completed"), Type.Literal("failed"), Type.Literal("cancelled")]);
const AgentArgs = Type.Object({ description: Type.String(), subagent_type: Type.Optional(Type.String()) });
const RecentCall = Type.Object({
  name: Type.String(),
  summary: Type.String(),
  status: Type.Union([Type.Literal("running"), Type.Literal("done"), Type.Literal("error")]),
});
const AgentDetails = Type.Object({
  agentType: Type.String(),
  description: Type.String(),
  status: Type.Union([Type.Literal("running"), Type.Literal("background"), EndStatus]),
  progress: Type.Optional(Type.Object({ recentToolCalls: Type.Array(RecentCall) })),
  durationMs: Type.Optional(Type.Number()),
  taskId: Type.Optional(Type.String()),
});
const Notification = Type.Object({ id: Type.String(), description: Type.String(), status: EndStatus });

export interface AgentEnd {
  readonly taskId: string;
  readonly description: string;
  readonly status: "done" | "failed" | "cancelled";
}

/**
 * Builds the row from the call's arguments alone. Once valid details arrive, updateAgent
 * overwrites the type and the description with theirs.
 */
export function startAgent(id: string, args: unknown, startedAt: number): AgentItem {
  // The check is all or nothing: without a text description, a valid subagent_type is dropped too,
  // and the row gets the default type and an empty description. A blank type also falls back to
  // the default.
  const given = Value.Check(AgentArgs, args) ? args : undefined;
  return {
    kind: "agent",
    id,
    agentType: given?.subagent_type?.trim() || DEFAULT_AGENT_TYPE,
    description: given?.description ?? "",
    status: "running",
    calls: [],
    startedAt,
    durationMs: null,
  };
}

/** The row after a partial or final result, and its task when the subagent went to the background. */
export function updateAgent(
  item: AgentItem,
  details: unknown,
  failed: boolean,
): { item: AgentItem; taskId: string | null } {
  // Details of another shape change nothing but the status, and that only on failure, so the calls
  // and the duration gathered so far survive.
  if (!Value.Check(AgentDetails, details)) return { item: failed ? { ...item, status: "failed" } : item, taskId: null };
  const { agentType, description } = details;
  const status = details.status === "completed" ? "done" : details.status;
  // Undefined without progress, which keeps the row's earlier calls. An empty list is a value of
  // its own and clears them.
  const calls = details.progress?.recentToolCalls.map(
    (call): AgentCall => ({
      name: call.name,
      summary: call.summary,
      status: call.status === "error" ? "failed" : call.status,
    }),
  );
  // The failed flag outranks the details: "completed" with failed set gives a failed row. A
  // missing duration keeps the earlier one, while 0 replaces it.
  return {
    item: {
      ...item,
      agentType,
      description,
      status: failed ? "failed" : status,
      calls: calls ?? item.calls,
      durationMs: details.durationMs ?? item.durationMs,
    },
    taskId: status === "background" ? (details.taskId ?? null) : null,
  };
}

/**
 * Also serves recordingEnds as a test. "running" is no end status, so details that carry it give
 * undefined.
 */
export function agentNotification(details: unknown): AgentEnd | undefined {
  if (!Value.Check(Notification, details)) return undefined;
  const { id, description, status } = details;
  return { taskId: id, description, status: status === "completed" ? "done" : status };
}

/**
 * Makes the built-in agents extension record a background subagent's end at once. Its notification is held back
 * while the parent streams, and until then the row would go on saying that the subagent works.
 */
export function withBackgroundAgentStatus(extension: ExtensionDescriptor): ExtensionDescriptor {
  // A bare function carries no descriptor to check, and an extension that merely shares the name
  // "agents" without being built in is left alone.
  if (typeof extension === "function" || !extension.builtin || extension.name !== "agents") return extension;
  return { ...extension, factory: (api) => extension.factory(recordingEnds(api)) };
}

function recordingEnds(api: ExtensionAPI): ExtensionAPI {
  return {
    ...api,
    sendMessage(message, options) {
      // Recording is an extra: if it throws, the error is logged and the message still goes out
      // below.
      try {
        if (message.customType === AGENT_NOTIFICATION && agentNotification(message.details)) {
          // Stores the details as they came, so the entry says "completed" where an AgentEnd says
          // "done".
          api.appendEntry(AGENT_ENDED_ENTRY, message.details);
        }
      } catch (error) {
        console.error("Could not record the background agent's status", error);
      }
      // Outside the try, so that messages of every type pass through and a failure to send reaches
      // the caller.
      api.sendMessage(message, options);
    },
  };
}
