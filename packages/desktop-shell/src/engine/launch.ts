// Finds the browser, prepares its profile and starts its process.

import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { isProgram, type Program, readTextFileSync, startIndependentProgram, startProgram } from "@tolvan-ai/base";
import { logAs } from "../failures";
import { lockName } from "../lock";
import { removeBrowserLock } from "./profile";

export interface LaunchOptions {
  /** Where a browser may be, best first. */
  readonly programs: readonly string[];
  readonly profile: string;
  readonly title: string;
  readonly display: boolean;
  readonly environment: NodeJS.ProcessEnv;
  /** Further ones. */
  readonly flags?: readonly string[];
  /** Those to switch on. */
  readonly features?: readonly string[];
  /** In as few processes as it can be. */
  readonly lean?: boolean;
}

const FLAGS = [
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--enable-unsafe-extension-debugging", // lets the helper be loaded over the pipe
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-quic",
  "--password-store=basic", // no keyring question
  // Covered windows go on taking events.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
];

const DISABLED_FEATURES = [
  "HttpsUpgrades",
  "Translate",
  // A page that lies ready would pass the navigation guard.
  "BackForwardCache",
  "Prerender2",
  // A page that loops would stop the others of its site.
  "ProcessPerSiteUpToMainFrameThreshold",
  // Pages of the browser's own for an address bar that nobody sees.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

/**
 * Five processes in the place of eleven, no GPU to imitate, and fewer frames to draw: much of what a short run costs.
 */
const LEAN = {
  flags: [
    "--force-prefers-reduced-motion",
    "--in-process-gpu",
    "--disable-gpu",
    "--disable-software-rasterizer",
    "--no-unsandboxed-zygote",
    "--disable-crashpad-for-testing",
    "--disable-component-extensions-with-background-pages",
    "--disable-default-apps",
    "--disable-field-trial-config",
  ],
  enabled: ["NetworkServiceInProcess2"],
  disabled: ["SpareRendererForSitePerProcess", "StorageServiceOutOfProcess", "MediaRouter", "OptimizationHints"],
};

const REFUSED_PERMISSIONS = [
  "geolocation",
  "notifications",
  "media_stream_mic",
  "media_stream_camera",
  "midi_sysex",
  "clipboard",
  "sensors",
  "local_fonts",
  "window_placement",
  "idle_detection",
];

const OPENERS = ["xdg-email", "xdg-open"];

const BLOCK = 2;

const LONGEST_SCRIPT = 16_384;

const PREFERENCES = {
  browser: { enable_spellchecking: false },
  spellcheck: { dictionaries: [], use_spelling_service: false },
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    default_content_setting_values: Object.fromEntries(REFUSED_PERMISSIONS.map((name) => [name, BLOCK])),
  },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  net: { network_prediction_options: 2 }, // nothing is fetched ahead of a navigation
};

export function launchFlags(
  { profile, title, display, environment, flags = [], features = [], lean }: LaunchOptions,
  root: boolean,
  platform = process.platform,
): string[] {
  const further = lean ? LEAN : { flags: [], enabled: [], disabled: [] };
  return [
    ...FLAGS,
    ...flags,
    ...further.flags,
    // One flag each: the last one wins.
    `--enable-features=${[...features, ...further.enabled].join(",")}`,
    `--disable-features=${[...DISABLED_FEATURES, ...further.disabled].join(",")}`,
    `--user-data-dir=${profile}`,
    `--class=${title}`,
    ...(display ? [] : ["--headless=new", "--screen-info={1600x1000}"]),
    // Windows can be placed only under X11.
    ...(display && environment["DISPLAY"] ? ["--ozone-platform=x11"] : []),
    // The browser refuses root with its sandbox on; the second flag hides the warning bar.
    ...(root ? ["--no-sandbox", "--test-type"] : []),
    // It would start itself anew, without the pipe: for an administrator as a plain user, and Edge at will.
    ...(platform === "win32" ? ["--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"] : []),
  ];
}

export function launch(options: LaunchOptions): Program {
  const program = findBrowser(options);
  prepareProfile(options.profile);
  // Without it the browser draws a bubble of its own over a window that goes to full screen. To Edge it means a private
  // session, which keeps nothing.
  const plain = options.display && process.platform === "linux" && !/edge/i.test(program) ? ["--kiosk"] : [];
  return startProgram(program, [...plain, ...launchFlags(options, process.getuid?.() === 0)], {
    env: options.display ? options.environment : withoutDesktop(options),
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
}

/** Opens an address in the same browser as the user has it, with their own profile. */
export function openInUsersProfile(options: LaunchOptions, address: string): void {
  const browser = startIndependentProgram(findBrowser(options), [address], { env: options.environment });
  browser.on("error", logAs("Failed to start the user's browser"));
}

/** A site's redirect to "mailto:" has the browser start the mail program unasked; it finds one that does nothing. */
function withoutDesktop({ environment, profile }: LaunchOptions): NodeJS.ProcessEnv {
  const { DISPLAY: _x11, WAYLAND_DISPLAY: _wayland, ...undisplayed } = environment;
  if (process.platform !== "linux") return undisplayed;
  const idle = join(profile, "Idle openers");
  mkdirSync(idle, { recursive: true });
  for (const opener of OPENERS) writeFileSync(join(idle, opener), "#!/bin/sh\n", { mode: 0o700 });
  return { ...undisplayed, PATH: `${idle}:${environment["PATH"] ?? "/usr/bin:/bin"}` };
}

type Choice = Pick<LaunchOptions, "programs" | "environment">;

function browserIn({ programs, environment }: Choice): string | undefined {
  return environment["TOLVAN_BROWSER"] || programs.find(isProgram);
}

/** The snap package that a program starts: by its own command, or as the small script that Ubuntu has for Chromium. */
function snapOf(program: string): string | undefined {
  const command = /\/snap\/bin\/([\w-]+)/;
  try {
    return (command.exec(program) ?? command.exec(readTextFileSync(program, LONGEST_SCRIPT)))?.[1];
  } catch {
    return undefined;
  }
}

/** Where the browser may keep what it would keep in the folder: a snap may touch no hidden folder of the home. */
export function browserFolder(folder: string, app: string, choice: Choice): string {
  const snap = snapOf(browserIn(choice) ?? "");
  if (!snap) return folder;
  return join(choice.environment["HOME"] ?? homedir(), "snap", snap, "common", lockName(app, folder));
}

function findBrowser(options: LaunchOptions): string {
  const program = browserIn(options);
  const { title } = options;
  if (!program) throw new Error(`${title} needs a browser to draw its windows: install Chromium, Chrome or Edge.`);
  return program;
}

function prepareProfile(profile: string): void {
  mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
  removeBrowserLock(profile);
  const preferences = join(profile, "Default", "Preferences");
  if (!existsSync(preferences)) writeFileSync(preferences, JSON.stringify(PREFERENCES));
}
