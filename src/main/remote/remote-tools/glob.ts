// The globs of the find and grep tools.
import { posix } from "node:path";
import { boundedMatcher, TOO_SLOW } from "@tolvan-ai/base";

const GLOB_PART = /(?<=^|\/)\*\*\/|\*\*|\[.[^\]]*\]|\{[^}]*\}|\W/gs;
const WILDCARDS = new Map([
  ["**/", "(?:.*/)?"],
  ["**", ".*"],
  ["*", "[^/]*"],
  ["?", "[^/]"],
]);

function partSource(part: string): string {
  const inner = part.slice(1, -1);
  if (part.length === 1) return `\\${part}`;
  if (part.startsWith("{")) return `(?:${inner.split(",").map(globSource).join("|")})`;
  return `[${inner.replace(/[\\\]]/g, "\\$&").replace(/^!/, "^")}]`;
}

function globSource(glob: string): string {
  return glob.replace(GLOB_PART, (part) => WILDCARDS.get(part) ?? partSource(part));
}

/**
 * Tells for each of some relative paths whether it matches. A glob without "/" is for names at any depth, and one in
 * lower case ignores case.
 */
export function globMatcher(glob: string): (paths: readonly string[]) => boolean[] {
  const pattern = glob.replace(/^(\.\/)+/, "");
  let expression: RegExp | undefined;
  const match = boundedMatcher((paths: readonly string[]) => {
    expression ??= new RegExp(`^${globSource(pattern)}$`, pattern === pattern.toLowerCase() ? "is" : "s");
    return paths.map((path) => expression?.test(pattern.includes("/") ? path : posix.basename(path)) ?? false);
  });
  return (paths) => {
    const matches = match(paths);
    if (matches === TOO_SLOW) throw new Error("The pattern takes too long to match. Use one with fewer wildcards.");
    return matches;
  };
}
