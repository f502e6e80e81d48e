/*
 * Starts real programs on pseudo-terminals and judges them by the text they print or by whether
 * they still live. The helper `inTerminal` collects output until the exit and leaves the kill to
 * the end of the test. `spawnPty` flushes on exit before the helper's own exit listener resolves,
 * so held text is included.
 */
import { programOutput } from "@tolvan-ai/base";
import { expect, onTestFinished, test, vi } from "vitest";
import { isAlive, startParent } from "../../../testing/processes";
import { spawnPty } from "./pty";

/** With `behind` the screen takes a while for each piece. */
function inTerminal(command: string, behind = false): Promise<string> {
  const shell = {
    kind: "bash",
    name: "sh",
    label: "sh",
    file: "/bin/sh",
    args: ["-c", command],
    commandArgs: [],
  } as const;
  const terminal = spawnPty(shell, { cwd: "/", cols: 200, rows: 24, env: process.env });
  onTestFinished(() => terminal.kill());
  let output = "";
  terminal.onData((text) => {
    output += text;
    if (!behind) return;
    terminal.pause?.();
    setTimeout(() => terminal.resume?.(), 500);
  });
  return new Promise((resolve) => terminal.onExit(() => resolve(output)));
}

test.runIf(process.platform === "linux")(
  "neither a program nor the next terminal gets hold of a terminal",
  async () => {
    void inTerminal("sleep 600");
    void inTerminal("sleep 600");
    const listings = [await programOutput("ls", ["-l", "/proc/self/fd/"]), await inTerminal("ls -l /proc/self/fd/")];
    for (const listing of listings) {
      // Shows that a listing arrived at all; an empty one would pass the next check.
      expect(listing).toContain(" 2 -> ");
      expect(listing).not.toContain("ptmx");
    }
    await expect(programOutput("no-such-program", [])).rejects.toThrow("is not installed");
  },
);

test("a terminal is refused in a folder that has gone, in the user's words", () => {
  const shell = { kind: "login", file: "/bin/sh", args: [], commandArgs: [], name: "sh", label: "sh" } as const;
  const options = { cwd: "/no-such-folder", cols: 80, rows: 24, env: process.env };
  expect(() => spawnPty(shell, options)).toThrow("The folder /no-such-folder no longer exists.");
});

test("a terminal does not pass for the one in which the app was started", async () => {
  vi.stubEnv("TERM_PROGRAM", "Other_Terminal");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await inTerminal('echo "[$TERM_PROGRAM]"')).toBe("[]\r\n");
});

test("a program's last lines arrive, though the screen is behind when it ends", async () => {
  // With its line ends the flood is 16,893 bytes, several reads of 4 KB, and each pause of 500 ms
  // outlasts the library's wait of 200 ms.
  expect(await inTerminal("seq 1 3000; echo 'no port'", true)).toMatch(/\n3000\r\nno port\r\n$/);
});

test("a terminal's program that ignores the hang-up does not survive a kill", async () => {
  // `exec` keeps both the process number and the ignored signal, so the printed number is that of
  // `sleep`.
  const { parent, pids } = await startParent(
    "src/main/terminal/terminal-service/pty.ts",
    `const shell = { file: "/bin/sh", args: ["-c", "trap '' HUP; echo $$; exec sleep 600"] };
    source.spawnPty(shell, { cwd: "/", cols: 80, rows: 24, env: process.env }).onData(console.log);`,
  );
  expect(pids.map(isAlive)).toEqual([true]);
  // This signal leaves the parent no chance to run its own delayed kill.
  parent.kill("SIGKILL");
  await expect.poll(() => pids.map(isAlive)).toEqual([false]);
});
