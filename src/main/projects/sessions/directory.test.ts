/*
 * Runs `SessionDirectory` with a real host, store and catalog on temporary folders, against a
 * scripted model server. `started` builds this set for each test, along with helpers that create
 * an open session or write a stored one. Stored sessions reach the list through a catalog refresh
 * and open ones through the host, and many tests compare the two views of the same session. The
 * groups cover the list, the folder a session runs in, copies and deletion.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { builtInExtensions, SessionManager } from "@tolvan-ai/cli";
import { fileBlock } from "@tolvan-ai/cli/attached-files";
import { describe, expect, test, vi } from "vitest";
import { allItems, applySessionEvent } from "../../../shared/session";
import { translate } from "../../../shared/strings";
import { applyWorkspacesEvent, type RunLocation } from "../../../shared/workspaces";
import { answered, asked, entryContent } from "../../../testing/entries";
import { tempFolder } from "../../../testing/folders";
import { tempRepository } from "../../../testing/git";
import { startHost } from "../../../testing/host";
import { followStream } from "../../../testing/stream-follower";
import { FileIndex } from "../../files/file-index";
import { DesktopStore } from "../../frame/store";
import { SessionCatalog } from "../session-catalog";
import {
  ensureDefaultWorkspace,
  removeWorkspace,
  requireWorkspace,
  saveRemoteWorkspace,
  saveWorkspace,
  setWorkspaceFlags,
} from "../workspaces";
import { previewImport, SessionDirectory } from ".";

const look = { name: "App", icon: "A", color: "#112233" };

async function started() {
  const { host, server } = await startHost({
    extensionFactories: builtInExtensions,
    // The host needs this callback before the directory exists. The name is looked up when a
    // change comes, so the host must not report one before the directory below is made.
    onChange: () => directory.stream.publishOpen(),
  });
  const store = DesktopStore.open(join(tempFolder(), "state.json"));
  // Really removes the path and records the call; single tests replace it to refuse or to
  // interfere.
  const trash = vi.fn((path: string) => rm(path, { recursive: true }));
  const options = { store, host, catalog: new SessionCatalog(), files: new FileIndex(), trash };
  const directory: SessionDirectory = new SessionDirectory({
    ...options,
    // Real English texts, so the tests can compare whole messages.
    t: (key, values) => translate("en", key, values),
  });
  // The one file gives the search something to find.
  const project = saveWorkspace(store, tempFolder({ "notes.md": "" }), look);

  return {
    ...options,
    server,
    directory,
    project,
    // Takes a new snapshot at each call, and gives undefined once the session has left the list.
    listed: (id: string) => directory.snapshot().sessions.find((session) => session.id === id),
    create: (workspaceId = project.id, location: RunLocation = { kind: "local" }) =>
      directory.create(workspaceId, location, null, { tier: "yolo", plan: false }),
    /** A stored session in which each question was answered. */
    async save(questions: string[], folder = project.folder) {
      // Writes the file without the directory's knowledge, so the refresh below is needed before
      // the session is listed. Each question adds two messages: two questions make four entries.
      const manager = SessionManager.create(folder);
      for (const text of questions)
        for (const message of [asked(text), answered("Yes")]) manager.append(entryContent(message));
      await directory.refresh();
      return { id: manager.getSessionId(), file: manager.getSessionFile() ?? "", entries: manager.getEntries() };
    },
    // Reads the texts from the open session, questions and answers in order; items without a text
    // are left out.
    said: (id: string) =>
      allItems(host.session(id).snapshot.items).flatMap((item) => ("text" in item ? [item.text] : [])),
  };
}

describe("the list", () => {
  test("open sessions come first and once; those of a removed workspace go", async () => {
    const { directory, store, project, create, save } = await started();
    const [stored, reopened] = [await save(["Stored"]), await save(["Reopened"])];
    const draft = await create();
    await directory.open(reopened.id);

    // The array must match in length too, so the reopened session, which the catalog also knows,
    // would be noticed if it came twice.
    expect(directory.snapshot().sessions).toMatchObject([
      { id: draft, title: null, messageCount: 0 },
      { id: reopened.id, title: "Reopened", messageCount: 2 },
      { id: stored.id, title: "Stored", state: "idle", cwd: project.folder, unread: false, archivedAt: null },
    ]);
    // Changes the store behind the directory's back; the snapshot itself has to leave out the
    // sessions without a workspace.
    removeWorkspace(store, project.id);
    expect(directory.snapshot().sessions).toEqual([]);
  });

  test("a project is not removed under a run, and finds its sessions when it is added again", async () => {
    const { directory, host, store, project, server, save, listed } = await started();
    const { id } = await save(["Hi"]);
    await directory.open(id);
    const hold = createHold();
    server.reply({ text: "Done.", hold });
    host.session(id).queue.prompt("Go");
    // From here the reply is held back, so the run is surely going when the removal is tried.
    await hold.reached;
    await expect(directory.removeWorkspace(project.id)).rejects.toThrow("Stop the runs");
    hold.release();
    await expect.poll(() => listed(id)?.state).toBe("idle");

    // An ordinary folder at the place where the project's worktrees lie; no git is involved.
    const worktree = join(project.folder, ".tolvan", "worktrees", "fix");
    mkdirSync(worktree, { recursive: true });
    const inWorktree = await save(["Fix"], worktree);
    await directory.removeWorkspace(project.id);
    const again = saveWorkspace(store, project.folder, look);
    await directory.refresh();
    // Both sessions must belong to the newly added workspace, the one in the project's folder and
    // the one in the worktree below it.
    expect([id, inWorktree.id].map((each) => listed(each)?.workspaceId)).toEqual([again.id, again.id]);
  });

  // Each row has the messages sent in turn and the title they should give. In the first, the
  // opening message is just an attached file, so the title comes from the second.
  test.each([
    ["the first message with words", ['<file name="a.png"></file>', "Why is it red?"], "Why is it red?"],
    ["its goal", ["/goal make the tests pass"], "Goal: make the tests pass"],
    ["its loop", ["/loop 5m check the build"], expect.stringMatching(/^Loop .*: check the build$/)],
  ])("a session has the title of %s, open and stored", async (_what, messages, title) => {
    const { directory, host, server, create, listed } = await started();
    const id = await create();
    for (const [index, text] of messages.entries()) {
      server.reply("Yes");
      host.session(id).queue.prompt(text);
      // The queue's `prompt` is not awaited, so the test waits for the request instead: more than
      // 0 requests after the first message, more than 1 after the second.
      await expect.poll(() => server.requests.length).toBeGreaterThan(index);
      // Ends the run before the next message or the closing of the session.
      await host.session(id).agent.abort();
    }
    // Checked twice: first the title that the open session gives, then, after closing and a
    // refresh, the one read from its file. Both must agree, or the title would change when a
    // session closes.
    expect(listed(id)?.title).toEqual(title);
    await host.close(id);
    await directory.refresh();
    expect(listed(id)?.title).toEqual(title);
  });

  test("flags change one by one, and reading a read session publishes nothing", async () => {
    const { directory, save, listed } = await started();
    const { id } = await save(["Hi"]);
    directory.setFlags(id, { pinned: true, archived: true });
    directory.markUnread(id);
    expect(listed(id)).toMatchObject({ pinned: true, unread: true, archivedAt: expect.any(Number) });

    directory.setFlags(id, { archived: false });
    // Followed from here on, so the changes of flags above are not among the counted events.
    const window = followStream(directory.stream, applyWorkspacesEvent);
    directory.markRead(id);
    directory.markRead(id);
    expect(listed(id)).toMatchObject({ pinned: true, unread: false, archivedAt: null });
    // The first `markRead` clears the flag and publishes; the second finds nothing to change.
    expect(window.events).toHaveLength(1);
  });

  test("a run sends a window its own session only, and the window keeps the same list", async () => {
    const { directory, host, server, create, save } = await started();
    const stored = await save(["Stored"]);
    const window = followStream(directory.stream, applyWorkspacesEvent);
    // The second session stays untouched. It and the stored one are there to be noticed if an
    // event carries more than it needs to.
    const [id] = [await create(), await create()];
    // Empties the list of events in place, dropping those of the two creations, while the follower
    // keeps its snapshot.
    window.events.length = 0;
    server.reply("Done.");
    await host.session(id).agent.prompt("Go");
    directory.markUnread(id);

    // A reset carries a whole snapshot and other events the changed sessions, so both kinds are
    // searched for sessions that did not change.
    const carried = window.events.flatMap((event) => (event.kind === "reset" ? event.snapshot : event).sessions);
    expect(new Set(carried.map((session) => session.id))).toEqual(new Set([id]));
    // The window has put its list together from events alone; it must equal one made from scratch.
    // The same is checked below, after one session has opened and another closed.
    expect(window.snapshot).toEqual(directory.snapshot());
    await directory.open(stored.id);
    await host.close(id);
    expect(window.snapshot).toEqual(directory.snapshot());
  });

  test("a stored session is renamed and measured without opening", async () => {
    const { directory, host, save, listed } = await started();
    const { id, file } = await save(["One", "Two"]);
    await directory.rename(id, "Named");

    // The new title may reach the list after `rename` has resolved.
    await expect.poll(() => listed(id)?.title).toBe("Named");
    expect(await directory.details(id)).toMatchObject({
      title: "Named",
      file,
      messages: { user: 2 },
      cacheWarming: null,
    });
    // Neither the renaming nor the details may have opened the session on the way.
    expect(host.isOpen(id)).toBe(false);
    await expect(directory.details("none")).rejects.toThrow("No session none.");
  });

  test("the search finds sessions and files, but nothing of an archived project", async () => {
    const { directory, store, project, save } = await started();
    const { id } = await save(["Tidy the notes"]);
    directory.setFlags(id, { archived: true });

    // An archived session is still found, and marked as such. Its excerpt is null because the
    // title holds the word.
    expect(await directory.search("notes", null)).toMatchObject({
      sessions: [{ id, archived: true, excerpt: null }],
      files: [{ workspaceId: project.id, path: "notes.md" }],
    });
    // The second argument limits the search to one workspace, and an unknown id finds nothing.
    expect(await directory.search("notes", "other")).toEqual({ sessions: [], files: [] });
    // Archiving the project hides its sessions and files, even from a search that names it.
    setWorkspaceFlags(store, project.id, { archived: true });
    expect(await directory.search("notes", project.id)).toEqual({ sessions: [], files: [] });
  });
});

test("long conversations close once nobody looks at them, and open again with their panel", async () => {
  const { directory, host, save, listed } = await started();
  // One session stays in view, one large and one small are left, and opening the last sets off the
  // closing.
  const [shown, left, next] = [await save(["Shown"]), await save(["Left"]), await save(["Next"])];
  const short = await save(["Short"]);
  for (const { id } of [left, shown, short]) await directory.open(id);
  // This follower is not stopped, so the session counts as looked at for the rest of the test.
  followStream(host.session(shown.id).stream, applySessionEvent);
  const { panel, stream } = host.session(left.id);
  // Something to recognise the panel by when the session opens again.
  panel.openPane("changes");
  // Following and stopping at once is what a window does that showed the session and went on to
  // another.
  for (const followed of [stream, host.session(short.id).stream]) followStream(followed, applySessionEvent).stop();
  // The length in bytes, to cut the file back to later.
  const { length } = readFileSync(left.file);
  // Truncating to a greater length fills the file with zeros. This session becomes the largest, at
  // 121 MiB, yet must stay open because it is followed.
  truncateSync(shown.file, 121 * 2 ** 20);
  truncateSync(left.file, 21 * 2 ** 20);

  await directory.open(next.id);
  // The closing may go on after `open` has resolved, so it is waited for.
  await expect.poll(() => host.isOpen(left.id)).toBe(false);
  expect([shown, next, short].map(({ id }) => host.isOpen(id))).toEqual([true, true, true]);
  expect(listed(left.id)).toMatchObject({ title: "Left", state: "idle" });

  // Cuts off the zeros, leaving the session as it was written.
  truncateSync(left.file, length);
  await directory.open(left.id);
  expect(host.session(left.id).snapshot.panel).toMatchObject({ shown: true, tabs: [{ kind: "changes" }] });
});

test("a search leaves the files of a server's project to be found there", async () => {
  const { directory, files, store } = await started();
  // The temporary folder merely stands in for the project, whose real files are on the server.
  const { folder } = saveRemoteWorkspace(store, { kind: "ssh", serverId: "box" }, "/srv", tempFolder(), look);
  await directory.search("notes", null);
  expect(await files.files(folder, async () => ["notes.md"])).toEqual(["notes.md"]);
});

test("a session that another program has just written opens from the search, whatever ails another project", async () => {
  const { directory, project, store } = await started();
  await directory.refresh();
  // This manager is made just to learn where the other project's sessions would be stored.
  const sessionsElsewhere = SessionManager.create(saveWorkspace(store, tempFolder(), look).folder).getSessionDir();
  mkdirSync(dirname(sessionsElsewhere), { recursive: true });
  // A link to a place that does not exist makes the listing of that project fail, instead of
  // finding no sessions.
  symlinkSync("/none/on a drive", sessionsElsewhere);
  allowErrors(/Failed to list the sessions/);
  // Written after the refresh, so the catalog's entries lack it. The search finds it through its
  // own listing, and `open` has to accept an id that comes from there.
  const manager = SessionManager.create(project.folder);
  for (const message of [asked("Written elsewhere"), answered("Yes")]) manager.append(entryContent(message));

  const [found] = (await directory.search("elsewhere", null)).sessions;
  expect(await directory.open(found?.id ?? "")).toEqual({ kind: "opened" });
});

describe("where a session runs", () => {
  test("the default workspace's folder is made for its first session", async () => {
    const { directory, store, create } = await started();
    // The parent folder does not exist either, so the whole path has to be made when the session
    // is created.
    const { id, folder } = ensureDefaultWorkspace(store, () => join(tempFolder(), "Documents", "Tolvan"));

    expect(directory.cwd(await create(id))).toBe(folder);
    expect(existsSync(folder)).toBe(true);
  });

  test("none starts in a project whose folder has gone since the windows heard of it", async () => {
    const { directory, project, host, create } = await started();
    const window = followStream(directory.stream, applyWorkspacesEvent);
    // Removed after the window got its list, which therefore still shows the project as present.
    rmSync(project.folder, { recursive: true });

    await expect(create()).rejects.toThrow(`The folder ${project.folder} no longer exists.`);
    expect(host.list()).toEqual([]);
    // The refused creation also tells the windows that the folder is missing, so they do not go on
    // offering it.
    expect(window.snapshot.workspaces).toMatchObject([{ id: project.id, missing: true }]);
  });

  test("a worktree becomes a location of its project; no other folder passes for one", async () => {
    const { directory, store, create } = await started();
    // Worktrees need a git repository, which the project from `started` is not.
    const project = saveWorkspace(store, tempRepository({}).root, look);
    const path = join(project.folder, ".tolvan", "worktrees", "fix");

    // The name alone decides the folder, below the project's own.
    expect(directory.cwd(await create(project.id, { kind: "new-worktree", name: "fix" }))).toBe(path);
    // The second session runs in the worktree that the first one made.
    expect(directory.cwd(await create(project.id, { kind: "worktree", path }))).toBe(path);
    await expect(create(project.id, { kind: "worktree", path: "/etc" })).rejects.toThrow(
      `/etc is not a worktree of ${project.folder}.`,
    );
    // Recorded once, although two sessions run in it, and the refused folder has left no trace.
    expect(requireWorkspace(store, project.id).worktrees).toEqual([path]);
  });

  test("a remote project's session never runs in the folder that stands in for it", async () => {
    const { store, create } = await started();
    const remote = saveRemoteWorkspace(store, { kind: "ssh", serverId: "box" }, "/srv", tempFolder(), look);

    // The error shows that the server was looked for. Had the session been created, it would be
    // running in the temporary folder on this computer.
    await expect(create(remote.id)).rejects.toThrow("No server box.");
  });

  test("a session whose folder is gone is exported, continues elsewhere for once, or is forked there", async () => {
    const { directory, store, host, project, save, said } = await started();
    const gone = saveWorkspace(store, tempFolder(), look);
    const { id, entries } = await save(["Hi"], gone.folder);
    rmSync(gone.folder, { recursive: true });
    await directory.refresh();
    const missing = { kind: "missing-folder", folder: gone.folder };
    // A missing folder is an answer and not an error, so the window can offer what to do next.
    expect(await directory.open(id)).toEqual(missing);

    const file = join(tempFolder(), "out.jsonl");
    await directory.export(id, "jsonl", file);
    expect(await previewImport(file)).toEqual({ file, messages: 2, cwd: gone.folder });
    // Neither copy can run in the missing folder, so both calls give back the id of the source and
    // open nothing.
    expect([await directory.clone(id), (await directory.fork(id, entries[1]?.id ?? "", "at")).sessionId]).toEqual([
      id,
      id,
    ]);
    expect(host.list()).toEqual([]);

    // "continue" keeps the same session and id, and runs it in the project's folder instead.
    expect(await directory.relocate(id, project.id, "continue")).toBe(id);
    // A fork made while the session runs elsewhere starts in that folder too, not in the missing
    // one.
    const branched = await directory.fork(id, entries[1]?.id ?? "", "at");
    expect([id, branched.sessionId].map((each) => directory.cwd(each))).toEqual([project.folder, project.folder]);
    await host.close(id);
    // The other folder held just while the session was open; after closing, the missing one counts
    // again.
    expect(await directory.open(id)).toEqual(missing);

    // "fork" makes a new session with an id of its own in the project, holding the whole history.
    const fork = await directory.relocate(id, project.id, "fork");
    expect([fork === id, directory.workspaceOf(fork), said(fork)]).toEqual([false, project.id, ["Hi", "Yes"]]);
  });
});

describe("copies", () => {
  test("a fork holds the history up to its entry and leaves the source as it was", async () => {
    const { directory, host, save, said } = await started();
    const { id, file, entries } = await save(["One", "Two"]);
    // Kept to compare the file after all the copies have been made.
    const source = readFileSync(file, "utf8");
    // The entries are One, Yes, Two, Yes, and the last id is not needed. The empty defaults
    // satisfy the type checker, for which an element may be missing.
    const [first = "", reply = "", second = ""] = entries.map((entry) => entry.id);
    const fork = async (entryId: string, position: "before" | "at") => {
      const { sessionId, text } = await directory.fork(id, entryId, position);
      return [said(sessionId), text, host.session(sessionId).agent.sessionManager.getHeader().parentSession];
    };

    expect(await directory.forkPoints(id)).toEqual([
      { entryId: first, text: "One" },
      { entryId: second, text: "Two" },
    ]);
    // "before" stops ahead of the question and hands its text back to be written anew. "at" keeps
    // the question in the history, so there is no text to return.
    expect(await fork(second, "before")).toEqual([["One", "Yes"], "Two", file]);
    expect(await fork(second, "at")).toEqual([["One", "Yes", "Two"], null, file]);
    // Nothing comes before the first question, so the history is empty, yet the fork still names
    // its source.
    expect(await fork(first, "before")).toEqual([[], "One", file]);
    await expect(fork(reply, "before")).rejects.toThrow("Only a user message can be forked before.");
    await expect(fork("none", "at")).rejects.toThrow("No entry none to fork from.");
    expect(said(await directory.clone(id))).toEqual(["One", "Yes", "Two", "Yes"]);
    expect(readFileSync(file, "utf8")).toBe(source);
  });

  test("a message comes back with its attachments, and is listed by its own words or their names", async () => {
    const { directory, project } = await started();
    const image = { mimeType: "image/png", data: "AAAA" };
    // The attached text holds the same tags that mark an attachment, so reading it up to the first
    // closing tag would cut it short. Its line breaks must survive as well.
    const qrc = "<file>a</file>\n<file>\nb\n</file>\n\n<file>\nc\n</file>\n";
    const manager = SessionManager.create(project.folder);
    // The first message is nothing but an attachment; the second has words, a text file and an
    // image.
    for (const text of [fileBlock("shot.png"), `Why?\n\n${fileBlock("a.qrc", qrc)}\n\n${fileBlock("b.png")}`]) {
      manager.append(
        entryContent(
          asked([
            { type: "text", text },
            { type: "image", ...image },
          ]),
        ),
      );
      manager.append(entryContent(answered("Yes")));
    }
    await directory.refresh();
    const points = await directory.forkPoints(manager.getSessionId());
    // Without words of its own, a message is listed by the name of its attachment; otherwise the
    // attachments are left out of the text.
    expect(points.map(({ text }) => text)).toEqual(["shot.png", "Why?"]);
    // The text file comes back from its block in the message, and the image with the data of the
    // message's image part.
    expect(await directory.fork(manager.getSessionId(), points[1]?.entryId ?? "", "before")).toMatchObject({
      text: "Why?",
      attachments: [
        { name: "a.qrc", text: qrc },
        { name: "b.png", image },
      ],
    });
  });

  test("a session that was never saved clones into an empty one and cannot be forked", async () => {
    const { directory, host, create } = await started();
    const id = await create();
    await directory.clone(id);

    // The session and its clone, each open by itself.
    expect(host.list()).toHaveLength(2);
    await expect(directory.fork(id, "any", "at")).rejects.toThrow("This session has not been saved yet.");
  });

  test("an export comes back as another session, without the approval mode it ran in", async () => {
    const { directory, host, project, save, said } = await started();
    const { id } = await save(["Hi"]);
    const file = join(tempFolder(), "out.jsonl");
    await directory.open(id);
    // Set so that it would show in the imported session if the mode travelled with the file.
    host.session(id).approval.setMode("yolo");
    await directory.export(id, "jsonl", file);
    expect(await previewImport(file)).toEqual({ file, messages: 2, cwd: project.folder });

    const imported = await directory.importFile(file, project.id);
    // The import has to get an id of its own, as the source is still there with the old one.
    expect(imported).not.toBe(id);
    expect([said(imported), host.session(imported).snapshot.approval.mode]).toEqual([["Hi", "Yes"], "default"]);

    // The last line cannot be parsed, and the preview refuses the file as a whole instead of
    // passing over it.
    writeFileSync(file, "\n{}\nwords");
    await expect(previewImport(file)).rejects.toThrow(`${file} is not a session file: a line is not JSON.`);
  });
});

describe("deleting", () => {
  test("is refused during a run; afterwards the file, its snapshots and its flags go", async () => {
    const { directory, host, store, server, trash, create, listed } = await started();
    const id = await create();
    const hold = createHold();
    // Two replies for one run: the first writes a file through the tool, the second is held back
    // so that the run is still going when the deletion is tried.
    server.reply(toolCall("write", { path: "a.txt", content: "a" }), { text: "Done.", hold });
    const run = host.session(id).agent.prompt("Write");
    await hold.reached;
    await expect(directory.delete(id)).rejects.toThrow("Stop the run before deleting the session.");

    hold.release();
    await run;
    await directory.refresh();
    // Asked for beforehand, because the path cannot be looked up once the session is gone.
    const file = (await directory.details(id)).file ?? "";
    // Gives the store a flag for this session, whose removal is checked at the end.
    directory.markUnread(id);
    await directory.delete(id);
    // The session file goes first, then the folder of snapshots beside it, which has the same name
    // with another ending.
    expect(trash.mock.calls).toEqual([[file], [file.replace(".jsonl", ".snapshots")]]);
    expect([listed(id), store.state.sessions]).toEqual([undefined, {}]);
  });

  test("a session that is being opened is closed first, and none opens from a file on its way to the trash", async () => {
    const { directory, host, project, trash, save } = await started();
    const [first, second] = [await save(["One"]), await save(["Two"])];
    // The deletion comes while the host is still opening the file, so it has to deal with a
    // session that is not quite open yet.
    await Promise.all([host.open(first.file, project.id), directory.delete(first.id)]);
    expect(host.list()).toEqual([]);

    const late: Promise<unknown>[] = [];
    // Tries to open the file in the middle of its deletion. The attempt is collected and not
    // awaited here, so the deletion does not have to wait for it.
    trash.mockImplementationOnce((path) => {
      late.push(host.open(path, project.id).catch(() => "refused"));
      return rm(path);
    });
    await directory.delete(second.id);
    expect([await Promise.all(late), directory.snapshot().sessions]).toEqual([["refused"], []]);
  });

  test("a session that the trash refuses stays open", async () => {
    const { directory, host, trash, create } = await started();
    const id = await create();
    host.session(id).rename("Kept");
    // Refuses each call, so neither the file nor its snapshots can go.
    trash.mockRejectedValue(new Error("No trash here."));

    await expect(directory.delete(id)).rejects.toThrow("No trash here.");
    // A failed deletion must not cost the user the open session.
    expect(host.isOpen(id)).toBe(true);
  });
});
