/*
 * Runs the Linux code against real files, links and small programs. The language cases need only a
 * plain object as environment, so they run on any system; the rest need Linux. Those lay out their
 * own files with sampleApp, then compare what the code returns or leaves on the disk. Steps within
 * a test build on earlier ones, so their order matters.
 */
import { chmodSync, existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { sampleApp } from "../../testing/sample-app";
import { socketFolder, userLanguages } from "./user";

test.each([
  [{ LANGUAGE: "zh_CN:en", LC_ALL: "", LANG: "zh_CN.UTF-8" }, ["zh-CN", "en"]],
  [{ LC_ALL: "C.UTF-8", LC_MESSAGES: "de_DE@euro", LANG: "POSIX" }, ["de-DE"]],
])("the languages of %j", (environment, languages) => {
  expect(userLanguages(environment)).toEqual(languages);
});

describe.runIf(process.platform === "linux")("on the desktop", () => {
  test("folders have the names that the user gave them", () => {
    const { shell, folder } = sampleApp({ ".config/user-dirs.dirs": '# A note\nXDG_DOCUMENTS_DIR="$HOME/文档"\n' });
    expect([shell.folder("documents"), shell.folder("downloads"), shell.dataFolder]).toEqual(
      ["文档", "Downloads", ".config/sample"].map((name) => join(folder, name)),
    );
  });

  test("the lock lies in no folder that others can write to, nor where its name would be cut", () => {
    const { folder } = sampleApp({ "shared/file": "" });
    const own = `sample-${process.getuid?.()}`;
    // The sticky bit limits who may delete here, not who may add files, so the write bits for
    // others still rule this folder out.
    chmodSync(join(folder, "shared"), 0o1777);
    const environment = { XDG_RUNTIME_DIR: join(folder, "shared"), TMPDIR: folder };
    expect(socketFolder(environment, "sample")).toBe(join(folder, own));
    chmodSync(join(folder, own), 0o777);
    expect(socketFolder(environment, "sample")).toBe(`/tmp/${own}`);
    // Twenty times four letters make 80 bytes, over the limit of 64, so this folder is passed over
    // before anything is made in it.
    expect(socketFolder({ TMPDIR: join(folder, "long".repeat(20)) }, "sample")).toBe(`/tmp/${own}`);
  });

  test("the trash keeps things of the same name apart, notes where they were, and takes a link as a link", async () => {
    const files = { "a b/notes": "first", "other/notes/inner": "second", kept: "" };
    // This PATH leads to no gio, so the trash has to be filled by hand.
    const { shell, folder } = sampleApp(files, { environment: { PATH: "/nowhere" } });
    symlinkSync(join(folder, "kept"), join(folder, "link"));
    // One at a time, since the first to arrive keeps the plain name and the second becomes
    // notes.2.
    for (const path of ["a b/notes", "other/notes", "link"]) await shell.trash(join(folder, path));

    const read = (path: string) => readFileSync(join(folder, ".local/share/Trash", path), "utf8");
    expect([read("files/notes"), read("files/notes.2/inner")]).toEqual(["first", "second"]);
    expect(read("info/notes.trashinfo")).toContain(`Path=${folder}/a%20b/notes\nDeletionDate=`);
    expect(["a b/notes", "link", "kept"].filter((path) => existsSync(join(folder, path)))).toEqual(["kept"]);
    await expect(shell.trash(join(folder, "missing"))).rejects.toThrow("Cannot move");
  });

  test("opening tells what went wrong; without a file manager, revealing opens the folder", async () => {
    // The script uses only what sh has built in, because PATH will hold no other program.
    const opener = `#!/bin/sh
      case "$1" in *.odd) echo "No viewer." >&2; exit 3;; *.mute) exit 3;; esac
      echo "$1" >> "$HOME/opened"`;
    const programs = sampleApp({ "xdg-open": opener }).folder;
    chmodSync(join(programs, "xdg-open"), 0o755);
    const { shell, folder } = sampleApp(
      { "a $(b).txt": "", "a.odd": "", "a.mute": "" },
      { display: "auto", environment: { PATH: programs, DISPLAY: ":none" } },
    );
    const names = ["a $(b).txt", "a.odd", "a.mute", "gone"];
    expect(await Promise.all(names.map((name) => shell.openPath(join(folder, name))))).toEqual([
      "",
      "No viewer.",
      "No program opens this kind of file.",
      `${folder}/gone does not exist.`,
    ]);
    shell.reveal(join(folder, "a.odd"));
    // The call to reveal gives nothing to wait for, so the file is read until the second line is
    // there.
    await expect.poll(() => readFileSync(join(folder, "opened"), "utf8")).toBe(`${folder}/a $(b).txt\n${folder}\n`);
  });

  test("an installed app can start at login", () => {
    const { shell, folder } = sampleApp({}, { installed: true });
    shell.loginItem?.set(true);
    expect(readFileSync(join(folder, ".config/autostart/test.sample.desktop"), "utf8")).toContain(
      `Exec="${process.execPath}"`,
    );
    expect(shell.loginItem?.get()).toBe(true);
    shell.loginItem?.set(false);
    expect(shell.loginItem?.get()).toBe(false);
  });
});
