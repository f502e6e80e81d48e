// A server's tools and results in the agent's terms.
import { createHash } from "node:crypto";
import { writeFile } from "node:fs/promises";
import type { CallToolResult, Tool } from "@modelcontextprotocol/sdk/types.js";
import type { ImagePart, TextPart } from "@tolvan-ai/ai";
import { errorMessage, isRecord, ownValue } from "@tolvan-ai/base";
import type { ToolResult } from "../../api/records";
import { type ToolDefinition, textResult } from "../../api/tool-definition";
import { DEFAULT_MAX_BYTES, fittedImage, formatSize, truncateHead, wholeOutputPath } from "../../tools";
import { type ConfiguredServer, exposureOf, namespaceOf } from "./config";

/** The longest name that providers take. */
const MAX_NAME_LENGTH = 64;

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

export function toolDefinition({ server, entry }: ConfiguredServer, tool: Tool, call: CallTool): ToolDefinition {
  const namespace = namespaceOf(server.name);
  const { toolExposure } = entry;
  const exposure = exposureOf(isRecord(toolExposure) && ownValue(toolExposure, tool.name)) ?? server.exposure;
  const { $schema: _draft, ...schema } = tool.inputSchema;
  return {
    name: declaredName(namespace, tool.name),
    label: `${server.name}: ${tool.title ?? tool.name}`,
    description: tool.description ?? tool.title ?? tool.name,
    parameters: { properties: {}, ...schema },
    namespace,
    // Sessions have neither scripts nor a tool search, so a tool that is not declared could not be reached.
    exposure: exposure === "hidden" ? "hidden" : "direct",
    execute: async (_callId, args, signal, onUpdate) =>
      toToolResult(await call(tool.name, args, signal, (progress) => onUpdate(textResult(progress)))),
  };
}

async function toToolResult({ content, structuredContent, isError }: CallToolResult): Promise<ToolResult> {
  const parts = await Promise.all(content.map(toPart));
  const texts = parts.flatMap((part) => (part.type === "text" ? [part.text] : []));
  const text = texts.length === 0 && structuredContent ? JSON.stringify(structuredContent, null, 2) : texts.join("\n");
  const images = parts.filter((part) => part.type === "image");
  const result = text === "" && images.length > 0 ? { content: [] } : await boundedText(text || "(no output)");
  return { ...result, content: [...result.content, ...images], ...(isError && { isError }) };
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

async function boundedText(text: string): Promise<ToolResult> {
  const { content, truncation } = truncateHead(text);
  if (!truncation.truncated) return textResult(text);
  const fullOutputPath = wholeOutputPath("mcp");
  await writeFile(fullOutputPath, text, { mode: 0o600, flag: "wx" });
  // Servers often answer with one long line of JSON, of which whole lines would show nothing.
  const start = content || Buffer.from(text).toString("utf8", 0, DEFAULT_MAX_BYTES);
  const notice = `[Showing the start of ${formatSize(truncation.totalBytes)}. Full output: ${fullOutputPath}]`;
  return textResult(`${start}\n\n${notice}`, { truncation, fullOutputPath });
}
