/*
 * Checks that the reason told for a folder and the decision saved for it agree on what counts:
 * this run first, then a saved decision, a pull request, and last the default. Each row changes an
 * undecided folder, which is then given to both functions.
 */
import { expect, test } from "vitest";
import type { FolderTrust } from "../../../shared/settings";
import { type Translate, translate } from "../../../shared/strings";
import { savedHere, stateText } from "./trust-state";

const t: Translate = (key, values) => translate("en", key, values);
const own = { path: "/code/shop", trusted: false, own: true };

test.each<[Partial<FolderTrust>, string, boolean | null]>([
  [{ saved: own }, "Saved for this folder.", false],
  [{ saved: own, thisRun: true }, "for this app run only", null],
  [{ saved: { path: "/code", trusted: true, own: false } }, "Inherited from /code.", null],
  [{}, "Folders without one are trusted", null],
  [{ resources: [] }, "no project resources that need trust", null],
  [{ resources: [], pullRequest: true }, "somebody else's code", null],
  [{ saved: own, pullRequest: true }, "Saved for this folder.", false],
])("a folder with %j is told as %j", (fields, reason, decision) => {
  const undecided = { folder: own.path, trusted: false, thisRun: false, saved: null, pullRequest: false };
  // `fields` comes last, so a row can empty the resources as well.
  const folder = { ...undecided, resources: [".tolvan/skills"], ...fields };
  expect(stateText(folder, "always", t)).toContain(reason);
  expect(savedHere(folder)).toBe(decision);
});
