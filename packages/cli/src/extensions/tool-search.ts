// The tool "tool_search": finds tools that are not declared, and makes them callable.
import { Type } from "@sinclair/typebox";
import { isRecord } from "@tolvan-ai/base";
import type { ExtensionFactory } from "../api/extension-api";
import { defineTool, type ToolDefinition, textResult } from "../api/tool-definition";
import { controlsOf } from "../session";
import type { SessionEntry } from "../session-manager";
import { SEARCH_TOOL } from "../tool-calls";
import { boundedText } from "../tools";
import { findTools, NOTHING_FOUND, outagesOf, signatureOf } from "./tool-catalog";

const SUMMARY_LENGTH = 200;

/**
 * Cuts before it folds the blanks, so that the whole entry stays on one line.
 */
function summaryOf({ name, description }: ToolDefinition): string {
  return `- ${name}: ${description.slice(0, SUMMARY_LENGTH).replace(/\s+/g, " ")}`;
}

const searchTool = defineTool({
  name: SEARCH_TOOL,
  label: "Tool search",
  description:
    "Finds further tools, such as those of MCP servers, and tells how to call them. Search before you say that you have no tool for something.",
  parameters: Type.Object({
    query: Type.String({ minLength: 1, description: "A few words for what the tool does, or tools' exact names" }),
  }),
  annotations: { readOnlyHint: true },
  reservedFor: "models",
  // Ends in one of three ways: a plain text if nothing found can be called, signatures if scripts
  // can run, or else activation. Only the last changes which tools the model has.
  async execute(_callId, { query }, _signal, _onUpdate, ctx) {
    const controls = controlsOf(ctx);
    const found = findTools(controls.undeclaredTools(), query);
    const callable = found.filter(({ outage }) => !outage);
    const outages = outagesOf(found);
    // Also taken when tools were found but all have an outage; their reasons are then the answer,
    // and NOTHING_FOUND serves only if there are none.
    if (callable.length === 0) return textResult(outages.join("\n\n") || NOTHING_FOUND);
    // Nothing is activated here, as a script reaches the tools by their signatures; so no
    // activated names are recorded either.
    if (controls.canRunScripts()) {
      const signatures = ["Call these from a codemode script:", ...callable.map(signatureOf), ...outages];
      return boundedText("tool-search", signatures.join("\n\n"));
    }
    // The last resort: it costs the provider's cache and the model's earlier thinking.
    const activated = callable.map(({ name }) => name);
    // Only tools without an outage get here. The same names go into the details below, from which
    // activatedBy restores them.
    controls.activateTools(activated);
    const summaries = ["These tools are now yours to call:", ...callable.map(summaryOf), ...outages];
    const { content, details } = await boundedText("tool-search", summaries.join("\n"));
    return { content, details: { ...details, activated } };
  },
});

/**
 * Gives the names that a past search activated, and an empty list for every other entry, so that
 * flatMap drops it. Details are checked down to each name, because their type promises nothing
 * about their shape.
 */
function activatedBy(entry: SessionEntry): string[] {
  if (entry.type !== "message" || entry.message.role !== "toolResult") return [];
  const { toolName, details } = entry.message;
  const names = toolName === SEARCH_TOOL && isRecord(details) && details["activated"];
  return Array.isArray(names) ? names.filter((name) => typeof name === "string") : [];
}

export const toolSearchExtension: ExtensionFactory = (api) => {
  api.registerTool(searchTool);
  // After a reload or a reopening the model still reads that these are its to call.
  api.on("session_start", (_event, ctx) => {
    // Gathers the names from all searches on the current branch, so a tool activated only on
    // another branch is not brought back.
    controlsOf(ctx).activateTools(ctx.sessionManager.getBranch().flatMap(activatedBy));
  });
};
