// A hosted session on a real SSH server: what the agent, the files pane, git and the designs do there.
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test } from "vitest";
import { ROOT } from "../../../scripts/lib/project.js";
import { prototype } from "../../testing/designs";
import { tempFolder, writeFiles } from "../../testing/folders";
import { addBareRemote, tempRepository, writeScript } from "../../testing/git";
import { hostProject, textsOf, WORKSPACE } from "../../testing/host-project";
import { isAlive } from "../../testing/processes";
import { sshTest, testMachine } from "../../testing/remote";
import type { SshdOptions } from "../../testing/sshd";
import { followStream } from "../../testing/stream-follower";
import type { Files } from "../../testing/write-files";
import { htmlExport } from "../design/design-export";
import { FileIndex } from "../files/file-index";
import { GitService } from "../git/git-service";
import { machineGitFiles, machineToolRunner } from "./machine-tools";
import { listRemoteFiles } from "./remote-files";
import { firstMirror, makeLocalFolder, RemotePaths } from "./remote-paths";
import { machineGit, remoteTarget } from "./remote-session";

/** The one that the agent's package brings. */
const { rgPath } = createRequire(join(ROOT, "packages/cli/package.json"))("@vscode/ripgrep");

/**
 * Spread into `toolCall`, so the tool's name has to come first and its arguments second.
 */
type Call = [tool: string, args: Record<string, unknown>];

/** `files` are those of the home folder; the workspace is "app" in it unless `folder` names another. */
async function onServer(files: Files, options: SshdOptions & { folder?: string } = {}) {
  // The server's home is a folder that this process reaches too. The tests therefore prepare and
  // check it with `node:fs`, without going through the connection that they test.
  const { machine, home, sshd } = await testMachine(options);
  const folder = options.folder ?? join(home, "app");
  writeFiles(home, files);
  mkdirSync(folder, { recursive: true });
  const paths = new RemotePaths(tempFolder(), folder);
  // `RemotePaths` only computes names, so the mirror has to be made before a session can open in
  // it. With a root of /tmp/m and a folder /srv/app, it is /tmp/m/srv/app.
  await makeLocalFolder(paths.root, folder, process.platform);
  const place = { machine, name: "atlas", paths, sessionDir: tempFolder() };
  // A function, so that each call gives a target with its own git and file index, over the same
  // machine, mirror and session folder.
  const target = () => remoteTarget(place, machineGit(place), new FileIndex(), String);
  const read = (path: string) => readFileSync(join(home, path), "utf8");

  async function openSession(approvalMode: "auto-edit" | "auto" = "auto-edit") {
    const project = await hostProject({
      settings: { approvalMode, defaultTools: ["read", "write", "edit", "ls", "find", "grep", "bash"] },
      options: { remote: target },
    });
    const { host, server } = project;
    // The host is given the mirror's path as the working folder, not the server's.
    const watched = project.watch(host.session(await host.create(WORKSPACE, paths.localCwd)));
    /** What the model is told of each call; the user allows whatever is asked. */
    async function told(...calls: Call[]): Promise<string[]> {
      // Each scripted reply answers one request. With 2 requests so far and 3 calls, "Go" goes out
      // as request 2, and the results come back as the last text of requests 3, 4 and 5, which is
      // `slice(3, 6)`. A call that makes the model answer something in between would shift this
      // count.
      const first = server.requests.length + 1;
      await watched.say("Go", ...calls.map((call) => toolCall(...call)), "Done.");
      return server.requests.slice(first, first + calls.length).map(({ lastText }) => lastText);
    }
    const asked: unknown[] = [];
    project.told.onDecision.mockImplementation((_, decision) => {
      asked.push(decision);
      // The decision is answered after the callback has returned, not from inside the notification
      // that announces it. It is recorded first, so `asked` keeps the order in which the questions
      // came.
      queueMicrotask(() =>
        watched.session.decisions.answer(decision.id, { kind: "approval", answer: { kind: "once" } }),
      );
    });
    return { ...watched, server, told, asked };
  }
  return { machine, sshd, home, folder, paths, target, read, openSession };
}

sshTest("the agent reads, writes and lists by any kind of path, and is told its own path back", async () => {
  const { home, folder, paths, read, openSession } = await onServer({
    "AGENTS.override.md": "Rules of the home.",
    "AGENTS.md": "Rules of nobody.",
    "app/CLAUDE.md": "Rules of the app.",
    "app/@types/a.d.ts": "typed",
    "app/sub/real.md": "one",
    "notes.txt": "noted",
  });
  symlinkSync("sub/real.md", join(folder, "link.md"));
  symlinkSync("sub", join(folder, "linked"));
  const { told, server, asked } = await openSession();
  // The leading dash would pass for an option, and the spaces, quotes and newline would break a
  // shell line that does not quote the name. The wide space and the Japanese letters must come
  // back unchanged as well.
  const odd = "-a 'b'\n\"c\"\u3000議事録.txt";
  expect(
    await told(
      ["read", { path: "~/notes.txt" }],
      ["read", { path: `${folder}/@types/a.d.ts` }],
      ["read", { path: "@types/a.d.ts" }],
      ["read", { path: "@gone.txt" }],
      ["write", { path: "~/new/x.txt", content: "x" }],
      ["write", { path: odd, content: "odd" }],
      ["write", { path: folder, content: "" }],
      ["edit", { path: "link.md", edits: [{ oldText: "one", newText: "two" }] }],
      ["ls", {}],
      ["find", { pattern: "**/[!c]*.{md,ts}" }],
    ),
  ).toEqual([
    "noted",
    "typed",
    "typed",
    `ENOENT: no such file or directory, access '${folder}/gone.txt'`,
    "Wrote 1 bytes to ~/new/x.txt.",
    `Wrote 3 bytes to ${odd}.`,
    `${folder} is a folder, not a file.`,
    "Applied 1 edit to link.md.",
    `${odd}\n@types/\nCLAUDE.md\nlink.md\nlinked/\nsub/`,
    "@types/a.d.ts\nsub/real.md",
  ]);
  expect([read("new/x.txt"), read(`app/${odd}`), read("app/sub/real.md")]).toEqual(["x", "odd", "two"]);
  // `Machine.writeFile` replaces a link at its path, so an edit of link.md has to write to
  // sub/real.md, or the link would be a plain file by now. The mirror is still empty: no write or
  // edit has landed on this computer's side.
  expect([lstatSync(join(folder, "link.md")).isSymbolicLink(), readdirSync(paths.localCwd)]).toEqual([true, []]);
  const { system } = await server.request(0);
  expect(system.match(/Rules of \w+ \w+|Working folder: .*/g)?.sort()).toEqual([
    "Rules of the app",
    "Rules of the home",
    `Working folder: ${folder}`,
  ]);
  // The match above is sorted and says nothing about order. The rules of the home must come before
  // those of the folder inside it.
  expect(system.indexOf("of the home")).toBeLessThan(system.indexOf("of the app"));

  // Nothing outside the project is written unasked, by whichever name.
  writeFiles(home, { ".ssh/rc": "" });
  // Leads from the app folder to .ssh in the home. By its name alone, "innocent/rc" would pass for
  // a file of the project.
  symlinkSync("../.ssh", join(folder, "innocent"));
  await told(...["x/../../.profile", "innocent/rc"].map((path): Call => ["write", { path, content: "" }]));
  // `asked` has gathered since the session opened, so its first entry is the earlier write to
  // ~/new/x.txt. The writes and the edit inside the folder are missing here because "auto-edit"
  // lets them through. "x/../../.profile" resolves to the home's .profile, and the link is shown
  // with both its name and its target.
  expect(asked).toMatchObject([
    { approval: { subject: { path: join(home, "new/x.txt") } } },
    { approval: { subject: { path: join(home, ".profile") } } },
    { approval: { subject: { path: "innocent/rc", target: join(home, ".ssh/rc") } } },
  ]);
});

sshTest("the agent does not write over what the user has saved on the server since it read that", async () => {
  const { read, openSession } = await onServer({ "app/a.txt": "one" });
  const { told, session } = await openSession();
  const reading: Call = ["read", { path: "a.txt" }];
  const writing: Call = ["write", { path: "a.txt", content: "two" }];
  await told(reading);
  const { service } = session.files;
  const view = await service.read("a.txt", false);
  // Saves through the files pane's service, not through a tool of the agent, so what the agent
  // last read is now out of date. The hash says which text the save is based on.
  await service.write("a.txt", "the user's", (view.kind === "text" && view.hash) || "");
  expect(await told(writing)).toEqual([expect.stringMatching(/^a\.txt has changed since you last read it\./)]);
  expect(read("app/a.txt")).toBe("the user's");
  // The refusal lasts until the agent reads the file again. After that the same write goes
  // through.
  expect(await told(reading, writing)).toEqual(["the user's", "Wrote 3 bytes to a.txt."]);
});

sshTest("Auto-approve is told the server's folder, and where a link there leads", async () => {
  const { home, folder, openSession } = await onServer({ "other/deploy.sh": "" });
  symlinkSync("../other/deploy.sh", join(folder, "notes.txt"));
  const { say, server } = await openSession("auto");
  // The second reply is the verdict on the call, not a turn of the agent. Request 1 is therefore
  // the question put to the approving model, and its last text is the JSON that is parsed below.
  await say("Note it", toolCall("write", { path: "notes.txt", content: "x" }), '{"decision":"block"}', "Blocked.");
  expect(JSON.parse(server.requests[1]?.lastText ?? "")).toMatchObject({
    workingFolder: folder,
    call: { writesTo: join(home, "other/deploy.sh") },
  });
});

sshTest("Auto-approve leaves it to the user whether git runs a program that a repository there names", async () => {
  const { root, git } = tempRepository({ "docs/a.txt": "" });
  const { told, asked } = await (await onServer({}, { folder: join(root, "docs") })).openSession("auto");
  const looking: Call = ["bash", { command: "git status --short" }];
  await told(looking);
  expect(asked).toEqual([]);
  // Until the index names it, this inner repository is no submodule of the outer one. The last of
  // the three git calls changes that.
  git("init", "-q", "in");
  git("-C", "in", "config", "core.fsmonitor", "./watch");
  // Mode 160000 marks an index entry as a submodule, the mode that `LIST_SUBMODULES` filters for.
  // From here on `git status` also looks into "in", whose own config names a program to run. That
  // is why the same command, let through a moment ago, now goes to the user.
  git("update-index", "--add", "--cacheinfo", `160000,${git("rev-parse", "HEAD")},in`);
  await told(looking);
  expect(asked).toMatchObject([{ approval: { subject: looking[1] } }]);
});

sshTest("an instruction file that is a link is read only where it stays in its folder", async () => {
  const { home, folder, target } = await onServer({ ".ssh/id": "The key.", "docs/rules.md": "Rules of the home." });
  symlinkSync("docs/rules.md", join(home, "AGENTS.md"));
  // This link leaves the app folder for .ssh, while the one in the home leads to a file below the
  // home. Only the second may be read.
  symlinkSync("../.ssh/id", join(folder, "AGENTS.md"));
  expect(await target().contextFiles()).toEqual([{ path: join(home, "AGENTS.md"), content: "Rules of the home." }]);
});

/**
 * Giving a file to another account takes root.
 */
const rootTest = process.getuid?.() === 0 ? sshTest : test.skip;
rootTest("a stranger's file above the folder gives no instructions", async () => {
  const { home, folder, target } = await onServer({ "AGENTS.md": "The stranger's.", "CLAUDE.md": "The user's." });
  writeFiles(folder, { "AGENTS.md": "A colleague's." });
  for (const place of [home, folder]) chownSync(join(place, "AGENTS.md"), 4711, 4711);
  const read = async () => (await target().contextFiles()).map(({ content }) => content);
  // Above the folder, the stranger's AGENTS.md is passed over and the user's CLAUDE.md takes its
  // place. In the session's own folder, a file of another owner still counts.
  expect(await read()).toEqual(["The user's.", "A colleague's."]);
  // Now any account could have put that file there, so it no longer counts either.
  chmodSync(folder, 0o777);
  expect(await read()).toEqual(["The user's."]);
});

sshTest("of this computer the agent reads its skills and saved outputs, and the side task nothing", async () => {
  // It shares this computer's disk, and is made blind to it.
  const { home, paths, openSession } = await onServer({}, { refusedRequests: "open" });
  // Lies above the mirror on this computer, where a search upwards from the session's local folder
  // would come across it.
  writeFiles(paths.root, { "AGENTS.md": "Rules of this computer." });
  const { told, server, session } = await openSession();
  // Enough lines to be cut short. The tool then saves the whole output on this computer and names
  // the file in its answer, from which the next line takes the path.
  const [output = ""] = await told(["bash", { command: "seq 5000" }]);
  const saved = /All of it: (.*)\]/.exec(output)?.[1] ?? "";
  // The saved output does not lie in a folder of this test, so it is removed here.
  onTestFinished(() => rmSync(saved));
  const skill = /\((\S*write-skill.SKILL\.md)\)/.exec(server.requests[0]?.system ?? "")?.[1] ?? "";
  writeFiles(home, { "secret.txt": "secret" });
  // The second path starts in the skill's folder and climbs out of it. Leave to read a skill must
  // not extend to what lies above it.
  const others = [join(home, "secret.txt"), `${dirname(skill)}/../../package.json`];
  expect(await told(...[saved, skill, ...others].map((path): Call => ["read", { path }]))).toEqual([
    expect.stringMatching(/^1\n2\n/),
    expect.stringContaining("name: write-skill"),
    ...others.map(() => expect.stringContaining("Permission denied for /")),
  ]);

  const next = server.requests.length;
  server.reply(toolCall("read", { path: others[0] }), "No.");
  await session.conversation.sideTask().send("Look");
  // Request `next` carries "Look", and the one after it the result of the read.
  const { system, lastText } = await server.request(next + 1);
  expect([system.includes("Rules of this computer"), lastText]).toEqual([
    false,
    expect.stringContaining("Permission denied"),
  ]);
  await expect(session.panel.devServers.start("web", "user")).rejects.toThrow("this folder is on a server");
});

sshTest.each([
  ["ripgrep", [dirname(rgPath)]],
  ["what the system has", []],
])("the agent searches with %s", async (_, path) => {
  // The cases a search can trip over: a line ending in CRLF, whose CR must not show, a file name
  // with a newline, a file called "-", which many programs take for their input, and a match
  // inside .git that must not be found.
  const files = {
    "app/src/a.ts": "before\nneedle 字\r\n",
    "app/b\nc.md": "Needle",
    "app/-": "-x",
    "app/.git/c": "needle",
  };
  const { told } = await (await onServer({ ...files, "many.txt": "hay\n".repeat(100_000) }, { path })).openSession();
  // Both runs must give the same answers, with or without ripgrep. Only the message for the
  // unclosed "(" differs by program, hence the three wordings.
  expect(
    await told(
      ["grep", { pattern: "needle", ignoreCase: true, context: 1 }],
      ["grep", { pattern: "eedle", glob: "*.{ts,js}" }],
      ["grep", { pattern: "eedle", glob: "!./src/*.ts" }],
      ["grep", { pattern: "-x", path: "-", literal: true }],
      ["grep", { pattern: "hay", path: "~/many.txt", limit: 2 }],
      ["grep", { pattern: "nothing" }],
      ["grep", { pattern: "(" }],
      ["grep", { pattern: "a", path: "gone" }],
      // Without a path, rg searches its input when that is a pipe.
      ["bash", { command: "test -c /dev/stdin && echo no pipe" }],
    ),
  ).toEqual([
    "b\nc.md:1: Needle\nsrc/a.ts-1- before\nsrc/a.ts:2: needle 字",
    "src/a.ts:2: needle 字",
    "b\nc.md:1: Needle",
    "-:1: -x",
    "many.txt:1: hay\nmany.txt:2: hay\n\n[2 matches limit reached. Use limit=4 for more, or refine pattern]",
    "No matches found",
    expect.stringMatching(/Unmatched|unclosed|not balanced/),
    "Path not found: gone",
    "no pipe",
  ]);
});

sshTest(
  "commands run there with a time limit, in the background and for subagents, and tell of a lost link",
  async () => {
    const { machine, sshd, folder, read, openSession } = await onServer({});
    const { told, session, server, say } = await openSession();
    // sshd sets `SSH_CONNECTION`, so exit code 3 shows that the command ran on the server and that
    // its code came back.
    const where = 'echo "$PWD $TOLVAN_MODEL"; test -n "$SSH_CONNECTION" && exit 3';
    expect(await told(["bash", { command: where }], ["bash", { command: "sleep 100", timeout: 0.2 }])).toEqual([
      expect.stringMatching(`^${folder} scripted.*\n\nCommand exited with code 3$`),
      expect.stringContaining("Command timed out after 0.2 seconds"),
    ]);

    // `exec` keeps the process id, so the number in "pid" is that of the sleep itself and not of a
    // shell around it.
    const [started = ""] = await told(["bash", { command: "echo $$ >pid; exec sleep 100", run_in_background: true }]);
    await expect.poll(() => read("app/pid")).toMatch(/\d\n/);
    await told(["task_stop", { task_id: /cmd-\w+/.exec(started)?.[0] }]);
    // Checked without polling: the process has to be gone by the time `task_stop` has answered.
    expect(isAlive(Number(read("app/pid")))).toBe(false);

    await say(
      "Ask",
      toolCall("agent", { description: "Look", prompt: "Look", run_in_background: false }),
      toolCall("read", { path: "pid" }),
      "Seen.",
      "Done.",
    );
    // The last request returns the subagent's answer to the main agent. The one before it is the
    // subagent's own, with the result of its read.
    expect(server.requests.at(-2)).toMatchObject({
      lastText: expect.stringMatching(/^\d+/),
      system: expect.stringContaining(`Working folder: ${folder}`),
    });

    // Not awaited, since the link must be cut while the command runs. The loop goes on only while
    // `echo` succeeds, so it would end by itself if its output broke along with the connection.
    // The `ls` that follows has to find a new connection.
    const cutOff = told(["bash", { command: "touch begun; while echo; do sleep 0.1; done" }], ["ls", {}]);
    await expect.poll(() => readdirSync(folder)).toContain("begun");
    sshd.cut();
    const [lost = "", listed] = await cutOff;
    expect([lost, listed]).toEqual([
      expect.stringContaining("The connection to atlas was lost; Tolvan is reconnecting."),
      "begun\npid",
    ]);
    const group = Number(/as process group (\d+)\.$/.exec(lost)?.[1]);
    expect(isAlive(group)).toBe(true);
    // A negative number addresses the whole process group, and "--" keeps it from being read as an
    // option.
    await told(["bash", { command: `kill -- -${group}` }]);
    await expect.poll(() => isAlive(group)).toBe(false);
    expect(textsOf(session.snapshot, "notice")).toEqual([]);

    // The files pane reads again after a command, but never brings back what the user has ended.
    const pane = followStream(session.files.stream, (watched) => watched);
    const left = told(["bash", { command: "rm begun; exec sleep 100" }]);
    await expect.poll(() => readdirSync(folder)).not.toContain("begun");
    // Ended on purpose, unlike `sshd.cut()`. The state must stay disconnected without a reason,
    // and the pane must not have read again, since that would connect.
    machine.connection.disconnect();
    await left;
    expect([machine.connection.state, pane.events]).toEqual([{ kind: "disconnected", reason: null }, []]);
  },
);

sshTest("the files pane lists, reads and saves, and of two saves of one text only one goes through", async () => {
  const { root, git, read } = tempRepository({
    "a.txt": "\uFEFFone",
    ".gitignore": "out/\n",
    "big.txt": "x".repeat(9_000),
  });
  const { machine, target } = await onServer({}, { folder: root });
  const { files } = target();
  // `listRemoteFiles` takes exit codes 0 and 1 for a listing. A higher one fails the call, but
  // only when no file has arrived.
  await expect(listRemoteFiles(machine, join(root, "gone"))).rejects.toThrow("/gone (exit code 126).");
  writeFiles(root, { "out/built": "", "new.txt": "" });
  symlinkSync("a.txt", join(root, "link"));
  symlinkSync("nowhere", join(root, "broken"));
  symlinkSync("/", join(root, "away"));
  execFileSync("mkfifo", [join(root, "pipe")]);
  git("add", "link");

  // The list must match in length too, so "broken", "pipe" and ".git" are shown to be left out.
  // "away" stays in, marked as outside because it leads to the root.
  expect((await files.list("")).entries).toMatchObject([
    { name: "away", kind: "folder", outside: true },
    { name: "out", ignored: true },
    ...[".gitignore", "a.txt", "big.txt"].map((name) => ({ name, status: null })),
    { name: "link", kind: "file", status: "added" },
    { name: "new.txt", status: "untracked" },
  ]);
  expect((await files.search(".txt")).sort()).toEqual(["a.txt", "big.txt", "new.txt"]);
  expect([await files.read("gone", false), await files.read("big.txt", false)]).toMatchObject([
    { kind: "missing" },
    { size: 9_000 },
  ]);
  await expect(files.read("../x", false)).rejects.toThrow("../x is outside the session's folder.");
  await expect(files.read("out", false)).rejects.toThrow("out is a folder, not a file.");
  // The kind is checked before anything is read, as opening a pipe that nobody writes to would
  // wait.
  await expect(files.read("pipe", false)).rejects.toThrow("pipe is a device or a pipe");

  const view = await files.read("link", false);
  const base = (view.kind === "text" && view.hash) || "";
  // Both names resolve to a.txt, so `withFileLock` runs the saves one after the other. The second
  // finds a text that no longer fits its base. Either may come first, hence the sorting.
  const saves = await Promise.all([files.write("link", "two", base), files.write("a.txt", "two", base)]);
  expect(saves.map(({ kind }) => kind).sort()).toEqual(["changed", "saved"]);
  expect([read("a.txt"), lstatSync(join(root, "link")).isSymbolicLink()]).toEqual(["\uFEFFtwo", true]);

  // A base of null stands for a new file. A save with a hash fails when the file has vanished, and
  // one with null fails when a file is already there.
  expect(await files.write("docs/gone.txt", "mine", base)).toEqual({ kind: "changed" });
  expect(await files.write("docs/gone.txt", "mine", null)).toMatchObject({ kind: "saved" });
  expect(await files.write("docs/gone.txt", "over it", null)).toEqual({ kind: "changed" });
  expect(read("docs/gone.txt")).toBe("mine");
  const script = join(root, "docs/gone.txt");
  chmodSync(script, 0o700);
  // This read records the mode 0o700. Without it, the write after the removal would restore the
  // older mode, which the refused save above had noted.
  await files.read("docs/gone.txt", false);
  rmSync(script);
  await files.write("docs/gone.txt", "again", null);
  expect(statSync(script).mode & 0o777).toBe(0o700);
  // By its name the path is inside the folder, so `resolve` lets it pass. `newPlace` compares
  // where it really lands, /tmp/new, with the real folder and refuses before a folder is made.
  await expect(files.write("away/tmp/new", "", null)).rejects.toThrow("is outside the session's folder.");
});

sshTest("git spares a file that is not UTF-8, and designs stay inside the folder", async () => {
  const { root, git, commit } = tempRepository();
  // In Latin-1 "é" is the single byte E9, which is not valid UTF-8 here. The runner marks such
  // output as lossy, and staging one hunk of it is refused below, because the decoded text no
  // longer holds the file's bytes.
  const latin = (text: string) => writeFileSync(join(root, "latin.txt"), Buffer.from(text, "latin1"));
  latin("caf\xe9\n");
  commit({});
  latin("caf\xe9\nth\xe9\n");
  // 10,000 bytes of text before the NUL that follows in the file's name `x\n"y"`. It still counts
  // as text with 5,001 lines, while x.bin, with a NUL as its second byte, is binary.
  const long = "a\n".repeat(5_000);
  writeFiles(root, { "-new 'file'": "a\nb\n", 'x\n"y"': `${long}\0b`, "x.bin": "a\0", "x.txt": "a\n".repeat(600_000) });
  symlinkSync("latin.txt", join(root, "x-link"));
  const { target, home, sshd } = await onServer({}, { folder: root });
  const remote = target();
  const scope = { kind: "uncommitted" } as const;
  expect(await remote.git.read(root, scope, [])).toMatchObject({
    files: [
      { path: "latin.txt" },
      { path: "-new 'file'", additions: 2 },
      { path: 'x\n"y"', additions: 5_001 },
      ...["x-link", "x.bin", "x.txt"].map((path) => ({ path, additions: 0, binary: true })),
    ],
  });
  const diff = await remote.git.diff(root, { kind: "unstaged" }, "latin.txt");
  const hunk = diff.kind === "text" ? diff.hunks[0]?.id : undefined;
  await expect(remote.git.stage(root, "latin.txt", hunk ?? "")).rejects.toThrow("whole file");
  writeFiles(root, { "cut-off.txt": "a\n".repeat(500_000) });
  // The file just added has 1,000,000 bytes, so the link breaks while it is on its way. The read
  // has to fail instead of passing off a part as the whole.
  sshd.cutAfter(200_000);
  await expect(remote.git.read(root, scope, [])).rejects.toThrow();
  await remote.git.revertAll(root, scope, []);
  expect(git("status", "--porcelain")).toBe("");

  // Made after the status was checked, where it would have shown as untracked.
  symlinkSync(home, join(root, "away"));
  await remote.designFolder.write("design/a.html", "<p>");
  expect([`${await remote.designFolder.read("design/a.html")}`, await remote.designFolder.exists("b")]).toEqual([
    "<p>",
    false,
  ]);
  await expect(remote.designFolder.write("away/new/a.html", "")).rejects.toThrow("is outside the session's folder.");
});

sshTest("a commit and a push are told as done when only their answer was lost with the link", async () => {
  const repository = tempRepository({ "a.txt": "one" });
  const { root, git } = repository;
  addBareRemote(repository);
  writeFiles(root, { "a.txt": "two" });
  const slow = tempFolder();
  const hold = `case "$*" in *" commit "* | *" push "*) touch "${slow}/done"; exec sleep 100 ;; esac`;
  // Runs the real git first and then hangs on a commit or a push, so the work is done but its exit
  // code never arrives. A git that fails ends at once with its own code.
  writeScript(slow, "git", `command -p git "$@" || exit\n${hold}`);
  const { target, sshd } = await onServer({}, { folder: root, path: [slow] });
  const remote = target().git;
  async function cutAfter<Result>(work: Promise<Result>): Promise<Result> {
    await expect.poll(() => readdirSync(slow)).toContain("done");
    // Cleared so that the next call waits for its own git and not for the trace of this one.
    rmSync(join(slow, "done"));
    sshd.cut();
    return work;
  }
  const committed = await cutAfter(remote.commit(root, "Mend it", true));
  expect(committed).toMatchObject({ kind: "done", value: { subject: "Mend it" } });
  expect(await cutAfter(remote.push(root))).toEqual({ kind: "done", value: { pushedTo: "origin/main" } });
  expect(git("rev-parse", "origin/main")).toBe(git("rev-parse", "HEAD"));
});

sshTest("of a grep that does not know our options, the agent reads one line", async () => {
  const small = tempFolder();
  writeScript(small, "grep", `printf "grep: unrecognized option '--null'\\nUsage: grep PATTERN\\n" >&2; exit 2`);
  const { told } = await (await onServer({}, { path: [small] })).openSession();
  expect(await told(["grep", { pattern: "a" }])).toEqual(["grep: unrecognized option '--null'"]);
});

sshTest("a git that is too old for us is told as that", async () => {
  const old = tempFolder();
  const answer = "git: 'restore' is not a git command. See 'git --help'.";
  // Passes everything but `restore` on to the system's git, with a PATH that keeps the script from
  // finding itself. The exit code is 1, not 129, so the runner has to recognise the old git by the
  // word "restore" in the message, which is also among the arguments.
  writeScript(old, "git", `[ "$1" != restore ] && PATH=/usr/bin:/bin exec git "$@"; echo "${answer}" >&2; exit 1`);
  const { root, git } = tempRepository({ "a.txt": "" });
  writeFiles(root, { "a.txt": "a\n" });
  git("add", "-A");
  const { target } = await onServer({}, { folder: root, path: [old] });
  await expect(target().git.unstage(root, "a.txt", null)).rejects.toThrow("Git on atlas is too old");
});

sshTest("a repository whose git hangs or never begins is not taken for a folder without one", async () => {
  const slow = tempFolder();
  writeScript(slow, "git", "exec sleep 100");
  const { machine, folder } = await onServer({ "app/.git/HEAD": "" }, { path: [slow] });
  const run = machineToolRunner(machine, "atlas");
  // The shorter limit is spread in last and so replaces the service's own.
  const git = new GitService((tool, request) => run(tool, { ...request, timeoutMs: 500 }), machineGitFiles(machine));
  expect(await git.read(folder, { kind: "uncommitted" }, [])).toEqual({
    kind: "not-repo",
    refusal: "The command did not end in time.",
  });

  const shell = join(slow, "shell");
  // A login shell that drops its arguments, and with them the command it was to run.
  writeScript(slow, "shell", "exec sh");
  // An sftp server inside sshd does not need the login shell, so files can still be read while
  // commands cannot run.
  const sftp = { sftp: false, config: ["Subsystem sftp internal-sftp"] };
  const deaf = await onServer({ "app/.git/HEAD": "" }, { shell, ...sftp });
  expect(await deaf.target().git.read(deaf.folder, { kind: "uncommitted" }, [])).toMatchObject({
    refusal: expect.stringContaining("did not run the command"),
  });
});

sshTest("a design is not exported without a file that a lost link has kept from it", async () => {
  const { target, sshd } = await onServer({ "app/a.css": "p{}".repeat(50_000) });
  const { designFolder } = target();
  const design = prototype("a", '<link rel="stylesheet" href="files/a.css"><img src="files/gone.png">');
  // A file that is really missing leaves its reference in the page, whereas the style sheet is
  // written into it.
  expect(await htmlExport(design, designFolder, "light")).toMatch(/p{}.*files\/gone\.png/s);
  // Less than the 150,000 bytes of the style sheet. `remoteDesignFolder` turns the lost link into
  // `FolderUnreachable`, so it cannot pass for a missing file.
  sshd.cutAfter(50_000);
  await expect(htmlExport(design, designFolder, "light")).rejects.toThrow();
});

// A reserved device name, a forbidden character, a trailing dot, and a single POSIX name that
// Windows would read as a way up. The platform is passed in, so this runs on any system, and the
// error comes before a folder is made.
test.each(["/srv/aux", "/srv/a:b", "/srv/trailing.", "/srv/..\\..\\x"])("Windows cannot mirror %s", async (path) => {
  await expect(makeLocalFolder(tempFolder(), path, "win32")).rejects.toThrow("has a name Windows cannot hold");
});

test("a folder that is added again after the data has moved keeps the mirror that its sessions know", () => {
  const mirror = (data: string, path: string) => join(data, "remote", "atlas", path);
  // The end looked for is "/remote/atlas/srv/shop". The first entry goes on to "web", and the
  // second has "old" between "atlas" and "srv", so only the third matches.
  const stored = ["srv/shop/web", "old/srv/shop", "srv/shop"].map((path) => ({ cwd: mirror("/before", path) }));
  expect(firstMirror(mirror("/now", "srv/shop"), "/now", stored)).toBe(mirror("/before", "srv/shop"));
  // No stored path ends in "/remote/atlas/srv", so the new mirror is kept. A session in a folder
  // below it does not count.
  expect(firstMirror(mirror("/now", "srv"), "/now", stored)).toBe(mirror("/now", "srv"));
});
