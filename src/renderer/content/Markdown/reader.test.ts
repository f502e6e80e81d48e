/*
 * Checks that a Markdown text gives the same tree whether it is read as it grows, in pieces or
 * whole, and pins down how single texts are read. The streaming cases feed growing prefixes to one
 * reader, by `streamed` or by hand, and look at what comes back, often beside the `sketch` of a
 * plain `parse`. The others hand a text to `parse`, `parseInPieces` or `definitionsIn` and compare
 * with a result that is written out. A reader keeps state from call to call, so each run makes its
 * own, and its reads must go in order.
 */
import { readFileSync } from "node:fs";
import type { Nodes } from "mdast";
import { expect, test } from "vitest";
import { definitionsIn } from "./definitions";
import { descendants, nodeText, parse, startOf } from "./parse";
import { parseInPieces } from "./pieces";
import { type Blocks, createReader } from "./reader";

/**
 * The tests lean on two things in this text: a line that begins with `[^1]`, and the words "That
 * is all". Without the first, `replace` changes nothing; without the second, `indexOf` gives -1
 * and `slice` drops just the last character.
 */
const REPLY = readFileSync(new URL("./fixtures/reply.md", import.meta.url), "utf8");

/** The tree in short: `paragraph(a strong(b))`. */
function sketch(nodes: readonly Nodes[]): string {
  const inside = (node: Nodes) => ("children" in node ? sketch(node.children) : nodeText(node));
  // Text stands bare, so two text nodes side by side read as one. A paragraph that the reader cut
  // and joined has such neighbours, and still compares equal to one that was parsed whole.
  return nodes.map((node) => (node.type === "text" ? node.value : `${node.type}(${inside(node)})`)).join("");
}

/**
 * Reads ever longer prefixes with one reader, then the whole as finished. With 10 characters and a
 * step of 3 the prefixes end at 3, 6 and 9, and the tenth comes only with the last read. `each`
 * sees the prefixes, not that last result.
 */
function streamed(text: string, step: number, each: (blocks: Blocks, part: string) => void = () => {}): Blocks {
  const read = createReader();
  for (let end = step; end <= text.length; end += step) each(read(text.slice(0, end), true), text.slice(0, end));
  return read(text, false);
}

// A definition in the tree makes the reader parse the finished text afresh. So it takes the cases
// without one, such as the reply that loses its `[^1]` line, to test the tree that was joined from
// cuts.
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
  ["lists in lists", "- - a\n    b\n  - c\n    1. d\n\n       e\n    2. f\n  - [x] g\n\n  h\n- i\n\n\tj\n"],
  [
    "blocks in items",
    "1. ```js\n   a\n\n\n    b\n   c\n   d\n   ```\n   | a |\n   | - |\n   | b |\n   | c |\n   | d |\n",
  ],
  ["blocks in quotes", "> a\n>\n> - b\n>   > c\n>   >\n>   > d\n> - ```\n>   e\n>   f\n>   g\n\nh\n"],
  ["raw HTML", "<div>\na\n b\nc\nd\n\ne\n\n<pre>\r\nf\r\ng\r\n\r\nh\r\ni\r\nj\r\n</pre> k\r\nl\n\n<!--\nm\nn\no\np\n"],
  ["indented code", "    a\n     b\n\tc\n    d\n\n\n    ```\n    e\n    f\n    g\nh\n"],
  ["long lines of code", `> ~~~\n>  > ${"x😀\t~~~ ".repeat(70)}\n> a\n> ${"~".repeat(410)}\n> b\n`],
  [
    "formulas in brackets",
    "a\n\\[\nx\n- 1\n=\n\\]\nb \\( c*d \\) *e*\n> \\[\n> f\n> \\]\n- g\n  \\[ h_1 \\]\n  i\n\nj \\[k\n\nl\n",
  ],
  [
    "formulas that begin behind their dollars",
    "$$a\nb$$\n\n$$a\nb\n$$\n\n- $$c\n  d$$\n\n  e\n> $$f\n> g$$\n\n$$ h\n\n```\n$$ i\n```\n",
  ],
  ["a label with a bracket", "[a\\]b]: /url\n\none\n\ntwo\n\n[a\\]b]\n"],
  ["a label of two lines", "[a\n b]: /url\n\none\n\ntwo\n\n[a b]\n"],
])("streamed in any pieces, %s reads as it does whole", (_, source) => {
  // A step of 1 also ends prefixes between `\r` and `\n` and in the middle of an emoji. A text
  // shorter than 120 has no streaming read at the last step, only the final one.
  for (const step of [1, 3, 17, 120]) {
    // A text of its own, so that it is not answered from what was read before.
    const text = `Pieces of ${step}.\n\n${source}`;
    const blocks = streamed(text, step);
    expect(sketch(blocks)).toBe(sketch(parse(text)));
    // The reader puts a lead before the rest that it parses. Were its length not taken off again,
    // the sketches could still agree while the later blocks start at wrong offsets.
    expect(blocks.map(startOf)).toEqual(parse(text).map(startOf));
  }
});

test("no block changes its kind or shows its marks while a reply streams", () => {
  const kinds = parse(REPLY).map((block) => block.type);
  // With a step of 1 the callback sees every prefix, so a block that has the wrong kind for a
  // single character fails here. `part` is the message that names the prefix.
  streamed(REPLY.slice(0, REPLY.indexOf("That is all")), 1, (blocks, part) => {
    expect(
      blocks.map((block) => block.type),
      part,
    ).toEqual(kinds.slice(0, blocks.length));
    // Code and formulas may hold these marks as their own text, so only the other blocks are
    // searched for them.
    const prose = blocks.filter((block) => block.type !== "code" && block.type !== "math");
    expect(prose.map(nodeText).join(), part).not.toMatch(/[*`|]|~~|\]\(/);
  });
});

test.each([
  ["blocks", "one\n\ntwo\n\nthree"],
  ["items", "- one\n- two\n- three"],
  ["rows", "| a |\n| - |\n| b |\n| c"],
  ["items in an item", "1. one\n   - two\n   - three\n   - four"],
  ["lines of code in an item", "- one\n  ```\n  two\n  three\n  four"],
  ["paragraphs of a quote", "> one\n>\n> two\n>\n> three"],
  ["lines of a long paragraph", `${"> one **two** &amp; three\n".repeat(60)}> four`],
])("finished %s are not parsed again", (_, text) => {
  // Joining copies the parents that lead down to a cut, so a list or quote may be a new object
  // each time. A text node inside the finished part is what has to stay the same one.
  const firstOf = (blocks: Blocks) => [...descendants(blocks)].find(({ type }) => type === "text");
  const read = createReader();
  read(text, true);
  // Taken from the second read, not the first: what is set aside of a cut paragraph comes from a
  // parse of its own, so its nodes are in the result only from the next read on.
  const before = firstOf(read(`${text} and`, true));
  const blocks = read(`${text} and more`, true);
  // Without a text node both sides of the next check would be undefined, and it would pass for
  // nothing.
  expect(before).toBeDefined();
  expect(firstOf(blocks)).toBe(before);
  expect(sketch(blocks)).toBe(sketch(parse(`${text} and more`)));
});

// Each text is longer than the 4000 from which an uncut block waits for growth. The code in the
// item has 6813 characters: uncut, it would be parsed again only after 6813 * 0.02, some 136 more,
// and the single `y` would not show.
test.each([
  ["code", `- a\n  \`\`\`\n${"  a line of code\n".repeat(400)}  x`],
  ["indented code", `${"    a line of code\n".repeat(400)}    x`],
  ["HTML", `<div>\n${"<b>a line</b>\n".repeat(400)}x`],
  ["code in one line", `~~~\n${"code,".repeat(1200)}x`],
])("long %s is cut again and again, so its newest letter shows at once", (_, text) => {
  const read = createReader();
  for (let end = 500; end < text.length; end += 500) read(text.slice(0, end), true);
  read(text, true);
  expect(sketch(read(`${text}y`, true))).toMatch(/xy\)+$/);
});

test("marks that lie far apart in a long paragraph are paired in the end", () => {
  const text = `*far ${"word and word\n".repeat(80)}away*`;
  // The stars lie 1129 characters apart, so cuts may fall between them. The final result must pair
  // them all the same; `slice` takes both off the expected words.
  expect(sketch(streamed(text, 100))).toBe(`paragraph(emphasis(${text.slice(1, -1)}))`);
});

test("a text that is replaced is read from its start", () => {
  const read = createReader();
  read("one\n\ntwo\n\nthree", true);
  // The new text does not begin with what was set aside, so the reader has to drop that. Otherwise
  // the old blocks would still stand before `other`.
  expect(sketch(read("other", true))).toBe("paragraph(other)");
});

// Each text is the first and only read of a new reader. Open marks are closed, as in `**bold`, and
// a link or formula whose end has not come shows no source: `$x^2 + \fr` vanishes, while the price
// `$5` stays.
test.each([
  ["a **bold `co", "paragraph(a strong(bold inlineCode(co)))"],
  ["see [the guide]", "paragraph(see the guide)"],
  ["see [the guide](https://exa", "paragraph(see the guide)"],
  ["参见[文档](https://a.org/wiki_(甲", "paragraph(参见文档)"],
  ["see [`src/a.ts`](src", "paragraph(see inlineCode(src/a.ts))"],
  ["[![Build](https://a.org/b.svg)](https://a", "paragraph(image())"],
  ["a note[^1", "paragraph(a note)"],
  ["**bold\nover lines", "paragraph(strong(bold\nover lines))"],
  ["***both** and *", "paragraph(emphasis(strong(both) and))"],
  ["`list[0, [1", "paragraph(inlineCode(list[0, [1))"],
  ["for $5, $x^2 + \\fr", "paragraph(for $5,)"],
  ["so $x_{total}", "paragraph(so)"],
  ["set $HOME to C:\\Users\\me or $TMP[^1] and", "paragraph(set $HOME to C:\\Users\\me or $TMP[^1] and)"],
  ["either $HOME or `$PATH` and", "paragraph(either $HOME or inlineCode($PATH) and)"],
  ["so \\(a*b\\) and \\[ x", "paragraph(so inlineMath(a*b) and)"],
  ["in app\\(shop)\\[id]\\page", "paragraph(in app(shop)[id]\\page)"],
  ["\\[\nx\n\\]\n**so", "math(x)paragraph(strong(so))"],
  [`see [${"[1](u), ".repeat(40)}] a`, `paragraph(see [${"link(1), ".repeat(40)}] a)`],
  ["2 * 3 and src/**/*.ts and a[0", "paragraph(2 * 3 and src/**/*.ts and a[0)"],
  ["42", "paragraph(42)"],
  ["```\n**a\n``", "code(**a)"],
])("half written, %j shows as %s", (text, shown) => {
  expect(sketch(createReader()(text, true))).toBe(shown);
});

// These are complete texts, given to `parse` without a reader. A single dollar with a digit behind
// it closes no formula, so `$x$2` stays text, but `$$ x $$1` is a formula with a 1 after it.
test.each([
  ["between $3 and $4 each", "paragraph(between $3 and $4 each)"],
  ["$x$2 and $x^2$", "paragraph($x$2 and inlineMath(x^2))"],
  ["- so $$ x $$1", "list(listItem(paragraph(so inlineMath(x)1)))"],
  ["$$x$$", "math(x)"],
  ["$$\\begin{aligned}\na &= b\n\\end{aligned}$$\n\nso", "math(\\begin{aligned}\na &= b\n\\end{aligned})paragraph(so)"],
  ["$$\\frac{a}\n{b}\n$$\n\nso", "math(\\frac{a}\n{b}\n)paragraph(so)"],
  ["$$ is the shell's own id\n\nso", "paragraph($$ is the shell's own id)paragraph(so)"],
  [
    "we get\n\\[\n\\frac{a}{b}\\\\[2pt]\n- 1\n\\]\nwith **\\( b*c*d \\)**",
    "paragraph(we get)math(\\frac{a}{b}\\\\[2pt]\n- 1)paragraph(with strong(inlineMath(b*c*d)))",
  ],
  [
    "1. 设\\(x\\)为\n   \\[ x_{total} = 1 \\]\n2. so \\[ x \\] is",
    "list(listItem(paragraph(设inlineMath(x)为)math( x_{total} = 1 ))listItem(paragraph(so inlineMath(x) is)))",
  ],
  [
    "|a|b|\n|-|-|\n|`x | y`|**z**|",
    "table(tableRow(tableCell(a)tableCell(b))tableRow(tableCell(inlineCode(x | y))tableCell(strong(z))))",
  ],
  ["|a|\n|-|\n|\\(x\\)|", "table(tableRow(tableCell(a))tableRow(tableCell(inlineMath(x))))"],
  [
    "`\\(a\\)`, C:\\(b)\\c, \\[1\\], \\[ \\], \\[a\\](u), \\(see below\\), file\\(s\\) and \\(d\n\ne\\)",
    "paragraph(inlineCode(\\(a\\)), C:(b)\\c, [1], [ ], [a](u), (see below), file(s) and (d)paragraph(e))",
  ],
  ["$5 for **basic** and $10, or $x$", "paragraph($5 for strong(basic) and $10, or inlineMath(x))"],
  ["Use $HOME and `$PATH` here", "paragraph(Use $HOME and inlineCode($PATH) here)"],
  ["**注意：**这里**“引号”**之后", "paragraph(strong(注意：)这里strong(“引号”)之后)"],
  ["参见https://a.org/文，然后**继续**。", "paragraph(参见link(https://a.org/文)，然后strong(继续)。)"],
  [
    "**https://a.org/a**，或`https://a.org，`",
    "paragraph(strong(link(https://a.org/a))，或inlineCode(https://a.org，))",
  ],
  ["见：www.a.org/a。然后", "paragraph(见：link(www.a.org/a)。然后)"],
  ["one<br>two <kbd>a</kbd>", "paragraph(onebreak()two html(<kbd>)ahtml(</kbd>))"],
  ["~~删除。~~之后", "paragraph(delete(删除。)之后)"],
  ["**https://a.org**是", "paragraph(strong(link(https://a.org))是)"],
  ["打开http://localhost:3000查看", "paragraph(打开link(http://localhost:3000)查看)"],
  [
    "https://a.org/C语言——或 https://a.org/a,然后",
    "paragraph(link(https://a.org/C语言)——或 link(https://a.org/a),然后)",
  ],
  [
    "[文档](https://a.org)的**“甲”**和`https://a.org`的**乙**",
    "paragraph(link(文档)的strong(“甲”)和inlineCode(https://a.org)的strong(乙))",
  ],
  ["> a ```b`` c", "blockquote(paragraph(a ```b`` c))"],
  ["3~5 or 6~8", "paragraph(3~5 or 6~8)"],
])("%j reads as %s", (text, shown) => {
  expect(sketch(parse(text))).toBe(shown);
});

test("an address keeps full-width punctuation that was written into it, and moves no later block", () => {
  const text = "[a](https://a.org/甲（乙）)\n\nnext";
  const blocks = parse(text);
  expect([...descendants(blocks)][1]).toMatchObject({ url: "https://a.org/甲（乙）" });
  // `withStops` puts a character in behind 甲, so `next` lies at 26 in the stopped text but at 25
  // in the source. The offsets must be those of the source.
  expect(blocks.map(startOf)).toEqual([0, text.indexOf("next")]);
});

test("footnotes are in the order of their marks, and only those that have one", () => {
  const text = "a[^y] b[^x] c[^y]\n\n[^x]: X[^z]\n[^unused]: U[^w]\n[^w]: W\n[^z]: Z\n[^y]: Y";
  // The second mark of `y` adds no second note. `z` is marked only inside X and so comes last, and
  // `w` only inside the unused note, so neither of those two appears.
  expect(definitionsIn(parse(text)).footnotes.map(nodeText)).toEqual(["Y", "X", "Z"]);
});

test.each([
  ["emphasis", `${"*a **a ".repeat(3000)}a${" a** a*".repeat(3000)}`],
  ["one row of stars", `${"*".repeat(20_000)}a${"*".repeat(20_000)}`],
  ["lines", "*a **a\n".repeat(400)],
  ["images", `${"![".repeat(8000)}a${"](b)".repeat(8000)}`],
  ["backticks", Array.from({ length: 280 }, (_, length) => `e${"`".repeat(length)}`).join("")],
  ["words after a bracket", `[${"a;".repeat(20_000)}**a**`],
  ["columns", `${"|a".repeat(1500)}\n${"|-".repeat(1500)}\n${"a\n".repeat(100)}`],
])("a block with far too much of %s is plain text, and the next is not", (_, text) => {
  // The marks must come out as they were written, but for the line end that `trim` takes off. The
  // bold block behind shows that the limit holds for one block and not for the rest of the text.
  expect(sketch(parseInPieces(`${text}\n\n**b**`))).toBe(`paragraph(${text.trim()})paragraph(strong(b))`);
});

// Blanks count towards the 64 after which `withStops` puts its character: `>` gets there after 64
// marks, `- ` after 32. The marks beyond are text, and `end` must not be lost.
test.each([">", "- ", "> 1. "])("%j opens only so many blocks in one line", (mark) => {
  const blocks = parseInPieces(`${mark.repeat(10_000)}end`);
  expect(blocks[0]?.type).toMatch(/blockquote|list/);
  expect(blocks.map(nodeText).join()).toMatch(/end$/);
});

test("a huge text reads in pieces as it does whole", () => {
  // Each `lists` counts 8 * 130 = 1040 line ends and marks, and the code has over 2000 line ends.
  // So the fence outgrows a piece of 1500 and is read again at twice the size. The labels are used
  // in the first line but defined in the last, which takes the second pass with its lead.
  const lists = "- a\n  - b\n\n> c\n\n".repeat(130);
  const text = `[far] and[^note]\n\n${lists}\`\`\`\n${"code\n\n".repeat(1000)}\`\`\`\n${lists}[far]: /url\n[^note]: N`;
  const [blocks, whole] = [parseInPieces(text), parse(text)];
  expect(sketch(blocks)).toBe(sketch(whole));
  expect(blocks.map(startOf)).toEqual(whole.map(startOf));
});

// A table that is cut off behind another block begins the next piece. There its head and rule take
// 2 of 1500 line ends, so 1498 rows just fit. Of 4000 rows, 1498, 1500 and 1002 make three tables.
test.each([
  [1498, 1],
  [4000, 3],
])("a table of %i rows comes out as %i, each with its head, and no row is lost", (count, parts) => {
  const rows = Array.from({ length: count }, (_, at) => `${at}`);
  const blocks = parseInPieces(`first\n\n|head|\n|-|\n${rows.map((row) => `|${row}|\n`).join("")}\nlast`);
  const tables = blocks.flatMap((block) => (block.type === "table" ? [block.children.map(nodeText)] : []));
  // The two blocks besides the tables are the paragraphs `first` and `last`.
  expect([blocks.length, tables.map(([head]) => head)]).toEqual([parts + 2, Array(parts).fill("head")]);
  expect(tables.flatMap(([, ...others]) => others)).toEqual(rows);
});
