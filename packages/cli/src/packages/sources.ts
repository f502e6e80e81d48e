// Where a package comes from, and where it then lies.
import { join, resolve } from "node:path";
import { expandHome } from "../environment";

export type Source =
  | { readonly kind: "npm"; readonly name: string; readonly request: string; readonly folder: string }
  | { readonly kind: "local"; readonly folder: string }
  | { readonly kind: "refused"; readonly reason: string };

// Nothing that npm would read as an option, an address or a path.
const NPM_SOURCE = /^npm:(((?:@[a-z0-9][\w.-]*\/)?[a-z0-9][\w.-]*)(?:@[\w^~*<>=][\w.^~*<>=| +-]*)?)$/i;

export function npmFolder(scopeFolder: string): string {
  return join(scopeFolder, "npm");
}

/** Reads where a package comes from. A relative folder counts from `base`. */
export function parseSource(source: string, scopeFolder: string, base = scopeFolder): Source {
  if (/^(?:git:|(?:https?|ssh):\/\/)/i.test(source)) {
    return {
      kind: "refused",
      reason: "Packages cannot be installed from git. Clone the repository and add its folder.",
    };
  }
  if (!source.startsWith("npm:")) return { kind: "local", folder: resolve(base, expandHome(source)) };
  const [, request, name] = NPM_SOURCE.exec(source) ?? [];
  if (request === undefined || name === undefined) {
    return { kind: "refused", reason: "An npm package is given as npm:<name> or npm:<name>@<version>." };
  }
  return { kind: "npm", name, request, folder: join(npmFolder(scopeFolder), "node_modules", name) };
}

/** What identifies a package. Equal for two versions of one package. */
export function identityOf(source: string, scopeFolder: string, base = scopeFolder): string {
  const parsed = parseSource(source, scopeFolder, base);
  if (parsed.kind === "refused") return source;
  return parsed.kind === "npm" ? `npm:${parsed.name}` : parsed.folder;
}
