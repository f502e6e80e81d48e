/*
 * Compares signatureOf with the exact text it must give, and findTools with the names it must
 * find, best first.
 */
import { expect, test } from "vitest";
import { findTools, signatureOf } from ".";

test("a schema's references, choices and odd names become a signature, and one that refers to itself ends", () => {
  const parameters = {
    properties: {
      "dry-run": { type: ["boolean", "null"], description: "Ends */ here" },
      states: { type: "array", items: { $ref: "#/$defs/State" } },
      size: { anyOf: [{ type: "integer" }, { const: "all" }] },
    },
    required: ["states"],
    $defs: { State: { enum: ["open", "closed"] } },
  };
  expect(signatureOf({ name: "a-b", description: "Lists\nthem.", parameters })).toBe(
    '/* Lists them. */\ntools["a-b"]({ "dry-run"?: boolean | null /* Ends * / here */, states: Array<"open" | "closed">, size?: number | "all" })',
  );
  // Each reference takes two levels, so the depth limit alone would still allow 26 × 26 × 26 =
  // 17,576 innermost fields. The budget of parts is what keeps the text short.
  const endless = {
    type: "object",
    properties: Object.fromEntries([..."abcdefghijklmnopqrstuvwxyz"].map((key) => [key, { $ref: "#" }])),
  };
  expect(signatureOf({ name: "a", description: "", parameters: endless }).length).toBeLessThan(10_000);
});

// In the first row the scores are about 4.8, 2.1 and 1.6, all above the cut of 0.3 × 4.8. In the
// second, "the" matches all three tools, but its 0.69 stays below 0.3 × 3.47.
test.each([
  ["create issues", ["mcp__hub__create_issue", "mcp__hub__list_issues", "mcp__db__query"]],
  ["runs the SQL", ["mcp__db__query"]],
  ["mcp__hub__list_issues", ["mcp__hub__list_issues"]],
  ["weather", []],
])("%s finds %j", (query, names) => {
  const tools = [
    { name: "mcp__db__query", description: "Runs the SQL, which may create a table or raise an issue." },
    { name: "mcp__hub__list_issues", description: "Lists the tickets." },
    { name: "mcp__hub__create_issue", description: "Opens the ticket." },
  ];
  expect(findTools(tools, query).map(({ name }) => name)).toEqual(names);
});
