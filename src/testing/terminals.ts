// Terminal tabs with a real shell that reads none of the user's files.
import { onTestFinished } from "vitest";
import { spawnPty, TerminalService, type TerminalServiceOptions } from "../main/terminal/terminal-service";
import type { ShellEntry } from "../main/terminal/terminal-shells";
import { translate } from "../shared/strings";
import { tempFolder } from "./folders";

const BASH: ShellEntry = {
  kind: "login",
  file: "bash",
  args: ["--norc", "--noprofile"],
  commandArgs: ["-c"],
  name: "Bash",
  label: "bash",
};

/**
 * Options replace the defaults one by one, but `env` is merged by itself after them: a test that
 * passes one variable keeps PATH, the language and the prompt.
 */
export function testTerminals(options: Partial<TerminalServiceOptions> = {}): TerminalService {
  // Made once per service, so all its terminals start in the same folder unless `cwd` is replaced.
  const folder = tempFolder();
  const terminals = new TerminalService({
    cwd: () => folder,
    shells: () => [BASH],
    spawn: spawnPty,
    t: (key, values) => translate("en", key, values),
    readCommand: () => undefined,
    watching: () => false,
    onChange: () => {},
    onOutput: () => {},
    ...options,
    env: { PATH: process.env["PATH"], LANG: "C.UTF-8", HISTFILE: "", PS1: "$ ", ...options.env },
  });
  // Registers with the running test, so call this from within one.
  onTestFinished(() => terminals.dispose());
  return terminals;
}
