/*
 * Checks `listSidebar` against one shared snapshot: which sessions are listed at all, in which
 * section they stand, and how projects and the default section are ordered under each sort. The
 * tests only read the snapshot, so they do not depend on each other.
 */
import { expect, test } from "vitest";
import { sessionSummary, workspaceView } from "../../testing/workspace-views";
import { type Group, listSidebar } from "./listing";

/**
 * Several entries are there to be left out: a session that is archived, one in an archived
 * workspace and one whose workspace does not exist. All three are pinned, so a missed check would
 * put them in the pinned section.
 */
const snapshot = {
  workspaces: [
    workspaceView("beta"),
    workspaceView("Gamma"),
    workspaceView("alpha"),
    workspaceView("zeta", { pinned: true }),
    workspaceView("shelved", { archivedAt: 1 }),
    workspaceView("default", { isDefault: true }),
  ],
  sessions: [
    sessionSummary("archived", "beta", { modified: 99, archivedAt: 1, pinned: true }),
    sessionSummary("in-shelved", "shelved", { pinned: true }),
    sessionSummary("orphan", "gone", { pinned: true }),
    sessionSummary("pinned-twice", "alpha", { modified: 50, pinned: true, pinnedInWorkspace: true }),
    sessionSummary("older", "Gamma", { modified: 10 }),
    sessionSummary("newer", "Gamma", { modified: 20 }),
    sessionSummary("on-top", "Gamma", { modified: 1, pinnedInWorkspace: true }),
    sessionSummary("b", "default", { modified: 4 }),
    sessionSummary("a", "default", { modified: 3 }),
    sessionSummary("untitled-old", "default", { title: null, modified: 1 }),
    sessionSummary("untitled-new", "default", { title: null, modified: 2 }),
  ],
};

const sessionsOf = (group: Group | null | undefined) => group?.sessions.map(({ id }) => id);

test("a session shows once, and only while it and its workspace are listed", () => {
  const { pinned, projects } = listSidebar(snapshot, { projectSort: "added", defaultSort: "name" });
  expect(pinned.map(({ session, workspace }) => [session.id, workspace.id])).toEqual([["pinned-twice", "alpha"]]);
  // In the order zeta, beta, Gamma, alpha. Beta is empty because its one session is archived,
  // alpha because its one session moved to the pinned section.
  expect(projects.map(sessionsOf)).toEqual([[], [], ["on-top", "newer", "older"], []]);
});

// By activity, alpha leads Gamma with 50 to 20, though its session stands in the pinned section.
// Beta counts as 0, since its archived session does not count, and zeta is first without any
// session because it is pinned.
test.each([
  ["added", ["zeta", "beta", "Gamma", "alpha"]],
  ["name", ["zeta", "alpha", "beta", "Gamma"]],
  ["activity", ["zeta", "alpha", "Gamma", "beta"]],
] as const)("projects by %s, the pinned one first", (projectSort, order) => {
  const { projects } = listSidebar(snapshot, { projectSort, defaultSort: "updated" });
  expect(projects.map(({ workspace }) => workspace.id)).toEqual(order);
});

// By name, the untitled sessions compare as empty strings and come first, and the tie between them
// goes to the newer one, 2 before 1.
test.each([
  ["updated", ["b", "a", "untitled-new", "untitled-old"]],
  ["name", ["untitled-new", "untitled-old", "a", "b"]],
] as const)("the default section by %s", (defaultSort, order) => {
  expect(sessionsOf(listSidebar(snapshot, { projectSort: "added", defaultSort }).defaultGroup)).toEqual(order);
});
