/*
 * Checks which shells are found and with which arguments, that a command sees the PATH it was
 * given, and what is cut from a new shell's first output.
 */
import { programOutput } from "@tolvan-ai/base";
import { describe, expect, test } from "vitest";
import { findShells, startedOutput, windowsShells } from "./terminal-shells";

describe("shells", () => {
  test("tells the kinds of bash on Windows apart", () => {
    expect(windowsShells("C:\\Program Files\\Git\\bin\\bash.exe", "C:\\7\\pwsh.EXE")).toMatchObject([
      { kind: "bash", name: "Git Bash", label: "bash", commandArgs: ["--login", "-c"] },
      { kind: "powershell", name: "PowerShell", label: "pwsh" },
    ]);
    // Forward slashes must match too, and this bash gets no login arguments.
    expect(windowsShells("C:/Windows/System32/bash.exe", null)).toMatchObject([
      { name: "bash", args: [], commandArgs: ["-c"] },
    ]);
  });

  test("gives a command the app's own PATH", async () => {
    // The extra first folder would be missing if the shell set its PATH anew.
    const env = { ...process.env, PATH: `/only/here:${process.env["PATH"]}` };
    const paths = findShells("linux").map(({ file, commandArgs }) =>
      programOutput(file, [...commandArgs, "printenv PATH"], { env }),
    );
    expect(await Promise.all(paths)).toEqual([`${env.PATH}\n`]);
  });

  // Breaks go only before the first visible character, titles stay, and an escape sequence that is
  // cut off counts as visible.
  test.each([
    ["\r\n\x1b]0;title\x07\r\n$ \r\n", "\x1b]0;title\x07$ \r\n", true],
    ["\x1b[?2004h\r\n", "\x1b[?2004h", false],
    ["\n\x1b]0;cut", "\x1b]0;cut", true],
  ])("starts a tab whose first output is %j on its first row", (chunk, data, printed) => {
    expect(startedOutput(chunk)).toEqual({ data, printed });
  });
});
