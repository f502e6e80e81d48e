// Holds the import rules, and the conventions that the linter has no rule for.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parseSync } from "oxc-parser";
import { importProblem } from "./lib/import-rules.js";
import { ROOT } from "./lib/project.js";
import { keysOutOfReach, unusedKeys } from "./lib/unused-texts.js";

/**
 * Files under this prefix are left out of the texts' users, so that a key's own definition does
 * not count as a use.
 */
const TEXTS = "src/shared/strings";
/** The packages' own texts, which are a part of those. */
const SENTENCES = /^packages\/.+\/sentences\.ts$/;

/**
 * The closing "/" keeps one package's prefix from matching another whose name merely begins the
 * same. Each entry needs a package.json and a src folder, or the reads below throw.
 */
const packages = readdirSync(join(ROOT, "packages")).map((name) => `packages/${name}/`);
const folders = ["src", "test", "bench", ...packages.map((home) => `${home}src`)];
const files = new Set(folders.flatMap(sourcesIn));
const problems = [...[...files].flatMap(problemsOf), ...textProblems()];
for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;

/** @param {string} folder */
function sourcesIn(folder) {
  // On Windows the names come with backslashes, while the import rules and the patterns here
  // compare paths with "/".
  return readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
    .map((name) => `${folder}/${name.replaceAll("\\", "/")}`)
    .filter((file) => /\.(tsx?|js)$/.test(file) && !file.includes("/fixtures/"));
}

/** @param {string} file */
function read(file) {
  return readFileSync(join(ROOT, file), "utf8");
}

function textProblems() {
  // Tests are no users: a text that only they mention is still reported.
  const users = [...files].filter(
    (file) => !/\.test\.|\/testing\//.test(file) && !file.startsWith(TEXTS) && !SENTENCES.test(file),
  );
  const tables = [...files].filter((file) => SENTENCES.test(file));
  const all = [...tables, `${TEXTS}/en.ts`].map(read);
  /** @type {(table: string, users: string[]) => string[]} */
  const unused = (table, users) =>
    unusedKeys(read(table), users.map(read)).map((key) => `${table}: Nothing uses "${key}".`);
  // A key of en.ts needs a use under src/, so one in a package does not count. A package's key may
  // be used from src/ or from any package.
  return [
    ...unused(
      `${TEXTS}/en.ts`,
      users.filter((file) => file.startsWith("src/")),
    ),
    ...tables.flatMap((table) => unused(table, users)),
    ...packages.flatMap((home) => {
      // Only direct dependencies are in reach: if A names B and B names C, A may use the texts of
      // A and B, but not those of C.
      const within = tables.filter((table) => [home, ...packagesBelow(home)].some((each) => table.startsWith(each)));
      return users
        .filter((file) => file.startsWith(home))
        .flatMap((file) =>
          keysOutOfReach(read(file), { within: within.map(read), all }).map(
            (key) => `${file}: "${key}" is a text of what stands above this package.`,
          ),
        );
    }),
  ];
}

/** @param {string} home */
function packagesBelow(home) {
  const { dependencies = {} } = JSON.parse(read(`${home}package.json`));
  return packages.filter((other) => JSON.parse(read(`${other}package.json`)).name in dependencies);
}

/** @param {string} file */
function problemsOf(file) {
  const text = read(file);
  /** @type {(offset: number, problem: string) => string} */
  const at = (offset, problem) => `${file}:${text.slice(0, offset).split("\n").length} ${problem}`;
  const found = importsOf(file, text).flatMap(({ start, source, typesOnly }) => {
    const problem = importProblem({ file, source, typesOnly }, files);
    return problem ? [at(start, `"${source}": ${problem}`)] : [];
  });

  if (file.endsWith("/index.tsx")) found.push(at(0, "A folder's component is Folder/Folder.tsx, beside an index.ts."));
  // A block comment directly above a declaration is that declaration's.
  if (/^\/\*\*(?:(?!\*\/).)*\*\/\n(\n|import )/s.test(text))
    found.push(at(0, 'The head of a module is a "//" comment.'));
  const hashed = text.search(/\bthis\.#\w/);
  if (hashed >= 0) found.push(at(hashed, 'Members are hidden with "private", not with "#".'));
  // Each name in `export { a, b } from "./x"` is an entry of its own with the same position, so
  // one bad path would be reported twice.
  return [...new Set(found)];
}

/**
 * @param {string} file
 * @param {string} text
 */
function importsOf(file, text) {
  const { staticImports, staticExports, dynamicImports } = parseSync(file, text).module;
  /** @type {(request: { start: number, value: string }, typesOnly: boolean) => { start: number, source: string, typesOnly: boolean }} */
  const named = ({ start, value }, typesOnly) => ({ start, source: value, typesOnly });
  // Only a statement that begins with `import type` is types-only; `import { type A }` counts as
  // an import of values. Exports without a source, such as `export const`, have no request and
  // drop out.
  return [
    ...staticImports.map(({ start, moduleRequest }) => named(moduleRequest, text.startsWith("import type ", start))),
    ...staticExports
      .flatMap(({ entries }) => entries)
      .flatMap(({ moduleRequest, isType }) => (moduleRequest ? [named(moduleRequest, isType)] : [])),
    ...dynamicImports.flatMap(({ moduleRequest: { start, end } }) => {
      // The parser gives only a position here, so `"./a.js"` is cut out with its quotes and
      // becomes `./a.js`. A computed path does not match and is passed over.
      const value = /^"(.*)"$/.exec(text.slice(start, end))?.[1];
      return value ? [named({ start, value }, false)] : [];
    }),
  ];
}
