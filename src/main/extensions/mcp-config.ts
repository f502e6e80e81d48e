// Edits mcp.json, which people also write by hand, and tells what a session and the log show of a server. The runtime
// reads the files.
import { createReadStream, statSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import {
  isRecord,
  kindOfPath,
  ownValue,
  parseJson,
  readStoredTextSync,
  setOwnValue,
  writeFileAtomicSync,
} from "@tolvan-ai/base";
import { isMcpOverride, mcpNamespace, projectMcpFile, readMcpServers } from "@tolvan-ai/cli";
import type { McpScope, McpServer, McpServerSpec, McpSessionState, McpView } from "../../shared/extensions";
import type { ProjectRef } from "../../shared/settings";

const LOG_TAIL_BYTES = 512 * 1024;
const MAX_LOG_LINES = 200;

/** They belong to one way of reaching a server, so a save replaces them as a whole. */
const TRANSPORT_KEYS = ["type", "command", "args", "env", "cwd", "url", "headers", "oauth", "auth"];

type Entries = Record<string, unknown>;

export type McpPatch = Partial<Pick<McpServer, "enabled" | "exposure">>;

/** An open session, as far as its MCP tools go. */
interface McpSession {
  readonly id: string;
  readonly title: string | null;
  readonly tools: readonly { readonly namespace: string; readonly exposure: McpServer["exposure"] | undefined }[];
  /** Whether it can run scripts or search for tools. */
  readonly indirect: boolean;
}

export function mcpLogFile(agentDir: string): string {
  return join(agentDir, "mcp.log");
}

/** The mcp.json of a scope. Fails for the project's unless that is trusted. */
export function mcpFile(agentDir: string, scope: McpScope, project: ProjectRef | null): string {
  if (scope === "global") return join(agentDir, "mcp.json");
  if (!project?.trusted) throw new Error("The project's mcp.json loads only in a trusted project.");
  return projectMcpFile(project.folder);
}

export function mcpView(agentDir: string, project: ProjectRef | null, session: McpSession | null): McpView {
  const { servers, errors } = readMcpServers(agentDir, project);
  const needsIndirect = session?.tools.some(({ exposure }) => exposure === "codemode" || exposure === "deferred");
  return {
    userFile: mcpFile(agentDir, "global", null),
    project: project && { folder: project.folder, file: projectMcpFile(project.folder), trusted: project.trusted },
    servers: servers.map((server) => ({ ...server, session: session && sessionState(server, session.tools) })),
    errors,
    session: session && { id: session.id, title: session.title },
    logFile: mcpLogFile(agentDir),
    unreachable: needsIndirect === true && !session?.indirect,
  };
}

/** Of a hidden server the hidden tools count, or it would seem never to connect. */
function sessionState(server: McpServer, tools: McpSession["tools"]): McpSessionState {
  const own = tools.filter(({ namespace }) => namespace === mcpNamespace(server.name));
  const count = own.filter(({ exposure }) => exposure !== "hidden" || server.exposure === "hidden").length;
  return count > 0 ? { kind: "tools", count } : { kind: "none" };
}

/** Adds a server, or replaces its transport and keeps the rest of its entry. */
export function saveMcpServer(file: string, name: string, spec: McpServerSpec): void {
  editServers(file, (servers) => {
    const entry = ownValue(servers, name);
    const kept = Object.entries(isRecord(entry) ? entry : {}).filter(([key]) => !TRANSPORT_KEYS.includes(key));
    setOwnValue(servers, name, { ...transportOf(spec), ...Object.fromEntries(kept) });
  });
}

export function removeMcpServer(file: string, name: string): void {
  editServers(file, (servers) => {
    if (!Object.hasOwn(servers, name)) throw notDefined(file, name);
    delete servers[name];
  });
}

/** Switches or exposes a server. `override` allows a new entry, by which a project changes a global server. */
export function patchMcpServer(file: string, name: string, patch: McpPatch, override: boolean): void {
  editServers(file, (servers) => {
    if (override && !Object.hasOwn(servers, name)) setOwnValue(servers, name, {});
    const entry = ownValue(servers, name);
    if (!isRecord(entry)) throw notDefined(file, name);
    Object.assign(entry, patch);
    // In an override a default says something: it undoes what the global file sets.
    if (isMcpOverride(entry)) return;
    if (patch.enabled === true) delete entry["enabled"];
    if (patch.exposure === "codemode") delete entry["exposure"];
  });
}

function notDefined(file: string, name: string): Error {
  return new Error(`${file} does not define MCP server "${name}".`);
}

function transportOf(spec: McpServerSpec): Entries {
  const isFilled = (values: object) => Object.keys(values).length > 0;
  if (spec.kind === "http") return { url: spec.url, ...(isFilled(spec.headers) && { headers: spec.headers }) };
  const { command, args, env } = spec;
  return { command, ...(isFilled(args) && { args }), ...(isFilled(env) && { env }) };
}

/** In one synchronous step, so that two edits never interleave. The file keeps its other fields and its indentation. */
function editServers(file: string, edit: (servers: Entries) => void): void {
  const { before, content } = readForEdit(file);
  const { mcpServers = {} } = isRecord(content) ? content : {};
  if (!isRecord(content) || !isRecord(mcpServers)) {
    throw new Error(`${file}: expected an object with an "mcpServers" object`);
  }
  edit(mcpServers);
  const indent = /^[ \t]+(?=\S)/m.exec(before)?.[0] ?? 2;
  writeFileAtomicSync(file, `${JSON.stringify({ ...content, mcpServers }, null, indent)}\n`);
}

function readForEdit(file: string): { before: string; content: unknown } {
  const before = readStoredTextSync(file);
  return before === undefined ? { before: "", content: {} } : { before, content: parseJson(before, file) };
}

/** The last lines that one server has in the log. An indented line belongs to the record before it. */
export async function readServerLog(file: string, name: string): Promise<string[]> {
  if (kindOfPath(file) !== "file") return [];
  const start = Math.max(0, statSync(file).size - LOG_TAIL_BYTES);
  const tail = await text(createReadStream(file, { start, end: start + LOG_TAIL_BYTES - 1 }));
  const lines = tail.split(/\r?\n/).slice(start > 0 ? 1 : 0);
  const kept: string[] = [];
  let isOwn = false;
  for (const line of lines) {
    if (/^\S/.test(line)) isOwn = line.replace(/^\S+/, "").startsWith(` [${name}] `);
    if (isOwn && line !== "") kept.push(line);
  }
  return kept.slice(-MAX_LOG_LINES);
}
