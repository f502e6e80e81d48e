// The servers of mcp.json: the user's, then a trusted project's. Reading never fails; each problem is one sentence.
import { join } from "node:path";
import { errorMessage, isRecord, parseJson, readStoredTextSync, type Sentence, sentencesOf } from "@tolvan-ai/base";
import type { ToolExposure } from "../../api/tool-definition";
import { PROJECT_DIR } from "../../environment";

const MCP_EXPOSURES: readonly ToolExposure[] = ["codemode", "deferred", "direct", "hidden"];
/**
 * Any other key makes the whole override fail, so a project cannot alter a global server's
 * command, address or environment this way.
 */
const OVERRIDE_KEYS = ["enabled", "exposure", "toolExposure"];

export type McpServerSpec =
  | { kind: "stdio"; command: string; args: readonly string[]; env: Record<string, string> }
  | { kind: "http"; url: string; headers: Record<string, string> };

export interface McpServer {
  name: string;
  scope: "global" | "project";
  /**
   * The file that defines the server. An override leaves it, and `scope`, at the global one.
   */
  file: string;
  spec: McpServerSpec;
  enabled: boolean;
  exposure: ToolExposure;
  description: string | null;
  /** What the project changes about a global server; `enabled` and `exposure` above include it. */
  override: { enabled: boolean | null; exposure: ToolExposure | null } | null;
  /** Whether it signs in through the browser. */
  oauth: boolean;
}

export interface McpProject {
  folder: string;
  /**
   * When false, the project's file is not even read.
   */
  trusted: boolean;
}

type Entry = Record<string, unknown>;

/** With the entry as written, for the fields that only connecting needs. */
export interface ConfiguredServer {
  server: McpServer;
  entry: Entry;
}

type Place = Pick<McpServer, "file" | "scope">;

export function projectMcpFile(folder: string): string {
  return join(folder, PROJECT_DIR, "mcp.json");
}

/**
 * "my-own" and "my_own" both give "mcp__my_own", which is why clashes are looked for in this form
 * and not in the names as written.
 */
export function namespaceOf(serverName: string): string {
  return `mcp__${serverName.replaceAll("-", "_")}`;
}

/**
 * Undefined for whatever is no exposure, also for values that are not strings. The caller decides
 * what that means: an error in `toServer`, no change in an override.
 */
export function exposureOf(value: unknown): ToolExposure | undefined {
  return value === "codemode-deferred" ? "codemode" : MCP_EXPOSURES.find((exposure) => exposure === value);
}

/** Every exposure that one of a server's tools may turn out to have. */
export function exposuresOf({ server, entry: { toolExposure } }: ConfiguredServer): ToolExposure[] {
  // Unknown values are dropped, and one exposure may be listed twice.
  const ofTools = isRecord(toolExposure) ? Object.values(toolExposure) : [];
  return [server.exposure, ...ofTools.flatMap((value) => exposureOf(value) ?? [])];
}

export function readMcpServers(
  agentDir: string,
  project: McpProject | null,
): { servers: McpServer[]; errors: Sentence[] } {
  const { configured, errors } = readMcpConfig(agentDir, project);
  return { servers: configured.map(({ server }) => server), errors };
}

export function readMcpConfig(
  agentDir: string,
  project: McpProject | null,
): { configured: ConfiguredServer[]; errors: Sentence[]; autoEnableCodemode: boolean } {
  // The global file has to come first, since a project's override needs its server to be there
  // already.
  const places: Place[] = [{ file: join(agentDir, "mcp.json"), scope: "global" }];
  if (project?.trusted) places.push({ file: projectMcpFile(project.folder), scope: "project" });
  const byName = new ServersByName();
  const errors: Sentence[] = [];
  let autoEnableCodemode = true;
  for (const place of places) {
    const { entries, autoEnable } = readFile(place.file, errors);
    // The last file with a boolean wins: false in the global one and true in the project's gives
    // true. Other values are ignored, and with none it stays true.
    if (typeof autoEnable === "boolean") autoEnableCodemode = autoEnable;
    for (const [name, entry] of entries) {
      // Caught for each entry, so that one bad entry costs no other server.
      try {
        // { enabled: false } is an override only in a project's file; in the global one it goes to
        // `addServer`, which rejects it for lack of a command or url. An entry that is no object
        // goes there too and gets its error.
        if (place.scope === "project" && isOverride(entry)) overrideServer(byName, name, entry);
        else addServer(byName, name, entry, place);
      } catch (error) {
        errors.push(`${place.file}: server "${name}"${errorMessage(error)}`);
      }
    }
  }
  return { configured: [...byName.values()], errors, autoEnableCodemode };
}

function readFile(file: string, errors: Sentence[]): { entries: [string, unknown][]; autoEnable?: unknown } {
  try {
    // A file that does not exist reads as an empty object: no servers and no error.
    const content = parseJson(readStoredTextSync(file) ?? "{}", file);
    // Content that is no object is turned into a null `mcpServers`, so it fails the check below
    // with the same sentence.
    const { mcpServers = {}, autoEnableCodemode: autoEnable }: Entry = isRecord(content)
      ? content
      : { mcpServers: null };
    if (isRecord(mcpServers)) return { entries: Object.entries(mcpServers), autoEnable };
    errors.push(`${file}: expected an object with an "mcpServers" object`);
  } catch (error) {
    errors.push(...sentencesOf(error));
  }
  return { entries: [] };
}

/** Whether an entry names no server of its own: in a project's file it then changes the global one. */
export function isOverride(entry: unknown): entry is Entry {
  // The key's presence counts, not its value: { command: "" } is no override and gets the error
  // for a server without a command.
  return isRecord(entry) && !["command", "url", "type"].some((key) => key in entry);
}

// The messages thrown below go on from the server's name.

function overrideServer(byName: Map<string, ConfiguredServer>, name: string, changes: Entry): void {
  const global = byName.get(name);
  if (!global) throw new Error(' needs "command" or "url", or a global server to override');
  if (Object.keys(changes).some((key) => !OVERRIDE_KEYS.includes(key))) {
    throw new Error(`: an override can only set ${OVERRIDE_KEYS.join(", ")}`);
  }
  const { server, entry } = global;
  // A value that is not a boolean becomes null, and the global one stays.
  const enabled = typeof changes["enabled"] === "boolean" ? changes["enabled"] : null;
  const exposure = exposureOf(changes["exposure"]) ?? null;
  // Merged tool by tool, with the project last: { a: "direct", b: "hidden" } and { b: "direct" }
  // give "direct" for both.
  const toolExposure = Object.fromEntries(
    [entry, changes].flatMap(({ toolExposure: tools }) => (isRecord(tools) ? Object.entries(tools) : [])),
  );
  // `set` on a name that is there keeps its place in the map, and `inOrder` needs no change
  // because the name is the same.
  byName.set(name, {
    server: {
      ...server,
      enabled: enabled ?? server.enabled,
      exposure: exposure ?? server.exposure,
      override: { enabled, exposure },
    },
    entry: { ...entry, toolExposure },
  });
}

class ServersByName extends Map<string, ConfiguredServer> {
  /**
   * In the order of what the names of their tools start with. No start begins another, so whatever clashes with a new one
   * stands right beside its place.
   */
  private readonly inOrder: { start: string; name: string }[] = [];

  /** The server with a tool that could bear the name of one of this server's, and pass for it. */
  rivalOf(name: string): string | undefined {
    const start = startOfTools(name);
    const at = this.placeOf(start);
    // These are the neighbours on both sides of the place: a shorter start that begins this one
    // would stand before it, a longer one at it. At place 0 there is only the latter.
    const beside = this.inOrder.slice(Math.max(0, at - 1), at + 1);
    const rival = beside.find((other) => other.start.startsWith(start) || start.startsWith(other.start));
    // A server is no rival to itself; that is how a project's entry may replace the global one of
    // the same name.
    return rival?.name === name ? undefined : rival?.name;
  }

  add(name: string, server: ConfiguredServer): void {
    const start = startOfTools(name);
    // One that replaces another comes last.
    if (!this.delete(name)) this.inOrder.splice(this.placeOf(start), 0, { start, name });
    this.set(name, server);
  }

  /**
   * Binary search for the first start that is not smaller, or the length if all are. For
   * "mcp__b__" among "mcp__a__" and "mcp__c__", `high` drops to 1, then `low` rises to 1, and the
   * place is 1.
   */
  private placeOf(start: string): number {
    let [low, high] = [0, this.inOrder.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.inOrder[middle]?.start ?? "") < start) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}

/**
 * The closing "__" keeps "my" and "my-own" apart, as "mcp__my__" does not begin "mcp__my_own__".
 * It does not part "my-own" from "my-own__db", whose start is "mcp__my_own__db__".
 */
const startOfTools = (server: string) => `${namespaceOf(server)}__`;

function addServer(servers: ServersByName, name: string, entry: unknown, place: Place): void {
  if (!/^[\w-]+$/.test(name)) throw new Error(": names may only contain letters, digits, _ and -");
  if (!isRecord(entry)) throw new Error(": expected an object");
  const server = toServer(name, entry, place);
  const rival = servers.rivalOf(name);
  if (rival !== undefined) throw new Error(` conflicts with "${rival}"`);
  if (place.scope === "project" && server.spec.kind === "http" && "auth" in entry) {
    throw new Error(": auth is only allowed in the global mcp.json");
  }
  // Reached only when every check has passed, so a faulty project entry leaves the global server
  // of its name in place.
  servers.add(name, { server, entry });
}

function toServer(name: string, entry: Entry, { scope, file }: Place): McpServer {
  // `type` is only checked here. `specOf` goes by `command` and `url`, so { url } alone becomes an
  // http server although its type defaults to "stdio".
  const { type = "stdio", description } = entry;
  if (type === "sse") throw new Error(": the SSE transport is not supported; use streamable HTTP");
  if (type !== "stdio" && type !== "http" && type !== "streamable-http") {
    throw new Error(": type must be stdio, http or streamable-http");
  }
  // A missing exposure means "codemode", but one that is there and unknown is an error.
  const exposure = "exposure" in entry ? exposureOf(entry["exposure"]) : "codemode";
  if (!exposure) throw new Error(`: exposure must be one of ${MCP_EXPOSURES.join(", ")}`);
  const spec = specOf(entry);
  // Header names have no fixed case, so "authorization" counts too. Either sign turns the browser
  // sign-in off.
  const signsInItself = (headers: object) =>
    "auth" in entry || Object.keys(headers).some((key) => /^authorization$/i.test(key));
  return {
    name,
    scope,
    file,
    spec,
    enabled: entry["enabled"] !== false,
    exposure,
    description: typeof description === "string" ? description : null,
    override: null,
    oauth: spec.kind === "http" && !signsInItself(spec.headers),
  };
}

/**
 * With both given, `command` wins and `url` is not looked at. The defaults stand in only for
 * undefined, so a null `args` is an error.
 */
function specOf({ command, args = [], env = {}, url, headers = {} }: Entry): McpServerSpec {
  if (typeof command === "string" && command !== "") {
    if (!Array.isArray(args) || !args.every(isText)) throw new Error(": args must be an array of strings");
    if (!isTextRecord(env)) throw new Error(": env must be an object of strings");
    return { kind: "stdio", command, args, env };
  }
  if (typeof url !== "string" || url === "") throw new Error(': needs "command" or "url"');
  if (!isTextRecord(headers)) throw new Error(": headers must be an object of strings");
  return { kind: "http", url, headers };
}

const isText = (value: unknown) => typeof value === "string";

function isTextRecord(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(isText);
}
