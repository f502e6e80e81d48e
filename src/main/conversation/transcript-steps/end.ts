// What a tool's result adds to its step.
import { countUnifiedDiff } from "../../../shared/diff";
import type { CommandOutcome, TranscriptStep } from "../../../shared/transcript";
import { stringField } from "../../base/fields";
import { endBrowserStep, endDevServerStep } from "./browser";

// The shell tools write these as lines of their own; further into a line it is the command that printed them.
const TIMED_OUT = /^Command timed out after (\d+) seconds/gm;
const EXITED = /^Command exited with code (\d+)/gm;

/** The step once its call returned; `output` is the text that the row keeps. */
export function endStep(step: TranscriptStep, details: unknown, output: string): TranscriptStep {
  // Only a call that was made in a worktree has it.
  const path = stringField(details, "pathFromSession");
  switch (step.kind) {
    case "read":
    case "write":
      return path ? { ...step, path } : step;
    case "edit": {
      const patch = stringField(details, "patch");
      return { ...step, path: path ?? step.path, change: patch === undefined ? null : countUnifiedDiff(patch) };
    }
    case "command": {
      const ended = { ...step, outcome: commandOutcome(output) };
      // One that took too long goes on in the background, and has its id from there.
      return stringField(details, "id") === undefined ? ended : { ...ended, background: true };
    }
    case "terminal-run":
      return { ...step, tab: stringField(details, "tab") ?? step.tab };
    case "browser":
      return endBrowserStep(step, details);
    case "dev-server":
      return endDevServerStep(step, details);
    default:
      return step;
  }
}

function commandOutcome(output: string): CommandOutcome | null {
  if (!output.includes("Command ")) return null;
  const seconds = lastNumber(output, TIMED_OUT);
  if (seconds !== undefined) return { kind: "timed-out", seconds };
  const code = lastNumber(output, EXITED);
  return code === undefined ? null : { kind: "exit", code };
}

/** The tool's line comes last, after any like it that the command printed. */
function lastNumber(output: string, line: RegExp): number | undefined {
  const digits = [...output.matchAll(line)].at(-1)?.[1];
  return digits === undefined ? undefined : Number(digits);
}
