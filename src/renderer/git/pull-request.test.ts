/*
 * Runs one table of cases through both `headText` and `checksOf`, so a card's wording and its
 * `green` flag are tested on the same pull request. Each row overrides parts of an open base and
 * lists bare check states, from which the test builds the full checks.
 */
import { expect, test } from "vitest";
import type { PullRequest, PullRequestCheck } from "../../shared/changes";
import { translate } from "../../shared/strings";
import { checksOf, headText } from "./pull-request";

/**
 * With no checks and no approvals, a row without overrides falls back to number and title.
 */
const OPEN: PullRequest = { number: 7, title: "Title", url: "", state: "open", draft: false, approvals: 0, checks: [] };

test.each<[Partial<PullRequest>, PullRequestCheck["state"][], string, boolean]>([
  [{}, [], "#7 Title", true],
  [{}, ["skipped"], "#7 Title", true],
  [{ approvals: 2 }, ["passed", "skipped"], "#7 · all checks passed · 2 approvals", true],
  [{ approvals: 1 }, [], "#7 · 1 approval", true],
  [{ approvals: 1 }, ["passed", "pending"], "#7 Title", false],
  [{ approvals: 1 }, ["passed", "failed"], "#7 Title", false],
  [{ state: "closed" }, ["passed"], "#7 Title", false],
])("%j with checks %j reads %s and can be merged: %s", (change, states, text, green) => {
  const checks = states.map((state) => ({ name: state, state, description: null, url: null }));
  const pullRequest = { ...OPEN, ...change, checks };
  expect(headText(pullRequest, (key, values) => translate("en", key, values))).toBe(text);
  expect(checksOf(pullRequest).green).toBe(green);
});
