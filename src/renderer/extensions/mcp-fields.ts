// A server's command, environment and headers as the lines that are typed for them, and back.
import { splitCommand } from "../../shared/command-line";
import { MCP_SERVER_NAME, type McpServerSpec } from "../../shared/extensions";
import type { StringKey } from "../../shared/strings";

/** Both kinds' lines are kept, so that switching the kind back and forth loses nothing. */
export interface McpFields {
  readonly kind: McpServerSpec["kind"];
  readonly command: string;
  readonly env: string;
  readonly url: string;
  readonly headers: string;
}

export function fieldsOf(spec: McpServerSpec | undefined): McpFields {
  const empty = { kind: spec?.kind ?? "stdio", command: "", env: "", url: "", headers: "" };
  if (!spec) return empty;
  if (spec.kind === "http") return { ...empty, url: spec.url, headers: joinPairs(spec.headers) };
  return { ...empty, command: joinWords([spec.command, ...spec.args]), env: joinPairs(spec.env) };
}

/** The server that the fields describe, or the key of the sentence that says what is wrong with them. */
export function specOf(name: string, fields: McpFields): McpServerSpec | StringKey {
  if (!new RegExp(MCP_SERVER_NAME).test(name)) return "mcp.badName";
  if (fields.kind === "http") {
    const [url, headers] = [fields.url.trim(), splitPairs(fields.headers)];
    if (!headers) return "mcp.badHeaders";
    return /^https?:\/\//i.test(url) ? { kind: "http", url, headers } : "mcp.badUrl";
  }
  const [command, ...args] = splitCommand(fields.command);
  const env = splitPairs(fields.env);
  if (!env) return "mcp.badEnv";
  return command ? { kind: "stdio", command, args, env } : "mcp.noCommand";
}

function splitPairs(text: string): Record<string, string> | undefined {
  const words = splitCommand(text);
  if (words.some((word) => word.indexOf("=") < 1)) return undefined;
  return Object.fromEntries(words.map((word) => [word.slice(0, word.indexOf("=")), word.slice(word.indexOf("=") + 1)]));
}

function joinPairs(pairs: Record<string, string>): string {
  return joinWords(Object.entries(pairs).map(([key, value]) => `${key}=${value}`));
}

function joinWords(words: readonly string[]): string {
  return words.map(quoted).join(" ");
}

function quoted(word: string): string {
  if (/^[^\s"']+$/.test(word)) return word;
  // There is no escape: a single quote within single quotes ends them, and stands in double ones.
  return word.includes('"') ? `'${word.replaceAll("'", `'"'"'`)}'` : `"${word}"`;
}
