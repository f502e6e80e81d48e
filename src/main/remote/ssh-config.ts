// The user's OpenSSH client configuration: its files, the aliases it names, and what it says of one host.
import { readdirSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { errorMessage, kindOfPath, readStoredTextSync } from "@tolvan-ai/base";
import { SSH_ALIAS } from "../../shared/servers";
import { matchesPatterns } from "./host-patterns";

const MAX_INCLUDE_DEPTH = 16;
const SECTIONS = ["host", "match"];
/** Only these are split into words, so that the quoting of a command in any other cannot spoil the file. */
const SPLIT = [
  ...SECTIONS,
  "include",
  "hostname",
  "port",
  "user",
  "identityfile",
  "identitiesonly",
  "identityagent",
  "certificatefile",
  "proxyjump",
];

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
  /** What else the configuration says of the way to the host, and we do not follow: a sentence for each. */
  readonly notFollowed: readonly string[];
}

/** In quotes a blank needs no backslash, and does not take one away. */
function unescaped(part: string, quote: string): string {
  return quote && part === "\\ " ? part : part.slice(-1);
}

/** As `ssh` splits a line: either quote, a backslash before a quote, itself or a blank, and a comment at the end. */
function wordsOf(text: string): string[] {
  const words: string[] = [];
  let word = "";
  let quote = "";
  for (const [part] of text.matchAll(/\\["'\\ ]|./gs)) {
    const mark = quote || part.length > 1 ? "" : part;
    if (mark === "#" && word === "") break;
    if (/\s/.test(mark)) {
      words.push(word);
      word = "";
    } else if (part === quote || /["']/.test(mark)) {
      quote = quote ? "" : part;
    } else {
      word += unescaped(part, quote);
    }
  }
  if (quote) throw new Error(`A quote has no end: ${text}`);
  return [...words, word].filter(Boolean);
}

function parse(text: string, file: string): Directive[] {
  const directives: Directive[] = [];
  let section = directives;
  for (const line of text.split("\n")) {
    const [, name = "", value = ""] = /^([^\s=#]+)(?:\s*=\s*|\s+)(.*)$/s.exec(line.trim()) ?? [];
    const keyword = name.toLowerCase();
    if (keyword === "proxycommand" && value) section.push({ keyword, words: [value] });
    if (!SPLIT.includes(keyword)) continue;
    let words: string[];
    try {
      words = wordsOf(value);
    } catch (error) {
      throw new Error(`${file}: ${errorMessage(error)}`);
    }
    if (words.length === 0) continue;
    if (SECTIONS.includes(keyword)) {
      section = [];
      directives.push({ keyword, words, lines: section });
    } else {
      section.push({ keyword, words });
    }
  }
  return directives;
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
      text = readStoredTextSync(path) ?? "";
    } catch (error) {
      errors.push(errorMessage(error));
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

type Facts = ReadonlyMap<string, string | boolean>;

/** A criterion without a fact, such as `exec`, is never tried: nothing is run here. It leaves a match "open". */
function matchHolds(words: readonly string[], facts: Facts): boolean | "open" {
  const rest = words.flatMap((word) => /^(!?\w+)=(.*)$/s.exec(word)?.slice(1) ?? [word]);
  let isOpen = false;
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    const fact = facts.get(word.toLowerCase().replace(/^!/, ""));
    const holds = typeof fact === "boolean" ? fact : matchesPatterns(rest.shift()?.split(",") ?? [], fact ?? "");
    if (fact === undefined) isOpen = true;
    else if (holds === word.startsWith("!")) return false;
  }
  return !isOpen || "open";
}

/**
 * Every value of each keyword that applies to the name, in order, and the matches that were left open. We compute them
 * like `ssh`, but start no programs.
 */
function optionsFor(config: SshConfig, name: string, home: string, localUser: string) {
  const options = new Map<string, string[]>();
  const open = new Set<string>();
  const hostName = () => expandTokens(options.get("hostname")?.[0] ?? name, { home, localUser, host: name });

  function applies({ keyword, words }: Directive, isFinal: boolean): boolean {
    if (keyword === "host") return matchesPatterns(words, isFinal ? hostName() : name);
    if (keyword !== "match") return true;
    const user = options.get("user")?.[0] ?? localUser;
    const facts = { host: hostName(), originalhost: name, user, localuser: localUser };
    const passes = { all: true, final: isFinal, canonical: isFinal };
    const holds = matchHolds(words, new Map<string, string | boolean>(Object.entries({ ...facts, ...passes })));
    if (holds === "open") open.add(words.join(" "));
    return holds === true;
  }

  // "Match final" asks for a second pass, in which the real host stands for the name.
  const twice = config.some(({ keyword, words }) => keyword === "match" && words.some((word) => /^final$/i.test(word)));
  for (const isFinal of twice ? [false, true] : [false]) {
    for (const line of config) {
      if (!applies(line, isFinal)) continue;
      for (const { keyword, words } of line.lines ?? [line]) {
        // Of these two the first holds, even if it says "none".
        const rival = { proxyjump: "proxycommand", proxycommand: "proxyjump" }[keyword];
        if (rival && options.has(rival)) continue;
        const values = options.get(keyword) ?? [];
        values.push(words.join(" "));
        options.set(keyword, values);
      }
    }
  }
  return { options, open, host: hostName() };
}

export function resolveHost(config: SshConfig, name: string, home: string, localUser: string): ResolvedHost {
  const { options, open, host } = optionsFor(config, name, home, localUser);
  const first = (keyword: string) => options.get(keyword)?.[0] ?? null;
  const isSet = (keyword: string) => !/^(none)?$/i.test(first(keyword) ?? "");
  const port = Number(first("port"));
  const user = first("user");
  const tokens = { home, localUser, host, user: user ?? localUser };
  const jumps = isSet("proxyjump") ? (first("proxyjump") ?? "").split(",") : [];
  return {
    host,
    port: Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : 22,
    user,
    identityFiles: [...new Set(options.get("identityfile"))].map((file) => expandTokens(file, tokens)),
    identitiesOnly: first("identitiesonly")?.toLowerCase() === "yes",
    identityAgent: first("identityagent"),
    jumps: jumps.flatMap((hop) => expandTokens(hop.trim().replace(/^ssh:\/\//, ""), tokens) || []),
    notFollowed: [
      ...(isSet("proxycommand") ? ["ProxyCommand (ProxyJump works)"] : []),
      ...(isSet("certificatefile") ? ["CertificateFile"] : []),
      ...[...open].map((criteria) => `"Match ${criteria}"`),
    ],
  };
}

/** Splits "[user@]host[:port]"; an IPv6 address stands in brackets when a port follows it. */
export function parseJump(hop: string): { user: string | null; host: string; port: number | null } {
  const at = hop.lastIndexOf("@");
  const rest = hop.slice(at + 1);
  const [, host = rest, port] = /^\[(.*)\](?::(\d+))?$/.exec(rest) ?? /^([^:]*):(\d+)$/.exec(rest) ?? [];
  return { user: at === -1 ? null : hop.slice(0, at), host, port: port === undefined ? null : Number(port) };
}
