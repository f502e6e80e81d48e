// Packages from an npm registry, installed into an npm project of the scope's own.
import { constants, existsSync, writeFileSync } from "node:fs";
import { cp, mkdtemp, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { findProgram, isRecord, readTextFile, tryParseJson, UserError, whenFree } from "@tolvan-ai/base";
import {
  type Installer,
  type Job,
  LOOKUP_LIMIT_MS,
  prepareRoot,
  removeFolder,
  replaceFolder,
  runStep,
  type Step,
} from "./installer";
import type { NpmSource } from "./sources";

const SHOWN_SCRIPT_LINES = 8;
/** What npm writes down of a project's packages. */
const LISTS = ["package.json", "package-lock.json"];
const INSTALL_OPTIONS = [
  "--no-audit",
  "--no-fund",
  // Our own packages, which extensions name as peers, come from the running application.
  "--legacy-peer-deps",
  // npm would else keep all that an install script prints, out of reach of our limit.
  "--foreground-scripts",
];

/** On Windows npm is a batch file, which only a shell could start, so its script is run directly. */
function npmCommand(): [program: string, ...args: string[]] {
  const npm = findProgram("npm");
  if (!npm) throw new UserError({ key: "failure.noNpm" });
  if (!npm.endsWith(".cmd")) return [npm];
  return [findProgram("node") ?? process.execPath, join(dirname(npm), "node_modules", "npm", "bin", "npm-cli.js")];
}

/** npm tells of a failure in a dozen lines, of which one says why. An install script's own words come before them. */
function reasonIn(said: string): string {
  const lines = said.split(/\r?\n/).filter((line) => line.trim() !== "");
  const errors = lines.flatMap((line) => /^npm (?:error|ERR!) +(?:notarget |network )?(.*)/.exec(line)?.[1] ?? []);
  const script = errors.findLast((line) => line.startsWith("command "))?.replace(/^command (?:\S+ -c )?/, "");
  if (script !== undefined) {
    const printed = lines.filter((line) => !line.startsWith("npm ")).slice(-SHOWN_SCRIPT_LINES);
    return [`The script "${script}" failed.`, ...printed].join("\n");
  }
  return errors.find((line) => !/^(?:code|errno|syscall|path|dest) /.test(line)) ?? said;
}

function runNpm(args: readonly string[], step: Step): Promise<string> {
  const [program, ...first] = npmCommand();
  return runStep(program, [...first, "--prefix", step.cwd, "--no-update-notifier", ...args], { ...step, reasonIn });
}

/** Empty for a package without a readable one. */
async function readManifest(folder: string): Promise<Record<string, unknown>> {
  const manifest = tryParseJson(await readTextFile(join(folder, "package.json")).catch(() => ""));
  return isRecord(manifest) ? manifest : {};
}

/** Installs what the package in a folder needs to run, and changes none of its own files. */
export async function installDependencies(folder: string, name: string, { progress, ...job }: Job): Promise<void> {
  const { dependencies } = await readManifest(folder);
  if (!isRecord(dependencies) || Object.keys(dependencies).length === 0) return;
  progress(`Installing the dependencies of ${name}…`);
  const failure = `npm could not install the dependencies of ${name}`;
  await runNpm(["install", ...INSTALL_OPTIONS, "--omit=dev", "--no-save"], { failure, cwd: folder, ...job });
}

/** npm prints one version as a text, and those of a range as a list in no fixed order. */
function newestVersion(printed: string): string | undefined {
  const versions = [tryParseJson(printed)].flat().filter((version) => typeof version === "string");
  return versions.sort((a, b) => a.localeCompare(b, "en", { numeric: true })).at(-1);
}

/**
 * Has npm change a copy of its project, which takes the project's place once it is whole. An npm that is stopped, or
 * ends with this process, takes nothing back: packages would stay whose scripts never finished.
 */
async function changeCopy(root: string, change: (copy: string) => Promise<unknown>): Promise<void> {
  const work = await mkdtemp(join(root, ".installing-"));
  const copy = join(work, "new");
  const options = { recursive: true, verbatimSymlinks: true, mode: constants.COPYFILE_FICLONE };
  try {
    // The user may have named a registry there.
    for (const name of [".npmrc", ...LISTS, "node_modules"]) {
      if (existsSync(join(root, name))) await cp(join(root, name), join(copy, name), options);
    }
    await change(copy);
    // The lists first: npm would remove a package that they do not name, and fetches one that is not there.
    for (const name of LISTS)
      if (existsSync(join(copy, name))) await whenFree(() => rename(join(copy, name), join(root, name)));
    await replaceFolder(join(root, "node_modules"), join(copy, "node_modules"), join(work, "old"));
  } finally {
    await removeFolder(work);
  }
}

export function npmInstaller({ name, request, root, folder }: NpmSource, { progress, ...job }: Job): Installer {
  const step = (action: string, cwd = root) => ({ failure: `npm could not ${action}`, cwd, ...job });
  return {
    root,
    folder,
    async install(update) {
      const wanted = update ? `${name}@${update.to}` : request;
      prepareRoot(root);
      if (!existsSync(join(root, "package.json"))) writeFileSync(join(root, "package.json"), '{ "private": true }\n');
      progress(`Fetching ${wanted} with npm…`);
      // npm's cache may not know a version of the last minutes yet.
      const args = ["install", ...INSTALL_OPTIONS, "--prefer-online", "--", wanted];
      await changeCopy(root, (copy) => runNpm(args, step(`install ${wanted}`, copy)));
    },
    async remove() {
      await runNpm(["uninstall", ...INSTALL_OPTIONS, "--", name], step(`uninstall ${name}`));
    },
    async findUpdate() {
      const lookup = { ...step(`look up ${request}`), timeoutMs: LOOKUP_LIMIT_MS };
      const to = newestVersion(await runNpm(["view", "--json", "--fetch-retries=0", "--", request, "version"], lookup));
      if (!to || !/^\d[\w.+-]*$/.test(to)) throw new Error(`The registry has no version that fits ${request}.`);
      const { version = "an unknown version" } = await readManifest(folder);
      return version === to ? undefined : { from: String(version), to };
    },
  };
}
