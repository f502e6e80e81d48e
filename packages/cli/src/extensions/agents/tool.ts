// The tool "agent": hands a task to a subagent, and waits for it or lets it work in the background.
import { randomBytes } from "node:crypto";
import { type Static, Type } from "@sinclair/typebox";
import type { ExtensionAPI } from "../../api/extension-api";
import type { ToolResult } from "../../api/records";
import { defineTool, type ToolContext, type ToolDefinition, textResult } from "../../api/tool-definition";
import { namedModel } from "../../conversation";
import { controlsOf, type SubagentEnd } from "../../session";
import { subagentsOf } from "./background";
import { type AgentDefinition, DEFAULT_AGENT_TYPE } from "./definitions";
import { RecentCalls } from "./progress";

const DEFAULT_MAX_DEPTH = 5;
const DEFAULT_MAX_PARALLEL = 10;

const AgentArguments = Type.Object({
  description: Type.String({ minLength: 1, description: "The task in three to six words, for the user" }),
  prompt: Type.String({ minLength: 1, description: "The whole task: aim, context, limits, and what to report" }),
  subagent_type: Type.Optional(Type.String({ description: `"${DEFAULT_AGENT_TYPE}" when left out` })),
  run_in_background: Type.Optional(
    Type.Boolean({ description: "False waits for the answer; true goes on at once, and you are told when it ends" }),
  ),
  model: Type.Optional(Type.String({ description: '"fast" for simple work, or "provider/id"; yours when left out' })),
});

/**
 * An omitted subagent_type arrives as undefined and so takes the default. An unknown name, or an
 * empty string, throws, and the message lists the names so that the model can choose again.
 */
function findDefinition(definitions: readonly AgentDefinition[], type = DEFAULT_AGENT_TYPE): AgentDefinition {
  const definition = definitions.find(({ name }) => name === type);
  if (definition) return definition;
  throw new Error(
    `There is no subagent type "${type}". The types are: ${definitions.map(({ name }) => name).join(", ")}.`,
  );
}

/**
 * What execute received, in one bundle. The signal belongs to the tool call and stops the run when
 * delegate waits for it; a background run gets another one.
 */
interface Call {
  readonly callId: string;
  readonly args: Static<typeof AgentArguments>;
  readonly signal: AbortSignal;
  readonly ctx: ToolContext;
  onUpdate(partial: ToolResult): void;
}

/**
 * Both limits are checked before anything starts, so a refused call leaves no count and no entry
 * behind. After that the two ways share work: the background way returns a note at once, the
 * waiting way returns the answer itself.
 */
async function delegate(api: ExtensionAPI, definition: AgentDefinition, call: Call): Promise<ToolResult> {
  const { callId, args, ctx } = call;
  const settings = ctx.settingsManager.getSettings().agents ?? {};
  const {
    maxSubagentDepth = DEFAULT_MAX_DEPTH,
    maxParallelAgents = DEFAULT_MAX_PARALLEL,
    defaultBackground = true,
  } = settings;
  const subagents = subagentsOf(api, ctx);
  // A nested call's id holds the ids above it, joined by slashes: "a" has depth 1 and "a/b/c" has
  // depth 3. With the default limit of 5, an id of six parts is refused.
  const depth = callId.split("/").length;
  if (depth > maxSubagentDepth) throw new Error("Subagents may not be nested any deeper. Do this task yourself.");
  // With a limit of 10, a call that finds 9 working may start and the next is refused. On the
  // waiting path nothing is awaited between this check and the increment in work, so two calls
  // cannot both take the last place.
  if (subagents.working >= maxParallelAgents) {
    throw new Error(
      `${subagents.working} subagents are working, which is the limit. Wait for one, or do this yourself.`,
    );
  }

  // The call's own choice of model wins over the definition's.
  const model = namedModel(args.model ?? definition.model, ctx);
  const id = `agent-${randomBytes(4).toString("hex")}`;
  const identity = { agentType: definition.name, description: args.description };
  const recent = new RecentCalls();
  // A function and not a value, because each update must read the list of recent calls as it
  // stands at that moment.
  const details = (status: string) => ({ ...identity, status, progress: { recentToolCalls: recent.list() } });
  // Takes a place in the shared count before the run starts. The finally below gives it back
  // whether the run resolves or rejects; without that, failed runs would use up the limit for
  // good.
  const work = (signal: AbortSignal): Promise<SubagentEnd> => {
    subagents.working++;
    const running = controlsOf(ctx).runSubagent({
      callId,
      facts: { agentId: id, ...identity },
      prompt: args.prompt,
      systemPrompt: definition.systemPrompt,
      withoutSkills: definition.withoutSkills,
      toolNames: definition.tools,
      model,
      signal,
      // Events for which follow returns something falsy cause no update. The content stays empty,
      // as there is no answer yet.
      onCall: (event) => recent.follow(event) && call.onUpdate({ content: [], details: details("running") }),
    });
    return running.finally(() => subagents.working--);
  };

  // A subagent ends with its answer, so it could never hear from one that it had sent to the background.
  if (depth === 1 && (args.run_in_background ?? defaultBackground)) {
    // The run follows the signal handed to this callback and not call.signal, since the tool call
    // is over long before the work is.
    subagents.startInBackground({ id, startedBy: callId, description: args.description }, async (signal) => {
      const end = await work(signal);
      // The tool result has gone out by now and cannot carry the usage, so it becomes a session
      // entry of its own. A run that used no tokens adds none.
      if (end.usage.totalTokens > 0)
        ctx.sessionManager.append({ type: "usage", provider: model.provider, model: model.id, usage: end.usage });
      return end;
    });
    const text = `The subagent ${id} works in the background. Its answer will come as a message: do not poll for it and do not do its work. Go on with something else, or end your reply.`;
    return textResult(text, { ...identity, status: "background", taskId: id });
  }

  const startedAt = Date.now();
  // Shows the subagent as running, with an empty list, before its first tool call.
  call.onUpdate({ content: [], details: details("running") });
  const { status, answer, usage } = await work(call.signal);
  const result = textResult(answer, { ...details(status), durationMs: Date.now() - startedAt });
  // Spreading false adds no key, so usage and isError are absent and not false or zero. A run that
  // ends as "failed" still returns its text, marked as an error.
  return { ...result, ...(usage.totalTokens > 0 && { usage }), ...(status === "failed" && { isError: true }) };
}

/**
 * The list of types is written into the description once, from the same array that execute
 * searches, so the model is told the names that will be found.
 */
export function agentTool(api: ExtensionAPI, definitions: readonly AgentDefinition[]): ToolDefinition {
  const types = definitions.map(({ name, description }) => `- ${name}: ${description}`).join("\n");
  return defineTool({
    name: "agent",
    label: "Agent",
    description: `Hands a task to a subagent with a context of its own. It sees nothing of this conversation, so the prompt must say everything. Only you get its answer: tell the user what matters in it. Set run_in_background to false when you need the answer to go on.\n\nTypes:\n${types}`,
    promptGuidelines: [
      "Use agent for wide searches and for independent pieces of work, several in one reply when they do not touch the same files. Do small things yourself.",
    ],
    parameters: AgentArguments,
    // Its calls ask one by one.
    annotations: { readOnlyHint: true },
    reservedFor: "models",
    execute: async (callId, args, signal, onUpdate, ctx) =>
      delegate(api, findDefinition(definitions, args.subagent_type), { callId, args, signal, onUpdate, ctx }),
  });
}
