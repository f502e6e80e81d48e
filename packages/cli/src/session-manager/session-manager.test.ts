/*
 * Runs SessionManager against real files in temporary folders, often by writing with one instance
 * and opening the same file with a second, so that the checks see what reached the disk. `stored`
 * makes a session with a chain of user messages, `say` adds one more, and `said` reads the user
 * texts back in order. Damage is done by editing the file between writing and opening. The tests
 * of the list go through the module-wide memory of list.ts, so the order of their calls counts: a
 * first listing fills what the second one compares with.
 */
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { mountSmallDisk } from "../../../../src/testing/faults";
import { tempFolder } from "../../../../src/testing/folders";
import { textOf } from "../api/messages";
import { formatSkillBlock } from "../api/skill-block";
import { type SessionEntry, SessionManager, unlistedSessionFiles } from "./index";

/**
 * Returns the id of the new entry, which tests use as a place to move to or branch from.
 */
const say = (session: SessionManager, content: string) =>
  session.append({ type: "message", message: { role: "user", content, timestamp: 1 } }).id;
/**
 * Skips whatever is not a user message, so labels, names and modes in between do not disturb the
 * comparison.
 */
const said = (entries: readonly SessionEntry[]) =>
  entries.flatMap((entry) =>
    entry.type === "message" && entry.message.role === "user" ? textOf(entry.message.content) : [],
  );

/**
 * The one folder is both the working folder and the place of the session files. Without texts
 * there is no file yet, and `file` is then no usable path; with a text it exists on return.
 */
function stored(...texts: string[]) {
  const folder = tempFolder();
  const session = SessionManager.create(folder, folder);
  const ids = texts.map((text) => say(session, text));
  return { folder, session, ids, file: session.getSessionFile() ?? "" };
}

test("the file appears with the first message, and holds each entry before listeners hear of it", () => {
  const { folder, session } = stored();
  session.append({ type: "model_change", provider: "p", modelId: "m" });
  session.appendCustomEntry("tolvan.approval-mode", { mode: "plan" });
  expect([session.getSessionFile(), readdirSync(folder)]).toEqual([undefined, []]);

  const onDisk: number[] = [];
  // Opens the file afresh inside the listener. The first message brings the two held-back entries
  // with it, hence 3 and then 4; a listener called before the write would see fewer.
  session.onAppend(() => onDisk.push(SessionManager.open(session.getSessionFile() ?? "").getEntries().length));
  const before = session.getBranch();
  say(session, "one");
  say(session, "two");
  expect(onDisk).toEqual([3, 4]);
  // The branch taken earlier still has its 2 entries: later appends must not grow an array that
  // was handed out.
  expect([before.length, session.getBranch().length]).toEqual([2, 4]);
});

test("the file appears with a goal too, before anybody has answered it", () => {
  const { session } = stored();
  session.append({ type: "custom_message", customType: "note", content: "From an extension", display: true });
  expect(session.getSessionFile()).toBeUndefined();
  // A custom message of another type leaves the session in memory, while a goal writes it. The
  // note from before must come along, hence two entries.
  session.append({ type: "custom_message", customType: "goal", content: "Goal: Ship it", display: true });
  expect(SessionManager.open(session.getSessionFile() ?? "").getEntries()).toHaveLength(2);
});

test("branches, labels and the name survive a reopening", () => {
  const {
    session,
    ids: [root = "", left = ""],
    file,
  } = stored("root", "left");
  session.appendLabelChange(left, "gone");
  session.appendSessionInfo("Named on the left");
  // The name and the first label now lie on a branch that is left. The name must still hold, and
  // the later null must clear the label "gone" from the other branch.
  session.moveLeaf(root);
  say(session, "right");
  session.appendLabelChange(root, "start");
  session.appendLabelChange(left, null);

  // The third argument takes the place of the working folder that the header names.
  const reopened = SessionManager.open(file, undefined, "/elsewhere");
  expect(said(reopened.getBranch())).toEqual(["root", "right"]);
  expect([reopened.getSessionName(), reopened.getCwd()]).toEqual(["Named on the left", "/elsewhere"]);
  const [tree] = reopened.getTree();
  // The root has just two children, "left" and "right", both without a label.
  expect([tree?.label, ...(tree?.children ?? []).map((child) => child.label)]).toEqual(["start", undefined, undefined]);
});

test("a move in the tree survives a reopening, also of a copy and by programs that do not know of it", () => {
  const { folder, session, ids, file } = stored("root", "left", "end");
  const [root = ""] = ids;
  const leafOf = (path = "") => SessionManager.open(path).getLeafId();
  // Null stands for the place above the root. The move is stored as a line of its own, a mark
  // whose parent is the new leaf.
  session.moveLeaf(null);
  expect(leafOf(file)).toBe(null);
  session.moveLeaf(root);
  const copy = SessionManager.forkFrom(file, folder, folder).getSessionFile();
  expect([leafOf(file), leafOf(copy)]).toEqual([root, root]);
  // Marks only steer the leaf while reading, and are not found among the entries.
  expect(SessionManager.open(file).getEntries()).toEqual(session.getEntries());

  // For them the last line is the leaf.
  const { id: parentId } = JSON.parse(readFileSync(file, "utf8").trimEnd().split("\n").at(-1) ?? "");
  const message = { role: "user", content: "right", timestamp: 1 };
  // The parent of this entry is the mark, not a message. Placing looks up what the mark stands
  // for, the root, and hangs "right" there, so "left" and "end" stay off the branch.
  appendFileSync(file, `${JSON.stringify({ type: "message", id: "x", parentId, timestamp: "", message })}\n`);
  expect(said(SessionManager.open(file).getBranch())).toEqual(["root", "right"]);
});

describe("a damaged file", () => {
  test.each([
    ["a cut last line", (text: string) => `${text}{"type":"message","id":"x","mess`],
    ["no last line feed", (text: string) => text.trimEnd()],
    ["a byte-order mark, CR LF and blank lines", (text: string) => `\uFEFF${text.replaceAll("\n", "\r\n\r\n")}`],
  ])("with %s opens unchanged and takes further entries", (_name, damage) => {
    // The accented letters take two bytes each in UTF-8, so a length counted in characters would
    // miss the right place in the file.
    const { file } = stored("één", "two");
    const damaged = damage(readFileSync(file, "utf8"));
    writeFileSync(file, damaged);
    const session = SessionManager.open(file);
    // Opening only reads: the file still has its damage, and none of these three kinds is worth a
    // warning.
    expect([session.getWarnings(), readFileSync(file, "utf8")]).toEqual([[], damaged]);
    say(session, "three");
    const reopened = SessionManager.open(file);
    // No warning here also shows that the cut line is gone and that "three" got a line of its own.
    // Otherwise a broken line would now stand before the end, where it counts as damage.
    expect([said(reopened.getBranch()), reopened.getWarnings()]).toEqual([["één", "two", "three"], []]);
  });

  test("keeps the conversation above broken lines on its branch, and names them", () => {
    const { file } = stored("one", "two", "three", "four", "five");
    const lines = readFileSync(file, "utf8").split("\n");
    writeFileSync(
      file,
      lines
        .with(2, "\0\0\0")
        .with(4, lines[4]?.replace('"four"', "null") ?? "")
        .join("\n"),
    );
    appendFileSync(file, `${lines[1]}\n`);
    const session = SessionManager.open(file);
    // "three" names a lost parent and is hung below "one", the leaf at that point; "five" likewise
    // goes below "three".
    expect(said(session.getBranch())).toEqual(["one", "three", "five"]);
    expect(session.getWarnings()).toEqual([{ key: "notice.linesDamaged", values: { file, count: 3, line: 3 } }]);
  });

  test.each([
    [{ nestedCalls: { calls: [{ id: "n", name: "read", status: "ok" }] } }, 2],
    [{ nestedCalls: { calls: [null] } }, 1],
    [{ nestedCalls: { calls: [{}] } }, 1],
    [{ usage: {} }, 1],
  ])("with a tool result that has %j keeps %i entries", (fields, count) => {
    // Starts with one sound entry, so a count of 2 means that the tool result was accepted and 1
    // that it was left out. Optional fields may be missing, but once there they must be complete.
    const { file, ids } = stored("one");
    const message = { role: "toolResult", toolCallId: "c", content: [], ...fields };
    appendFileSync(file, `${JSON.stringify({ type: "message", id: "x", parentId: ids[0], timestamp: "", message })}\n`);
    expect(SessionManager.open(file).getEntries()).toHaveLength(count);
  });

  test("is refused without a header, or with a newer one", () => {
    const { file } = stored("one");
    // The header keeps its valid shape, so this reaches the comparison of versions and not the
    // check of the form.
    writeFileSync(file, readFileSync(file, "utf8").replace('"version":1', '"version":2'));
    expect(() => SessionManager.open(file)).toThrow("newer version");
    writeFileSync(file, "{}\n");
    expect(() => SessionManager.open(file)).toThrow("is not a session file.");
  });
});

test("two programs that write to one file lose nothing, and each hears of the other", () => {
  const { session, file } = stored("one");
  const other = SessionManager.open(file);
  say(session, "ours");
  // "theirs" hangs below "one", because `other` was opened before "ours" was written and goes on
  // from its own leaf.
  say(other, "theirs");
  say(other, "theirs again");
  say(session, "ours again");
  // `other` appends twice and still has a single warning.
  for (const each of [session, other]) expect(each.getWarnings()).toEqual([{ key: "notice.othersWrote" }]);
  const reopened = SessionManager.open(file);
  // "ours again" is the last line and its parent is "ours", so that branch is the one that opens.
  // The other two entries form the second child of "one".
  expect([said(reopened.getBranch()), reopened.getWarnings()]).toEqual([["one", "ours", "ours again"], []]);
  expect(reopened.getTree()[0]?.children).toHaveLength(2);
});

test("a cut last line goes only while it is the last", () => {
  const { file } = stored("one");
  appendFileSync(file, '{"type":"mess');
  // Both find the same cut line and remember the same sound length. After `other` has written,
  // that length is out of date: cutting the file there again would take "theirs" with it.
  const [session, other] = [SessionManager.open(file), SessionManager.open(file)];
  say(other, "theirs");
  say(session, "ours");
  expect(said(SessionManager.open(file).getEntries())).toEqual(["one", "theirs", "ours"]);
});

test("half a line on a full disk takes no later entry with it", ({ skip }) => {
  const disk = tempFolder();
  // Skipped where the small disk cannot be mounted.
  if (!mountSmallDisk(disk, 1)) skip();
  const session = SessionManager.create(disk, disk);
  say(session, "one");
  // 2,500,000 characters do not fit. Whatever part of the line got written must not run together
  // with "two", or both would be lost on reading.
  expect(() => say(session, "long ".repeat(500_000))).toThrow("ENOSPC");
  say(session, "two");
  expect(said(SessionManager.open(session.getSessionFile() ?? "").getEntries())).toEqual(["one", "two"]);
});

test("an entry that cannot be written changes nothing, and a removed file is written again whole", () => {
  const { session, file } = stored("one");
  rmSync(file);
  // A folder in the place of the file makes the write fail.
  mkdirSync(file);
  expect(() => say(session, "lost")).toThrow();
  rmSync(file, { recursive: true });
  // "one" has to come from memory, as its file is gone. That "lost" is missing shows that the
  // failed append left no entry behind and did not move the leaf.
  say(session, "two");
  expect(said(SessionManager.open(file).getBranch())).toEqual(["one", "two"]);
});

test("copies keep entry ids, get a session id of their own and leave the source alone", async () => {
  // The second text is longer than the block of 1,048,576 bytes in read.ts, so the file is read in
  // more than one block.
  const { folder, session, ids, file } = stored("one", "x".repeat(1_500_000), "three");
  session.moveLeaf(ids[0] ?? "");
  // Hangs below "one", beside the long message, so the branch to the leaf is just "one" and this
  // entry.
  const mode = session.appendCustomEntry("tolvan.approval-mode", { mode: "yolo" });
  const source = readFileSync(file, "utf8");

  const fork = SessionManager.forkFrom(file, "/other", folder);
  const branched = SessionManager.open(file);
  // Turns this instance into the copy: it goes on in a new file with the path down to the given
  // entry, and the source stays as it was.
  branched.createBranchedSession(ids[1] ?? "");
  session.exportJsonl(join(folder, "export.jsonl"));
  // An export is handed on; a session stays its user's own.
  expect([join(folder, "export.jsonl"), file].map((path) => statSync(path).mode & 0o044)).toEqual([0o044, 0]);
  const imported = await SessionManager.importFrom(join(folder, "export.jsonl"), "/other", folder);

  const copies = [fork, branched, imported].map((copy) => SessionManager.open(copy.getSessionFile() ?? ""));
  // The fork has all entries, of both branches. The branched copy has the path to the second
  // message and a new entry that carries the mode over. The import has only the branch that was
  // exported.
  expect(copies.map((copy) => copy.getEntries().map(({ id }) => id))).toEqual([
    [...ids, mode],
    [...ids.slice(0, 2), expect.any(String)],
    [ids[0], mode],
  ]);
  // A later change of the mode holds for what is forked from before it.
  expect(copies[1]?.getLeafEntry()).toMatchObject({ customType: "tolvan.approval-mode", data: { mode: "yolo" } });
  expect(copies.map((copy) => copy.getCwd())).toEqual(["/other", folder, "/other"]);
  expect(new Set([session, ...copies].map((each) => each.getSessionId())).size).toBe(4);
  // The mode entry keeps its id and place in the import, but not the value that was set.
  expect(JSON.stringify(copies[2]?.getEntries())).not.toContain("yolo");
  expect(() => session.exportJsonl(file)).toThrow("its own file");
  expect(readFileSync(file, "utf8")).toBe(source);
});

test("the list has this folder's sessions under the user's own words, and reads only what changed", async () => {
  const { folder, session, file } = stored(
    formatSkillBlock("review", "Text </skill> more", '<file name="a">\nA\n</file>\n\nLook here'),
  );
  say(SessionManager.create(folder, folder), "second");
  // Lies in the same folder but belongs to another project, so only the comparison of working
  // folders keeps it out.
  say(SessionManager.create("/other", folder), "foreign");
  writeFileSync(join(folder, "junk.jsonl"), "junk");
  // Listing by way of a link must find the sessions made under the real path.
  const link = join(tempFolder(), "link");
  symlinkSync(folder, link);

  const before = await SessionManager.list(link, folder);
  // Sorted by text, as files written this quickly can have nearly the same time. The skill block
  // and the attached file are dropped from the title, and the `</skill>` within the text does not
  // end the block early.
  expect(before.map((item) => item.firstMessage).sort()).toEqual(["Look here", "second"]);
  session.appendSessionInfo("Renamed");
  const after = await SessionManager.list(link, folder);
  // Compares by identity: an unchanged file gives the very same item again, so only the renamed
  // session is new. The name adds an entry but no message, hence a count of 1.
  expect(after.filter((item) => !before.includes(item))).toMatchObject([
    { id: session.getSessionId(), name: "Renamed", messageCount: 1 },
  ]);
  // A folder that does not exist is an empty list, while a path that is no folder is an error.
  expect(await SessionManager.list(folder, join(folder, "none"))).toEqual([]);
  await expect(SessionManager.list(folder, file)).rejects.toThrow();
});

test("a session file that cannot be read stays in the list that had it, and is named to one that never did", async () => {
  const { folder, file } = stored("Known");
  // Must come before the files are replaced, as only what this listing remembers can stand in for
  // the unreadable file later.
  await SessionManager.list(folder, folder);
  for (const path of [file, join(folder, "new.jsonl")]) {
    rmSync(path, { force: true });
    // The target does not exist, so stat fails and lstat gives the state of the link itself. The
    // path is therefore still looked at, and reading it gives the failure.
    symlinkSync(join(folder, "away"), path);
  }
  expect(await SessionManager.list(folder, folder)).toMatchObject([{ firstMessage: "Known" }]);
  // The memory spans all folders listed in this process, those of other tests too, hence the
  // filter.
  const unlisted = unlistedSessionFiles().filter(({ path }) => path.startsWith(folder));
  expect(unlisted.map(({ failure }) => failure?.message)).toEqual([expect.stringContaining("new.jsonl is a link to")]);
});

test("the list counts the results of tools without parsing them", async () => {
  const { folder, session } = stored("one");
  const place = { toolCallId: "c", toolName: "bash", isError: false, timestamp: 1 };
  const content = [{ type: "text" as const, text: "Printed" }];
  // The list knows a tool result by how its line begins, up to the role. This holds only while
  // entries are written with their fields in that order and `role` first in the message.
  session.append({ type: "message", message: { role: "toolResult", ...place, content } });
  say(session, "two");
  // Set after the appends, so that it sees only what the listing parses.
  const parse = vi.spyOn(JSON, "parse");
  onTestFinished(() => void parse.mockRestore());
  const [item] = await SessionManager.list(folder, folder);
  // Three messages count, but the text has only what the user and the agent said.
  expect([item?.messageCount, await item?.allMessagesText()]).toEqual([3, "one\ntwo"]);
  expect(parse.mock.calls.filter(([text]) => text.includes("Printed"))).toEqual([]);
});

test("the setting sessionDir decides where sessions are made, copied to and listed", async () => {
  const [cwd, other, sessionDir] = [tempFolder(), tempFolder(), tempFolder()];
  // The setting is read at each call that names no folder, so it has to be in place before the
  // first `create`.
  vi.stubEnv("TOLVAN_CODING_AGENT_DIR", tempFolder({ "settings.json": JSON.stringify({ sessionDir }) }));
  onTestFinished(() => void vi.unstubAllEnvs());
  const session = SessionManager.create(cwd);
  // A name is enough to bring the file into being, without any message; the fork below needs it on
  // disk.
  session.appendSessionInfo("Kept");
  const fork = SessionManager.forkFrom(session.getSessionFile() ?? "", other);

  expect(readdirSync(sessionDir)).toHaveLength(2);
  // Both files lie in one folder here, so each list has to pick its own by the working folder in
  // the header.
  expect(await SessionManager.list(cwd)).toMatchObject([{ id: session.getSessionId() }]);
  expect(await SessionManager.list(other)).toMatchObject([{ id: fork.getSessionId() }]);
});
