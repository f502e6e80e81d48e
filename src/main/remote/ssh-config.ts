// The user's OpenSSH client configuration: its files, the aliases it names, and what it says of one host.
import { readdirSync } from "node:fs";
import { createRequire } from "node:module";
import { isAbsolute, join } from "node:path";
import { errorMessage, isMissing, kindOfPath, readTextFileSync } from "@tolvan-ai/base";
import type * as Parser from "ssh-config";
import { SSH_ALIAS } from "../../shared/servers";
import { matchesPatterns } from "./host-patterns";

const MAX_INCLUDE_DEPTH = 16;
/** Only these lines are parsed, so that the quoting of a command in any other cannot spoil the file. */
const HONOURED =
  /^\s*(host|match|include|hostname|port|user|identityfile|identitiesonly|identityagent|proxyjump)[\s=]+[^\s=#]/i;

interface Directive {
  /** In lower case. */
  readonly keyword: string;
  readonly words: readonly string[];
  /** What a `Host` or `Match` owns. */
  readonly lines?: readonly Directive[];
}

export type SshConfig = readonly Directive[];

export interface ResolvedHost {
  readonly host: string;
  readonly port: number;
  readonly user: string | null;
  readonly identityFiles: readonly string[];
  readonly identitiesOnly: boolean;
  readonly identityAgent: string | null;
  readonly jumps: readonly string[];
}

function directivesOf(lines: readonly Parser.Line[]): Directive[] {
  return [...lines].flatMap((line) => {
    if (!("param" in line)) return [];
    const words = typeof line.value === "string" ? [line.value] : line.value.map(({ val }) => val);
    return [
      { keyword: line.param.toLowerCase(), words, ...("config" in line && { lines: directivesOf(line.config) }) },
    ];
  });
}

function parse(text: string, file: string): Directive[] {
  const lines = text.split(/\r?\n/).filter((line) => HONOURED.test(line));
  if (lines.length === 0) return [];
  // Loaded at first need; a stream's snapshot cannot wait for an `import()`.
  const parser: typeof Parser = createRequire(import.meta.url)("ssh-config");
  try {
    return directivesOf(parser.parse(lines.join("\n")));
  } catch (error) {
    throw new Error(`${file}: ${errorMessage(error)}`);
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).sort();
  } catch {
    return [];
  }
}

function globFiles(pattern: string): string[] {
  const [first = "", ...segments] = pattern.split(/[\\/]/);
  let paths = [`${first}/`];
  for (const segment of segments) {
    const source = segment.replace(/\W/g, (mark) => (mark === "*" ? ".*" : mark === "?" ? "." : `\\${mark}`));
    const matcher = new RegExp(`^${segment.startsWith(".") ? "" : "(?!\\.)"}${source}$`, "s");
    const matches = (folder: string) => namesIn(folder).filter((name) => matcher.test(name));
    paths = paths.flatMap((path) => (/[*?]/.test(segment) ? matches(path) : [segment]).map((name) => join(path, name)));
  }
  return paths.filter((path) => kindOfPath(path) === "file");
}

/** The configuration with its included files in place. Fails only for a text that cannot be parsed. */
export function readSshConfig(file: string, sshDir: string, home: string): { config: SshConfig; errors: string[] } {
  const errors: string[] = [];
  // Files that include each other by a wildcard would multiply at every level.
  let tooDeep = false;

  function read(path: string, depth: number): Directive[] {
    let text = "";
    try {
      text = readTextFileSync(path);
    } catch (error) {
      if (!isMissing(error)) errors.push(`${path}: ${errorMessage(error)}`);
    }
    return parse(text, path).flatMap((line) => expand(line, depth));
  }

  function include(words: readonly string[], depth: number): Directive[] {
    if (depth === 0) tooDeep = false;
    if (tooDeep) return [];
    tooDeep = depth >= MAX_INCLUDE_DEPTH;
    if (tooDeep) errors.push(`Include nested more than ${MAX_INCLUDE_DEPTH} levels deep: ${words.join(" ")}`);
    return (tooDeep ? [] : words)
      .map((word) => expandTokens(word, { home }))
      .flatMap((pattern) => globFiles(isAbsolute(pattern) ? pattern : join(sshDir, pattern)))
      .flatMap((path) => read(path, depth + 1));
  }

  /** What a section includes belongs to it up to the first section there; the rest follows it. */
  function expand(line: Directive, depth: number): Directive[] {
    if (line.keyword === "include") return include(line.words, depth);
    if (!line.lines) return [line];
    const after: Directive[] = [];
    const lines = line.lines.flatMap((own) => {
      const expanded = expand(own, depth);
      const section = expanded.findIndex((each) => each.lines);
      if (section !== -1) after.push(...expanded.splice(section));
      return expanded;
    });
    return [{ ...line, lines }, ...after];
  }

  return { config: read(file, 0), errors };
}

export function concreteAliases(config: SshConfig): string[] {
  const words = config.flatMap(({ keyword, words }) => (keyword === "host" ? words : []));
  return [...new Set(words.filter((word) => SSH_ALIAS.test(word)))];
}

export function expandHome(text: string, home: string): string {
  return /^~([\\/]|$)/.test(text) ? join(home, text.slice(2)) : text;
}

function expandTokens(text: string, values: { home: string; localUser?: string; host?: string; user?: string }) {
  const { home, localUser = "", host = "", user = "" } = values;
  const tokens: Record<string, string> = { "%d": home, "%u": localUser, "%h": host, "%r": user, "%%": "%" };
  return expandHome(text, home).replace(/%./g, (token) => tokens[token] ?? token);
}

/** `facts` holds what each criterion is compared with. Any other, such as `exec`, never holds: nothing is run here. */
function matchHolds(words: readonly string[], facts: ReadonlyMap<string, string>, isFinal: boolean): boolean {
  const rest = [...words];
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    const criterion = word.toLowerCase().replace(/^!/, "");
    const fact = facts.get(criterion);
    let holds: boolean;
    if (criterion === "all") holds = true;
    else if (criterion === "final" || criterion === "canonical") holds = isFinal;
    else if (fact === undefined) return false;
    else holds = matchesPatterns(rest.shift()?.split(",") ?? [], fact);
    if (holds === word.startsWith("!")) return false;
  }
  return true;
}

/**
 * Every value of each keyword that applies to the name, in order. The parser's own computing is not used: it starts
 * programs for some keywords, and differs from `ssh` on "?", on negated criteria and on keywords in lower case.
 */
function optionsFor(config: SshConfig, name: string, home: string, localUser: string) {
  const options = new Map<string, string[]>();
  const hostName = () => expandTokens(options.get("hostname")?.[0] ?? name, { home, localUser, host: name });

  function applies({ keyword, words }: Directive, isFinal: boolean): boolean {
    if (keyword === "host") return matchesPatterns(words, isFinal ? hostName() : name);
    const user = options.get("user")?.[0] ?? localUser;
    const facts = { host: hostName(), originalhost: name, user, localuser: localUser };
    return keyword !== "match" || matchHolds(words, new Map(Object.entries(facts)), isFinal);
  }

  // "Match final" asks for a second pass, in which the real host stands for the name.
  const twice = config.some(({ keyword, words }) => keyword === "match" && words.some((word) => /^final$/i.test(word)));
  for (const isFinal of twice ? [false, true] : [false]) {
    for (const line of config) {
      if (!applies(line, isFinal)) continue;
      for (const { keyword, words } of line.lines ?? [line]) {
        options.set(keyword, [...(options.get(keyword) ?? []), words.join(" ")]);
      }
    }
  }
  return { options, host: hostName() };
}

export function resolveHost(config: SshConfig, name: string, home: string, localUser: string): ResolvedHost {
  const { options, host } = optionsFor(config, name, home, localUser);
  const first = (keyword: string) => options.get(keyword)?.[0] ?? null;
  const port = Number(first("port"));
  const user = first("user");
  const jumps = (first("proxyjump") ?? "").replace(/^none$/i, "");
  const tokens = { home, localUser, host, user: user ?? localUser };
  return {
    host,
    port: Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : 22,
    user,
    identityFiles: [...new Set(options.get("identityfile"))].map((file) => expandTokens(file, tokens)),
    identitiesOnly: first("identitiesonly")?.toLowerCase() === "yes",
    identityAgent: first("identityagent"),
    jumps: jumps.split(",").flatMap((hop) => hop.trim() || []),
  };
}

/** Splits "[user@]host[:port]"; an IPv6 address stands in brackets when a port follows it. */
export function parseJump(hop: string): { user: string | null; host: string; port: number | null } {
  const at = hop.lastIndexOf("@");
  const rest = hop.slice(at + 1);
  const [, host = rest, port] = /^\[(.*)\](?::(\d+))?$/.exec(rest) ?? /^([^:]*):(\d+)$/.exec(rest) ?? [];
  return { user: at === -1 ? null : hop.slice(0, at), host, port: port === undefined ? null : Number(port) };
}
