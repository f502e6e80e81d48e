/*
 * Checks that Markdown is reduced to the text a reader sees, with markers, link targets and
 * entities resolved, so that find counts what the page shows.
 */
import { expect, test } from "vitest";
import { shownMarkdown } from "./shown-markdown";

test.each([
  ["## A **bold** and _slanted_ [`link`](https://a.org)", "A bold and slanted link"],
  ["- snake_case, x*y, 2 * 3 and a \\* star, _private", "snake_case, x*y, 2 * 3 and a * star, _private"],
  ["`**kept**`\n```py\n# __init__\n```\n~~gone~~", "**kept**\npy\n# __init__\ngone"],
  ["```\nstill [open](x)", "\nstill [open](x)"],
  ["a line\nthat goes on  \nand another", "a line that goes on\nand another"],
  ["a &lt; b in a caf&eacute;", "a < b in a café"],
  ["**Un**done [test](a)s in [the guide][g].\n\n[g]: https://a.org", "Undone tests in the guide.\n"],
])("%j is searched as it is shown", (markdown, shown) => {
  // The expected text doubles as the query.
  expect(shownMarkdown({}, markdown, shown)).toBe(shown);
});

test("a text without a word of the query is not parsed", () => {
  // "one" does occur; the missing "three" alone is enough for an empty result.
  expect(shownMarkdown({}, "one **two**", "one three")).toBe("");
});
