// How git and `gh` run. A run never fails as a call: whatever happens is in its result.

import { isUtf8 } from "node:buffer";
import { proxyVariables } from "@tolvan-ai/ai";
import { errorMessage, runProgram, UserError } from "@tolvan-ai/base";
import { plainOutput } from "../../shared/plain-text";

/** The whole application holds what it reads, several times over. */
const MAX_OUTPUT_BYTES = 128 * 1024 ** 2;

export const TOOL_ENV = {
  // No question for credentials, no wildcards in paths, and no lock on the index just to refresh it.
  git: { GIT_TERMINAL_PROMPT: "0", GIT_LITERAL_PATHSPECS: "1", GIT_OPTIONAL_LOCKS: "0" },
  gh: { GH_PROMPT_DISABLED: "1", GH_NO_UPDATE_NOTIFIER: "1", NO_COLOR: "1" },
};

export interface ToolRequest {
  readonly cwd: string;
  readonly args: readonly string[];
  readonly input?: string;
  readonly timeoutMs?: number;
}

export type ToolRunResult =
  /** `lossy`: the output was not valid UTF-8, so `stdout` has replacement characters for some of its bytes. */
  | { readonly kind: "ok"; readonly stdout: string; readonly stderr: string; readonly lossy?: true }
  /** `code` is null after a signal or a time-out, and for a program that could not start. */
  | { readonly kind: "failed"; readonly code: number | null; readonly stdout: string; readonly stderr: string }
  | { readonly kind: "missing" };

export type ToolRunner = (tool: keyof typeof TOOL_ENV, request: ToolRequest) => Promise<ToolRunResult>;

export const runTool: ToolRunner = (tool, request) => runToolWith(tool, request, { ...process.env, ...TOOL_ENV[tool] });

/** As `runTool`, with the user's proxy for the runs that leave this computer. A faulty proxy fails only those. */
export function runToolThrough(proxy: () => string | undefined): ToolRunner {
  return async (tool, request) => {
    if (tool === "git" && !request.args.includes("push")) return runTool(tool, request);
    try {
      return await runToolWith(tool, request, { ...process.env, ...TOOL_ENV[tool], ...proxyVariables(proxy()) });
    } catch (error) {
      return failure(errorMessage(error));
    }
  };
}

/** What a run said, standard error first, without the colours and the overwritten progress that hooks are fond of. */
export function printed(run: ToolRunResult): string {
  if (run.kind === "missing") return "";
  const texts = [run.stderr, run.stdout].map((text) => plainOutput(text).trim());
  return texts.filter((text) => text !== "").join("\n");
}

/** The run of git with these arguments, if it succeeded; otherwise git's own words as an error. */
export function succeeded(run: ToolRunResult, args: readonly string[]): Extract<ToolRunResult, { kind: "ok" }> {
  if (run.kind === "ok") return run;
  const command = args.find((arg) => /^\w[\w-]*$/.test(arg));
  if (run.kind === "missing") throw new UserError({ key: "failure.noGit" });
  throw new Error(printed(run) || `git ${command} failed.`);
}

function failure(stderr: string): ToolRunResult {
  return { kind: "failed", code: null, stdout: "", stderr };
}

/** Runs a tool with exactly this environment. */
export async function runToolWith(
  tool: keyof typeof TOOL_ENV,
  { args, ...request }: ToolRequest,
  env: NodeJS.ProcessEnv,
): Promise<ToolRunResult> {
  const run = await runProgram(tool, args, { ...request, env, maxBytes: MAX_OUTPUT_BYTES });
  if (run.kind === "missing") return { kind: "missing" };
  if (run.kind === "not-started") return failure(run.message);
  if (run.kind === "too-long") return failure("The output is too long to be read.");
  const code = run.kind === "exited" ? run.code : null;
  const reason = run.kind === "timed-out" ? `${tool} did not end in time.` : "";
  const texts = { stdout: run.stdout.toString(), stderr: run.stderr.toString() || reason };
  if (code !== 0) return { kind: "failed", code, ...texts };
  return isUtf8(run.stdout) ? { kind: "ok", ...texts } : { kind: "ok", ...texts, lossy: true };
}
