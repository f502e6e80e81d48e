// Finds the interface's texts that no code asks for.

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
  return captured(table, /^ {2}"([\w.-]+)":/gm).filter(
    (key) => !named.has(key) && !spelled.some((pattern) => pattern.test(key)),
  );
}

/**
 * @param {string} text
 * @param {RegExp} pattern
 */
function captured(text, pattern) {
  return [...text.matchAll(pattern)].flatMap((match) => match[1] ?? []);
}
