// What scripts and the tool search may do with the tools of a session, or of one of its subagents.
import type { ToolResultMessage } from "@tolvan-ai/ai";
import { type CallScope, SCRIPT_TOOL, type Tool, type ToolCalls } from "../tool-calls";
import { extendContext, type ToolControls } from "./controls";

/**
 * Takes a function, not a scope, because `scopeUnder` makes these controls before its scope
 * exists, and because tools can change between calls.
 */
export function toolControls(toolCalls: ToolCalls, scope: () => CallScope): ToolControls {
  const scriptTools = (): Tool[] => {
    const all = [...scope().tools(), ...scope().undeclared()];
    // Keyed by name, so a tool in both lists appears once. Tools reserved for any use are kept
    // from scripts.
    return [...new Map(all.map((tool) => [tool.definition.name, tool])).values()].filter(
      ({ definition }) => !definition.reservedFor,
    );
  };
  return {
    undeclaredTools: () =>
      scope()
        .undeclared()
        .map(({ definition }) => definition),
    scriptTools: () => scriptTools().map(({ definition }) => definition),
    canRunScripts: () =>
      scope()
        .tools()
        .some(({ definition }) => definition.name === SCRIPT_TOOL),
    async runScriptCalls(parentCallId, calls, signal) {
      const { context, emit } = scope();
      const inScript = {
        parentCallId,
        tools: scriptTools,
        // Empty because `tools` above already holds the undeclared ones: a script may call them
        // directly.
        undeclared: () => [],
        emit,
        context: extendContext(context, { inScript: true }),
      };
      const results: ToolResultMessage[] = [];
      // Keeps the results in the order in which they are reported, and returns them even when a
      // call ended the run.
      const terminated = await toolCalls.run(inScript, calls, signal, (result) => results.push(result));
      return { results, terminated };
    },
  };
}
