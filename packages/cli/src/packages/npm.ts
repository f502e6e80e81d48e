// Runs npm in a scope's own package folder.
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage, findProgram, programOutput, withPathLock } from "@tolvan-ai/base";

const TIME_LIMIT_MS = 600_000;
const SHOWN_ERROR_CHARACTERS = 2000;

/** On Windows npm is a batch file, which only a shell could start, so its script is run directly. */
function npmCommand(): [program: string, ...args: string[]] {
  const npm = findProgram("npm");
  if (!npm) throw new Error("npm was not found. Install Node.js to use npm packages.");
  if (!npm.endsWith(".cmd")) return [npm];
  return [findProgram("node") ?? process.execPath, join(dirname(npm), "node_modules", "npm", "bin", "npm-cli.js")];
}

export function runNpm(action: "install" | "uninstall", request: string, folder: string): Promise<void> {
  return withPathLock(folder, async () => {
    const [program, ...first] = npmCommand();
    mkdirSync(folder, { recursive: true });
    if (!existsSync(join(folder, "package.json"))) {
      writeFileSync(join(folder, "package.json"), '{ "private": true }\n');
      writeFileSync(join(folder, ".gitignore"), "*\n");
    }
    // Our own packages, which extensions name as peers, come from the running application.
    const args = [...first, action, "--prefix", folder, "--no-audit", "--no-fund", "--legacy-peer-deps", "--", request];
    try {
      await programOutput(program, args, { cwd: folder, timeoutMs: TIME_LIMIT_MS });
    } catch (error) {
      const said = errorMessage(error);
      throw new Error(`npm could not ${action} ${request}: ${said.slice(-SHOWN_ERROR_CHARACTERS)}`, { cause: error });
    }
  });
}
