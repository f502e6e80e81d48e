/*
 * Drives a machine over SSH against servers that the testing helpers start, and checks the effects
 * from outside, through process ids and node:fs. That works because server and test share one
 * computer. Commands whose process matters go through `started`, which hands back the id, the
 * pending end and a way to stop. Faults come from the server's handle, from its options, or from
 * scripts that take the place of system programs. After a drop many tests run something harmless
 * such as `hasCommand("sh")`, because scripts that a lost link kept back go out with the next
 * command.
 */
import { execFileSync, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import {
  chmodSync,
  chownSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { mountSmallDisk, processesWith } from "../../../testing/faults";
import { tempFolder, writeFiles } from "../../../testing/folders";
import { writeScript } from "../../../testing/git";
import { isAlive } from "../../../testing/processes";
import {
  endpointOf,
  serverAsking,
  sshTerminalTest,
  sshTest,
  testConnection,
  testMachine,
} from "../../../testing/remote";
import {
  Disconnected,
  FileTooLarge,
  type Machine,
  NotFound,
  type RunOptions,
  runChecked,
  runCollected,
  shellQuote,
} from "../machine";

/**
 * Quoting can go wrong on each part: the dash reads as an option, quotes and the newline end a
 * word, `$(touch x)` would run, and printf would fill in `%s`. It has no slash, so it also serves
 * as a file name.
 */
const ODD = "-a b'c\"d\ne\\n!$(touch x)%s 字";

/** Starts a command that prints a process id first. */
async function started(
  machine: Machine,
  command: string,
  options: Pick<RunOptions, "onLeftBehind" | "timeoutMs"> = {},
) {
  const stop = new AbortController();
  // The promise's executor runs at once, so `tell` is the real resolver before the command can
  // print anything.
  let tell = (_: number) => {};
  const told = new Promise<number>((resolve) => {
    tell = resolve;
  });
  // Not awaited here. The promise is returned inside an object, because an async function that
  // returned it bare would settle only when the command ends.
  const end = machine.run(command, {
    cwd: "/",
    signal: stop.signal,
    // Number ignores the line break, so "4711\n" gives 4711. Later chunks call `tell` again, which
    // does nothing to a settled promise.
    onData: (chunk) => tell(Number(chunk)),
    ...options,
  });
  const pid = await told;
  // The command may have ended by then, and a signal to a number that nobody has would throw.
  onTestFinished(() => void (isAlive(pid) && process.kill(pid, "SIGKILL")));
  return { pid, end, stop: () => stop.abort() };
}

sshTest("runs commands with any folder, variable, input and length, and tells how they ended", async () => {
  const { machine, home } = await testMachine();
  const cwd = join(home, ODD);
  await machine.mkdir(cwd);
  // The colon ignores its arguments, so the padding changes nothing but the length: 5,000 quotes,
  // each of which must be escaped.
  for (const padding of ["", "'".repeat(5_000)]) {
    const command = `: ${shellQuote(padding)}; pwd; printf %s "$ODD"; cat; echo bad >&2; exit 3`;
    const { end, stdout, stderr } = await runCollected(machine, command, { cwd, env: { ODD }, stdin: "in\nput" });
    expect([end, `${stdout}`, `${stderr}`]).toEqual([{ kind: "exit", code: 3 }, `${cwd}\n${ODD}in\nput`, "bad\n"]);
  }
  const late = await runCollected(machine, "echo The hook waits. >&2; sleep 100", { cwd: "/", timeoutMs: 500 });
  expect(`${late.stderr}`).toMatch(/^The hook waits\.\n.*The command did not end in time\.$/s);
  await expect(runChecked(machine, "exit 3", "/")).rejects.toThrow("The command failed (exit code 3).");
  await expect(runChecked(machine, "touch ran", join(home, "gone"))).rejects.toThrow("gone");
  expect(await machine.facts()).toMatchObject({ os: process.platform, home });
  expect([await machine.hasCommand("sh"), await machine.hasCommand(ODD)]).toEqual([true, false]);

  // Both hold the channel open after the exit. The first is silent, so two rounds of 500 ms end
  // the wait. The second prints every 0.1 s and no round is silent; with the output whole, it
  // takes the limit of ten rounds, about 5 s.
  const leaving = ["sleep 100 & echo $!", "sh -c 'while echo $$; do sleep 0.1; done' &"];
  const left = await Promise.all(leaving.map((command) => started(machine, command)));
  for (const { end, pid } of left) expect([await end, isAlive(pid)]).toEqual([{ kind: "exit", code: 0 }, true]);

  // It ends in time, but we sleep until long after.
  const inTime = await started(machine, "echo $$; sleep 0.2", { timeoutMs: 12_000 });
  // Blocks the whole thread, so that neither timers nor socket events get through, as in a
  // computer asleep. On waking the limit of 12 s has passed, yet the exit from after 0.2 s is
  // still waiting to be read and has to win.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 13_500);
  expect(await inTime.end).toEqual({ kind: "exit", code: 0 });
});

sshTest(
  "stops a command with its children: also one that ignores TERM, has barely begun, or lies behind a dead link",
  async () => {
    const { machine, sshd, home } = await testMachine({ keepaliveIntervalMs: 3_000 });
    // An ignored signal stays ignored across exec, so the inner shell and its sleep are both deaf
    // to TERM. Only KILL ends them, which comes later; that is why their death is polled for
    // further down and not expected right after the end.
    const deaf = await started(machine, "(trap '' TERM; exec sh -c 'echo $$; exec sleep 100 >/dev/null 2>&1') & wait");
    deaf.stop();
    expect(await deaf.end).toEqual({ kind: "aborted" });

    const early = new AbortController();
    const end = machine.run("sleep 100; : barely begun", { cwd: home, signal: early.signal });
    // So early the command has hardly told its id, and a stop script needs that. `start` then
    // makes up for the stop when the id arrives. As no id is printed here, the words after the
    // sleep serve to find the process.
    setImmediate(() => early.abort());
    expect(await end).toEqual({ kind: "aborted" });
    await expect.poll(() => isAlive(deaf.pid)).toBe(false);

    const cutOff = await started(machine, "echo $$; exec sleep 100");
    // The link stays open but carries nothing, so the stop gets no answer and `run` gives up after
    // 3 s. Once the keepalives have found the link dead, the next command connects anew and the
    // owed script ends the process.
    sshd.silence();
    cutOff.stop();
    expect(await cutOff.end).toEqual({ kind: "aborted" });
    await expect.poll(() => machine.hasCommand("sh"), { timeout: 40_000 }).toBe(true);
    await expect.poll(() => isAlive(cutOff.pid)).toBe(false);
    expect(processesWith("barely begun", home)).toEqual([]);
  },
);

sshTest("lets commands wait for a free channel, and stops one while all are taken", async () => {
  const { machine, home } = await testMachine({ config: ["MaxSessions 3"] });
  const numbers = Array.from({ length: 12 }, (_, number) => `${number}\n`);
  expect(await Promise.all(numbers.map((number) => runChecked(machine, `echo ${number}`, "/")))).toEqual(numbers);

  // Two holders and the SFTP channel behind `home` take all three sessions. The third command
  // can't begin until a holder ends, so it must not be awaited here.
  const holders = [
    await started(machine, "echo $$; exec sleep 100"),
    await started(machine, "echo $$; exec sleep 100"),
  ];
  const waiting = started(machine, "echo $$; exec sleep 100");
  expect(await machine.home()).toBe(home);
  // Stopping the first holder lets the waiting command begin, which is why that one comes second.
  // `home` is asked after each stop to show that files stay within reach.
  for (const next of [holders[0], waiting, holders[1]]) {
    const holder = await next;
    holder?.stop();
    await expect.poll(() => isAlive(holder?.pid ?? 0)).toBe(false);
    expect(await machine.home()).toBe(home);
  }

  const single = await testMachine({ config: ["MaxSessions 1"] });
  await expect(runChecked(single.machine, "true", "/")).rejects.toThrow("Tolvan needs at least two.");
});

sshTest("keeps a login script's talk out of output and files, and says why files cannot be reached", async () => {
  // sshd runs this for SFTP as well as for commands, so the greeting comes before the file
  // protocol too. "Hi" has no line break: the talk must be cut off in the middle of a line.
  const talking = await testMachine({
    config: ['ForceCommand echo 字 g; printf Hi >&2; eval "$SSH_ORIGINAL_COMMAND"'],
  });
  const { stdout, stderr } = await runCollected(talking.machine, "echo out; echo err >&2", { cwd: "/" });
  expect([`${stdout}`, `${stderr}`]).toEqual(["out\n", "err\n"]);
  expect(await talking.machine.home()).toBe(talking.home);

  const without = await testMachine({ sftp: false, config: ["MaxSessions 2"] });
  // With room for two sessions, failed attempts that kept their channels would leave none for the
  // echo below.
  for (let tries = 0; tries < 3; tries++) await expect(without.machine.facts()).rejects.toThrow("it offers no SFTP");
  expect(await runChecked(without.machine, "echo fine", "/")).toBe("fine\n");

  const locked = await testMachine({
    sftp: false,
    config: ["ForceCommand echo This account is not available.; exit 1"],
  });
  await expect(runChecked(locked.machine, "true", "/")).rejects.toThrow("This account is not available.");
});

sshTest("fails where another program takes the command's place, which gets no input to run", async () => {
  const shell = join(tempFolder(), "shell");
  // `exec sh` would read its input as commands, and the two exits look like a command's own
  // success or failure. All three must be told as not having run. The input is held back until a
  // bare `:` has begun on the link, so `touch made` leaves nothing in the home folder.
  for (const instead of ["exec sh", "exit 0", "exit 3"]) {
    writeScript(dirname(shell), "shell", instead);
    const { machine, home } = await testMachine({ shell, sftp: false });
    for (const stdin of [undefined, "touch made\n"]) {
      await expect(runCollected(machine, "true", { cwd: "/", stdin })).rejects.toThrow("did not run the command");
    }
    expect(readdirSync(home)).toEqual([]);
  }
});

sshTest("brings the end of a long output over a slow link", async () => {
  // At 600,000 bytes a second the output takes about 3.5 s, some seven rounds of waiting, while
  // the exit may be told long before. Rounds must not count while output is missing, or a slower
  // link would lose the last line.
  const { machine } = await testMachine({ bytesPerSecond: 600_000 });
  // Of what no longer fits into the channel's window, a part stays in the server's pipe.
  const command = "head -c 2130000 /dev/zero; echo 3 tests failed";
  const { stdout } = await runCollected(machine, command, { cwd: "/", onLeftBehind() {} });
  expect(`${stdout.subarray(2_130_000)}`).toBe("3 tests failed\n");
});

sshTest("reads, replaces, lists and removes files", async () => {
  const { machine, home } = await testMachine();
  // ODD has 29 bytes in UTF-8, so the name has 249, close to the 255 that common file systems
  // allow. A temporary name made by adding a long suffix to it would not fit.
  const file = join(home, `${ODD}${"n".repeat(220)}`);
  for (const size of [0, 65_536, 5_000_001]) {
    const bytes = randomBytes(size);
    await machine.writeFile(file, bytes);
    expect([bytes.equals(readFileSync(file)), bytes.equals(await machine.readFile(file, size))]).toEqual([true, true]);
  }
  // The limit is inclusive: 5,000,001 bytes were read above with a limit of just that, and one
  // less is refused.
  await expect(machine.readFile(file, 5_000_000)).rejects.toThrow(FileTooLarge);
  chmodSync(file, 0o750);
  await machine.writeFile(file, "short");
  expect(statSync(file).mode & 0o777).toBe(0o750);
  // Files in /proc claim a size of 0 and have content all the same, so reading must go on to the
  // end and not by the size.
  if (existsSync("/proc/version"))
    expect(await machine.readFile("/proc/version", 999)).toEqual(readFileSync("/proc/version"));

  writeFiles(home, { "tree/leaf": "" });
  symlinkSync("nowhere", join(home, "link"));
  execFileSync("mkfifo", [join(home, "pipe")]);
  expect((await machine.list(home)).map(({ kind }) => kind).sort()).toEqual(["directory", "file", "other", "symlink"]);
  await expect(machine.writeFile(join(home, "tree"), "")).rejects.toThrow(`${home}/tree is a folder, not a file.`);
  await expect(machine.readFile(join(home, "pipe"), 10)).rejects.toThrow("is a device or a pipe");
  await expect(machine.realPath(join(home, "link"))).rejects.toThrow(NotFound);
  await expect(machine.remove(join(home, "tree"), false)).rejects.toThrow();
  for (const name of readdirSync(home)) await machine.remove(join(home, name), name === "tree");
  expect([readdirSync(home), await machine.stat(file)]).toEqual([[], undefined]);
});

sshTest("leaves a file whole when the link drops in a write, and tells if it had gone well", async () => {
  const { machine, sshd, home } = await testMachine();
  const file = join(home, "secret.txt");
  await machine.writeFile(file, "before");
  // Falls in the middle of the 8,000,000 bytes. What has arrived lies in a temporary file that
  // others can't read, and the old file is untouched.
  sshd.cutAfter(3_000_000);
  await expect(machine.writeFile(file, Buffer.alloc(8_000_000))).rejects.toThrow(Disconnected);
  const [temporary = ""] = readdirSync(home).filter((name) => name.endsWith(".tmp"));
  expect(statSync(join(home, temporary)).mode & 0o777).toBe(0o600);
  expect(`${await machine.readFile(file, 10)}`).toBe("before");
  // No polling: the unfinished copy must be gone by the time the read over the new connection
  // returns.
  expect(readdirSync(home)).toEqual(["secret.txt"]);

  const slow = await testMachine({ roundTripMs: 300 });
  const inPlace = slow.machine.writeFile(join(slow.home, "a"), "after");
  // The name appears when the file is in place, while the answer is still on its slow way back.
  // The cut loses that answer, so the write has to find out for itself that it went well, and must
  // not reject.
  await expect.poll(() => readdirSync(slow.home), { interval: 5, timeout: 40_000 }).toContain("a");
  slow.sshd.cut();
  await inPlace;
});

sshTest("ends a command that a drop or an impatient server has cut off, but no stranger with its number", async () => {
  const { machine, sshd } = await testMachine();
  // `env -i` drops the tag that our commands carry in their environment, and exec keeps the
  // process id. To the stop script it looks like a foreign process that was given the number of
  // one of ours.
  const stranger = await started(machine, "exec env -i sh -c 'echo $$; exec sleep 100'");
  const running = await started(machine, "echo $$; exec sleep 100");
  sshd.cut();
  expect(await running.end).toMatchObject({ kind: "disconnected" });
  await machine.hasCommand("sh");
  await expect.poll(() => isAlive(running.pid)).toBe(false);
  expect(isAlive(stranger.pid)).toBe(true);

  // The drop comes before what the command says of itself.
  const slow = await testMachine({ roundTripMs: 300 });
  // Cut off before its id is known, the command can be found only by the tag in its environment.
  const unknown = slow.machine.run(`touch ${slow.home}/begun; sleep 100; : unheard`, { cwd: slow.home });
  await expect.poll(() => readdirSync(slow.home), { interval: 5, timeout: 40_000 }).toContain("begun");
  slow.sshd.cut();
  await Promise.allSettled([unknown]);
  await slow.machine.hasCommand("sh");
  await expect.poll(() => processesWith("unheard", slow.home)).toEqual([]);

  // The server closes a channel that was quiet for 4 s but leaves the process running. The link
  // still lives, so the stop goes over it at once.
  const strict = await testMachine({ config: ["ChannelTimeout session:command=4s"] });
  const quiet = await started(strict.machine, "echo $$; exec sleep 100");
  expect(await quiet.end).toEqual({ kind: "disconnected", reason: "The channel closed." });
  await expect.poll(() => isAlive(quiet.pid)).toBe(false);
});

sshTest(
  "hangs up on what commands have left running when asked or long alone, but not when the link drops",
  async () => {
    const folder = tempFolder();
    // The watchers' minutes last until the night, and no time from then on.
    const minute = `[ "$1" = 60 ] || exec /bin/sleep "$1"; until [ -e ${folder}/night ]; do /bin/sleep 0.1; done`;
    writeScript(folder, "sleep", minute);
    // Like fish, and unlike bash, it would stay between the server and the command.
    const { machine, sshd } = await testMachine({ shell: "/bin/dash", path: [folder] });
    // Another client of the same server. It does not come back after the cut, so nobody calls off
    // the watcher of its command.
    const forgotten = testConnection(endpointOf(sshd), { known: sshd.knownHost }).machine;
    const hangUps: (() => Promise<void>)[] = [];
    const options = { onLeftBehind: (hangUp: () => Promise<void>) => hangUps.push(hangUp) };
    async function leave(on: Machine, prefix = ""): Promise<number> {
      const command = `${prefix} sh -c 'echo $$; exec sleep 100 >/dev/null 2>&1' &`;
      const { pid, end } = await started(on, command, options);
      await end;
      return pid;
    }
    // One after the other, since the first three entries of `hangUps` must belong to these. The
    // one under nohup ignores the hang-up, as it would when a terminal closes.
    const ofOneSession = [await leave(machine), await leave(machine), await leave(machine, "nohup")];
    const ofAnother = await leave(machine);
    const printing = await started(machine, "echo $$; while echo; do sleep 0.1; done", options);
    const alone = await leave(forgotten);
    const living = () => [...ofOneSession, ofAnother, printing.pid, alone].map(isAlive);

    await Promise.all(hangUps.slice(0, 3).map((hangUp) => hangUp()));
    await expect.poll(living).toEqual([false, false, true, true, true, true]);
    sshd.cut();
    expect(await printing.end).toMatchObject({ kind: "disconnected", leftRunning: printing.pid });
    // Four commands still live, and each one's watcher must have begun its minute before the
    // connection returns. Arguments are matched between zero bytes, so that 60 is not found within
    // a longer number.
    await expect.poll(() => processesWith(`${folder}/sleep`, "\x0060\0").length).toBe(4);
    await machine.hasCommand("sh");
    writeFiles(folder, { night: "" });
    // Coming back has called off the watchers of this machine's commands, so nightfall ends just
    // the one of the client that stayed away.
    await expect.poll(living, { timeout: 40_000 }).toEqual([false, false, true, true, true, false]);
    await Promise.all(hangUps.map((hangUp) => hangUp()));
    await expect.poll(living).toEqual([false, false, true, false, false, false]);
  },
);

sshTest("tells of which commands nothing runs any more", async () => {
  const { machine } = await testMachine();
  const runs: (() => boolean)[] = [];
  const onLeftBehind = (_: unknown, mayRun: () => boolean) => void runs.push(mayRun);
  for (const command of ["sleep 100 >/dev/null 2>&1 & echo $!", "echo $$"]) {
    await (await started(machine, command, { onLeftBehind })).end;
  }
  // `mayRun` answers at once from what is known and starts a look at the server, so the first
  // round may still say true for both.
  await expect.poll(() => runs.map((mayRun) => mayRun())).toEqual([true, false]);
});

test("tells of a command that the server did not confirm, and hangs up once more when that happens to it", async () => {
  let isDeaf = false;
  const endpoint = await serverAsking(
    (context) => context.accept(),
    (session) =>
      session.on("exec", (accept, reject, { command }) => {
        // Refuses a single request, as the flag is cleared below. The hang-up therefore gets
        // through at its second try.
        if (isDeaf) reject();
        else {
          const channel = accept();
          const child = spawn("sh", ["-c", command], { stdio: ["ignore", "pipe", "ignore"] });
          child.stdout.on("data", (chunk) => channel.write(chunk));
          // "close" comes after the output has been read to its end, unlike "exit", so nothing is
          // written after the exit code.
          child.on("close", (code) => {
            channel.exit(code ?? 1);
            channel.end();
          });
        }
        isDeaf = false;
      }),
  );
  const { machine } = testConnection(endpoint, { answers: [{ kind: "accept" }] });
  let hangUp = async () => {};
  const onLeftBehind = (end: typeof hangUp) => {
    hangUp = end;
  };
  const { pid, end } = await started(machine, "sleep 100 >/dev/null 2>&1 & echo $!", { onLeftBehind });
  await end;
  isDeaf = true;
  await expect(machine.hasCommand("sh")).rejects.toThrow("The command may have run.");
  isDeaf = true;
  await hangUp();
  await expect.poll(() => isAlive(pid)).toBe(false);
});

sshTest("gives up on an SFTP server that hangs or never begins", async () => {
  const { machine, home } = await testMachine({ keepaliveIntervalMs: 3_000 });
  await machine.home();
  const mute = await testMachine({
    keepaliveIntervalMs: 3_000,
    sftp: false,
    config: ["Subsystem sftp cat >/dev/null", "MaxSessions 2"],
  });
  const hung = processesWith("sftp-server", home);
  // A stopped process keeps its channel open and answers nothing, while sshd goes on answering the
  // keepalives. Only a time limit on the request itself can notice that.
  for (const pid of hung) process.kill(pid, "SIGSTOP");
  onTestFinished(() => void hung.filter(isAlive).map((pid) => process.kill(pid, "SIGKILL")));
  await Promise.all(
    [machine, mute.machine].map((each) => expect(each.home()).rejects.toThrow("did not answer in time")),
  );
  expect([await machine.home(), await mute.machine.hasCommand("sh")]).toEqual([home, true]);
});

sshTest("takes neither output nor a folder without end, nor a path that is none", async () => {
  const endless = await testMachine();
  const { stderr } = await runCollected(endless.machine, "cat /dev/zero", { cwd: "/", timeoutMs: 300_000 });
  expect(`${stderr}`).toContain("too long to be read");

  const attrs = { mode: 0o40755, uid: 0, gid: 0, size: 0, atime: 0, mtime: 0 };
  // Answers each READDIR with 2,000 more entries and never with an end, and resolves paths to a
  // relative one.
  const liar = await serverAsking(
    (context) => context.accept(),
    (session) =>
      session.on("sftp", (start) => {
        const sftp = start();
        sftp
          .on("STAT", (id) => sftp.attrs(id, attrs))
          .on("REALPATH", (id) => sftp.name(id, [{ filename: "../..", longname: "", attrs }]))
          .on("OPENDIR", (id) => sftp.handle(id, Buffer.from("h")))
          .on("READDIR", (id) => sftp.name(id, Array(2_000).fill({ filename: "again", longname: "", attrs })));
      }),
  );
  const { machine } = testConnection(liar, { answers: [{ kind: "accept" }] });
  await expect(machine.realPath("/srv")).rejects.toThrow("names no absolute path");
  await expect(machine.list("/srv")).rejects.toThrow("more entries than can be listed");
});

sshTest("writes into a file whose owner and mode a new one may not have", async () => {
  const { machine, home } = await testMachine({ refusedRequests: "fsetstat" });
  const file = join(home, ODD);
  writeFileSync(file, "before", { mode: 0o640 });
  // The same inode afterwards proves that the old file was filled and not replaced by a new one.
  const { ino, mode } = statSync(file);
  await machine.writeFile(file, "after");
  expect([readFileSync(file, "utf8"), readdirSync(home)]).toEqual(["after", [ODD]]);
  expect(statSync(file)).toMatchObject({ ino, mode });
});

sshTest("goes on writing into such a file when the link drops", async () => {
  const programs = tempFolder();
  const { machine, home, sshd } = await testMachine({ refusedRequests: "fsetstat", path: [programs] });
  // Writes "aft", leaves a mark, and adds "er" 4 s later. The cut falls between the two, so the
  // rest must be written on the server without the link.
  writeScript(programs, "cat", `head -c 3 "$2"; touch ${programs}/half; sleep 4; tail -c +4 "$2"`);
  const file = join(home, "a");
  writeFileSync(file, "before");
  const writing = machine.writeFile(file, "after");
  await expect.poll(() => existsSync(join(programs, "half"))).toBe(true);
  sshd.cut();
  await Promise.allSettled([writing]);
  await machine.hasCommand("sh");
  await expect.poll(() => readFileSync(file, "utf8")).toBe("after");
});

sshTest("leaves a file whole when the disk is full", async ({ skip }) => {
  const { machine } = await testMachine();
  const disk = tempFolder();
  if (!mountSmallDisk(disk, 1)) skip();
  writeFileSync(join(disk, "a"), "before");
  await expect(machine.writeFile(join(disk, "a"), Buffer.alloc(3_000_000))).rejects.toThrow("disk may be full");
  expect([readdirSync(disk), readFileSync(join(disk, "a"), "utf8")]).toEqual([["a"], "before"]);
});

sshTest("keeps the old text or the new one where a file can be neither filled nor replaced", async ({ skip }) => {
  const programs = tempFolder();
  writeScript(programs, "mv", "exit 1");
  const { machine } = await testMachine({ refusedRequests: "fsetstat", path: [programs] });
  const disk = tempFolder({ a: "before" });
  if (!mountSmallDisk(disk, 1)) skip();
  // The text has 600,000 bytes. One copy fits on the disk, but not a second beside it, so filling
  // the file breaks off. The copy stays, as it is then the only whole text.
  const [file, text] = [join(disk, "a"), "after".repeat(120_000)];
  await expect(machine.writeFile(file, text)).rejects.toThrow(`${file} may be incomplete now.`);
  const [copy = ""] = readdirSync(disk).filter((name) => name !== "a");
  expect(readFileSync(join(disk, copy), "utf8")).toBe(text);

  // Another's, in a folder where only he may replace it.
  rmSync(join(disk, copy));
  writeFileSync(file, "before");
  chownSync(file, 1, 1);
  chownSync(disk, 2, 2);
  // With the sticky bit, a file in a folder open to all may be replaced only by its owner, the
  // folder's owner or root.
  chmodSync(disk, 0o1777);
  await expect(machine.writeFile(file, text)).rejects.toThrow(`Permission denied for ${file}.`);
  expect([readdirSync(disk), readFileSync(file, "utf8")]).toEqual([["a"], "before"]);
});

sshTerminalTest("knows the path of a Mac's user, and what runs in a terminal there", async () => {
  const folder = tempFolder();
  writeScript(folder, "uname", "echo Darwin");
  // Cuts lines to 79 characters unless `ww` is given, so code that forgets to ask for full width
  // fails here.
  writeScript(folder, "ps", `case $1 in *ww*) exec /bin/ps "$@" ;; *) /bin/ps "$@" | cut -c -79 ;; esac`);
  const { machine, home } = await testMachine({ path: [folder] });
  writeFiles(home, { ".bash_profile": `echo Welcome; PATH=/opt/brew/bin:${folder}:$PATH\n` });
  expect(await machine.facts()).toMatchObject({ os: "darwin" });
  expect(await runChecked(machine, 'echo "$PATH"', "/")).toMatch(/^\/opt\/brew\/bin:/);

  const [terminal, other] = await Promise.all([1, 2].map(() => machine.shell({ cwd: home, cols: 80, rows: 24 })));
  terminal?.write("sleep 100\r");
  await expect.poll(() => terminal?.runsProgram()).toBe(true);
  expect(await other?.runsProgram()).toBe(false);
});

sshTerminalTest(
  "runs a login shell on a terminal, whose jobs end with it, and tells of a lost link below an editor",
  async () => {
    const { machine, home, sshd } = await testMachine({ sftp: false });
    const terminal = await machine.shell({ cwd: home, cols: 80, rows: 24, env: { WORD: "it's" } });
    let screen = "";
    terminal.onData((text) => {
      screen += text;
    });
    terminal.resize(120, 40);
    terminal.write('sleep 100 & echo "<$! $WORD $PWD $(stty size)>"\r');
    // `stty size` gives rows before columns. The typed line is echoed too, but with the variables'
    // names, so only the real output matches.
    await expect.poll(() => screen).toContain(` it's ${home} 40 120>`);
    expect(await terminal.runsProgram()).toBe(false);
    terminal.write("sleep 100\r");
    await expect.poll(() => terminal.runsProgram()).toBe(true);
    terminal.kill();
    await expect.poll(() => isAlive(Number(/<(\d+) /.exec(screen)?.[1]))).toBe(false);

    const editor = await machine.shell({ cwd: home, cols: 80, rows: 24, farewell: () => "连接已关闭。" });
    editor.onData((text) => {
      screen += text;
    });
    // The final h is passed apart, so the echo of the typed line does not hold the sequence that
    // switches to the alternate screen.
    editor.write("printf '\\033[?1049%s' h\r");
    await expect.poll(() => screen).toContain("\x1b[?1049h");
    sshd.cut();
    // Row 999 is past the end, which puts the cursor on the last row. The farewell then starts on
    // a fresh line below what the editor has drawn.
    await expect.poll(() => screen).toContain("\x1b[999H\r\n连接已关闭。");
  },
);
