/*
 * Runs `settingsProject` on one fixed snapshot from different origins and compares name and folder
 * as one string, or null where no project is to be shown.
 */
import { expect, test } from "vitest";
import { sessionSummary, workspaceView } from "../testing/workspace-views";
import { type SettingsOrigin, settingsProject } from "./settings-project";

/**
 * The order matters: the default, archived and remote workspaces stand before "first", so the
 * fallback has to pass over each of them to reach it.
 */
const snapshot = {
  workspaces: [
    workspaceView("default", { isDefault: true }),
    workspaceView("shelved", { archivedAt: 1 }),
    workspaceView("far", { remote: { machineId: "m", path: "/srv" } }),
    workspaceView("first"),
    workspaceView("lost", { missing: true }),
  ],
  sessions: [
    sessionSummary("s", "first", { cwd: "/worktree" }),
    sessionSummary("remote", "far"),
    sessionSummary("orphan", "gone", { cwd: "/old/notes/" }),
  ],
};

// A session or workspace id that matches nothing falls back to "first", but a workspace that is
// found and unfit gives null.
test.each<[SettingsOrigin, string | null]>([
  [{ kind: "session", sessionId: "s" }, "first in /worktree"],
  [{ kind: "session", sessionId: "orphan" }, "notes in /old/notes/"],
  [{ kind: "session", sessionId: "remote" }, null],
  [{ kind: "session", sessionId: "unknown" }, "first in /code/first"],
  [{ kind: "workspace", workspaceId: null }, "first in /code/first"],
  [{ kind: "workspace", workspaceId: "lost" }, null],
  [{ kind: "workspace", workspaceId: "default" }, null],
])("from %j the settings show %s", (origin, shown) => {
  const project = settingsProject(origin, snapshot);
  expect(project && `${project.name} in ${project.folder}`).toBe(shown);
});
