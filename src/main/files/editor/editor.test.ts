/*
 * Follows an editor command from the typed text to a running program: it is split into a launch,
 * which becomes a shell line for terminal editors or a spawn plan for graphical ones. One path
 * full of shell signs goes through each of the ways to start an editor and must arrive unchanged.
 * Detection is checked apart from that, with the platform, environment and existing files all
 * given by the test.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { standInProgram } from "../../../testing/git";
import { detectEditors, EDITOR_TARGET_VARIABLE, editorLaunch, editorShellLine, startEditor } from ".";
import { editorSpawn } from "./launch";

/**
 * Spaces, both kinds of quotes, `$(id)` and `&` would split the path or run a part of it if it
 * were ever pasted into a command line as text.
 */
const HOSTILE = `/p/a "b" $(id) & 'c'`;

describe("launching an editor", () => {
  test.each([
    [
      '"C:\\My Apps\\Code.exe" -n ""',
      12,
      { program: "C:\\My Apps\\Code.exe", args: ["-n", "", "--goto"], target: "f:12" },
    ],
    ["idea64", 12, { kind: "gui", args: ["--line", "12"], target: "f" }],
    ["emacs", 12, { kind: "gui", args: ["+12"] }],
    [" emacs -nw ", 12, { kind: "terminal", command: "emacs -nw", args: ["+12"] }],
    ["hx", 12, { kind: "terminal", args: [], target: "f:12" }],
    ["unheard-of", 12, { args: [], target: "f" }],
    ["code", null, { args: [], target: "f" }],
  ])("reads %j at line %j", (command, line, launch) => {
    expect(editorLaunch(command, "f", line)).toMatchObject(launch);
  });

  test("hands any file name through a shell unchanged", () => {
    standInProgram("vim", 'printf "%s\\n" "$@"');
    const launch = editorLaunch("vim -R", HOSTILE, 3);
    if (launch.kind !== "terminal") throw new Error("Not a terminal editor.");
    const env = { ...process.env, [EDITOR_TARGET_VARIABLE]: launch.target };
    // The shell splits the unquoted `vim -R` into words, but does not read the expanded variable
    // again, so `$(id)` stays text and the path stays one argument.
    expect(execFileSync("sh", ["-c", editorShellLine(launch, "login")], { env, encoding: "utf8" })).toBe(
      `-R\n+3\n${HOSTILE}\n`,
    );
  });

  test("keeps the file name off the command line of a batch file", () => {
    const launch = { kind: "gui", program: "code", args: ["--goto"], target: HOSTILE } as const;
    // With `/s`, cmd.exe takes off the outermost quotes and keeps the inner ones, hence the
    // doubled quotes at both ends.
    expect(editorSpawn("C:\\My Apps\\code.CMD", launch, "win32")).toEqual({
      file: "cmd.exe",
      args: ["/d", "/s", "/c", '""C:\\My Apps\\code.CMD" --goto "%TOLVAN_EDITOR_TARGET%""'],
      verbatim: true,
      env: { TOLVAN_EDITOR_TARGET: HOSTILE },
    });
  });

  test("starts a graphical editor, or says why not", async () => {
    const folder = standInProgram("paper", 'printf "%s" "$1" > opened');
    const start = (program: string) => startEditor({ kind: "gui", program, args: [], target: HOSTILE }, folder);
    await start("paper");
    // The start resolves at the spawn, perhaps before the script has written its file, so the
    // content is polled.
    await expect.poll(() => readFileSync(join(folder, "opened"), "utf8")).toBe(HOSTILE);
    await expect(start("no-such-editor")).rejects.toThrow('The external editor "no-such-editor" was not found.');
    // The file exists but is not executable: the second lookup finds it, and the start itself
    // fails.
    await expect(start(join(folder, "opened"))).rejects.toThrow("The external editor could not start: ");
    expect(() => editorLaunch('""', "f", null)).toThrow("No external editor is set.");
  });
});

describe("detecting editors", () => {
  const zed = "/Applications/Zed.app/Contents/MacOS/zed";
  const cursor = "C:\\L\\Programs\\cursor\\resources\\app\\bin\\cursor.cmd";

  test.each([
    ["linux", { PATH: "/a::/b", VISUAL: " nano -w", EDITOR: "gone" }, [zed, "/b/subl", "/a/nano"], ["subl", "nano -w"]],
    ["darwin", { PATH: "/a", EDITOR: "zed --wait" }, [zed, "/a/zed"], [`"${zed}"`, "nano"]],
    ["linux", { PATH: "/a" }, ["/a/nvim", "/a/vi"], ["vi"]],
    [
      "win32",
      { PATH: "C:\\a;C:\\b", LOCALAPPDATA: "C:\\L" },
      [cursor, "C:\\b\\code.cmd"],
      ["code", `"${cursor}"`, "notepad"],
    ],
  ] as const)("on %s offers each once, the best first", (platform, env, files, commands) => {
    const found = detectEditors(platform, env, (path) => files.some((file) => file === path));
    expect(found.map(({ command }) => command)).toEqual(commands);
  });
});
