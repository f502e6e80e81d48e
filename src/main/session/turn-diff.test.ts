import { createHash } from "node:crypto";
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { SessionManager, TURN_FILES_ENTRY } from "@tolvan-ai/cli";
import { expect, test } from "vitest";
import type { ChangeScope } from "../../shared/changes";
import { tempFolder, writeFiles } from "../../testing/folders";
import { scopedTurns, type TurnChange, turnChanges, turnDiff } from "./turn-diff";

const MISSING = { kind: "missing" } as const;
const sha = (text: string) => createHash("sha256").update(text).digest("hex");
const version = (text: string) => ({ kind: "snapshot", sha256: sha(text) }) as const;

test("merges the records of a scope by file, passing over undone turns and what does not read", () => {
  const manager = SessionManager.inMemory("/p");
  const record = (turnId: string, ...files: unknown[]) =>
    manager.appendCustomEntry(TURN_FILES_ENTRY, { turnId, snapshotDir: `/${turnId}.snapshots`, files });
  const file = (name: string, before: unknown, after: unknown) => ({
    path: `/p/${name}`,
    before,
    after,
    additions: 2,
    deletions: 0,
  });
  record("t1", file("b", version("1"), version("2")), file("scratch", MISSING, version("1")));
  record("t1", "nonsense");
  record(
    "t2",
    file("b", version("2"), version("3")),
    file("scratch", version("1"), MISSING),
    file("a", MISSING, { kind: "too-large" }),
  );
  record("t3", file("c", version("1"), MISSING));
  record("unlisted", file("d", MISSING, version("1")));
  const turns = ["t1", "t2", "t3"].map((turnId) => ({ turnId, undone: turnId === "t3", files: [] }));
  const changes = (kind: "uncommitted" | "last-turn", turnId?: string) =>
    turnChanges(scopedTurns(turns, manager.getBranch(), { kind } satisfies ChangeScope, turnId), "/p");

  expect(changes("uncommitted")).toMatchObject([
    { path: "a", status: "added", after: { kind: "too-large" } },
    {
      path: "b",
      status: "modified",
      additions: 4,
      deletions: 0,
      before: version("1"),
      after: version("3"),
      beforeDir: "/t1.snapshots",
      afterDir: "/t2.snapshots",
    },
  ]);
  expect(changes("last-turn").map(({ path }) => path)).toEqual(["a", "b", "scratch"]);
  expect(changes("uncommitted", "t3")).toMatchObject([{ path: "c", status: "deleted" }]);
});

function snapshots(before: string, after: string) {
  const blobs = { [`s.snapshots/${sha(before)}`]: before, [`s.snapshots/${sha(after)}`]: after };
  const home = tempFolder(blobs);
  const folder = join(home, "s.snapshots");
  const versions = { before: version(before), after: version(after), beforeDir: folder, afterDir: folder };
  const change: TurnChange = { path: "a", status: "modified", additions: 1, deletions: 1, ...versions };
  const diff = (changes: Partial<TurnChange> = {}) => turnDiff({ ...change, ...changes }, join(home, "s.jsonl"));
  return { home, folder, blobs, diff };
}

test("compares the kept versions", async () => {
  const { diff } = snapshots("same\nold\n", "same\nnew\n");
  const lines = [
    { kind: "ctx", old: 1, new: 1 },
    { kind: "del", old: 2, text: "old" },
    { kind: "add", new: 2, text: "new" },
  ];
  expect(await diff()).toMatchObject({ kind: "text", hidden: 0, hunks: [{ header: "@@ -1,2 +1,2 @@", lines }] });
  expect(await diff({ before: MISSING })).toMatchObject({
    hunks: [
      {
        lines: [
          { kind: "add", new: 1 },
          { kind: "add", new: 2 },
        ],
      },
    ],
  });
  expect(await diff({ after: { kind: "too-large" } })).toEqual({ kind: "large", additions: 1, deletions: 1 });
  expect(await snapshots("x", "x").diff()).toEqual({ kind: "none" });
  expect(await snapshots("x", `${"x".repeat(7999)}\0`).diff()).toEqual({ kind: "binary" });
});

test("reads nothing but true copies in a snapshot folder beside the session file", async () => {
  const { home, folder, blobs, diff } = snapshots("old", "new");
  expect((await diff({ afterDir: "/where/the/data/was/s.snapshots" })).kind).toBe("text");
  const elsewhere = join(tempFolder(blobs), "far.snapshots");
  symlinkSync(elsewhere, join(home, "link.snapshots"));
  writeFiles(home, { [`other/${sha("new")}`]: "new" });
  for (const afterDir of [elsewhere, join(home, "link.snapshots"), join(home, "other"), "s.snapshots", undefined]) {
    expect(await diff({ afterDir }), afterDir).toEqual({ kind: "unavailable" });
  }
  writeFileSync(join(folder, sha("new")), "forged");
  expect(await diff()).toEqual({ kind: "unavailable" });
});
