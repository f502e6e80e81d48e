/*
 * Pits a pattern of twenty nested wildcards against a path sixty folders deep, so that `ignoredIn`
 * must skip the inner rules as too slow and decide by the root's.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { ignoredIn, readRules } from "./repository";

test("an ignore file that takes for ever to match is passed over, and the others still hold", async () => {
  const root = tempFolder({ ".gitignore": "a*\n", "inner/.gitignore": `${"**/a/".repeat(20)}b\n` });
  const rules = [...(await readRules(root)), ...(await readRules(join(root, "inner")))];
  const slow = "a/".repeat(60);
  expect([...ignoredIn(rules, join(root, "inner"), ["c", slow])]).toEqual([slow]);
});
