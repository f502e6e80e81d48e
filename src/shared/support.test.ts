/*
 * Checks `parseChangelog` on a small log with CRLF line breaks.
 */
import { expect, test } from "vitest";
import { parseChangelog } from "./support";

test("a changelog gives its first releases, without what stands before them or is unreleased", () => {
  const lines = [
    "# Log",
    "## [UNRELEASED]",
    "soon",
    "## [1.2.0] - 2027-01-02",
    "",
    "- a",
    "## []",
    "## [1.1.0]",
    "- b",
  ];
  // "## []" names no version, so it stays body text; the limit of 2 drops 1.0.0.
  expect(parseChangelog([...lines, "## [1.0.0]"].join("\r\n"), 2)).toEqual([
    { version: "1.2.0", date: "2027-01-02", body: "- a\n## []" },
    { version: "1.1.0", date: null, body: "- b" },
  ]);
});
