/*
 * Picks the platform by the running process: macOS for "darwin", Windows for "win32", and Linux
 * for whatever else, such as "freebsd".
 */
import { linux } from "./linux";
import { macos } from "./macos";
import type { Platform, PlatformSetting } from "./platform";
import { windows } from "./windows";

export type { Platform, SystemWindow, SystemWindows } from "./platform";

export function currentPlatform(setting: PlatformSetting): Platform {
  if (process.platform === "darwin") return macos(setting);
  return process.platform === "win32" ? windows(setting) : linux(setting);
}
