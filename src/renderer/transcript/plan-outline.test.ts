/*
 * Checks the titles and steps taken from whole plans, written to hit the edges of the two
 * patterns.
 */
import { expect, test } from "vitest";
import { outline } from "./plan-outline";

// Three spaces reach the words of `2) Merge`, so `Count` belongs to that step and is left out.
test.each([
  [
    "\n## One basket\r\n1. Clear\r\n2) Merge \n   - Count\n    - nested\n\t- tab\n-\n-not",
    "One basket",
    ["Clear", "Merge"],
  ],
  ["Tasks\n- [ ] Mend\n1. [x] Test\n- [x](a.md)", "Tasks", ["Mend", "Test", "[x](a.md)"]],
  [
    "A\n* One\n  - in it\n ```sh\n- x\n ~~~\n ```\n   2. in it, too\n 3. Two\n```a```\n- ~~~\n  x\n  ~~~\n- Three",
    "A",
    ["One", "Two", "~~~", "Three"],
  ],
  ["  # Indented", "# Indented", []],
  [" \n", "", []],
])("the outline of %j", (plan, title, steps) => {
  expect(outline(plan)).toEqual({ title, steps });
});
