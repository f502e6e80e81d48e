import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { withPathLock } from "@tolvan-ai/base";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test, vi } from "vitest";
import { tempFolder, writeFiles } from "../../../../src/testing/folders";
import { SessionManager } from "../session-manager";
import { sha256Of, snapshotDirOf } from "../turn-records";
import { removeCopies, restoreAll } from "./file-state";
import { TurnFiles } from "./index";

const disk = vi.hoisted(() => ({
  /** How many more changes succeed. Those after them never happen, as after a kill. */
  changesLeft: Number.POSITIVE_INFINITY,
  stopped: () => {},
  refuses: (_from: unknown, _to: unknown): boolean => false,
}));

vi.mock("node:fs/promises", async (importOriginal) => {
  const fs = await importOriginal<typeof import("node:fs/promises")>();
  const change =
    <Args extends unknown[], Result>(way: (...args: Args) => Promise<Result>) =>
    (...args: Args): Promise<Result> => {
      if (disk.refuses(args[0], args[1])) return Promise.reject(new Error("Refused."));
      if (disk.changesLeft-- > 0) return way(...args);
      disk.stopped();
      return new Promise(() => {});
    };
  const { chmod, copyFile, mkdir, rename, rm, writeFile } = fs;
  return {
    ...fs,
    chmod: change(chmod),
    copyFile: change(copyFile),
    mkdir: change(mkdir),
    rename: change(rename),
    rm: change(rm),
    writeFile: change(writeFile),
  };
});

/** Whether the work was killed, and did not come to its end before. */
async function killedAfter(changes: number, work: () => Promise<unknown>): Promise<boolean> {
  const kill = new Promise<true>((resolve) => {
    disk.stopped = () => resolve(true);
  });
  disk.changesLeft = changes;
  try {
    return await Promise.race([kill, work().then(() => false)]);
  } finally {
    disk.changesLeft = Number.POSITIVE_INFINITY;
  }
}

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

test("a turn that edited through links is undone in the files behind them, and stays undone on every branch", async () => {
  const { folder, session, turns, turn, read } = project({ "AGENTS.md": "old" });
  symlinkSync("AGENTS.md", join(folder, "CLAUDE.md"));
  symlinkSync("later.md", join(folder, "new.md"));
  expect(await turn("t1", { "CLAUDE.md": "new", "new.md": "made" })).toMatchObject({
    files: [{ path: join(folder, "AGENTS.md") }, { path: join(folder, "later.md"), kind: "added" }],
  });
  const recorded = session.getLeafId();
  expect(await turns.undo("t1")).toMatchObject({ kind: "undone" });
  expect([read("CLAUDE.md"), readdirSync(folder)]).toEqual(["old", ["AGENTS.md", "CLAUDE.md", "new.md"]]);

  session.moveLeaf(recorded);
  expect(turns.list()).toMatchObject([{ undone: true }]);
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

test("a turn ends between two changes of a subagent, and what that goes on with outlasts a kill", async () => {
  const { folder, file, turns } = project({ slow: "s0", next: "n0" });
  let end: Promise<unknown> | undefined;
  await withPathLock(join(folder, "slow"), async () => {
    await turns.beforeChange(join(folder, "slow"));
    writeFiles(folder, { slow: "half wri" });
    end = turns.finishTurn("t1");
    await turns.beforeChange(join(folder, "next"));
    // An end that did not wait would be over by then.
    await project({}).turn("longer", { a: "1", b: "2" });
    writeFiles(folder, { slow: "s1", next: "half wri" });
  });
  await end;

  const reopened = new TurnFiles(SessionManager.open(file));
  await reopened.recover();
  expect(await reopened.undo("t1")).toMatchObject({ kind: "undone" });
  expect(await reopened.finishTurn("t2")).toMatchObject({ files: [{ path: join(folder, "next") }] });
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

test("a turn is not undone while its project is away, and nothing is made in its place", async () => {
  const { folder, turns, turn, read } = project({ old: "o0" });
  await turn("t1", { fresh: "f1", old: null });
  renameSync(folder, `${folder}-moved`);
  const refused = await turns.undo("t1");
  const isMade = existsSync(folder);
  renameSync(`${folder}-moved`, folder);
  expect([refused, isMade]).toEqual([expect.objectContaining({ reason: "changed-on-disk" }), false]);
  expect(await turns.undo("t1")).toMatchObject({ kind: "undone" });
  expect([readdirSync(folder), read("old")]).toEqual([["old"], "o0"]);
});

test("an undo that was killed after any of its steps has lost nothing, and the next one does the rest", async () => {
  const { folder, file, turn, read } = project({ "run.sh": "r0", old: "o0", ".tolvan-undo-notes": "the user's" });
  const script = join(folder, "run.sh");
  chmodSync(script, 0o755);
  await turn("t1", { fresh: "f1", "run.sh": "r1", old: null });
  const session = readFileSync(file, "utf8");
  const undo = () => new TurnFiles(SessionManager.open(file)).undo("t1");
  for (let steps = 0; await killedAfter(steps, undo); steps++) {
    const left = read("run.sh");
    expect(left).toMatch(/^r[01]$/);
    writeFiles(folder, { "run.sh": "the user's" });
    expect(await undo()).toEqual({ kind: "refused", reason: "changed-on-disk", paths: [script] });
    expect(readdirSync(folder).filter((name) => name.startsWith("."))).toEqual([".tolvan-undo-notes"]);

    writeFiles(folder, { "run.sh": left });
    expect(await undo()).toMatchObject({ kind: "undone" });
    expect(readdirSync(folder)).toEqual([".tolvan-undo-notes", "old", "run.sh"]);
    expect([read("run.sh"), read("old"), statSync(script).mode & 0o777]).toEqual(["r0", "o0", 0o755]);

    writeFileSync(file, session);
    writeFiles(folder, { fresh: "f1", "run.sh": "r1" });
    rmSync(join(folder, "old"));
  }
});

test("a restoration that fails half way puts back what it had done, and loses nothing when killed at that", async () => {
  const folder = tempFolder({ a: "now" });
  const step = (name: string) => ({
    path: join(folder, name),
    bytes: Buffer.from("then"),
    mode: undefined,
    replaces: true,
  });
  const restore = () => restoreAll([step("a"), step("vanished")]);
  // The copies have gone by the time anybody reads of them.
  await expect(restore()).rejects.toThrow(/^(?!.*tolvan-undo).*vanished/);
  expect([readdirSync(folder), readFileSync(join(folder, "a"), "utf8")]).toEqual([["a"], "now"]);

  for (let steps = 0; await killedAfter(steps, () => restore().catch(() => {})); steps++) {
    expect(readFileSync(join(folder, "a"), "utf8")).toMatch(/^(now|then)$/);
    await removeCopies([step("a"), step("vanished")]);
  }
});

test("a file that cannot be put back after a failure keeps no other from it, and no copy stays", async () => {
  allowErrors(/^Failed to end an undo .*Refused/);
  const folder = tempFolder({ a: "now", b: "now" });
  const [a, b, vanished] = ["a", "b", "vanished"].map((name) => join(folder, name));
  disk.refuses = (from, to) => String(from).endsWith("-aside") && to === b;
  const steps = [a, b, vanished].map((path = "") => ({
    path,
    bytes: Buffer.from("then"),
    mode: undefined,
    replaces: true,
  }));
  await expect(restoreAll(steps)).rejects.toThrow("vanished");
  expect([readdirSync(folder), readFileSync(join(folder, "a"), "utf8")]).toEqual([["a", "b"], "now"]);
});

test("a fork can undo after its source is gone; an import cannot outside its folder or in .git", async () => {
  const { folder, file, turn, read } = project({ a: "a0" });
  const outside = join(tempFolder(), "outside");
  await turn("t1", { a: "a1" });
  writeFiles(folder, { ".git/config": "runs something" });
  await turn("t2", { [outside]: "precious", ".git/config": null });
  const fork = new TurnFiles(SessionManager.forkFrom(file, folder, tempFolder()));
  const imported = new TurnFiles(await SessionManager.importFrom(file, folder, tempFolder()));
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
  const imported = new TurnFiles(await SessionManager.importFrom(file, folder, tempFolder()));
  expect(await imported.undo("t1")).toMatchObject({ reason: "not-undoable", paths: [path] });
});
