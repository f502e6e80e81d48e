/*
 * Checks withoutMarkup on pairs of Markdown and expected text: emphasis and links lose their
 * marks, while code keeps the characters that it holds.
 */
import { expect, test } from "vitest";
import { withoutMarkup } from "./shown-text";

test.each([
  ["## A **bold** and _slanted_ [`link`](https://a.org)", "A bold and slanted link"],
  ["- snake_case, 2 * 3 and a \\* star", "snake_case, 2 * 3 and a * star"],
  ["`**kept**`\n```py\n# __init__\n```\n~~gone~~", "**kept**\npy\n# __init__\n\ngone"],
  ["```\nstill [open](x)", "\nstill [open](x)"],
])("%j is searched as it is shown", (markdown, shown) => {
  expect(withoutMarkup(markdown)).toBe(shown);
});
