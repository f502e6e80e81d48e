/*
 * Checks how trust decisions are stored for folders, inherited by what lies below them and offered
 * to the user, and which project files call for one. A lookup gives true, false, or null where no
 * decision holds. Each store keeps its data in a temporary folder of its own, apart from the
 * projects it judges.
 */
import { chmodSync, symlinkSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import {
  findTrustRequiringProjectResources,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  ProjectTrustStore,
} from "./trust";

test("the closest decision holds, by whole folder names and where links lead", () => {
  // "work-2" begins with "work", so comparing bare prefixes would wrongly pass the trust on to it.
  const root = tempFolder({ "work/app/src/a": "", "work-2/a": "" });
  const [work, app] = [join(root, "work"), join(root, "work/app")];
  symlinkSync(join(root, "work-2"), join(work, "link"));
  const store = new ProjectTrustStore(tempFolder());
  store.set(work, true);
  store.set(`${app}/`, false);
  expect(store.getEntry(join(app, "src"))).toEqual({ path: app, decision: false });
  expect([store.get(join(root, "work-2")), store.get(join(work, "link"))]).toEqual([null, null]);
  // Null removes the folder's own decision, so that of "work" holds again.
  store.set(app, null);
  expect(store.get(app)).toBe(true);
});

test("a project's trust does not reach the pull requests inside it; its refusal does", () => {
  const app = tempFolder({ ".tolvan/worktrees/pr-12/src/a": "", ".tolvan/worktrees/own/a": "" });
  const checkout = join(app, ".tolvan/worktrees/pr-12");
  const store = new ProjectTrustStore(tempFolder());
  // Asks for a folder below the pull request's checkout, and for a worktree that inherits the
  // project's trust.
  const decisions = () => [join(checkout, "src"), join(app, ".tolvan/worktrees/own")].map((path) => store.get(path));
  store.set(app, true);
  expect(decisions()).toEqual([null, true]);
  store.set(checkout, true);
  expect(decisions()).toEqual([true, true]);
  store.setMany([
    { path: checkout, trusted: null },
    { path: app, trusted: false },
  ]);
  expect(decisions()).toEqual([false, false]);
});

test("a broken file trusts nothing and is not overwritten", () => {
  // This is valid JSON but an array: reading finds no decision, while writing throws.
  const store = new ProjectTrustStore(tempFolder({ "trust.json": '["/"]' }));
  expect(store.get("/a")).toBeNull();
  expect(() => store.set("/a", true)).toThrow("is not a JSON object");
});

test("trusting the parent lifts the folder's own refusal; the home folder is never offered", () => {
  const app = join(tempFolder(), "app");
  const store = new ProjectTrustStore(tempFolder());
  store.set(app, false);
  const options = getProjectTrustOptions(app, { includeSessionOnly: true });
  // Each line gives the answer and how many stored decisions it changes; those with 0 store
  // nothing.
  expect(options.map(({ trusted, updates }) => `${trusted} ${updates.length}`)).toEqual([
    "true 1",
    "true 2",
    "true 0",
    "false 1",
    "false 0",
  ]);
  // The second option carries two updates, and applying both turns the earlier refusal into trust.
  store.setMany(options[1]?.updates ?? []);
  expect(store.get(app)).toBe(true);
  // A parent that everybody may write to is not offered, nor are the home folder and the root.
  chmodSync(dirname(app), 0o777);
  expect([app, join(homedir(), "app"), "/app"].map(getProjectTrustParentPath)).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

test("only what can run or steer needs trust", () => {
  const harmless = {
    "AGENTS.md": "",
    ".tolvan/plans/a.md": "",
    ".tolvan/worktrees/a/b": "",
    ".tolvan/launch.json": "{}",
  };
  expect(findTrustRequiringProjectResources(tempFolder(harmless))).toEqual([]);
  // One settings file leads to three entries: its path, its packages and its approval mode.
  const folder = tempFolder({
    ".tolvan/settings.json": '{"packages":["npm:a"],"approvalMode":"yolo"}',
    ".tolvan/agents/a.md": "",
    ".lsp.json": "",
  });
  expect(findTrustRequiringProjectResources(folder)).toEqual([
    ".tolvan/settings.json",
    ".tolvan/agents",
    ".lsp.json",
    { key: "trust.projectPackages" },
    { key: "trust.fullAccess" },
  ]);
});
