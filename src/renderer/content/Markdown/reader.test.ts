import { readFileSync } from "node:fs";
import type { Nodes } from "mdast";
import { expect, test } from "vitest";
import { nodeText, parse, startOf } from "./parse";
import { type Blocks, createReader } from "./reader";

const REPLY = readFileSync(new URL("./fixtures/reply.md", import.meta.url), "utf8");

/** The tree in short: `paragraph(a strong(b))`. */
function sketch(nodes: readonly Nodes[]): string {
  const inside = (node: Nodes) => ("children" in node ? sketch(node.children) : nodeText(node));
  return nodes.map((node) => (node.type === "text" ? node.value : `${node.type}(${inside(node)})`)).join("");
}

function streamed(text: string, step: number, each: (blocks: Blocks, part: string) => void = () => {}): Blocks {
  const read = createReader();
  for (let end = step; end <= text.length; end += step) each(read(text.slice(0, end), true), text.slice(0, end));
  return read(text, false);
}

test.each([
  ["a reply with everything", REPLY],
  ["a reply without footnotes", REPLY.replace(/^\[\^1\].*/m, "")],
  ["other line ends", REPLY.replace(/^\[\^1\].*/m, "").replaceAll("\n", "\r\n")],
  [
    "lists that change their kind",
    "1. a\n\n2. b\nlazy\n\n10) c\n- d\n\n\n- e\n* f\n\n2024 was\n\n    code\n\n    more\n",
  ],
  ["fences in fences", "````md\n\n\n```js\nx\n```\n\n````\n~~~\n```\n~~~\ntext\n```\nnever closed\n\n"],
  ["headings by underline", "Title\n=====\ntext\n---\na | b\n--|--\n1 | 2\n3 | 4\nrow\n\n<div>\n\n> q\n> r\nlazy\n"],
])("streamed in any pieces, %s reads as it does whole", (_, source) => {
  for (const step of [1, 3, 17, 120]) {
    // A text of its own, so that it is not answered from what was read before.
    const text = `Pieces of ${step}.\n\n${source}`;
    const blocks = streamed(text, step);
    expect(sketch(blocks)).toBe(sketch(parse(text)));
    expect(blocks.map(startOf)).toEqual(parse(text).map(startOf));
  }
});

test("no block changes its kind or shows its marks while a reply streams", () => {
  const kinds = parse(REPLY).map((block) => block.type);
  streamed(REPLY.slice(0, REPLY.indexOf("That is all")), 1, (blocks, part) => {
    expect(
      blocks.map((block) => block.type),
      part,
    ).toEqual(kinds.slice(0, blocks.length));
    const prose = blocks.filter((block) => block.type !== "code" && block.type !== "math");
    expect(prose.map(nodeText).join(), part).not.toMatch(/[*`|]|~~|\]\(/);
  });
});

test("finished blocks, items and rows are not parsed again", () => {
  const firstOf = (blocks: Blocks) =>
    blocks.flatMap((block): Nodes[] => ("children" in block ? block.children : []))[0];
  for (const text of ["one\n\ntwo\n\nthree", "- one\n- two\n- three", "| a |\n| - |\n| b |\n| c"]) {
    const read = createReader();
    const before = firstOf(read(text, true));
    expect(before).toBeDefined();
    expect(firstOf(read(`${text} more`, true))).toBe(before);
  }
});

test("a text that is replaced is read from its start", () => {
  const read = createReader();
  read("one\n\ntwo\n\nthree", true);
  expect(sketch(read("other", true))).toBe("paragraph(other)");
});

test.each([
  ["a **bold `co", "paragraph(a strong(bold inlineCode(co)))"],
  ["see [the guide](https://exa", "paragraph(see the guide)"],
  ["2 * 3 and src/**/*.ts and a[0", "paragraph(2 * 3 and src/**/*.ts and a[0)"],
  ["42", "paragraph(42)"],
  ["```\n**a\n``", "code(**a)"],
])("half written, %j shows as %s", (text, shown) => {
  expect(sketch(createReader()(text, true))).toBe(shown);
});

test.each([
  ["between $3 and $4 each", "paragraph(between $3 and $4 each)"],
  ["$x$2 and $x^2$", "paragraph($x$2 and inlineMath(x^2))"],
  ["- so $$ x $$1", "list(listItem(paragraph(so inlineMath(x)1)))"],
  ["$$x$$", "math(x)"],
  ["3~5 or 6~8", "paragraph(3~5 or 6~8)"],
])("%j reads as %s", (text, shown) => {
  expect(sketch(parse(text))).toBe(shown);
});
