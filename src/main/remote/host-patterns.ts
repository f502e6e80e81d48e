// Host patterns, as the SSH configuration and the known hosts file write them.

/** Each star but the last takes as little as it can, for good: if all were tried again, a dozen could take years. */
function expressionOf(pattern: string): RegExp {
  const literal = (part: string) => part.replace(/[^\w]/g, (mark) => (mark === "?" ? "." : `\\${mark}`));
  const [start = "", ...parts] = pattern.split(/\*+/).map(literal);
  const end = parts.pop();
  const between = parts.map((part, at) => `(?=(.*?${part}))\\${at + 1}`).join("");
  return new RegExp(`^${start}${between}${end === undefined ? "" : `.*${end}`}$`, "is");
}

function matchesPattern(pattern: string, name: string): boolean {
  if (!/[*?]/.test(pattern)) return pattern.toLowerCase() === name.toLowerCase();
  return expressionOf(pattern).test(name);
}

/** Whether some pattern covers the name and none that begins with "!" does. Case is ignored. */
export function matchesPatterns(patterns: readonly string[], name: string): boolean {
  const matching = patterns.filter((pattern) => matchesPattern(pattern.replace(/^!/, ""), name));
  return matching.length > 0 && !matching.some((pattern) => pattern.startsWith("!"));
}
