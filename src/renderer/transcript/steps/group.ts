// What a group of steps shows: its rows, and the line that sums it up.
import type { Translate } from "../../../shared/strings";
import type { ThinkingItem, ToolItem, TranscriptStep } from "../../../shared/transcript";
import { duration } from "../../time";
import { NOTABLE_MS } from "./step-text";

export type Step = ToolItem | ThinkingItem;

/** `id` is that of the row's first step. */
export type StepGroupRow =
  | { readonly kind: "step"; readonly id: string; readonly step: Step }
  | { readonly kind: "edits"; readonly id: string; readonly tools: readonly ToolItem[] };

/**
 * Each name is also part of two string keys, `group.<work>` and `group.<work>One`, which
 * `groupSummary` builds; a new kind of work needs both.
 */
type Work = "read" | "search" | "command" | "edit" | "web" | "browser" | "mcp" | "other";

/**
 * Kinds that are not listed here are either settled earlier in `workOf`, as reads and edits are,
 * or counted as "other".
 */
const COUNTED_CALLS: { readonly [Kind in TranscriptStep["kind"]]?: Work } = {
  search: "search",
  find: "search",
  list: "search",
  command: "command",
  "terminal-run": "command",
  fetch: "web",
  "web-search": "web",
  browser: "browser",
  "dev-server": "browser",
  mcp: "mcp",
};

export function toolsOf(steps: readonly Step[]): ToolItem[] {
  return steps.filter((step) => step.kind === "tool");
}

/**
 * Compares by identity and position: an equal copy of a step counts as a change.
 */
export function sameSteps(a: readonly Step[], b: readonly Step[]): boolean {
  return a.length === b.length && a.every((step, index) => step === b[index]);
}

export function hasFailed(step: Step): boolean {
  return step.kind === "tool" && step.status === "failed";
}

export function isRunning(step: Step): boolean {
  return step.kind === "tool" && step.status === "running";
}

/**
 * One pass in which `edits` holds the latest tool call with whatever has merged into it, and the
 * last row always shows that run. Edits of a, a, b give a row of two and a row of one.
 */
export function groupRows(steps: readonly Step[]): StepGroupRow[] {
  const rows: StepGroupRow[] = [];
  let edits: ToolItem[] = [];
  for (const step of steps) {
    const [first] = edits;
    if (first && step.kind === "tool" && mergesWith(first, step)) {
      edits.push(step);
      // The first merge turns the "step" row into an "edits" row; later ones rebuild it around the
      // same growing array. The id stays that of the first edit, so the row keeps its identity as
      // it grows.
      rows[rows.length - 1] = { kind: "edits", id: first.id, tools: edits };
    } else {
      // A thought empties the run, so edits of one file on either side of it stay apart.
      edits = step.kind === "tool" ? [step] : [];
      rows.push({ kind: "step", id: step.id, step });
    }
  }
  return rows;
}

/**
 * A running or failed edit keeps a row of its own, because a merged row has no place for a single
 * call's state.
 */
function mergesWith(a: ToolItem, b: ToolItem): boolean {
  if (a.status !== "done" || b.status !== "done") return false;
  return a.step.kind === "edit" && b.step.kind === "edit" && a.step.path === b.step.path;
}

/** Reading and editing count files, every other work counts calls. */
function workOf({ id, step }: ToolItem): readonly [work: Work, subject: string] {
  if (step.kind === "read") return ["read", step.path];
  if (step.kind === "skill") return ["read", `skill:${step.name}`];
  if (step.kind === "edit" || step.kind === "write") return ["edit", step.path];
  return [COUNTED_CALLS[step.kind] ?? "other", id];
}

/**
 * The map keeps the order in which each kind of work first came up, and the sets drop repeated
 * subjects. Reading a, searching, reading a and b, then searching again gives two files and two
 * searches, as searches go by call id.
 */
function groupSummary(tools: readonly ToolItem[], t: Translate): string {
  const subjects = new Map<Work, Set<string>>();
  for (const [work, subject] of tools.map(workOf)) subjects.set(work, (subjects.get(work) ?? new Set()).add(subject));
  const text = [...subjects]
    .map(([work, { size }]) => (size === 1 ? t(`group.${work}One`) : t(`group.${work}`, { count: size })))
    .join(t("transcript.listSeparator"));
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/**
 * An empty list gives `Infinity`, the neutral start for a minimum.
 */
export function groupStart(tools: readonly ToolItem[]): number {
  return tools.reduce((start, tool) => Math.min(start, tool.startedAt), Number.POSITIVE_INFINITY);
}

/** The head of a group whose work is over. */
export function groupLine(tools: readonly ToolItem[], verbose: boolean, t: Translate): string {
  const failed = tools.filter(hasFailed).length;
  const work = groupSummary(tools, t);
  const summary = failed > 0 ? t("transcript.someFailed", { summary: work, failed }) : work;
  // The end is the latest finish, not a sum, so calls that overlap are not counted twice: 0 to
  // 1500 ms and 100 to 110 ms together span 1500 ms. A call without a duration ends where it
  // starts.
  const ended = tools.reduce((end, tool) => Math.max(end, tool.startedAt + (tool.durationMs ?? 0)), 0);
  const ms = ended - groupStart(tools);
  // Without any known duration the span would only be the gap between starts, so it is not shown
  // as time taken. `verbose` passes over both this check and the one-second limit.
  const timed = verbose || (ms >= NOTABLE_MS && tools.some((tool) => tool.durationMs !== null));
  return timed ? t("transcript.took", { summary, time: duration(ms, t) }) : summary;
}
