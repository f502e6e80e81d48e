// The keys and tokens that this computer gives Tolvan. In an error or a command's output only their value betrays them.
import { join } from "node:path";
import { isRecord, readJsonObject } from "@tolvan-ai/base";
import { projectMcpFile } from "@tolvan-ai/cli";
import { mayNameSecret } from "./redact";

const FILES = ["auth.json", "models.json", "mcp-auth.json", "mcp.json", "settings.json"];
/** Shorter values are placeholders such as "none": hiding them would only garble the report. */
const SHORTEST_SECRET = 8;
const ACCOUNT_TOKENS = /^(access|refresh)$/;
/** What stands under these keys may be a secret whatever it is called. */
const NAMED_VALUES = /^(headers|env)$/;
/** Under these keys a secret may stand anywhere. */
const FREE_FORM = /^(args|url|command)$/;
const LONG_WORD = /[\w-]{20,}/g;
/** An option with its value, or a key of an address's query. */
const ASSIGNMENT = /(?<![\w-])([\w-]+)=([^\s&#]+)/g;
/** Also within an argument or a variable. */
const HEADER = /(?<![\w-])([\w-]+)["']?: *["']?(?:Bearer +|Basic +)?([^\s"']+)/gi;
const VARIABLE = /\$\{?(\w+)/g;
const PASSWORD_IN_ADDRESS = /:\/\/[^\s/:@]*:([^\s@/]+)@/g;

/** Longest first, so that none is left in part for holding another. */
export function ownSecrets(agentDir: string, project: string | undefined, env = process.env): string[] {
  const files = [...FILES.map((name) => join(agentDir, name)), ...(project ? [projectMcpFile(project)] : [])];
  const found = [...files.map(readOrNothing), { ...env }].flatMap((record) => secretsIn(record, [], env));
  return [...new Set(found)].filter((secret) => secret.length >= SHORTEST_SECRET).sort((a, b) => b.length - a.length);
}

/** A broken file may be what the report is about. */
function readOrNothing(file: string): unknown {
  try {
    return readJsonObject(file);
  } catch {
    return undefined;
  }
}

/** In a list of arguments, an option names what follows it. */
function optionIn(argument: unknown): string[] {
  return typeof argument === "string" && argument.startsWith("-") ? [argument] : [];
}

function secretsIn(value: unknown, keys: readonly string[], env: NodeJS.ProcessEnv): string[] {
  if (Array.isArray(value)) {
    return value.flatMap((element, at) => secretsIn(element, [...keys, ...optionIn(value[at - 1])], env));
  }
  if (isRecord(value)) return Object.entries(value).flatMap(([key, member]) => secretsIn(member, [...keys, key], env));
  if (typeof value !== "string") return [];
  const name = keys.at(-1) ?? "";
  const named = (pattern: RegExp) =>
    [...value.matchAll(pattern)].map(([, key = "", secret = ""]) => (mayNameSecret(key) ? secret : ""));
  const passwords = [
    ...[...value.matchAll(PASSWORD_IN_ADDRESS)].map(([, password = ""]) => password),
    ...named(ASSIGNMENT),
  ];
  const variables = [...value.matchAll(VARIABLE)].map(([, variable = ""]) => env[variable] ?? "");
  const words = [value, ...variables].flatMap((text) => text.match(LONG_WORD) ?? []).filter((word) => /\d/.test(word));
  const parts = [...words, ...named(HEADER)];
  if (mayNameSecret(name) || ACCOUNT_TOKENS.test(name) || keys.some((key) => NAMED_VALUES.test(key))) {
    return [...passwords, ...variables, ...parts, value.replace(/^(Bearer|Basic) +/i, "")];
  }
  return keys.some((key) => FREE_FORM.test(key)) ? [...passwords, ...parts] : passwords;
}
