/*
 * Exercises the workspace functions against a real DesktopStore whose state file lies in a
 * temporary folder. Each test that needs a store gets its own from started(), with the default
 * workspace already in it, then changes it and checks the state, the returned record or the error.
 * One test opens the file a second time to see what was really written. The folders are mostly
 * made-up absolute paths that need not exist, since the code compares them as resolved text.
 */
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { DesktopStore } from "../frame/store";
import {
  addWorktree,
  allowSite,
  DEFAULT_REFUSED,
  ensureDefaultWorkspace,
  isWorkspaceLocation,
  removeSite,
  removeWorkspace,
  requireWorkspace,
  saveRemoteWorkspace,
  saveWorkspace,
  setDefaultFolder,
  setWorkspaceFlags,
  toWorkspace,
  updateWorkspace,
  workspaceSites,
} from "./workspaces";

const look = { name: "App", icon: "A", color: "#112233" };
/**
 * Resolved beforehand, because the stored folders are resolved too and would otherwise differ
 * where a path gains a drive letter.
 */
const [app, first, second] = [resolve("/app"), resolve("/first"), resolve("/second")];

function started() {
  const file = join(tempFolder(), "state.json");
  const store = DesktopStore.open(file);
  return { file, store, defaultId: ensureDefaultWorkspace(store, () => first).id };
}

test("adding a folder again brings its project back, first and with all that it had", () => {
  const { file, store, defaultId } = started();
  const { id } = saveWorkspace(store, app, look);
  const other = saveWorkspace(store, second, look);
  setWorkspaceFlags(store, id, { pinned: true });
  setWorkspaceFlags(store, id, { archived: true });
  // The project's own folder is already a location and the second "/tree" a repeat, so one
  // worktree is stored from three calls.
  for (const folder of [app, "/tree", "/tree"]) addWorktree(store, id, folder);
  expect(requireWorkspace(store, id).archivedAt).toBeTypeOf("number");

  // The extra `default` stands for a field that a request might smuggle in. withLook copies name,
  // icon and color alone, so the project does not become a default workspace.
  const withMore = { ...look, name: "New", default: true };
  // The path resolves to the project's folder, so the archived record is found, renamed,
  // unarchived and moved ahead of `other`.
  saveWorkspace(store, `${app}/src/..`, withMore);
  expect(DesktopStore.open(file).state.workspaces).toEqual([
    { id, folder: app, ...look, name: "New", pinned: true, worktrees: ["/tree"] },
    other,
    { id: defaultId, folder: first, default: true },
  ]);
});

test("a remote project is known by its server and path", () => {
  const { store } = started();
  const save = (serverId: string, mirror: string) =>
    saveRemoteWorkspace(store, { kind: "ssh", serverId }, "/srv", mirror, look);
  const saved = save("one", "/mirror");

  expect(save("two", "/other").id).not.toBe(saved.id);
  // The known record overrides the new id and mirror, so "/moved" is ignored and the folder stays
  // "/mirror".
  expect(save("one", "/moved")).toEqual(saved);
  expect(toWorkspace(saved, "")).toMatchObject({ missing: false, remote: { machineId: "one", path: "/srv" } });
});

test("the default workspace keeps its earlier folders, and shares none with a project", () => {
  const { store, defaultId } = started();
  saveWorkspace(store, app, look);
  setDefaultFolder(store, second);

  // `first` became a worktree of the default workspace when the folder changed, and the trailing
  // slash is resolved away.
  expect(isWorkspaceLocation(store, `${first}/`)).toBe(true);
  expect(() => saveWorkspace(store, first, look)).toThrow(
    `${first} is a default folder; its sessions are listed under Default.`,
  );
  expect(() => setDefaultFolder(store, app)).toThrow(`${app} is a project's folder.`);
  setDefaultFolder(store, first);
  // Going back to `first` takes it out of the worktrees and puts `second` in. The callback's
  // folder goes unused because a default workspace exists.
  expect(ensureDefaultWorkspace(store, () => app)).toMatchObject({ id: defaultId, folder: first, worktrees: [second] });
});

test("the default workspace refuses every change, and an unknown one is removed without a word", () => {
  const { store, defaultId } = started();
  const before = store.state;

  expect(() => updateWorkspace(store, defaultId, look)).toThrow(DEFAULT_REFUSED);
  expect(() => setWorkspaceFlags(store, defaultId, { pinned: true })).toThrow(DEFAULT_REFUSED);
  expect(() => removeWorkspace(store, defaultId)).toThrow(DEFAULT_REFUSED);
  expect(() => updateWorkspace(store, "none", look)).toThrow("No workspace none.");
  removeWorkspace(store, "none");
  // Compared by identity: neither a refusal nor the removal of an unknown id may update the store.
  expect(store.state).toBe(before);
});

test("a workspace without a look takes one from its folder and id", () => {
  expect(toWorkspace({ id: "ab", folder: "/gone/shop" }, "")).toMatchObject({
    name: "shop",
    icon: "S",
    color: "#15803D",
    missing: true,
  });
  // The default workspace is not reported missing even when its folder is absent, and its icon
  // comes from the name passed in.
  expect(toWorkspace({ id: "a", folder: "/gone", default: true }, "默认")).toMatchObject({
    icon: "默",
    color: "#0E7490",
    missing: false,
  });
});

test("sites are allowed once and taken back", () => {
  const { store, defaultId } = started();
  for (const site of ["a.com", "b.com", "b.com"]) allowSite(store, defaultId, site);
  removeSite(store, defaultId, "a.com");

  expect(workspaceSites(store, "Default")).toEqual([{ workspaceId: defaultId, name: "Default", sites: ["b.com"] }]);
  expect(() => removeSite(store, defaultId, "a.com")).toThrow("a.com is not allowed in this workspace.");
});
