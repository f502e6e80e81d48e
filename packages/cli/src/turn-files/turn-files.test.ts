import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../../../src/testing/folders";
import { SessionManager } from "../session-manager";
import { sha256Of, snapshotDirOf } from "../turn-records";
import { restoreAll } from "./file-state";
import { TurnFiles } from "./index";

function project(files: Record<string, string>) {
  const folder = tempFolder(files);
  const session = SessionManager.create(folder, tempFolder());
  session.appendSessionInfo("Has a file");
  const turns = new TurnFiles(session);
  const turn = async (id: string, changes: Record<string, string | null>) => {
    for (const [name, content] of Object.entries(changes)) {
      await turns.beforeChange(resolve(folder, name));
      if (content === null) rmSync(resolve(folder, name));
      else writeFileSync(resolve(folder, name), content);
    }
    return turns.finishTurn(id);
  };
  const file = session.getSessionFile() ?? "";
  return { folder, file, session, turns, turn, read: (name: string) => readFileSync(join(folder, name), "utf8") };
}

test("a turn is recorded from its first change to its end, and undone whole after a reopening", async () => {
  const { folder, file, turns, turn, read } = project({ run: "a\nb\n", old: "old\n", same: "same" });
  chmodSync(join(folder, "run"), 0o775);
  await turns.beforeChange(join(folder, "run"));
  writeFiles(folder, { run: "half way" });
  const record = await turn("t1", { run: "a\nc\nd\n", fresh: "new\n", old: null, same: "same" });
  expect(record?.files.map(({ kind, additions, deletions }) => [kind, additions, deletions])).toEqual([
    ["modified", 2, 1],
    ["added", 1, 0],
    ["deleted", 0, 1],
  ]);
  expect(await turn("t2", { same: "same" })).toBeUndefined();

  const reopened = new TurnFiles(SessionManager.open(file));
  expect(await Promise.all([reopened.undo("t1"), reopened.undo("t1")])).toMatchObject([
    { kind: "undone" },
    { reason: "already-undone" },
  ]);
  expect([readdirSync(folder), read("run"), read("old")]).toEqual([["old", "run", "same"], "a\nb\n", "old\n"]);
  expect(statSync(join(folder, "run")).mode & 0o777).toBe(0o775);
  expect(new TurnFiles(SessionManager.open(file)).list()).toEqual([{ ...record, undone: true }]);
});

test("a run that was killed can be undone, unless others have changed its files since", async () => {
  const { folder, file, session, turns, read } = project({ a: "a0", b: "b0", same: "same" });
  const turnId = session.append({ type: "message", message: { role: "user", content: "Go", timestamp: 1 } }).id;
  turns.beginTurn(turnId);
  const change = async (name: string, content: string) => {
    const changed = await turns.beforeChange(join(folder, name));
    writeFiles(folder, { [name]: content });
    await changed();
  };
  await change("a", "a1");
  await change("b", "b1");
  await change("new", "n1");
  await turns.beforeChange(join(folder, "same"));
  await turns.beforeChange(join(folder, "b"));
  writeFiles(folder, { b: "half wri" });

  writeFiles(folder, { a: "the user's" });
  const reopen = async () => {
    const reopened = new TurnFiles(SessionManager.open(file));
    await reopened.recover();
    return reopened;
  };
  // While another instance works in the session, the run is its own.
  const journal = join(snapshotDirOf(file), "running.jsonl");
  const lines = readFileSync(journal, "utf8");
  writeFileSync(journal, lines.replaceAll(`"pid":${process.pid}`, `"pid":${process.ppid}`));
  expect((await reopen()).list()).toEqual([]);
  // A process that is younger than the journal only has its writer's id.
  utimesSync(journal, 1, 1);
  const recovered = await reopen();
  expect(recovered.list()).toMatchObject([
    { turnId, files: [{ kind: "modified" }, { kind: "modified" }, { kind: "added" }] },
  ]);
  expect(await recovered.undo(turnId)).toMatchObject({ reason: "changed-on-disk", paths: [join(folder, "a")] });
  writeFiles(folder, { a: "a1" });
  expect(await (await reopen()).undo(turnId)).toMatchObject({ kind: "undone" });
  expect([read("a"), read("b"), existsSync(join(folder, "new"))]).toEqual(["a0", "b0", false]);
});

test("a turn is recorded also when its changes cannot be noted on the way", async () => {
  allowErrors(/Failed to note what a run changes/);
  const { file, turn } = project({ a: "a0" });
  mkdirSync(join(snapshotDirOf(file), "running.jsonl"), { recursive: true });
  expect(await turn("t1", { a: "a1" })).toMatchObject({ files: [{ kind: "modified" }] });
});

test("an undo that would lose something is refused and changes nothing", async () => {
  const { folder, file, turns, turn, read } = project({ a: "a0", b: "b0" });
  const refused = (reason: string, name: string) => ({ kind: "refused", reason, paths: [join(folder, name)] });
  await turn("t1", { a: "a1", b: "b1" });
  await turn("t2", { a: "a2" });
  await turn("t3", { big: "x".repeat(1_048_577) });
  expect(await turns.undo("t0")).toMatchObject({ reason: "not-found" });
  expect(await turns.undo("t3")).toEqual(refused("not-undoable", "big"));
  expect(await turns.undo("t1")).toEqual(refused("later-turn", "a"));
  await turns.undo("t2");
  writeFiles(folder, { b: "the user's" });
  expect(await turns.undo("t1")).toEqual(refused("changed-on-disk", "b"));
  writeFiles(snapshotDirOf(file), { [sha256Of(Buffer.from("a0"))]: "forged" });
  expect(await turns.undo("t1")).toEqual(refused("not-undoable", "a"));
  expect([read("a"), read("b")]).toEqual(["a1", "the user's"]);
});

test("a restoration that fails half way puts back what it had done", async () => {
  const folder = tempFolder({ a: "now" });
  const step = (name: string) => ({
    path: join(folder, name),
    bytes: Buffer.from("then"),
    mode: undefined,
    replaces: true,
  });
  await expect(restoreAll([step("a"), step("vanished")])).rejects.toThrow();
  expect([readdirSync(folder), readFileSync(join(folder, "a"), "utf8")]).toEqual([["a"], "now"]);
});

test("a fork can undo after its source is gone; an import cannot outside its folder or in .git", async () => {
  const { folder, file, turn, read } = project({ a: "a0" });
  const outside = join(tempFolder(), "outside");
  await turn("t1", { a: "a1" });
  writeFiles(folder, { ".git/config": "runs something" });
  await turn("t2", { [outside]: "precious", ".git/config": null });
  const fork = new TurnFiles(SessionManager.forkFrom(file, folder, tempFolder()));
  const imported = new TurnFiles(SessionManager.importFrom(file, folder, tempFolder()));
  rmSync(snapshotDirOf(file), { recursive: true });
  await fork.undo("t1");
  expect(await imported.undo("t2")).toMatchObject({
    reason: "not-undoable",
    paths: [outside, join(folder, ".git/config")],
  });
  expect([read("a"), existsSync(outside)]).toEqual(["a0", true]);
});

test("an import cannot undo a path that leaves its folder through a link and back", async () => {
  const { folder, file, turns } = project({});
  const outside = tempFolder({ "inner/a": "", "x.json": "runs something" });
  symlinkSync(join(outside, "inner"), join(folder, "link"));
  const path = `${folder}/link/../x.json`;
  await turns.beforeChange(path);
  rmSync(path);
  await turns.finishTurn("t1");
  const imported = new TurnFiles(SessionManager.importFrom(file, folder, tempFolder()));
  expect(await imported.undo("t1")).toMatchObject({ reason: "not-undoable", paths: [path] });
});
