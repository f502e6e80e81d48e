// What a fresh clone needs before anything can run. Imports nothing that npm would have to install first.
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fail, ROOT, run } from "./project.js";
import { unpackSshd } from "./sshd.js";

/** @typedef {{ what: string, programs: string[], debian: string[] }} Need Met by any one of `programs`. */

/** @type {Need} */
const BROWSER = {
  what: "a Chromium-family browser to draw its windows",
  programs: ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"],
  // A machine without a browser has no emoji font either, and replies would show empty boxes.
  debian: ["chromium", "fonts-noto-color-emoji"],
};

/** @type {Need} */
const GIT = { what: "git", programs: ["git"], debian: ["git"] };

/**
 * What only some tests use. Those on a real display and session bus are skipped where theirs are missing.
 * @type {Need[]}
 */
const TEST_PROGRAMS = [
  { what: "a virtual display", programs: ["Xvfb"], debian: ["xvfb"] },
  { what: "a window manager", programs: ["openbox"], debian: ["openbox"] },
  { what: "xdotool", programs: ["xdotool"], debian: ["xdotool"] },
  { what: "xclip", programs: ["xclip"], debian: ["xclip"] },
  { what: "xprop", programs: ["xprop"], debian: ["x11-utils"] },
  { what: "a session bus", programs: ["dbus-daemon"], debian: ["dbus"] },
  { what: "a reader of PDF files", programs: ["pdftotext"], debian: ["poppler-utils"] },
  { what: "unzip", programs: ["unzip"], debian: ["unzip"] },
  { what: "OpenSSH's client", programs: ["ssh-keygen"], debian: ["openssh-client"] },
  { what: "less", programs: ["less"], debian: ["less"] },
];

/** @param {{ forTests?: boolean }} [options] */
export function setUp({ forTests = false } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  // Also "engines" in package.json. The build tools use what no version 21 and only later ones of 22 have.
  const isTooOld = major < 20 || major === 21 || (major === 20 && minor < 19) || (major === 22 && minor < 12);
  if (isTooOld) fail(`Tolvan needs Node.js 20 (from 20.19 on), or 22.12 or later; this is ${process.version}.`);
  if (process.platform === "linux") installPrograms(forTests);
  installPackages(forTests);
  if (forTests) unpackSshd();
}

/** @param {Need} need */
function isMissing({ programs }) {
  const folders = (process.env["PATH"] ?? "").split(delimiter);
  return !programs.some((program) => folders.some((folder) => existsSync(join(folder, program))));
}

function isUbuntu() {
  return existsSync("/etc/os-release") && /^ID=ubuntu$/m.test(readFileSync("/etc/os-release", "utf8"));
}

/** @param {boolean} forTests */
function installPrograms(forTests) {
  const debian = existsSync("/etc/debian_version");
  const mayInstall = debian && process.getuid?.() === 0;
  const missing = [
    ...(process.env["TOLVAN_BROWSER"] ? [] : [BROWSER]),
    ...(forTests ? [GIT] : []),
    ...(forTests && mayInstall ? TEST_PROGRAMS : []),
  ].filter(isMissing);
  if (missing.length === 0) return;
  // Its Chromium is no Debian package, and a snap cannot be installed in a container.
  if (missing.includes(BROWSER) && isUbuntu())
    fail(`Tolvan needs ${BROWSER.what}: install Google Chrome, or run "sudo snap install chromium", and try again.`);

  // Elsewhere only the programs themselves go by the same names, and one unknown name has "dnf" install nothing.
  const packages = missing.flatMap((need) => (debian ? need.debian : need.debian.slice(0, 1)));
  if (!mayInstall) {
    const command = `sudo ${debian ? "apt-get" : "dnf"} install ${packages.join(" ")}`;
    const others = debian ? "" : " (or your distribution's equivalent)";
    fail(`Tolvan needs ${missing.map((need) => need.what).join(" and ")}: run "${command}"${others} and try again.`);
  }
  console.log(`Installing ${packages.join(", ")} with apt-get; this takes a minute or two…`);
  const unattended = { DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["update", "-qq"], unattended);
  run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...packages], unattended);
}

/**
 * A start takes only `dependencies`, which therefore hold what builds the app too. The tools of checks and tests are
 * `devDependencies`.
 * @param {boolean} withTools
 */
export function installPackages(withTools) {
  const stamp = join(ROOT, "node_modules", ".installed-from");
  const lock = createHash("sha256")
    .update(readFileSync(join(ROOT, "package-lock.json")))
    .digest("hex");
  const wanted = withTools ? lock : `${lock} without tools`;
  if (existsSync(stamp) && [lock, wanted].includes(readFileSync(stamp, "utf8"))) return;
  console.log("Installing the npm packages of the lock file…");
  run("npm", ["ci", withTools ? "--include=dev" : "--omit=dev", "--no-audit", "--no-fund"]);
  writeFileSync(stamp, wanted);
}
