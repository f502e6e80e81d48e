/*
 * Runs the shell tools against real processes and checks the text, error flag and details that the
 * agent gets, and which processes and files remain. Foreground tests go through `bash`, which
 * takes a new folder for each call. Background tests share one BackgroundCommands and one folder,
 * so that a second command can create the file "go" for which the first one waits. Processes and
 * old files disappear some time after a call returns, so the tests poll for that. Cleanup is
 * registered with onTestFinished, which also runs after a failure.
 */
import { spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { isAlive } from "../../../../src/testing/processes";
import { callTool } from "../testing/call-tool";
import type { BackgroundCommandsOptions } from "./background";
import { createBashOutputToolDefinition, createTaskStopToolDefinition } from "./background-tools";
import { BackgroundCommands, createBashToolDefinition } from "./index";
import { MAX_FILE_BYTES } from "./output";

const bash = (command: string, args = {}, options = {}) =>
  callTool(createBashToolDefinition(tempFolder()), { command, ...args }, options);

function wholeOutput(text: string): string {
  const path = /: (\S*tolvan-bash-[0-9a-f]{16}\.log)\]/.exec(text)?.[1] ?? "";
  onTestFinished(() => rmSync(path));
  return path;
}

// The first row opens /dev/stderr by name and expects its line in order between the others. The
// second sends the euro sign as E2 82 and, after a pause, AC, so the decoder must join two pieces;
// the colour codes vanish. The "cat" must find its input at an end, or the call would hang, and
// the commit must not wait for an editor.
test.each([
  ["echo a; echo b > /dev/stderr; echo c; exit 3", "a\nb\nc\n\nCommand exited with code 3", true],
  [String.raw`printf '\e[31m\xe2\x82'; sleep 0.2; printf '\xac\e[0m'`, "€", undefined],
  ["cat; true & wait", "(no output)", undefined],
  ["echo $TOLVAN_REASONING_LEVEL $PREFIXED", "low yes", undefined],
  ["npm config get update-notifier", "false", undefined],
  [
    "git init -q; git -c user.name=a -c user.email=a@b commit --allow-empty",
    "Aborting commit due to empty commit message.\n\nCommand exited with code 1",
    true,
  ],
])("%s", async (command, text, isError) => {
  const result = await bash(command, {}, { settings: { shellCommandPrefix: "PREFIXED=yes" } });
  expect([result.text, result.isError]).toEqual([text, isError]);
});

test("a time-out is an error, and so is an abort, which ends even a child that ignores TERM", async () => {
  expect(await bash("sleep 600", { timeout: 0.05 })).toMatchObject({
    text: "Command timed out after 0.05 seconds",
    isError: true,
  });
  const stop = new AbortController();
  // The abort comes with the first update, so the process id is already in the output. The "sleep"
  // inherits the ignored TERM from its shell, and thus needs a stronger signal to end.
  const { text } = await bash(
    "trap '' TERM; sleep 600 & echo $!; wait",
    {},
    { signal: stop.signal, onUpdate: () => stop.abort() },
  );
  expect(text).toMatch(/^\d+\n\nCommand aborted$/);
  await expect.poll(() => isAlive(Number.parseInt(text, 10))).toBe(false);
});

test("a command ends with its shell, though a child keeps the pipes", async () => {
  // The "sleep" inherits the output pipes and keeps them open, so the call must return without
  // waiting for them to close. The test then ends the process itself.
  const pid = Number((await bash("sleep 600 & echo $!")).text);
  expect(isAlive(pid)).toBe(true);
  process.kill(pid);
});

test("a long output gives its end, and the whole in a private file, which goes after a week or for want of room", async () => {
  // Age in days and size in megabytes. The second file is younger than a week and goes for want of
  // room beside the 900 of the first; the third is empty and goes for its age.
  const ages = [
    [3, 900],
    [5, 200],
    [10, 0],
  ] as const;
  const earlier = ages.map(([days, megabytes]) => {
    const path = join(tmpdir(), `tolvan-bash-${randomBytes(8).toString("hex")}.log`);
    writeFileSync(path, "");
    // Sets the length without writing any data.
    truncateSync(path, megabytes * 1024 ** 2);
    utimesSync(path, new Date(), Date.now() / 1000 - days * 86_400);
    onTestFinished(() => rmSync(path, { force: true }));
    return path;
  });
  const { text, details } = await bash("seq 30000; false");
  const fullOutputPath = wholeOutput(text);
  // The last 2000 of 30,000 lines begin with 28001.
  expect(text).toMatch(/^28001\n.*\n30000\n\n\[.*\]\n\nCommand exited with code 1$/s);
  expect(details).toMatchObject({
    fullOutputPath,
    truncation: { truncated: true, totalLines: 30_000, outputLines: 2000 },
  });
  expect(readFileSync(fullOutputPath, "utf8")).toBe(spawnSync("seq", ["30000"], { encoding: "utf8" }).stdout);
  expect(statSync(fullOutputPath).mode & 0o777).toBe(0o600);
  await expect.poll(() => earlier.map(existsSync)).toEqual([true, false, false]);
});

test("one endless line hides none of the others, and is whole in the file", async () => {
  const { text } = await bash(
    "echo first; head -c 200000 /dev/zero | tr '\\0' x; echo; printf '字%.0s' $(seq 2000); echo; echo last",
  );
  // The limit counts characters, not bytes: the line of 2000 three-byte characters stays whole,
  // while the line of x is cut.
  const long = `${"x".repeat(2000)}... [truncated]`;
  expect(text.split("\n").slice(0, 4)).toEqual(["first", long, "字".repeat(2000), "last"]);
  expect(text).toContain("4 of 4 lines, 201.2KB in all. Lines are cut after 2000 characters. All of it: ");
  // With their line feeds, the four lines take 6 + 200,001 + 6,001 + 5 bytes.
  expect(statSync(wholeOutput(text)).size).toBe(206_013);
});

test("a gigabyte of output fills neither the memory nor the disk", async () => {
  let mostBuffered = 0;
  const onUpdate = () => {
    mostBuffered = Math.max(mostBuffered, process.memoryUsage().arrayBuffers);
  };
  // Each line has 61 bytes, and 17,602,325 of them would make one byte more than "head" lets
  // through. The last line feed is therefore missing, and the bare "echo" supplies it so that
  // "end" stands alone.
  const { text } = await bash(`yes ${"x".repeat(60)} | head -c 1073741824; echo; echo end`, {}, { onUpdate });
  expect(text).toMatch(/\nend\n\n\[.*1\.0GB in all\. Its first 64\.0MB/);
  expect(statSync(wholeOutput(text)).size).toBe(MAX_FILE_BYTES);
  expect(mostBuffered).toBeLessThan(300 * 1024 ** 2);
});

/**
 * `start` aborts the run as soon as the call has returned, so every command started here must
 * survive that. It finds the id as the last in the list.
 */
function inBackground() {
  const emit = vi.fn<BackgroundCommandsOptions["emit"]>();
  const notify = vi.fn<BackgroundCommandsOptions["notify"]>();
  const background = new BackgroundCommands({ emit, notify });
  onTestFinished(() => background.dispose());
  const tool = createBashToolDefinition(tempFolder(), { background });
  const start = async (command: string) => {
    const run = new AbortController();
    await callTool(tool, { command, run_in_background: true }, { signal: run.signal });
    run.abort();
    return background.list().at(-1)?.id ?? "";
  };
  return { background, emit, notify, tool, start, go: () => callTool(tool, { command: "touch go" }) };
}

test("a background command outlives its run, gives each piece of output once and tells the agent of its end", async () => {
  const { background, emit, notify, start, go } = inBackground();
  const command = "echo first; until [ -e go ]; do sleep 0.02; done; echo second; exit 4";
  const id = await start(command);
  const unread = async () => (await callTool(createBashOutputToolDefinition(background), { id })).text;
  // readOutput does not use the output up: the tool still gives "first" afterwards, and then only
  // "second".
  await expect.poll(() => background.readOutput(id)).toBe("first\n");
  expect(await unread()).toMatch(/^first\n\n.* still running\.$/);
  await go();
  await expect
    .poll(() => notify.mock.calls)
    .toMatchObject([[{ details: { command, exitCode: 4 } }, { triggerTurn: true }]]);
  expect(await unread()).toMatch(/^second\n\n.* ended with code 4\.$/);
  const events = emit.mock.calls.map(([event]) => ("chunk" in event ? event.chunk : event.command.status));
  expect(events).toEqual(["running", "first\n", "second\n", "exited"]);
});

test("a command that takes too long goes on in the background, where a stop of the run leaves it alone", async () => {
  // Only these two are faked, and the time-out hangs on them; the command itself runs in real
  // time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { background, notify, tool, go } = inBackground();
  const command = "echo first; until [ -e go ]; do sleep 0.02; done; echo second";
  const run = new AbortController();
  const wrote = createHold();
  const waiting = callTool(tool, { command, timeout: 300 }, { signal: run.signal, onUpdate: wrote.release });
  // The clock may move only once the command has written, which proves that it is running.
  await wrote.wait();
  await vi.advanceTimersByTimeAsync(299_000);
  expect(background.list()).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  vi.useRealTimers();
  run.abort();
  const { text, isError } = await waiting;
  const [{ id } = { id: "" }] = background.list();
  expect([text, isError]).toEqual([expect.stringMatching(`^first\n\n.*background with the id ${id}\\.`), undefined]);
  await go();
  await expect.poll(() => notify.mock.calls).toMatchObject([[{ details: { command, exitCode: 0 } }, {}]]);
  // The answer of the waiting call has already delivered "first", so only the rest is unread,
  // while readOutput keeps both.
  expect(background.takeUnread(id)?.output.text).toBe("second");
  expect(background.readOutput(id)).toBe("first\nsecond\n");
});

test("the agent hears of a stop only when it was the user's, and not at once", async () => {
  const { background, notify, start } = inBackground();
  // The third command has no name here, because it is left running for `dispose` to stop.
  const [byAgent, byUser] = [await start("sleep 600"), await start("sleep 600"), await start("sleep 600")];
  const taskStop = createTaskStopToolDefinition(background, () => [(id) => (id === "agent-1" ? true : undefined)]);
  await callTool(taskStop, { task_id: byAgent });
  await callTool(taskStop, { task_id: "agent-1" });
  await expect(callTool(taskStop, { task_id: byAgent })).rejects.toThrow("No background command or subagent");
  expect([await background.stopByUser(byUser), await background.stopByUser(byUser)]).toEqual([true, false]);
  await background.dispose();
  expect(background.list().map(({ status }) => status)).toEqual(["stopped", "stopped", "stopped"]);
  // Of three stops only the user's is reported, and without starting a turn.
  expect(notify.mock.calls.map(([, options]) => options)).toEqual([{ triggerTurn: false }]);
});

// The first child holds the output pipes open and the second does not; `dispose` must end both.
test.each(["sleep 600 &", "sleep 600 > log 2>&1 &"])("what `%s` left running ends with the session", async (start) => {
  const background = new BackgroundCommands({ emit() {}, notify() {} });
  const tool = createBashToolDefinition(tempFolder(), { background });
  const pid = Number((await callTool(tool, { command: `${start} echo $!` })).text);
  expect(isAlive(pid)).toBe(true);
  await background.dispose();
  await expect.poll(() => isAlive(pid)).toBe(false);
});
