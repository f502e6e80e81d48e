// The checkout, and running programs in it.
import { execFileSync, spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** Without `import.meta.dirname`, which those versions of Node.js lack that the setup is to call too old. */
export const ROOT = join(dirname(fileURLToPath(import.meta.url)), "..", "..");

/**
 * Runs a program in the foreground; its failure ends this process with the same code.
 * @param {string} program
 * @param {string[]} args
 * @param {NodeJS.ProcessEnv} [environment]
 */
export function run(program, args, environment) {
  const { status, error } = spawnSync(program, args, {
    cwd: ROOT,
    stdio: "inherit",
    env: { ...process.env, ...environment },
    // On Windows npm and its programs are batch files.
    shell: process.platform === "win32",
  });
  if (error) fail(`${program} could not be started: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

/**
 * The command line of a running process. Throws when none has that id.
 * @param {number} id
 * @param {NodeJS.Platform} [platform]
 */
export function commandOf(id, platform = process.platform) {
  // A container may have no "ps".
  if (platform === "linux") return readFileSync(`/proc/${id}/cmdline`, "utf8").replaceAll("\0", " ");
  if (platform !== "win32")
    return execFileSync("ps", ["-ww", "-o", "command=", "-p", String(id)], { encoding: "utf8" });
  process.kill(id, 0); // throws too, and sooner than PowerShell starts
  const query = `(Get-CimInstance Win32_Process -Filter 'ProcessId=${id}').CommandLine`;
  return execFileSync("powershell.exe", ["-NoProfile", "-Command", query], { encoding: "utf8" });
}

/**
 * @param {string} sentence
 * @returns {never}
 */
export function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
