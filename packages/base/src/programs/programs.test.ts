/*
 * Runs real programs and checks what is left of them after a kill, a quit, a limit or an explicit
 * end. Where the parent itself has to die, a separate process plays that part and prints the ids
 * to watch. The last tests cover the wording of failures and the look-up on the PATH.
 */
import { once } from "node:events";
import { chmodSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test, vi } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { isAlive, startParent } from "../../../../src/testing/processes";
import { adoptGroup, findProgram, programOutput, runProgram, startProgram } from ".";

test.each(["a kill", "a quit"])("%s ends every group, but not a program that is meant to stay", async (way) => {
  const { parent, pids } = await startParent(
    "packages/base/src/programs/index.ts",
    `const stubborn = source.startProgram("sh", ["-c", "trap '' TERM; echo; exec sleep 600"]).child;
    await new Promise((ready) => stubborn.stdout.once("data", ready));
    const leftBehind = await source.programOutput("sh", ["-c", "sleep 600 >/dev/null 2>&1 & printf $!"]);
    const editor = source.startIndependentProgram("sleep", ["600"]);
    console.log([editor.pid, stubborn.pid, leftBehind].join(" "));
    process.stdin.on("data", () => process.exit());`,
  );
  expect(pids.map(isAlive)).toEqual([true, true, true]);
  if (way === "a kill") parent.kill("SIGKILL");
  else parent.stdin?.write("\n");
  // The ids come in the order editor, stubborn, left behind. An ignored TERM stays ignored through
  // `exec`, so the stubborn one falls only to the keeper's KILL, after twenty rounds of a tenth of
  // a second.
  await expect.poll(() => pids.map(isAlive)).toEqual([true, false, false]);
});

// The patched `spawn` blocks the parent once the program is born, before its group can be listed.
// The keeper then has only the mark, which `sleep` inherited in its environment, and reads the
// group from `/proc`. `true` runs first so that the keeper's own start does not go through the
// patch and wait for a note.
test.runIf(process.platform === "linux")("a kill in the very moment of a start leaves nothing either", async () => {
  const note = join(tempFolder({ note: "" }), "note");
  const { parent, pids } = await startParent(
    "packages/base/src/programs/index.ts",
    `await source.programOutput("true", []);
    const { readFileSync } = await import("node:fs");
    const { prototype } = (await import("node:child_process")).ChildProcess;
    const { spawn } = prototype;
    const wait = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
    prototype.spawn = function (options) {
      spawn.call(this, options);
      while (!readFileSync("${note}", "utf8").endsWith("\\n")) wait(10);
      console.log(readFileSync("${note}", "utf8").trim());
      wait();
    };
    // Its leader has ended by the time of the kill.
    source.startProgram("sh", ["-c", "sleep 600 & echo $! > ${note}"]);`,
  );
  expect(pids.map(isAlive)).toEqual([true]);
  parent.kill("SIGKILL");
  await expect.poll(() => pids.map(isAlive)).toEqual([false]);
});

test("a group is followed past its leader's end", async () => {
  const { child, hasMembers, end } = startProgram("sh", ["-c", "trap '' TERM; sleep 600 >/dev/null 2>&1 & echo $!"]);
  // The `sleep` has its outputs redirected, so "close" comes although it still runs, and the
  // leader is gone by then.
  const [[said]] = await Promise.all([once(child.stdout, "data"), once(child, "close")]);
  expect(hasMembers()).toBe(true);
  // `sleep` inherits the ignored TERM, so it takes the SIGKILL after 50 ms.
  await end(50);
  await expect.poll(() => isAlive(Number(said))).toBe(false);
});

test("a stranger who got the id of an ended leader is left alone", async () => {
  const stranger = startProgram("sleep", ["600"]);
  const id = stranger.child.pid ?? Number.NaN;
  // The mock holds on to the listener, so the leader can be declared ended while its id still
  // answers. `hasMembers` takes that as proof of an empty group, and `end(0)` sends nothing.
  const exited = vi.fn<(listener: () => void) => void>();
  const former = adoptGroup(id, exited);
  exited.mock.lastCall?.[0]();
  await former.end(0);
  expect(isAlive(id)).toBe(true);
  await stranger.end();
});

test.each([
  ["timed-out", "wait", () => ({ timeoutMs: 6_000 })],
  ["aborted", "wait", () => ({ signal: AbortSignal.timeout(6_000) })],
  ["too-long", "yes ''", () => ({ maxBytes: 100 })],
])("a run that is %s keeps its output and ends what it started", async (kind, rest, options) => {
  const run = await runProgram("sh", ["-c", `sleep 600 & echo $!; ${rest}`], options());
  expect(run.kind).toBe(kind);
  // At 100 bytes, a five-digit id leaves room for 95 newlines; one digit would leave 99.
  expect(run.stdout.toString()).toMatch(/^\d+\n{1,99}$/);
  await expect.poll(() => isAlive(Number(run.stdout))).toBe(false);
});

// Node throws on an argument with a null character, so that case comes through the `catch` in
// `runProgram`.
test.each([
  ["sh", ["-c", "echo why >&2; exit 1"], "why"],
  ["sh", ["-c", "exit 3"], "sh exited with code 3."],
  ["no-such-program", [], "no-such-program is not installed."],
  ["sh", ["\0"], "sh could not start"],
])("the failure of %s %j is a sentence", async (file, args, sentence) => {
  await expect(programOutput(file, args)).rejects.toThrow(sentence);
});

// Each folder before `good` fails for one reason only: `near` is executable but relative, `folder`
// holds a directory named `tool`, and `plain` lacks the right to execute.
test("the look-up passes over relative folders, folders and files that may not be executed", () => {
  const root = tempFolder({ "near/tool": "", "folder/tool/file": "", "plain/tool": "", "good/tool": "" });
  for (const folder of ["near", "good"]) chmodSync(join(root, folder, "tool"), 0o755);
  const folders = [relative(".", join(root, "near")), ...["folder", "plain", "good"].map((name) => join(root, name))];
  expect(findProgram("tool", { env: { PATH: folders.join(":") } })).toBe(join(root, "good", "tool"));
});
