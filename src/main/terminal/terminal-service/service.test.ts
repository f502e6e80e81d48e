/*
 * Drives the terminal service with real shells and checks its tabs, its output and the commands it
 * runs for the agent. A typical test gets a service from `testTerminals`, opens a tab, acts on it
 * by id and polls, because the shell answers in its own time. Raw output can be replayed on a
 * second screen with `viewOf`, which shows whether a window that joins late would see the same as
 * the tab. A few tests feed `TerminalScreen` or `OutputFeed` directly and need no shell.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { BackgroundCommand } from "../../../shared/session";
import { tempFolder } from "../../../testing/folders";
import { testTerminals } from "../../../testing/terminals";
import { writeFiles } from "../../../testing/write-files";
import { TerminalScreen } from "../terminal-screen";
import type { TerminalService } from ".";
import { OutputFeed } from "./output-feed";

/**
 * Generous limit for what should end by itself. Tests that expect a timeout pass a short limit of
 * their own.
 */
const PATIENT_MS = 30_000;

function background(id: string, command: string): BackgroundCommand {
  return { id, command, shell: "bash", status: "running", exitCode: null, startedAt: 0, endedAt: null, error: null };
}

/**
 * Looks at raw output and not at the screen, so it can also wait for an escape sequence.
 */
function printed(terminals: TerminalService, id: string, text: string) {
  return expect.poll(() => terminals.output(id)).toContain(text);
}

/** A window's view of a tab. */
async function viewOf(output: string): Promise<TerminalScreen> {
  const view = new TerminalScreen(100, 30);
  view.write(output, () => {});
  await view.settled();
  return view;
}

describe("tabs", () => {
  test("of the agent get a dot and never push aside the one that the user watches", () => {
    let watching = true;
    const terminals = testTerminals({ watching: () => watching });
    terminals.open(null, "user");
    // Without a name this opens t2, and t1 stays active because the user is watching. The next
    // call finds t1 despite the spaces and capitals and opens nothing. Once `watching` is false, a
    // further call opens t3 and makes it active.
    terminals.target();
    terminals.target(" BASH 1 ");
    expect(terminals.state()).toMatchObject({ active: "t1", unseen: ["t2"] });
    watching = false;
    terminals.target();
    expect(terminals.state()).toMatchObject({ active: "t3", unseen: ["t2", "t3"] });
    terminals.select("t2");
    terminals.close("t2");
    // Selecting t2 took its dot away. Closing it brings t3 to the front, which keeps its dot
    // because nobody is watching.
    expect(terminals.state()).toMatchObject({ active: "t3", unseen: ["t3"] });
    terminals.close("t3");
    expect(terminals.state()).toMatchObject({ active: "t1", unseen: [] });
    expect(() => terminals.target("bash 2")).toThrow('No terminal tab "bash 2". The tabs are: bash 1.');
    expect(() => terminals.open("powershell", "user")).toThrow("No powershell shell was found.");
  });

  test("of command output open once, read as plain text and leave with their conversation", async () => {
    const terminals = testTerminals({ readCommand: () => "first\r\n\x1b[32m10%\r100%\x1b[0m\n\n" });
    terminals.open(null, "user");
    // The title is cut to 40 characters: 39 times "x" and the ellipsis. The second line of the
    // command does not appear in it.
    terminals.followCommand(background("b1", `${"x".repeat(45)}\nmore`));
    terminals.showCommand("b1");
    terminals.showStep("s1", "make");
    terminals.showStep("s2", "make test");
    const id = terminals.showCommand("b1");
    terminals.keepSteps(new Set(["s1"]));
    expect((await terminals.read(undefined, 40)).split("\n")).toEqual([
      "Terminal tabs of this session:",
      "- bash 1: Bash, running, opened by the user",
      `- ${"x".repeat(39)}…: background command, running, read-only, shown in the pane`,
      "- make: command output, read-only",
    ]);
    // The carriage return lets "100%" overwrite "10%", the colours are gone, and the blank lines
    // at the end do not count as the last line.
    expect(await terminals.read(id, 1)).toBe("100%");
    expect(() => terminals.target("make")).toThrow("make is read-only command output; it takes no input.");
    terminals.resetCommands([]);
    expect(terminals.state()).toMatchObject({ tabs: [{ id: "t1" }], active: "t1" });
    expect(() => terminals.showCommand("b1")).toThrow("No background command b1.");
  });
});

describe("a shell tab", () => {
  test("tells a program that runs or is suspended in it from an idle shell", async () => {
    const terminals = testTerminals();
    const { id } = terminals.open(null, "user");
    function typed(keys: string) {
      terminals.write(id, keys);
      return expect.poll(() => terminals.runsProgram(id));
    }
    await printed(terminals, id, "$ ");
    expect(await terminals.runsProgram(id)).toBe(false);
    // The `true` at the end keeps the inner bash from replacing itself with `sleep`. The job has a
    // process group of its own, which is how `runsProgram` tells it from the shell.
    await typed("bash -c 'sleep 600; true'\r").toBe(true);
    terminals.write(id, "\x1a");
    await printed(terminals, id, "Stopped");
    expect(await terminals.runsProgram(id)).toBe(true);
    await typed("kill %1\r").toBe(false);
    // What an editor does, also where the system does not tell which program has the keyboard.
    expect(terminals.runsEditor()).toBe(false);
    // The `printf` is over at once and leaves no process behind, so the answer here comes from the
    // alternate screen.
    await typed("printf '\\033[?1049h'\r").toBe(true);
    expect(terminals.runsEditor()).toBe(true);
    // "exit" would stay while the shell still takes the job for a stopped one.
    await typed("kill -9 $$\r").toBe(false);
  });

  test("keeps the end of a flood, to its very last line", async () => {
    let streamed = "";
    const terminals = testTerminals({
      onOutput: (_id, event) => {
        if (event.kind === "data") streamed += event.data;
      },
    });
    const { id } = terminals.openCommand("flood", "seq 1 400000; exit $CODE", "user", { CODE: "2" });
    expect(await terminals.whenExited(id)).toBe(2);
    expect(await terminals.lastLines(id, 2)).toEqual(["399999", "400000"]);
    // The tail of 2,000 lines holds the numbers 398003 to 400000, which are 1,998, then a blank
    // line and the exit notice. One lost line would change the first entry.
    const end = ["398003", "400000", "", "[The shell exited with code 2]"];
    async function ends(): Promise<unknown[]> {
      const lines = (await viewOf(streamed)).tail(2_000);
      return [lines[0], ...lines.slice(-3)];
    }
    await expect.poll(ends).toEqual(end);
    // A later view starts from the screen, and gets the scrollback afterwards.
    streamed = terminals.output(id) ?? "";
    // The number on the screen is there and the one far up in the scrollback is not yet. Later
    // `onOutput` events append to the same `streamed`, so the poll below sees the view fill up.
    expect([streamed.includes("400000"), streamed.includes("398003")]).toEqual([true, false]);
    await expect.poll(ends).toEqual(end);
    expect(terminals.state().tabs).toMatchObject([{ status: { kind: "exited", code: 2 } }]);
  });

  test("hands much output over in paced pieces, and a view that joins or a clear that falls between them misses nothing", async () => {
    // The clock is faked along with the timers, so that time measured between pieces moves with
    // them.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
    onTestFinished(() => void vi.useRealTimers());
    let streamed = "";
    const answers: string[] = [];
    const screen = new TerminalScreen(100, 30);
    const feed = new OutputFeed(screen, {
      onOutput: (event) => (streamed += event.kind === "data" ? event.data : ""),
      answer: (data) => answers.push(data),
    });
    const print = (text: string) => screen.write(text, (piece) => feed.add(piece));
    const text = Array.from({ length: 30_000 }, (_, line) => `${line}\r\n`).join("");

    print(text);
    while (!screen.isSettled()) await vi.advanceTimersToNextTimerAsync();
    // The screen has taken the whole text, some 200,000 characters, while the feed has passed on
    // less than half. The view therefore joins in the middle of the delivery.
    expect(streamed.length).toBeLessThan(text.length / 2);
    streamed = feed.start();
    await vi.runAllTimersAsync();
    // Compared outside `expect`, so that a failure does not print two texts of this size.
    expect(streamed === text).toBe(true);

    // Behind the flood come a mode, a question for the terminal's status and a prompt. The clear
    // falls before the feed has delivered them: the mode and the prompt must survive it, and the
    // question must be answered exactly once.
    print(`${text}\x1b[?2004h\x1b[5n$ `);
    while (!screen.isSettled()) await vi.advanceTimersToNextTimerAsync();
    screen.clear();
    feed.cleared();
    await vi.runAllTimersAsync();
    // A screen settles with the help of timers, so `viewOf` could wait for good while they are
    // faked.
    vi.useRealTimers();
    const view = await viewOf(streamed);
    expect([view.tail(2_000), answers]).toEqual([["$"], ["\x1b[0n"]]);
    expect(view.serialize({ scrollback: false })).toContain("\x1b[?2004h");
  });

  test("gives a late view the modes of long ago, the start of a cut sequence, and the program its answer", async () => {
    const terminals = testTerminals();
    // Sets several modes on the alternate screen and lets the numbers scroll in rows 2 to 9, below
    // the heading. It then asks for the cursor's position and stops within a sequence, at `\e[1`.
    // The terminal's answer ends in "R", which ends the `read`; the "G" that follows completes the
    // move to column 1, and "answered" replaces "asking".
    const command = String.raw`printf 'below\r\e[?1049h\e[?1h\e[?25l\e[?1002;1006hheading\e[2;9r\e[9H'; seq 150000
      read -rsd R -p $'asking\e[6n\e[1'; printf 'G\e[Kanswered'; read`;
    const { id } = terminals.openCommand("picture", command, "user");
    await expect.poll(() => terminals.read(id, 1)).toMatch(/asking|answered/);
    const start = terminals.output(id) ?? "";
    for (const mode of ["?1h", "?25l", "?1002h", "?1006h", "2;9r"]) expect(start).toContain(`\x1b[${mode}`);
    await expect.poll(() => terminals.read(id, 1)).toBe("answered");
    terminals.clear(id);
    // Whether the answer came before `start` was taken is a matter of timing. If it did not, the
    // text ends in the cut sequence and the rest is added here by hand.
    const view = await viewOf(start.includes("answered") ? start : `${start}G\x1b[Kanswered`);
    // The view stems from before the clear and the tab is read after it, so this also shows that a
    // clear leaves a full-screen program's picture alone.
    expect(view.tail(30).join("\n")).toBe(await terminals.read(id, 30));
    expect([view.row(0), view.cursorRow(), view.isAlternate()]).toEqual(["heading", 8, true]);
  });

  test("lets no text that asks without end have more typed than a program would read", async () => {
    const terminals = testTerminals();
    const command = "stty raw -echo; echo ready; head -c 60000 | tr -d -c 'R' | wc -c";
    const { id } = terminals.openCommand("asked", command, "user");
    await printed(terminals, id, "ready");
    // Nine writes of 1,000 answers with 6 characters each would make 54,000 characters and a count
    // of 9,000. A count below 5,000 shows that a good part was held back.
    for (let answer = 0; answer < 9; answer++) terminals.write(id, "\x1b[1;1R".repeat(1_000));
    // Fills up the 60,000 characters that `head` waits for, without adding to the count of "R".
    terminals.write(id, "x".repeat(60_000));
    await terminals.whenExited(id);
    expect(Number((await terminals.lastLines(id, 1))[0])).toBeLessThan(5_000);
  });

  test("gives a late view a question that waits, and none that was answered", async () => {
    const terminals = testTerminals();
    const command = String.raw`read -rsd y -p $'one\e[?12$p\e]11;?\a'; read -rsd R -p $'two\e[6n'`;
    const { id } = terminals.openCommand("editor", command, "user");
    await expect.poll(() => terminals.output(id)).toContain("one\x1b[?12$p\x1b]11;?\x07");
    // The "y" at the end of this answer ends the first `read`. From then on neither of its two
    // questions may stand between "one" and "two", or a late view would answer a program that no
    // longer asks.
    terminals.write(id, "\x1b[?12;2$y");
    await expect.poll(() => terminals.output(id)).toContain("onetwo\x1b[6n");
  });

  // In the first text `$&` stands for the matched letter, so each of the seven becomes an "a" and
  // a sequence with the highest signed 32-bit count.
  test.each([
    ["scrolls, tabs and repeats beyond measure", "ILMSTZb".replace(/./g, "a\x1b[2147483647$&")],
    ["erases up to the last cell of a new screen", "x\x1b[999;999H\x1b[1J"],
  ])("goes on after a text that %s", async (_what, text) => {
    // Column 9999 is limited to the last of 100: "on", 97 blanks and the "x".
    expect((await viewOf(`${text}\x1b[H\x1b[Jon\x1b[9999Cx`)).row(0)).toBe(`on${" ".repeat(97)}x`);
  });

  test("piles up no more marks on a letter than people write, however they come", async () => {
    const screen = new TerminalScreen(100, 30);
    // Each character is a write of its own, and a delete character follows every two marks, so a
    // limit that starts afresh with each write or control character would fail. Surplus marks move
    // on to cells of their own: the "x" lands in column 4, where the "y" replaces it.
    for (const piece of ["a", ..."\u0301\u0301\x7f".repeat(20), "x\x1b[4Gy"]) screen.write(piece, () => {});
    await screen.settled();
    expect(screen.row(0).replace(/\p{M}/gu, "")).toBe("ay");
  });

  test("counts an emoji as two cells, as the shell does", async () => {
    // Three emoji fill six cells, so column 7 lies directly behind them. Counted as one cell each,
    // they would leave a gap before the "x".
    expect((await viewOf("😀✅🚀\x1b[7Gx")).row(0)).toBe("😀✅🚀x");
  });

  test("is typed into when it is ready, resized, and cleared down to its prompt", async () => {
    const onOutput = vi.fn();
    const terminals = testTerminals({ onOutput });
    const { id } = terminals.openWith("stty size");
    terminals.resize(id, 61, 17);
    // `resize` takes columns first and `stty size` prints rows first. The new size in the answer
    // shows that the command was not run before the resize.
    await expect.poll(() => terminals.read(id, 2)).toBe("17 61\n$");
    terminals.clear(id);
    expect([(await viewOf(terminals.output(id) ?? "")).tail(40), await terminals.read(id, 40)]).toEqual([["$"], "$"]);
    expect(onOutput).toHaveBeenLastCalledWith(id, { kind: "clear" });
  });

  test("goes on while a program has not read a long paste yet", async () => {
    const terminals = testTerminals();
    const go = join(tempFolder(), "go");
    // Reads in the end without that, too: a process that waits for it could not tell it to go.
    const wait = `for i in {1..200}; do [ -e "${go}" ] && break; sleep 0.1; done`;
    // Counts only if the file exists when the reading starts. Had the paste blocked this process
    // until the loop gave up after some 20 seconds, the file would be missing and no count would
    // be printed.
    const read = `head -c 300000 | if [ -e "${go}" ]; then wc -c; else cat > /dev/null; fi`;
    const { id } = terminals.openCommand("slow", `stty raw -echo; echo ready; ${wait}; ${read}`, "user");
    await printed(terminals, id, "ready");
    terminals.write(id, "x".repeat(300_000));
    writeFileSync(go, "");
    await terminals.whenExited(id);
    expect(await terminals.lastLines(id, 1)).toEqual(["300000"]);
  });

  test("ends a process that heeds neither Ctrl-C nor the hang-up, and does not call that a success", async () => {
    const terminals = testTerminals();
    const { id } = terminals.openCommand("deaf", "trap '' INT HUP; echo ready; sleep 600", "user");
    await printed(terminals, id, "ready");
    terminals.stop(id);
    // 137 is 128 plus 9, the number of SIGKILL; a plain exit code of 0 would look like a success.
    expect(await terminals.whenExited(id)).toBe(137);
  });

  test("takes its process with it when it closes", async () => {
    const terminals = testTerminals();
    const { id } = terminals.openCommand("sleeper", 'echo "$$ up"; sleep 600', "user");
    await printed(terminals, id, "up");
    // The shell prints its own process number first, and `parseInt` stops at the blank behind it.
    const pid = Number.parseInt(terminals.output(id) ?? "", 10);
    const exit = terminals.whenExited(id);
    terminals.close(id);
    expect(await exit).toBeNull();
    // Signal 0 delivers nothing; it throws once the process no longer exists.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), PATIENT_MS);
  });
});

describe("the agent's run", () => {
  // With the prompt "~/pwd $ " the row reads "~/pwd $ pwd". The search for the echo starts behind
  // the 7 characters that stood there before typing and finds the command at 8; from the start of
  // the row it would find the folder's name at 2.
  test.each([
    ["a prompt of two lines", "\\n~/project\\n$ ", "echo one; echo 漢", "one\n漢"],
    ["a prompt that holds the command", "~/pwd $ ", "pwd", expect.stringMatching(/^\/[^\n]+$/)],
    ["an echo that wraps", `${"p".repeat(94)} $ `, "echo wrapped around", "wrapped around"],
    ["a line wider than the screen", "$ ", "printf '%0150d\\n' 7", `${"0".repeat(149)}7`],
    ["a command that clears the screen", "$ ", "printf '\\e[H\\e[2J\\e[3Jclean\\n'", "clean"],
  ])("gives only the command's output with %s", async (_what, PS1, command, output) => {
    const terminals = testTerminals({ env: { PS1 } });
    const result = await terminals.run(terminals.target().id, command, PATIENT_MS);
    expect(result).toEqual({ tab: "bash 1", end: { kind: "prompt" }, output });
  });

  test("ends behind a prompt that has changed, and not at a question, a program's prompt or an open quote", async () => {
    // Writes a random number at column 80 and returns the cursor. The row thus differs from prompt
    // to prompt, and comparing it with the earlier one cannot tell that the command is over.
    const terminals = testTerminals({ env: { PS1: "\\[\\e[s\\e[80G$RANDOM\\e[u\\]\\W $ " } });
    const { id } = terminals.target();
    const run = (command: string, ms = PATIENT_MS) => terminals.run(id, command, ms);
    expect(await run("cd / && echo there")).toMatchObject({ end: { kind: "prompt" }, output: "there" });
    const asking = "read -p 'Name? '; echo \"<$REPLY>\"";
    expect(await run(asking, 1_000)).toMatchObject({ end: { kind: "timeout" }, output: "Name?" });
    // The `read` of the run before still waits, so this text is its answer and no command. The run
    // ends when the shell's prompt follows.
    expect(await run("Ann")).toMatchObject({ end: { kind: "prompt" }, output: "<Ann>" });
    const program = "bash --norc -c 'read -e -p \"Sure? \"; echo $REPLY'";
    expect(await run(program, 1_000)).toMatchObject({ end: { kind: "timeout" }, output: "Sure?" });
    expect(await run("Yes")).toMatchObject({ end: { kind: "prompt" }, output: "Yes" });
    expect(await run("echo 'open", 1_000)).toMatchObject({ end: { kind: "timeout" } });
  });

  test("ends behind PowerShell's prompt for another folder", async () => {
    const folder = tempFolder();
    writeFiles(folder, { inputrc: "set enable-bracketed-paste off" });
    // Bash imitates PowerShell's prompt here. With bracketed paste off it does not announce that
    // it reads a line, so the pattern for such prompts has to match before and after the change of
    // folder.
    const terminals = testTerminals({ env: { PS1: "PS \\w> ", INPUTRC: join(folder, "inputrc") } });
    const result = await terminals.run(terminals.target().id, "cd /", PATIENT_MS);
    expect(result).toMatchObject({ end: { kind: "prompt" }, output: "" });
  });

  test("sees the prompt come back when the scrollback overflows, and from then on", async () => {
    const terminals = testTerminals();
    const { id } = terminals.target();
    const flood = await terminals.run(id, "seq 1 5000", PATIENT_MS);
    const lines = flood.output.split("\n");
    // The result keeps the last 200 lines: 5000 - 200 + 1 = 4801 is the first of them.
    expect([flood.end.kind, lines[0], lines.length]).toEqual(["prompt", "4801", 200]);
    // The line end behind the command is trimmed before the check for a single line, so this is
    // not refused.
    expect(await terminals.run(id, "seq 1 2\n", PATIENT_MS)).toMatchObject({ end: { kind: "prompt" }, output: "1\n2" });
  });

  test("waits for the one before it in the same tab", async () => {
    const terminals = testTerminals();
    const { id } = terminals.target();
    // The first command reads for one second. Were the second typed meanwhile, it would become the
    // reply, and the output would not be "<>".
    const commands = ["read -t 1 -p 'Name? '; echo \"<$REPLY>\"", "echo two"];
    const runs = await Promise.all(commands.map((command) => terminals.run(id, command, PATIENT_MS)));
    expect(runs.map(({ output }) => output)).toEqual(["Name? <>", "two"]);
  });

  test("leaves a command running when it is stopped or out of time", async () => {
    const terminals = testTerminals();
    const { id } = terminals.target();
    const stop = new AbortController();
    const stopped = await terminals.run(id, "echo asking; cat", PATIENT_MS, stop.signal, (output) => {
      if (output.startsWith("asking")) stop.abort();
    });
    expect(stopped).toMatchObject({ end: { kind: "stopped" }, output: "asking" });
    // `cat` still runs and takes the text as input, so no prompt comes. The 600 ms are reported
    // rounded, as 1 second.
    expect((await terminals.run(id, "again", 600)).end).toEqual({ kind: "timeout", seconds: 1 });
    // One line is the terminal's echo of the typing, the other is what `cat` prints.
    await expect.poll(() => terminals.read(id, 2)).toBe("again\nagain");
  });

  test("types nothing once it is stopped, and no keys that would make another command of it", async () => {
    const terminals = testTerminals();
    const { id } = terminals.target();
    const stop = new AbortController();
    const run = terminals.run(id, "echo unwanted", PATIENT_MS, stop.signal);
    // The run looks at the signal after it has waited for the tab, so an abort directly after the
    // call still comes before the typing.
    stop.abort();
    await expect(run).rejects.toThrow("before the command was typed");
    // Typed, `\x15` is Ctrl-U: it would erase the harmless comment and leave the command behind it
    // to run.
    await expect(terminals.run(id, "# \x15echo unwanted", PATIENT_MS)).rejects.toThrow("control characters");
    expect(await terminals.read(id, 10)).not.toContain("unwanted");
  });

  test("ends when the shell exits or the tab is closed", async () => {
    const terminals = testTerminals();
    const { id } = terminals.target();
    await expect(terminals.run(id, "a\nb", PATIENT_MS)).rejects.toThrow("takes one command line");
    expect((await terminals.run(id, "exit 4", PATIENT_MS)).end).toEqual({ kind: "exited", code: 4 });
    expect(() => terminals.target(id)).toThrow("The shell of bash 1 has exited.");

    const other = terminals.target().id;
    // The callback closes the tab at the first look at its output. The wait then ends as stopped,
    // and the `settle` after it turns the closed tab into this error.
    const run = terminals.run(other, "sleep 600", 600_000, undefined, () => terminals.close(other));
    await expect(run).rejects.toThrow("The terminal tab bash 2 was closed.");
  });
});

test("a command is never typed behind the user's keys, nor into a full-screen program", async () => {
  const terminals = testTerminals();
  // A further terminal is started in another way than the first, and must get the same prompt.
  testTerminals().open(null, "user");
  const { id } = terminals.open(null, "user");
  const run = () => terminals.run(id, "echo ours", PATIENT_MS);
  await printed(terminals, id, "$ ");
  // The backslash makes the Enter after it continue the line instead of running it, so the line
  // counts as open after each of the three.
  for (const keys of ["echo theirs ", "\\", "\r"]) {
    terminals.write(id, keys);
    await expect(run()).rejects.toThrow("The user has begun a line in bash 1");
  }
  terminals.write(id, "\x03");
  await expect.poll(() => terminals.lastLines(id, 1)).toEqual(["$"]);
  // Here Enter is pressed, but the shell asks for the rest with its ">" prompt, and a command
  // typed now would become part of the user's.
  for (const line of ["echo theirs &&", "echo 'theirs"]) {
    terminals.write(id, `${line}\r`);
    await expect.poll(() => terminals.lastLines(id, 1)).toEqual([">"]);
    await expect(run()).rejects.toThrow("The user has begun a line in bash 1");
    terminals.write(id, "\x03");
    await expect.poll(() => terminals.lastLines(id, 1)).toEqual(["$"]);
  }
  terminals.write(id, "printf '\\033[?1049h'; read; printf '\\033[?1049l'\r");
  // The echo of the typed line holds `\033` as plain characters, so this waits for the sequence
  // that `printf` really sends.
  await printed(terminals, id, "\x1b[?1049h");
  await expect(run()).rejects.toThrow("A full-screen program runs in bash 1");

  terminals.write(id, "\rread -rsd R; echo answered$?\r");
  // This is a terminal's report of its cursor position, which arrives the same way as keys. It
  // must not count as a line the user has begun, or the run below would be refused.
  terminals.write(id, "\x1b[1;1R");
  await printed(terminals, id, "answered0");
  expect(await run()).toMatchObject({ output: "ours" });
});
