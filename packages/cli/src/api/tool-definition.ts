// What a tool is, to those who write one.
import type { Static, TSchema } from "@sinclair/typebox";
import type { FilePlace } from "../environment";
import type { ApprovalSubject } from "./decisions";
import type { ExtensionContext } from "./extension-context";
import type { ToolResult } from "./records";

export interface ToolContext extends ExtensionContext {
  /** A script made this call and reads its result in the model's place, so the result need not be cut short. */
  readonly inScript?: boolean;
  /** A subagent made this call, or its script did. The event "subagent_end" names it as `agentId`. */
  readonly subagentId?: string;
}

/** How the model reaches a tool. Only "direct" tools are active from the start. */
export type ToolExposure = "direct" | "codemode" | "deferred" | "hidden";

/** The arguments of a call: typed when the schema is one of TypeBox, a record for a plain JSON schema. */
export type ToolArguments<Schema> = Schema extends TSchema ? Static<Schema> : Record<string, unknown>;

/** What a tool says of a call that needs approval. Of a plain one the user sees the arguments as they are settled. */
export type StatedSubject = Exclude<ApprovalSubject, { kind: "tool" }> | { kind: "tool"; risk?: string };

export interface ToolDefinition<Schema extends object = object, Args = Record<string, unknown>, Settled = Args> {
  name: string;
  label: string;
  description: string;
  /** Lines for the system prompt: when to take this tool, and not another. */
  promptGuidelines?: string[];
  /** The JSON schema of an object. Arguments are checked against it as given, never converted. */
  parameters: Schema;
  /**
   * `readOnlyHint` lets calls run unasked in every mode: they change nothing, or only the session itself. It counts only
   * for the application's own tools. False says that each call does something, though its result may be the same.
   */
  annotations?: { readOnlyHint?: boolean };
  /**
   * Keeps a tool that speaks to the user or steers the session from scripts ("models"), and from subagents as well
   * ("session").
   */
  reservedFor?: "models" | "session";
  /** Tools without which this one is of no use: it is active while one of them is. */
  companionOf?: readonly string[];
  /** The tool whose place this one takes on a computer that cannot have it. Whoever chooses that one gets this one. */
  standsInFor?: string;
  executionMode?: "sequential";
  namespace?: string;
  /** Stands for the program or the server that carries the calls out. An "always" ends where another takes its place. */
  carrier?: string;
  exposure?: ToolExposure;
  /** Why its calls fail for now, and what can be done about it. */
  outage?: string;
  /**
   * Gives the arguments with each file, address, program and element as the call will really use it: the model's own
   * spelling can read as another one. The user and the classifier see these, and `execute` gets them. A call whose
   * arguments settle otherwise once it has been approved is judged anew; those that were `shown` are given by then, for
   * what only ticks on to stay as it was. Only the application is believed.
   */
  settle?(args: Args, ctx: ToolContext, shown?: object): Settled | Promise<Settled>;
  /** What the user is asked to approve for this call. A subject overrides `readOnlyHint`. */
  approvalSubject?(args: Settled, ctx: ToolContext): StatedSubject | undefined | Promise<StatedSubject | undefined>;
  /** Tells where the path of a tool that edits another machine's files lands. Only the application is believed. */
  placeOfFile?(args: Settled, ctx: ToolContext): Promise<FilePlace>;
  /** Gives the patch that a call of such a tool would make. Only the application is believed. */
  approvalDiff?(args: Settled, ctx: ToolContext): Promise<string | undefined>;
  /**
   * Tells of a shell on another machine whether the repository in the working folder there names a program for git to
   * run. Only the application is believed.
   */
  repositoryNamesPrograms?(opensSubmodules: boolean, ctx: ToolContext): Promise<boolean>;
  /** A thrown error's message is what the model reads. `onUpdate` takes the whole output so far. */
  execute(
    callId: string,
    params: Settled,
    signal: AbortSignal,
    onUpdate: (partial: ToolResult) => void,
    ctx: ToolContext,
  ): Promise<ToolResult>;
}

/** Types a tool's arguments by its schema. */
export function defineTool<Schema extends object, Settled = ToolArguments<Schema>>(
  tool: ToolDefinition<Schema, ToolArguments<Schema>, Settled>,
): ToolDefinition {
  // The session checks arguments against `parameters` before either function sees them.
  return tool as ToolDefinition;
}

export function textResult(text: string, details?: unknown): ToolResult {
  return { content: [{ type: "text", text }], ...(details === undefined ? {} : { details }) };
}
