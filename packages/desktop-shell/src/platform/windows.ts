// Windows. There is no tray: that takes a native program.

import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { runProgramSync } from "@tolvan-ai/base";
import type { LoginItem } from "../types";
import type { Platform, PlatformSetting } from "./platform";
import { run } from "./programs";

/**
 * The order is the preference, since the first browser found is the one taken; each path is joined
 * to a program folder below.
 */
const BROWSERS = [
  "Chromium\\Application\\chrome.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];
const RUN_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const FOLDERS_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";
/**
 * The registry's names for these values: the documents folder is filed under "Personal", the
 * downloads folder under a GUID.
 */
const FOLDER_VALUES = { documents: "Personal", downloads: "{374DE290-123F-4565-9164-39C4925E467B}" };

// The target reaches these scripts through the environment, so that nothing in it is read as code.
const OPEN = "[void][Diagnostics.Process]::Start($env:SHELL_TARGET)";
/**
 * The format operator puts a double quote (character 34) for {0} and the target for {1}, giving
 * /select,"D:\a b\c.txt", so a path with spaces stays one argument.
 */
const REVEAL = "Start-Process explorer.exe ('/select,{0}{1}{0}' -f [char]34, $env:SHELL_TARGET)";
/**
 * Folders and files need different calls. -LiteralPath keeps brackets in a name from being read as
 * wildcards, which would send a folder to the wrong branch.
 */
const TRASH = `Add-Type -AssemblyName Microsoft.VisualBasic
$files = [Microsoft.VisualBasic.FileIO.FileSystem]
if (Test-Path -LiteralPath $env:SHELL_TARGET -PathType Container) {
  $files::DeleteDirectory($env:SHELL_TARGET, 'OnlyErrorDialogs', 'SendToRecycleBin')
} else {
  $files::DeleteFile($env:SHELL_TARGET, 'OnlyErrorDialogs', 'SendToRecycleBin')
}`;

function runKey({ appId, command }: PlatformSetting): LoginItem {
  const value = [RUN_KEY, "/v", appId];
  const get = () => runProgramSync("reg.exe", ["query", ...value]) !== undefined;
  return {
    get,
    set(on) {
      // Deleting a value that does not exist makes reg.exe fail, which would throw below;
      // switching off twice is therefore a quiet no-op.
      if (!on && !get()) return;
      // The registry holds one command line, so each part gets its own quotes: C:\My App\a.exe and
      // --hidden become "C:\My App\a.exe" "--hidden".
      const line = command.map((part) => `"${part}"`).join(" ");
      // /f answers reg.exe's question about overwriting or deleting in advance; nobody is there to
      // type a reply.
      const said = runProgramSync("reg.exe", on ? ["add", ...value, "/d", line, "/f"] : ["delete", ...value, "/f"]);
      if (said === undefined) throw new Error("Windows did not let the start at login be changed.");
    },
  };
}

/**
 * An export of the registry, which tells where the user's folders are: they can be moved, and a backup to the cloud does
 * that. What "reg query" prints has lost letters.
 */
function exportFolders(): string {
  // A fresh folder for each export keeps two exports apart and means reg.exe never meets an
  // existing file.
  const place = mkdtempSync(join(tmpdir(), "folders-"));
  const file = join(place, "folders.reg");
  try {
    // reg.exe exports UTF-16 little-endian text; read as UTF-8, no value line would be recognised.
    return runProgramSync("reg.exe", ["export", FOLDERS_KEY, file]) === undefined ? "" : readFileSync(file, "utf16le");
  } finally {
    rmSync(place, { recursive: true, force: true });
  }
}

/**
 * Finds the line of one value and takes what stands between its quotes: "Personal"="D:\\Docs"
 * gives D:\Docs. The split has to remove the carriage return too, or the slice would cut that off
 * and leave the closing quote. Undefined means the export has no such value.
 */
export function folderIn(exported: string, name: keyof typeof FOLDER_VALUES): string | undefined {
  const start = `"${FOLDER_VALUES[name]}"="`;
  const line = exported.split(/\r?\n/).find((each) => each.startsWith(start));
  return line?.slice(start.length, -1).replaceAll("\\\\", "\\");
}

export function windows(setting: PlatformSetting): Platform {
  const { environment } = setting;
  const home = environment["USERPROFILE"] || homedir();
  const folders = {
    home: () => home,
    appData: () => environment["APPDATA"] || join(home, "AppData", "Roaming"),
    // The registry is exported anew on each call, so a folder moved while the app runs is found at
    // its new place.
    documents: () => folderIn(exportFolders(), "documents") ?? join(home, "Documents"),
    downloads: () => folderIn(exportFolders(), "downloads") ?? join(home, "Downloads"),
    temp: tmpdir,
  };
  // A variable that is not set contributes an empty array, which flatMap drops, so no path is
  // built on undefined.
  const programFolders = ["ProgramFiles", "ProgramFiles(x86)", "LOCALAPPDATA"].flatMap(
    (name) => environment[name] ?? [],
  );
  // With 'Stop', an error that PowerShell would merely print ends the script instead, so that run
  // sees a failure and rejects.
  const powerShell = (script: string) => (target: string) =>
    run("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", `$ErrorActionPreference = 'Stop'; ${script}`], {
      ...environment,
      SHELL_TARGET: target,
    });
  return {
    hasDisplay: true,
    commandKey: "control",
    drawsMenuBar: false,
    quitsWithEngine: false,
    // The browser is the outer loop: Chromium is tried in each program folder before Chrome is
    // tried in the first.
    browsers: () => BROWSERS.flatMap((browser) => programFolders.map((folder) => join(folder, browser))),
    folder: (name) => folders[name](),
    drives: () => [..."CDEFGHIJKLMNOPQRSTUVWXYZ"].map((letter) => `${letter}:\\`).filter(existsSync),
    languages: () => [new Intl.DateTimeFormat().resolvedOptions().locale],
    // Node listens on a Windows named pipe under this prefix as it does on a socket file
    // elsewhere.
    lockSocket: (name) => `\\\\.\\pipe\\${name}`,
    open: powerShell(OPEN),
    reveal: powerShell(REVEAL),
    trash: powerShell(TRASH),
    loginItem: runKey(setting),
  };
}
