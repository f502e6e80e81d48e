// Host patterns, as the SSH configuration and the known hosts file write them.

function matchesPattern(pattern: string, name: string): boolean {
  const source = pattern.replace(/\*+|[^\w]/g, (mark) => (mark[0] === "*" ? ".*" : mark === "?" ? "." : `\\${mark}`));
  return new RegExp(`^${source}$`, "is").test(name);
}

/** Whether some pattern covers the name and none that begins with "!" does. Case is ignored. */
export function matchesPatterns(patterns: readonly string[], name: string): boolean {
  const matching = patterns.filter((pattern) => matchesPattern(pattern.replace(/^!/, ""), name));
  return matching.length > 0 && !matching.some((pattern) => pattern.startsWith("!"));
}
