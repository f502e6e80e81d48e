// What the agent read during a session: files, pages, MCP servers and skills.
import { type ReadSource, SOURCE_LIMIT } from "../../shared/session";
import type { TranscriptItem, TranscriptStep } from "../../shared/transcript";
import { withoutScheme } from "../conversation/transcript-steps";

export function itemSource(item: TranscriptItem): ReadSource | undefined {
  return item.kind === "tool" && item.status === "done" ? stepSource(item.step) : undefined;
}

/** The sources that a transcript's items name: newest first, each once. */
export function sourcesOf(items: readonly TranscriptItem[]): ReadSource[] {
  const sources = new Map<string, ReadSource>();
  for (const item of items.toReversed()) {
    const source = itemSource(item);
    if (source) sources.set(JSON.stringify(source), source);
    if (sources.size === SOURCE_LIMIT) break;
  }
  return [...sources.values()];
}

function stepSource(step: TranscriptStep): ReadSource | undefined {
  switch (step.kind) {
    case "read":
      return step.path ? { kind: "file", path: step.path } : undefined;
    case "fetch":
      return step.url ? { kind: "page", address: withoutScheme(step.url) } : undefined;
    case "browser":
      return step.action === "open" && step.target ? { kind: "page", address: step.target } : undefined;
    case "dev-server":
      return step.port === null ? undefined : { kind: "page", address: `localhost:${step.port}` };
    case "mcp":
      return { kind: "mcp", server: step.server };
    case "skill":
      return { kind: "skill", name: step.name };
    default:
      return undefined;
  }
}
