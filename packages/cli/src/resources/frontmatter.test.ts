/*
 * Checks how a Markdown text is split into its fields and its body. Loosely written descriptions
 * must survive as text, while broken or oversized front matter must throw.
 */
import { expect, test } from "vitest";
import { parseFrontmatter } from "./frontmatter";

// As they stand, these values are no valid YAML, so each is read through the second try that
// quotes the line. The flag and the list parse by themselves and stay a boolean and an array.
test.each([
  "Use when: a form is to be filled",
  'Examples: <example>user: "hi"</example>',
  "@scope/name first",
  '"Quoted" at first',
  "*star*",
])("a description may read %j, and the other fields keep their kinds", (description) => {
  const text = `---\ndescription: ${description}\ndisable-model-invocation: true\ntools: [read, ls]\n---\nBody`;
  const frontmatter = { description, "disable-model-invocation": true, tools: ["read", "ls"] };
  expect(parseFrontmatter(text)).toEqual({ frontmatter, body: "Body" });
});

test("what cannot be read as fields is a fault", () => {
  expect(() => parseFrontmatter("---\n\tdescription: a\n---\n")).toThrow("Tabs are not allowed");
});

// 5,000 brackets exceed the limit of 300 parts before parsing. 200 question marks stay below it,
// so there the parser itself must refuse.
test.each([
  ["lists that hold each other", "[".repeat(5_000), "too many parts"],
  ["keys that hold each other", "? ".repeat(200), "keys must be strings"],
  ["millions of empty lines", `a:${"\n".repeat(4_000_000)}`, "takes too long"],
])("%s neither hold up nor end the process", (_what, fields, fault) => {
  expect(() => parseFrontmatter(`---\n${fields}\n---\n`)).toThrow(fault);
});

test("front matter ends at the first line of three hyphens", () => {
  expect(parseFrontmatter("\uFEFF---\r\na: x --- y\r\n---\r\nbody\r\n---\r\n")).toEqual({
    frontmatter: { a: "x --- y" },
    body: "body\n---",
  });
  expect(parseFrontmatter("---\n---\nbody\n---\n")).toEqual({ frontmatter: {}, body: "body\n---" });
});
