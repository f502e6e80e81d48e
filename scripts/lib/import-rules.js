// Who may import what. The linter holds the rest: no circles, no undeclared packages, no Node.js on the page.
import { posix } from "node:path";

/** The entries of each place from the top down: each imports only those after it. "*" is every other loose file. */
const FOLDER_ORDERS = {
  "src/main": words(`index app support remote projects session extensions models settings browser design conversation
    files git terminal frame base`),
  "src/renderer": words(`main App shell onboarding extensions settings session sidebar dialogs panel transcript decision
    composer projects servers support sign-in models approval files git content actions ui *`),
};

/** What each side may import from outside itself. */
const SIDES = {
  "src/main": ["src/shared", "package.json"],
  "src/renderer": ["src/shared"],
  "src/preload": ["src/shared"],
  "src/shared": [],
};

/** The entries of our packages that run without Node.js. Of the others, the page takes only types. */
const PORTABLE = /^(@tolvan-ai\/base\/portable|@tolvan-ai\/(ai|cli)\/(?!testing).+|desktop-shell\/addresses)$/;
const OUR_PACKAGES = /^(@tolvan-ai\/|desktop-shell(\/|$))/;
const ON_THE_PAGE = /^src\/(renderer|preload|shared)\//;
const FOR_DEVELOPERS = /\.test\.tsx?$|\/testing(\/|$)|^(test|bench|scripts)\//;
/** Their `index.ts` starts a program; it is nobody's front door. */
const PROGRAMS = ["src/main", "src/preload"];

/**
 * @typedef {object} Import
 * @property {string} file The importing file, from the checkout's root and with "/".
 * @property {string} source As it is written.
 * @property {boolean} typesOnly
 */

/**
 * Says what is wrong with an import; undefined for a good one.
 * @param {Import} one
 * @param {ReadonlySet<string>} files All source files.
 */
export function importProblem(one, files) {
  const { file, source } = one;
  if (!source.startsWith(".")) return FOR_DEVELOPERS.test(file) ? undefined : packageProblem(one);
  const target = posix.join(posix.dirname(file), source.replace(/\?.*/, ""));
  const home = /^packages\/[^/]+/.exec(file)?.[0];
  if (FOR_DEVELOPERS.test(file) && isIn(target, "src/testing")) return undefined;
  if (home && !isIn(target, home)) return "A package imports nothing outside itself by a path.";
  if (!home && isIn(target, "packages")) return "A package is imported by its name.";
  if (FOR_DEVELOPERS.test(file)) return undefined;
  if (FOR_DEVELOPERS.test(target)) return "Only tests import what supports tests.";
  if (source.endsWith("?script")) return sideProblem(file, target); // a program of its own, taken as text
  return sideProblem(file, target) ?? orderProblem(file, target) ?? doorProblem(file, target, files);
}

/** @param {string} text */
function words(text) {
  return text.split(/\s+/);
}

/**
 * @param {string} path
 * @param {string} folder
 */
function isIn(path, folder) {
  return path === folder || path.startsWith(`${folder}/`);
}

/** @param {Import} one */
function packageProblem({ file, source, typesOnly }) {
  if (/^(node:)?child_process$/.test(source) && !typesOnly && !isIn(file, "packages/base"))
    return "Programs are started through @tolvan-ai/base.";
  if (!OUR_PACKAGES.test(source)) return undefined;
  if (FOR_DEVELOPERS.test(source)) return "Only tests import what supports tests.";
  if (!ON_THE_PAGE.test(file) || PORTABLE.test(source)) return undefined;
  if (source === "@tolvan-ai/base") return "What the page compiles in takes only @tolvan-ai/base/portable.";
  return typesOnly ? undefined : "This entry needs Node.js: what the page compiles in takes only its types.";
}

/**
 * @param {string} file
 * @param {string} target
 */
function sideProblem(file, target) {
  for (const [side, others] of Object.entries(SIDES)) {
    const open = [side, ...others];
    if (isIn(file, side) && !open.some((folder) => isIn(target, folder)))
      return `${side} imports only from ${open.join(", ")}.`;
  }
  return undefined;
}

/**
 * @param {string} file
 * @param {string} target
 */
function orderProblem(file, target) {
  for (const [place, order] of Object.entries(FOLDER_ORDERS)) {
    if (!isIn(file, place)) continue;
    /** @param {string} path */
    const entryOf = (path) => {
      const [first = "", ...deeper] = path.slice(place.length + 1).split("/");
      const name = posix.parse(first).name || "index";
      return order.includes(name) || deeper.length > 0 ? name : "*";
    };
    const [from, to] = [entryOf(file), entryOf(target)];
    if (!order.includes(from)) return `${file} has no place in the order of scripts/lib/import-rules.js.`;
    if (isIn(target, place) && order.includes(to) && order.indexOf(to) < order.indexOf(from))
      return `In ${place}, "${from}" stands below "${to}" and must not import it.`;
  }
  return undefined;
}

/**
 * @param {string} file
 * @param {string} target
 * @param {ReadonlySet<string>} files
 */
function doorProblem(file, target, files) {
  const module = target.replace(/\/(index)?$/, "");
  for (let folder = posix.dirname(module); folder !== "." && !isIn(file, folder); folder = posix.dirname(folder)) {
    if (files.has(`${folder}/index.ts`) && !PROGRAMS.includes(folder)) return `This reaches past ${folder}/index.ts.`;
  }
  return undefined;
}
