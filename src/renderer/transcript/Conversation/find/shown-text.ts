// The text that a block would show, for the blocks that are not drawn. A drawn row's own text holds over it.
import { approvalLine } from "../../../../shared/decisions";
import type { TranscriptDetail } from "../../../../shared/settings";
import type { Translate } from "../../../../shared/strings";
import type { QuestionAnswer, ToolItem, TranscriptItem } from "../../../../shared/transcript";
import { unreachable } from "../../../../shared/unreachable";
import { type FoldChoices, foldKey, GROUP_FOLD, STEP_SCOPE, SUMMARY_FOLD } from "../../../content/folds";
import type { TranscriptBlock } from "../../blocks";
import { summaryLine } from "../../Item";
import {
  changeOf,
  editsText,
  groupLine,
  groupRows,
  hasFailed,
  type Step,
  type StepGroupRow,
  type StepText,
  shownOutput,
  stepText,
  thinkingTitle,
  thoughtLine,
  toolsOf,
} from "../../steps";
import { usageLine } from "../../usage-text";
import { shownMarkdown } from "./shown-markdown";

/** About what two lines of a folded thought hold. */
const CLAMPED_LENGTH = 200;

/**
 * What decides, besides the block itself, which of its text is shown: the detail setting, the
 * stored fold choices and the language.
 */
export interface Showing {
  readonly detail: TranscriptDetail;
  readonly folds: FoldChoices;
  readonly t: Translate;
}

/**
 * What viewOf makes of a Showing for one block. Search and copy differ in `markdown` alone: a
 * search gets the parsed text, a copy the source.
 */
interface InBlock {
  readonly verbose: boolean;
  /**
   * `opened` holds where no choice is stored for the fold. Without a `scope` the fold is looked up
   * under the block's id.
   */
  readonly isOpen: (fold: string, opened: boolean, scope?: string) => boolean;
  readonly markdown: (item: TranscriptItem, source: string) => string;
  readonly t: Translate;
}

/** Markdown that cannot hold `query` is left out. */
export function shownText(block: TranscriptBlock, showing: Showing, query: string): string {
  // The query is bound here, so that shownMarkdown can skip the parse of a source that cannot
  // match.
  const markdown = (item: TranscriptItem, source: string) => shownMarkdown(item, source, query);
  return linesOf(block, viewOf(block, showing, markdown)).join("\n");
}

/** What can be selected of it, with Markdown as it was written. */
export function copiedText(block: TranscriptBlock, showing: Showing): string {
  // linesOf does have lines for these two, which a search can find, but a copy takes nothing from
  // them.
  if (block.kind === "actions" || (block.kind === "item" && block.item.kind === "agent")) return "";
  const lines = linesOf(
    block,
    viewOf(block, showing, (_item, source) => source),
  );
  // The first line of a group is its head, so a closed group copies as an empty string. Empty
  // lines are dropped as well, among them the gaps of a diff.
  return (block.kind === "group" ? lines.slice(1) : lines).filter(Boolean).join("\n");
}

function viewOf(block: TranscriptBlock, { detail, folds, t }: Showing, markdown: InBlock["markdown"]): InBlock {
  // `??` and not `||`: a stored false must win over an `opened` of true, or a group that was
  // closed by hand would count as open.
  const isOpen = (fold: string, opened: boolean, scope = block.id) => folds.get(foldKey(scope, fold)) ?? opened;
  return { verbose: detail === "verbose", isOpen, markdown, t };
}

/**
 * Serves both the search and the copy, so a line added here turns up in both unless copiedText
 * takes it out.
 */
function linesOf(block: TranscriptBlock, view: InBlock): readonly string[] {
  const { verbose, isOpen, markdown, t } = view;
  if (block.kind === "group") return groupLines(block.steps, view);
  if (block.kind === "actions") return [usageLine(block.item.usage, t)];
  const { item } = block;
  switch (item.kind) {
    case "user":
      return [item.skill ?? "", ...item.files, item.text];
    case "text":
      return [markdown(item, item.text)];
    case "thinking": {
      const text = item.text.trim();
      // A closed thought gives at most two lines, cut from its first 200 characters: of "a\nb\nc"
      // only "a" and "b" can be found.
      const lines = isOpen(item.id, verbose) ? [text] : text.slice(0, CLAMPED_LENGTH).split("\n", 2);
      return [thinkingTitle(item, t), ...lines];
    }
    case "agent":
      return [item.agentType, item.description];
    case "plan":
      return [markdown(item, item.plan)];
    case "questions": {
      const answers = item.status.kind === "answered" ? item.status.answers.flatMap(answerLines) : [];
      return [...item.questions.flatMap(({ header, question }) => [header, question]), ...answers];
    }
    case "visual":
      return [item.title];
    case "turn_files":
      return item.files.map(({ path }) => path);
    case "notice":
      return [item.text];
    case "summary":
      // The line itself can be found either way, the text under it only while the fold is open.
      return [summaryLine(item, t), isOpen(SUMMARY_FOLD, false) ? markdown(item, item.text) : ""];
    case "custom":
      return [item.customType, markdown(item, item.text)];
    default:
      return unreachable(item);
  }
}

/**
 * An answer without a preference has no words of its own and gives no line.
 */
function answerLines(answer: QuestionAnswer): readonly string[] {
  if (answer.kind === "options") return answer.labels;
  return answer.kind === "text" ? [answer.text] : [];
}

/**
 * The head must stay the first line, since copiedText cuts that one off.
 */
function groupLines(steps: readonly Step[], view: InBlock): string[] {
  const head = groupLine(toolsOf(steps), view.verbose, view.t);
  // Without a stored choice, a group is open in verbose detail or when one of its steps has
  // failed.
  if (!view.isOpen(GROUP_FOLD, view.verbose || steps.some(hasFailed))) return [head];
  return [head, ...groupRows(steps).flatMap((row) => rowLines(row, view))];
}

function rowLines(row: StepGroupRow, { verbose, isOpen, t }: InBlock): string[] {
  // A closed row carries its error in the line; an open one leaves it out there and adds the
  // bodies of its tools. Facts and approvals are there in both states.
  const lines = (text: StepText | null, tools: readonly ToolItem[], open: boolean) => [
    ...(text ? [text.label, ...text.tags, text.arg, (!open && text.error) || ""] : []),
    ...(text?.facts.map((fact) => fact.text) ?? []),
    ...tools.flatMap(({ approval }) => (approval ? approvalLine(approval, t) : [])),
    ...(open ? tools.flatMap(bodyLines) : []),
  ];
  // Folds of rows are stored under STEP_SCOPE, not under the block's id. A row of edits goes by
  // the detail setting alone, while the single step below also opens by default when it has
  // failed.
  if (row.kind === "edits") return lines(editsText(row.tools, t), row.tools, isOpen(row.id, verbose, STEP_SCOPE));
  const { step } = row;
  if (step.kind === "thinking") return [thoughtLine(step, t)];
  return lines(stepText(step, t), [step], isOpen(row.id, verbose || hasFailed(step), STEP_SCOPE));
}

/**
 * The lines of the diff stand in for the output only once the tool is done and has a change; in
 * any other state the output is used.
 */
function bodyLines(tool: ToolItem): string[] {
  const change = changeOf(tool);
  if (!change || tool.status !== "done") return [shownOutput(tool.output)];
  return change.diff.lines.map((line) => (line.kind === "gap" ? "" : line.text));
}
