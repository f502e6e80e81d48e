/*
 * Checks which session a file picked from the palette opens in: the preferred one if it stands in
 * the project's own folder, else another there, else null.
 */
import { expect, test } from "vitest";
import { paletteSession } from "./files";

const project = { id: "w", folder: "/app" };
const session = (id: string, modified: number, other = {}) => ({
  id,
  workspaceId: "w",
  cwd: "/app",
  archivedAt: null,
  modified,
  ...other,
});

test("a found file opens in a session of that very folder, never in a worktree's copy", () => {
  const inWorktree = session("worktree", 9, { cwd: "/app/.tolvan/worktrees/fix" });
  const sessions = [session("old", 1), session("new", 2), session("archived", 8, { archivedAt: 1 }), inWorktree];

  expect(paletteSession(sessions, project, "old")).toBe("old");
  // The worktree's session is the latest, at 9, yet is passed over.
  expect(paletteSession(sessions, project, "worktree")).toBe("new");
  expect(paletteSession([inWorktree], project, null)).toBeNull();
});
