/*
 * Opens real files in temporary folders through DesktopStore and compares three things: how the
 * opening was classed, the state in memory, and what is on disk afterwards. Most tests go through
 * the open helper and then make one update, because opening a store does not save the state;
 * update does. Together they show which files may be rewritten, which are moved aside and which
 * must stay untouched.
 */
import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { type DesktopState, DesktopStore } from ".";

const NAME = "desktop-state.json";
const settings = { language: "en" };
const workspace = { id: "w", folder: "/w" };
const toPink = (state: DesktopState): DesktopState => ({ ...state, settings: { ...state.settings, accent: "pink" } });

/**
 * A string is written as it is, which allows broken JSON; anything else is serialized first. The
 * fixed time makes the name of a file moved aside predictable.
 */
function open(content: unknown) {
  const folder = tempFolder({ [NAME]: typeof content === "string" ? content : JSON.stringify(content) });
  const file = join(folder, NAME);
  return { folder, file, store: DesktopStore.open(file, new Date("2026-03-04T05:06:07.890Z")) };
}

// The last column is what the saved file holds besides its version and settings.
test.each([
  ["version 1", { version: 1, settings }, { workspaces: [], sessions: {} }],
  [
    "version 2",
    { version: 2, settings, workspaces: [workspace], sessions: 7 },
    { workspaces: [workspace], sessions: {} },
  ],
  [
    "version 2, and what only later versions know in another form",
    {
      version: 2,
      settings,
      panel: 1,
      servers: "none",
      workspaces: [{ ...workspace, pinned: "yes", name: "W", later: 1 }],
    },
    { workspaces: [{ ...workspace, name: "W", later: 1 }], sessions: {} },
  ],
  [
    "unknown fields and an unknown kind of machine",
    {
      version: 3,
      settings,
      later: 1,
      sessions: {},
      workspaces: [workspace, { ...workspace, remote: { machine: { kind: "pod" } } }],
    },
    { later: 1, workspaces: [workspace], sessions: {} },
  ],
])("reads a file with %s and saves it whole at the present version", (_, stored, rest) => {
  const { store, file, folder } = open(stored);
  store.update(toPink);
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({
    version: 3,
    settings: { ...settings, accent: "pink" },
    ...rest,
  });
  // Neither a temporary file of the atomic write nor a file moved aside may be left in the folder.
  expect(readdirSync(folder)).toEqual([NAME]);
});

// The last text is valid JSON at the present version, but its settings lack the required language.
test.each(["", "null", "{", '{"version":3,"settings":{},"workspaces":[],"sessions":{}}'])(
  "moves the unreadable file %j aside",
  (text) => {
    const { store, file } = open(text);
    // The suffix is the ISO time without its non-digits, cut to 14: 2026-03-04T05:06:07.890Z gives
    // 20260304050607, without the milliseconds.
    expect(store.opening).toEqual({ kind: "invalid", movedTo: `${file}.invalid-20260304050607` });
    expect(readFileSync(`${file}.invalid-20260304050607`, "utf8")).toBe(text);
    expect(store.state.settings).toEqual({ language: "system" });
  },
);

test("leaves a file alone that cannot be read, and keeps changes in memory", () => {
  const folder = tempFolder();
  const [drive, file] = [join(folder, "drive"), join(folder, NAME)];
  // The link leads into a folder that does not exist. Such a file counts as unread, not as
  // missing, and the link must survive the update: a save would have put a file in its place or at
  // its target.
  symlinkSync(join(drive, NAME), file);
  const store = DesktopStore.open(file);
  store.update(toPink);
  expect([store.opening.kind, store.state.settings.accent, readlinkSync(file)]).toEqual([
    "unread",
    "pink",
    join(drive, NAME),
  ]);
});

test("never writes over a newer version's file", () => {
  // The version is compared before the state is read, so a file with nothing else in it still
  // counts as newer.
  const { store, file } = open('{"version":4}');
  store.update(toPink);
  expect(store.opening).toEqual({ kind: "newer", version: 4 });
  expect(store.state.settings.accent).toBe("pink");
  expect(readFileSync(file, "utf8")).toBe('{"version":4}');
});

test("a failed save reaches the caller and holds in memory", () => {
  const { store, file } = open({ version: 1, settings });
  rmSync(file);
  // A folder at the file's path makes the save fail after the store was opened normally.
  mkdirSync(file);
  expect(() => store.update(toPink)).toThrow();
  expect(store.state.settings.accent).toBe("pink");
});
