// A server's tools and results in the agent's terms.
import { createHash } from "node:crypto";
import type { CallToolResult, Tool } from "@modelcontextprotocol/sdk/types.js";
import type { ImagePart, TextPart } from "@tolvan-ai/ai";
import { errorMessage, isRecord, ownValue, readableJson } from "@tolvan-ai/base";
import type { ToolResult } from "../../api/records";
import { type ToolDefinition, textResult } from "../../api/tool-definition";
import { boundedText, fittedImage } from "../../tools";
import { type ConfiguredServer, exposureOf, namespaceOf } from "./config";

/** The longest name that providers take. */
const MAX_NAME_LENGTH = 64;

/** Some providers refuse a request with more tools. */
const MAX_TOOLS = 128;

export type CallTool = (
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
  onProgress: (text: string) => void,
) => Promise<CallToolResult>;

/** A name that had to be changed ends in a hash of the real one, so that two tools never become one. */
function declaredName(namespace: string, toolName: string): string {
  const name = `${namespace}__${toolName}`;
  if (name.length <= MAX_NAME_LENGTH && /^[\w-]+$/.test(name)) return name;
  const ending = `_${createHash("sha256").update(name).digest("hex").slice(0, 8)}`;
  return name.replace(/[^\w-]/g, "_").slice(0, MAX_NAME_LENGTH - ending.length) + ending;
}

function toolDefinition({ server, entry }: ConfiguredServer, tool: Tool, call: CallTool): ToolDefinition {
  const namespace = namespaceOf(server.name);
  const { toolExposure } = entry;
  const { $schema: _draft, ...schema } = tool.inputSchema;
  return {
    name: declaredName(namespace, tool.name),
    label: `${server.name}: ${tool.title ?? tool.name}`,
    description: tool.description ?? tool.title ?? tool.name,
    parameters: { properties: {}, ...schema },
    namespace,
    carrier: createHash("sha256").update(JSON.stringify(server.spec)).digest("hex"),
    ...(tool.annotations?.readOnlyHint === false && { annotations: { readOnlyHint: false } }),
    exposure: exposureOf(isRecord(toolExposure) && ownValue(toolExposure, tool.name)) ?? server.exposure,
    execute: async (_callId, args, signal, onUpdate, { inScript = false }) =>
      toToolResult(await call(tool.name, args, signal, (progress) => onUpdate(textResult(progress))), inScript),
  };
}

/**
 * `tooMany`: with `others` from elsewhere, more were to be declared than a request can take, so the tool search leads to
 * this server's instead.
 */
export function toolDefinitions(
  configured: ConfiguredServer,
  tools: readonly Tool[],
  { call, others }: { call: CallTool; others: number },
): { definitions: ToolDefinition[]; tooMany: boolean } {
  // We do not speak the protocol's tasks, so every call of such a tool would fail.
  const callable = tools.filter(({ execution }) => execution?.taskSupport !== "required");
  const definitions = callable.map((tool) => toolDefinition(configured, tool, call));
  const direct = definitions.filter(({ exposure }) => exposure === "direct");
  const tooMany = direct.length > 0 && direct.length + others > MAX_TOOLS;
  if (tooMany) for (const definition of direct) definition.exposure = "deferred";
  return { definitions, tooMany };
}

async function toToolResult(answer: CallToolResult, inScript: boolean): Promise<ToolResult> {
  const { content, structuredContent, isError } = answer;
  const parts = await Promise.all(content.map(toPart));
  const texts = parts.flatMap((part) => (part.type === "text" ? [part.text] : []));
  // Servers repeat their content there, an image too.
  const text = parts.length === 0 && structuredContent ? readableJson(structuredContent) : texts.join("\n");
  const images = parts.filter((part) => part.type === "image");
  const failure = isError && { isError };
  if (text === "" && images.length > 0) return { content: images, ...failure };
  const result = inScript && !isError ? textResult(text) : await boundedText("mcp", text || "(no output)");
  return { ...result, content: [...result.content, ...images], ...failure };
}

async function toPart(block: CallToolResult["content"][number]): Promise<TextPart | ImagePart> {
  const text = (words: string): TextPart => ({ type: "text", text: words });
  switch (block.type) {
    case "text":
      return text(block.text);
    case "image":
      // A damaged image in the history would make the provider refuse every later request.
      return fittedImage(Buffer.from(block.data, "base64")).catch((error) => text(`[${errorMessage(error)}]`));
    case "audio":
      return text(`[Audio (${block.mimeType}) was left out.]`);
    case "resource_link":
      return text(`[${block.name}](${block.uri})`);
    case "resource":
      return text(
        "text" in block.resource ? block.resource.text : `[The binary resource ${block.resource.uri} was left out.]`,
      );
  }
}
