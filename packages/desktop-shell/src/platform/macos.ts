// macOS. There is no tray: that takes a native program.

import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { runProgramSync } from "@tolvan-ai/base";
import { loginFile } from "./login-file";
import type { Platform, PlatformSetting } from "./platform";
import { run } from "./programs";

/**
 * The user's everyday browser, which is most often the last of them, does not start beside an engine that is the same
 * program, and the links of other programs go to the engine.
 */
const BROWSERS = [
  "Chromium",
  "Google Chrome for Testing",
  "Google Chrome Beta",
  "Google Chrome Canary",
  "Microsoft Edge",
  "Google Chrome",
];
const TRASH_SCRIPT = [
  "on run {target}",
  "set found to POSIX file target",
  'tell application "Finder" to delete found',
  "end run",
];

const xmlString = (text: string) => `<string>${text.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</string>`;

function launchAgent({ appId, command }: PlatformSetting): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>Label</key>${xmlString(appId)}
  <key>ProgramArguments</key><array>${command.map(xmlString).join("")}</array>
  <key>RunAtLoad</key><true/>
</dict></plist>
`;
}

function languages(): string[] {
  const list = runProgramSync("/usr/bin/defaults", ["read", "-g", "AppleLanguages"]);
  // There is none for an account that has never chosen any.
  return list?.match(/[a-z][\w-]+/gi) ?? [];
}

export function macos(setting: PlatformSetting): Platform {
  const { environment } = setting;
  const home = environment["HOME"] || homedir();
  const folders = {
    home,
    appData: join(home, "Library", "Application Support"),
    documents: join(home, "Documents"),
    downloads: join(home, "Downloads"),
    temp: tmpdir(),
  };
  return {
    hasDisplay: true,
    commandKey: "meta",
    drawsMenuBar: true, // the screen's menu bar is the browser's
    quitsWithEngine: true,
    browsers: () =>
      BROWSERS.flatMap((name) =>
        ["/", home].map((root) => join(root, "Applications", `${name}.app`, "Contents", "MacOS", name)),
      ),
    folder: (name) => folders[name],
    drives: () => ["/", "/Volumes"],
    languages,
    lockSocket: (name) => join(tmpdir(), `${name}.sock`),
    open: (target) => run("/usr/bin/open", [target], environment),
    reveal: (path) => run("/usr/bin/open", ["-R", path], environment),
    trash: (path) => run("/usr/bin/osascript", [...TRASH_SCRIPT.flatMap((line) => ["-e", line]), path], environment),
    loginItem: loginFile(join(home, "Library", "LaunchAgents", `${setting.appId}.plist`), launchAgent(setting)),
  };
}
