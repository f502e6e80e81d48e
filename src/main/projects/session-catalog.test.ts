/*
 * Writes small session files into temporary folders and checks what `SessionCatalog` makes of
 * them. `refresh` fills the entries that `get` and `list` answer from, while `search` works on a
 * listing of its own that it keeps for a while. The tests cover titles and excerpts first, then
 * reads, searches and deletions that overlap.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { SessionManager } from "@tolvan-ai/cli";
import { afterEach, expect, test, vi } from "vitest";
import { answered, asked, entryContent } from "../../testing/entries";
import { tempFolder } from "../../testing/folders";
import { SessionCatalog, type SessionLocation } from "./session-catalog";

afterEach(() => vi.restoreAllMocks());

/**
 * Each call makes new folders, so two locations share no sessions even under the same workspace
 * id.
 */
function location(workspaceId = "w"): SessionLocation {
  return { workspaceId, cwd: tempFolder(), sessionDir: tempFolder() };
}

function save(
  { cwd, sessionDir }: SessionLocation,
  first: string,
  { reply = "", name = "", changedAt = 1 } = {},
): string {
  const manager = SessionManager.create(cwd, sessionDir);
  for (const message of [asked(first), answered(reply)]) manager.append(entryContent(message));
  if (name) manager.appendSessionInfo(name);
  // The file's time is set by hand, in seconds, so the order of the sessions does not hang on how
  // fast they were written.
  utimesSync(manager.getSessionFile() ?? "", changedAt, changedAt);
  return manager.getSessionId();
}

test("a title is the name in full, else the first line cut short, else none", async () => {
  const here = location();
  // One character more than a title made from a message keeps; a name of this length stays whole.
  const long = "x".repeat(81);
  const ids = [save(here, "Hi", { name: long }), save(here, `\n${long}\nmore`), save(here, " ")];
  const catalog = new SessionCatalog();
  await catalog.refresh([here]);

  expect(ids.map((id) => catalog.get(id)?.title)).toEqual([long, `${"x".repeat(80)}…`, null]);
});

test("the search gives the newest matches, with an excerpt where only the messages match", async () => {
  const [one, two] = [location("one"), location("two")];
  save(one, "Needle, too old", { changedAt: 1 });
  save(one, "Deep", { reply: `${"a".repeat(60)} NEEDLE\n\n${"b".repeat(60)}`, changedAt: 2 });
  save(one, "Nothing", { changedAt: 5 });
  save(two, "Short", { reply: "a  needle", changedAt: 3 });
  save(two, "The needle", { reply: "needle", changedAt: 4 });
  // Four sessions match, and the limit of 3 drops the oldest. The spaces around the word and its
  // case do not count.
  const matches = await new SessionCatalog().search(" neeDle ", [one, two], 3);

  // An excerpt reaches 40 characters to each side. Before the match that is a space and 39 of the
  // "a"; after it, two line breaks, shown as one space, and 38 of the "b". The short text fits
  // whole, so it gets no "…".
  expect(matches.map(({ entry, excerpt }) => [entry.workspaceId, excerpt])).toEqual([
    ["two", null],
    ["two", "Short a needle"],
    ["one", `…${"a".repeat(39)} NEEDLE ${"b".repeat(38)}…`],
  ]);
});

test("the search takes signs as they are, and finds the place behind letters that grow in lower case", async () => {
  const here = location();
  // "İ" becomes two characters in lower case, so a place found in a lower-cased copy would lie 100
  // too far.
  save(here, "One", { reply: `${"İ".repeat(100)} call(a[0]).b` });
  // Matches if the query is read as a pattern, with its brackets and dot as operators.
  save(here, "Two", { reply: "calla0xb" });

  expect((await new SessionCatalog().search("Call(a[0]).b", [here], 5)).map(({ excerpt }) => excerpt)).toEqual([
    `…${"İ".repeat(39)} call(a[0]).b`,
  ]);
});

test("reads and searches that come together list the files once", async () => {
  const here = location();
  const list = vi.spyOn(SessionManager, "lister");
  const catalog = new SessionCatalog();
  // The two refreshes share one read, and a blank search returns before it lists anything.
  await Promise.all([catalog.refresh([here]), catalog.refresh([here]), catalog.search(" ", [here], 1)]);
  expect(catalog.isOlderThan(3_600_000)).toBe(false);
  expect(list).toHaveBeenCalledTimes(1);

  await Promise.all([catalog.search("a", [here], 1), catalog.search("ab", [here], 1)]);
  expect(list).toHaveBeenCalledTimes(2);
  // Forgetting a session also drops the kept listing, so the next search has to list again.
  catalog.forget("deleted");
  await catalog.search("abc", [here], 1);
  expect(list).toHaveBeenCalledTimes(3);
});

test("a read that is under way neither hides a new project's sessions nor brings back a deleted one", async () => {
  const [old, added] = [location(), location()];
  const [deleted, fresh] = [save(old, "Deleted"), save(added, "Fresh")];
  const catalog = new SessionCatalog();
  const reading = catalog.refresh([old]);
  // The read has begun but not finished, so it may still meet this session in the folder.
  catalog.forget(deleted);
  await reading;
  expect(catalog.list()).toEqual([]);

  // The second call names other locations, so it waits for the first and then reads again instead
  // of sharing a result without the new project.
  await Promise.all([catalog.refresh([old]), catalog.refresh([old, added])]);
  expect(catalog.get(fresh)?.title).toBe("Fresh");
});

test("a folder that cannot be listed keeps the sessions that were known, and does not hide the others", async () => {
  const [here, other] = [location("here"), location("other")];
  const ids = [save(here, "Kept"), save(other, "Later")];
  // A name too long for common file systems makes the listing fail, where a folder that is just
  // missing might pass for an empty one. The workspace id stays "here", which is how the known
  // session is kept.
  const broken = { ...here, sessionDir: join(tempFolder(), "x".repeat(300)) };
  const catalog = new SessionCatalog();
  await catalog.refresh([here]);

  expect(await catalog.refresh([broken, other])).toBeInstanceOf(Error);
  expect(ids.map((id) => catalog.get(id)?.title)).toEqual(["Kept", "Later"]);
});
