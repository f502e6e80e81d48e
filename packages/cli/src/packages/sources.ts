// Where a package comes from, and where it then lies.
import { join, resolve } from "node:path";
import type { SentenceKey } from "@tolvan-ai/base";
import { expandHome } from "../environment";

export interface NpmSource {
  readonly kind: "npm";
  readonly name: string;
  /** The name, with the version or range if one was given. */
  readonly request: string;
  /** The scope's own npm project. */
  readonly root: string;
  readonly folder: string;
}

export interface GitSource {
  readonly kind: "git";
  readonly url: string;
  /** A branch, a tag or a commit; absent for the repository's default branch. */
  readonly ref: string | undefined;
  /** The host and the path, whichever transport leads there. */
  readonly name: string;
  /** The scope's folder of clones. */
  readonly root: string;
  readonly folder: string;
}

export type Source =
  | NpmSource
  | GitSource
  | { readonly kind: "local"; readonly folder: string }
  | { readonly kind: "refused"; readonly reason: SentenceKey };

// Nothing that npm would read as an option, an address or a path.
const NPM_SOURCE = /^npm:(((?:@[a-z0-9][\w.-]*\/)?[a-z0-9][\w.-]*)(?:@[\w^~*<>=][\w.^~*<>=| +-]*)?)$/i;
/** npm takes a name or a version with such an ending for a file. */
const NPM_ARCHIVE = /\.(?:tgz|tar|tar.gz)$/i;

// No part begins with "-", which git or ssh would read as an option.
const GIT_ADDRESS =
  /^(?:(?<scheme>https?|ssh|git):\/\/)?(?<user>\w[\w.+-]*@)?(?<host>[a-z\d][a-z\d.-]*(?::\d+(?=\/))?)(?<separator>[/:])(?<path>[^@]+)(?:@(?<ref>\w[\w./@+-]*))?$/i;
const PATH_SEGMENT = /^(?!\.+$)[\w.~%][\w.~%-]*$/;

const refused = (reason: SentenceKey): Source => ({ kind: "refused", reason });

function parseNpm(source: string, root: string): Source {
  const [, request, name] = NPM_SOURCE.exec(source) ?? [];
  if (request === undefined || name === undefined || NPM_ARCHIVE.test(request)) {
    return refused("failure.npmSource");
  }
  return { kind: "npm", name, request, root, folder: join(root, "node_modules", name) };
}

function parseGit(source: string, root: string): Source {
  const address = source.replace(/^git:(?!\/\/)/i, "");
  if (/^(\w+:\/\/)?[^/@:]*:(?!\/)[^/@]*@[^/]*\//.test(address)) {
    return refused("failure.gitPassword");
  }
  const { scheme, user = "", host, separator, path = "", ref } = GIT_ADDRESS.exec(address)?.groups ?? {};
  const segments = path.replace(/\/$/, "").split("/");
  const isShortSsh = separator === ":";
  if (!host || (isShortSsh && (scheme || !user)) || !segments.every((segment) => PATH_SEGMENT.test(segment))) {
    return refused("failure.gitSource");
  }
  const url = `${isShortSsh ? "" : `${scheme?.toLowerCase() ?? "https"}://`}${user}${host}${separator}${path}`;
  const name = [host.toLowerCase(), ...segments].join("/").replace(/\.git$/, "");
  // One level only: were "host/user" a folder above "host/user/repo", removing the one would delete the other.
  return { kind: "git", url, ref, name, root, folder: join(root, name.replace(/[/:]/g, "+")) };
}

/** What a source is meant as, whether or not it is well formed. */
export function sourceKind(source: string): "npm" | "git" | "local" {
  if (source.startsWith("npm:")) return "npm";
  return /^(?:git:|(?:https?|ssh):\/\/)/i.test(source) ? "git" : "local";
}

/** Reads where a package comes from. A relative folder counts from `base`. */
export function parseSource(source: string, scopeFolder: string, base = scopeFolder): Source {
  const kind = sourceKind(source);
  if (kind === "npm") return parseNpm(source, join(scopeFolder, "npm"));
  if (kind === "git") return parseGit(source, join(scopeFolder, "git"));
  return { kind: "local", folder: resolve(base, expandHome(source)) };
}

/** What identifies a package. Equal for two versions of one package. */
export function identityOf(source: string, scopeFolder: string, base = scopeFolder): string {
  const parsed = parseSource(source, scopeFolder, base);
  if (parsed.kind === "refused") return source;
  return parsed.kind === "local" ? parsed.folder : `${parsed.kind}:${parsed.name}`;
}
