// Finds the texts that no code asks for, and those that code asks for where they may be missing.

/**
 * The keys of a table of texts that no source names, be it whole or by a template such as `mode.${mode}Help`.
 * A template counts for every key that it could spell, so a key beside those that it does spell goes unnoticed.
 * @param {string} table the source of the table
 * @param {string[]} sources
 */
export function unusedKeys(table, sources) {
  const code = sources.join("\n");
  const named = new Set(captured(code, /"([\w.-]+)"/g));
  const spelled = captured(code, /`((?:[\w.-]|\$\{[^}`]*\})+)`/g)
    .map((template) => template.split(/\$\{[^}]*\}/))
    .filter((words) => /\w\.|\.\w/.test(words.join(" ")))
    .map((words) => new RegExp(`^${words.map((word) => word.replaceAll(".", "\\.")).join("[\\w-]+")}$`));
  return keysOf(table).filter((key) => !named.has(key) && !spelled.some((pattern) => pattern.test(key)));
}

/**
 * The keys that a package names though no table within its reach has them. Where the table's owner has not loaded, the
 * user would read the bare key.
 * @param {string} source of the package
 * @param {{ within: string[], all: string[] }} tables
 */
export function keysOutOfReach(source, { within, all }) {
  const near = new Set(within.flatMap(keysOf));
  const far = new Set(all.flatMap(keysOf).filter((key) => !near.has(key)));
  return captured(source, /"([\w.-]+)"/g).filter((key) => far.has(key));
}

/** @param {string} table */
function keysOf(table) {
  return captured(table, /^ {2}"([\w.-]+)":/gm);
}

/**
 * @param {string} text
 * @param {RegExp} pattern
 */
function captured(text, pattern) {
  return [...text.matchAll(pattern)].flatMap((match) => match[1] ?? []);
}
