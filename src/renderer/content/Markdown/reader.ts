// Reads a text as it grows. What can no longer change is parsed once and keeps its identity, so the last token of a
// long reply costs as much as the first.
import type { Code, List, RootContent, Table } from "mdast";
import { RecentlyUsed } from "../../../shared/recently-used";
import { completed } from "./half-written";
import { parse, startOf } from "./parse";

export type Blocks = readonly RootContent[];

/** The finished items, rows or lines of a block that goes on, and the source that puts the parser back inside it. */
interface Begun {
  readonly block: List | Table | Code;
  readonly lead: string;
}

interface Progress {
  /** The source of `done` and `begun`; it ends with a line. */
  readonly read: string;
  readonly done: Blocks;
  readonly begun: Begun | null;
}

const START: Progress = { read: "", done: [], begun: null };
/** Reference links and footnotes reach from one block into another. */
const DEFINITION = /^[ >]*\[[^\]\n]+\]:/m;
const KEPT = 200;

const wholeTexts = new RecentlyUsed<Blocks>(KEPT);

export function createReader(): (text: string, growing: boolean) => Blocks {
  let progress = START;
  return (text, growing) => {
    if (!text.startsWith(progress.read)) progress = START;
    if (growing) {
      const lead = progress.begun?.lead ?? "";
      const rest = completed(lead + text.slice(progress.read.length)).slice(lead.length);
      const blocks = continued(progress, rest);
      const before = progress;
      progress = advanced(before, blocks, before.read + rest);
      return [...before.done, ...blocks];
    }
    if (DEFINITION.test(text)) progress = START;
    const blocks = wholeTexts.get(text) ?? [...progress.done, ...continued(progress, text.slice(progress.read.length))];
    wholeTexts.set(text, blocks);
    return blocks;
  };
}

/** The blocks after `done`. */
function continued({ read, begun }: Progress, rest: string): Blocks {
  if (!begun) return parse(rest, read.length);
  const [first, ...others] = parse(begun.lead + rest, read.length - begun.lead.length);
  return first ? [...joined(begun.block, first), ...others] : [begun.block];
}

function joined(head: Begun["block"], tail: RootContent): Blocks {
  if (head.type === "list" && tail.type === "list") {
    return [{ ...head, spread: head.spread || tail.spread, children: [...head.children, ...tail.children] }];
  }
  if (head.type === "table" && tail.type === "table") {
    return [{ ...head, children: [...head.children, ...tail.children.slice(1)] }];
  }
  if (head.type === "code" && tail.type === "code") {
    return [{ ...tail, position: head.position, value: head.value + tail.value }];
  }
  return [head, tail];
}

/** Something is finished once the thing after it has a whole first line: a half line can still turn out to belong to it. */
function advanced(before: Progress, blocks: Blocks, text: string): Progress {
  const wholeLines = text.lastIndexOf("\n");
  const index = blocks.findLastIndex((block) => startOf(block) < wholeLines);
  const block = blocks[index];
  if (!block) return before;
  const { begun, from } = finishedPart(block, text, wholeLines) ?? { begun: null, from: startOf(block) };
  const done = index === 0 ? before.done : [...before.done, ...blocks.slice(0, index)];
  return { read: text.slice(0, lineStart(text, from)), done, begun };
}

function finishedPart(block: RootContent, text: string, wholeLines: number): { begun: Begun; from: number } | null {
  const start = lineStart(text, startOf(block));
  const secondLine = text.indexOf("\n", start) + 1;
  if (block.type === "code" && block.data?.unclosed && start === startOf(block)) {
    const from = lineStart(text, wholeLines);
    if (from < secondLine) return null;
    return {
      from,
      begun: { block: { ...block, value: text.slice(secondLine, from) }, lead: text.slice(start, secondLine) },
    };
  }
  if (block.type !== "list" && block.type !== "table") return null;
  const count = block.children.findLastIndex((child) => startOf(child) < wholeLines);
  const next = block.children[count];
  if (!next || count < 1) return null;
  const begun =
    block.type === "list"
      ? { block: { ...block, children: block.children.slice(0, count) }, lead: "" }
      : {
          block: { ...block, children: block.children.slice(0, count) },
          lead: text.slice(start, text.indexOf("\n", secondLine) + 1),
        };
  return { begun, from: startOf(next) };
}

function lineStart(text: string, offset: number): number {
  return offset === 0 ? 0 : text.lastIndexOf("\n", offset - 1) + 1;
}
