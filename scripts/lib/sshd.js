// OpenSSH's server for the tests. Its packages are only unpacked: installed, they would start a service.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { ROOT } from "./project.js";

export const UNPACKED_SSHD = join(ROOT, "node_modules", ".cache", "sshd");

/** The last gives the server a list of accounts of its own; it would otherwise need one added to the system's. */
const PACKAGES = ["openssh-server", "openssh-sftp-server", "libwrap0", "libnss-wrapper"];
/** What some releases need beyond the libraries of the client, and others do not have. */
const LIBRARIES = ["libnsl2", "libtirpc3", "libwtmpdb0"];

/** Where this fails, the tests that need the server say so. */
export function unpackSshd() {
  if (!existsSync("/etc/debian_version") || existsSync(UNPACKED_SSHD) || existsSync("/usr/sbin/sshd")) return;
  console.log("Unpacking OpenSSH's server for the tests…");
  mkdirSync(dirname(UNPACKED_SSHD), { recursive: true });
  const cwd = mkdtempSync(`${UNPACKED_SSHD}-`);
  /** @type {(program: string, ...args: string[]) => boolean} */
  const succeeds = (program, ...args) => spawnSync(program, args, { cwd }).status === 0;
  /** @param {string[]} options */
  function download(...options) {
    if (!succeeds("apt-get", ...options, "download", ...PACKAGES)) return false;
    for (const name of LIBRARIES) succeeds("apt-get", ...options, "download", name);
    return true;
  }
  // The system's lists of packages may be empty or old, and only root may renew them.
  function downloadWithOwnLists() {
    const options = ["-o", `Dir::State::Lists=${cwd}/lists`, "-o", `Dir::Cache=${cwd}`];
    mkdirSync(join(cwd, "lists/partial"), { recursive: true });
    succeeds("apt-get", ...options, "update", "-qq");
    return download(...options);
  }
  const files = download() || downloadWithOwnLists() ? readdirSync(cwd).filter((name) => name.endsWith(".deb")) : [];
  const isWhole = files.length > 0 && files.every((file) => succeeds("dpkg-deb", "--extract", file, "root"));
  if (isWhole) renameSync(join(cwd, "root"), UNPACKED_SSHD);
  else console.log("It could not be fetched.");
  rmSync(cwd, { recursive: true });
}
