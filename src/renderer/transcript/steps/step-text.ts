// A tool call as a short sentence: what kind of call, on what, and how it went.
import { lastSegment } from "../../../shared/last-segment";
import type { StringKey, Translate } from "../../../shared/strings";
import type {
  BrowserAction,
  DesignAction,
  StepOf,
  ThinkingItem,
  ToolItem,
  TranscriptStep,
} from "../../../shared/transcript";
import { unreachable } from "../../../shared/unreachable";
import { duration } from "../../time";
import { toolLabel } from "./tool-label";

/**
 * `tone` says how a fact is meant, apart from its words: added lines are "ok", a bad exit code
 * "err", a timeout "warn", times and counts "faint".
 */
export interface Fact {
  readonly text: string;
  readonly tone: "ok" | "err" | "warn" | "faint";
}

/**
 * The parts are kept separate so that whoever draws them can style each one; empty strings and
 * empty lists stand for parts that a step does not have.
 */
export interface StepText {
  readonly label: string;
  readonly tags: readonly string[];
  readonly arg: string;
  readonly facts: readonly Fact[];
  /** The first line of a failed call's output. */
  readonly error: string | null;
  /** A command ran out of time. */
  readonly warning: boolean;
}

/**
 * Only the label is required; `stepText` fills in the rest, so a kind of step names just what it
 * has.
 */
type Wording = Pick<StepText, "label"> & Partial<StepText>;

/** Anything quicker is not worth a figure. */
export const NOTABLE_MS = 1000;

/**
 * The `Record` over `BrowserAction` makes the type check fail when an action has no wording.
 */
const BROWSER_ARGS: Readonly<Record<BrowserAction, StringKey>> = {
  open: "step.browserOpen",
  read: "step.browserRead",
  click: "step.browserClick",
  type: "step.browserType",
  screenshot: "step.browserScreenshot",
  console: "step.browserConsole",
  network: "step.browserNetwork",
  back: "step.browserBack",
  forward: "step.browserForward",
  reload: "step.browserReload",
  hover: "step.browserHover",
  press: "step.browserPress",
  select: "step.browserSelect",
  wait: "step.browserWait",
  evaluate: "step.browserEvaluate",
  upload: "step.browserUpload",
  drag: "step.browserDrag",
  resize: "step.browserResize",
  "resize-back": "step.browserResizeBack",
};

const DESIGN_ARGS: Readonly<Record<DesignAction, StringKey>> = {
  write: "step.designWrite",
  edit: "step.designEdit",
  read: "step.designRead",
  screenshot: "step.designScreenshot",
};

/**
 * Trims before it splits, so leading blank lines do not give an empty result: "\nmake\r\nmore"
 * gives "make". Blank text gives an empty string.
 */
export function firstLine(text: string): string {
  return text.trim().split(/\r?\n/, 1)[0] ?? "";
}

/**
 * `wording` says what the step is about from its kind alone; this adds what depends on the call,
 * namely its error and its time.
 */
export function stepText({ step, status, output, durationMs }: ToolItem, t: Translate): StepText {
  const { label, tags = [], arg = "", facts = [], warning = false } = wording(step, t);
  // A failed command shows its exit code as a fact instead. The `|| null` turns both `false` and
  // an empty first line into null.
  const error = (status === "failed" && step.kind !== "command" && firstLine(output)) || null;
  // The words of a design step say that it has happened.
  const untrue = step.kind === "design" && status !== "done";
  const text = { label, tags, arg: untrue ? "" : arg, facts, error, warning };
  // A running call has no final time yet, and the words of a timeout already hold one, as in
  // "timed out after 120s".
  if (status === "running" || durationMs === null || warning) return text;
  // A command that went well and has no other fact shows its time however short, so 80 ms reads
  // "0.1s". One that ended with exit 2 after 80 ms shows only the code.
  const plainCommand = step.kind === "command" && status === "done" && facts.length === 0;
  return durationMs >= NOTABLE_MS || plainCommand ? { ...text, facts: [...facts, timeFact(durationMs, t)] } : text;
}

/** Finished edits of one file as one sentence; null for none. */
export function editsText(tools: readonly ToolItem[], t: Translate): StepText | null {
  // Label and tag come from the first edit alone, so the tools must all be of one file, as
  // `groupRows` makes sure for its "edits" rows.
  const [first] = tools;
  if (!first) return null;
  // A missing change or duration counts as zero.
  const sum = (value: (tool: ToolItem) => number | null | undefined) =>
    tools.reduce((total, tool) => total + (value(tool) ?? 0), 0);
  const lines = { added: sum((tool) => changeOf(tool)?.added), removed: sum((tool) => changeOf(tool)?.removed) };
  // Adds up the durations, unlike `groupLine`, which measures from first start to last end. Edits
  // of 600 and 500 ms reach 1100 ms and show a time, though neither would alone.
  const time = sum((tool) => tool.durationMs);
  const facts: Fact[] = [{ text: t("step.times", { count: tools.length }), tone: "faint" }, ...lineFacts(lines)];
  // The new facts replace those of the first edit; keeping both would show its line counts and
  // time beside the totals.
  return { ...stepText(first, t), facts: time >= NOTABLE_MS ? [...facts, timeFact(time, t)] : facts };
}

/**
 * A thought without text leaves just the label, with no separator after it.
 */
export function thoughtLine({ text }: ThinkingItem, t: Translate): string {
  return [t("step.thought"), firstLine(text)].filter(Boolean).join(" · ");
}

/**
 * Without a measured duration the title says only that there was a thought; zero still counts as
 * measured.
 */
export function thinkingTitle({ durationMs }: ThinkingItem, t: Translate): string {
  return durationMs === null ? t("transcript.thought") : t("transcript.thoughtFor", { time: duration(durationMs, t) });
}

/**
 * Null both for other kinds of step and for an edit whose change is not known, so callers need a
 * single check.
 */
export function changeOf({ step }: ToolItem) {
  return step.kind === "edit" ? step.change : null;
}

/**
 * Zeros are written too, as in "+3 −0". The minus is the typographic sign, not a hyphen, which
 * matters to whoever compares or searches the text.
 */
export function lineFacts({ added, removed }: { readonly added: number; readonly removed: number }): Fact[] {
  return [
    { text: `+${added}`, tone: "ok" },
    { text: `−${removed}`, tone: "err" },
  ];
}

function timeFact(ms: number, t: Translate): Fact {
  return { text: duration(ms, t), tone: "faint" };
}

/**
 * Looks only at the step, never at the status or time of its call. Tags hold short names such as a
 * file, tab or server; `arg` holds the free text.
 */
function wording(step: TranscriptStep, t: Translate): Wording {
  switch (step.kind) {
    case "read":
      // The tag has the file's name without its folders, and the lines if only some were read:
      // "main.py:10-29".
      return { label: t("step.read"), tags: [lastSegment(step.path) + (step.lines === null ? "" : `:${step.lines}`)] };
    case "skill":
      return { label: t("step.skill"), tags: [step.name] };
    case "write":
      return { label: t("step.write"), tags: [lastSegment(step.path)] };
    case "edit":
      return {
        label: t("step.edit"),
        tags: [lastSegment(step.path)],
        facts: step.change ? lineFacts(step.change) : [],
      };
    case "command":
      return commandWording(step, t);
    case "search":
      return { label: t("step.search"), arg: `/${step.pattern}/` };
    case "find":
      return { label: t("step.find"), arg: step.pattern };
    case "list":
      return { label: t("step.list"), tags: [step.path] };
    case "fetch":
      return { label: t("step.fetch"), arg: step.url.replace(/^https?:\/\//, "") };
    case "web-search":
      return { label: t("step.webSearch"), arg: `“${step.query}”` };
    case "mcp":
      // The trim removes the space that is left over when the input is empty.
      return { label: t("step.mcp"), tags: [step.server], arg: `${step.tool} ${step.input}`.trim() };
    case "script":
      return { label: t("step.script"), arg: step.summary };
    case "tasks": {
      const { inProgress, pending, done } = step;
      return { label: t("step.tasks"), arg: t("step.tasksSummary", { inProgress, pending, done }) };
    }
    case "code":
      return { label: t("step.code"), arg: `${step.operation} ${step.subject}`.trim() };
    case "terminal-read":
      // Without a tab the step reads as a listing of the tabs, and `lines` is ignored.
      return step.tab
        ? {
            label: t("step.readTerminal"),
            tags: [step.tab],
            arg: t(step.lines === 1 ? "step.lastLinesOne" : "step.lastLines", { count: step.lines }),
          }
        : { label: t("step.readTerminal"), arg: t("step.terminalTabs") };
    case "terminal-run": {
      const tags = step.tab ? [t("step.inTab", { tab: step.tab })] : [];
      return { label: t("step.command"), tags, arg: firstLine(step.command) };
    }
    case "browser": {
      // Missing values become empty strings, and typed text is cut to its first line to keep the
      // step on one line.
      const values = { target: step.target ?? "", text: firstLine(step.text ?? "") };
      return { label: t("step.browser"), arg: t(BROWSER_ARGS[step.action], values) };
    }
    case "dev-server": {
      const { name, command, port } = step;
      // The ready wording needs both command and port; with the port missing the command stands
      // alone, and without a command there is no argument.
      const arg = command === null || port === null ? (command ?? "") : t("step.devServerReady", { command, port });
      return { label: t("step.devServer"), tags: [name], arg };
    }
    case "design":
      return { label: t("step.design"), tags: step.name ? [step.name] : [], arg: designArg(step, t) };
    case "other":
      return { label: toolLabel(step.name, t), arg: step.summary };
    default:
      // With a case for each kind, `step` has the type `never` here; a new kind without a case
      // changes that type.
      return unreachable(step);
  }
}

function commandWording({ shell, command, outcome }: StepOf<"command">, t: Translate): Wording {
  const words = { label: t(shell === "powershell" ? "step.powershell" : "step.command"), arg: firstLine(command) };
  // Comes first because only the other outcome has a `code`. `warning` also keeps `stepText` from
  // adding a second time.
  if (outcome?.kind === "timed-out") {
    const text = t("step.timedOut", { seconds: outcome.seconds });
    return { ...words, facts: [{ text, tone: "warn" }], warning: true };
  }
  // No outcome yet and exit 0 look the same here: no facts, which lets `stepText` treat a finished
  // one as a plain command.
  if (!outcome || outcome.code === 0) return words;
  return { ...words, facts: [{ text: t("step.exit", { code: outcome.code }), tone: "err" }] };
}

/**
 * Only a read without a name needs a closer look: it is either of a named resource or a listing of
 * the designs.
 */
function designArg({ action, name, resource }: StepOf<"design">, t: Translate): string {
  if (action !== "read" || name) return t(DESIGN_ARGS[action]);
  return resource ? t("step.designResource", { resource }) : t("step.designList");
}

/** Progress is printed over itself, after a carriage return or backspaces: only the last state shows. */
export function shownOutput(output: string): string {
  // Most of the work below is spared for output that has neither character.
  if (!/[\r\b]/.test(output)) return output;
  // Lines are split first, so a carriage return acts only within its own line. `findLast(Boolean)`
  // passes over the empty piece after a trailing one: "10%\r50%\r100%\r" gives "100%". A shorter
  // state replaces a longer one whole, with no remains at its end.
  return output
    .split("\n")
    .map((line) => afterBackspaces(line.split("\r").findLast(Boolean) ?? ""))
    .join("\n");
}

/**
 * Works like a terminal's cursor: a backspace moves left without erasing, and the next character
 * overwrites. "10%", three backspaces and "99%" give "99%", and further backspaces at the end
 * leave it there.
 */
function afterBackspaces(line: string): string {
  const cells: string[] = [];
  let column = 0;
  for (const character of line) {
    // Stops at the first column; a negative index would not be a cell of the array, and `join`
    // would lose the character.
    if (character === "\b") column = Math.max(0, column - 1);
    else cells[column++] = character;
  }
  return cells.join("");
}
