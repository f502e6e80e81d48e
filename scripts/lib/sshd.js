// OpenSSH's server for the tests. Its packages are only unpacked: installed, they would start a service.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { ROOT } from "./project.js";

export const UNPACKED_SSHD = join(ROOT, "node_modules", ".cache", "sshd");

/**
 * The server, the libraries that it needs beyond those of the client, and one that gives it a list of accounts of its
 * own, since it would otherwise need one added to the system's. Not every release has the last.
 */
const PACKAGES = ["openssh-server", "openssh-sftp-server", "libwrap0", "libnss-wrapper", "libwtmpdb0"];

/** Where this fails, the tests that need the server say so. */
export function unpackSshd() {
  if (!existsSync("/etc/debian_version") || existsSync(UNPACKED_SSHD) || existsSync("/usr/sbin/sshd")) return;
  console.log("Unpacking OpenSSH's server for the tests…");
  mkdirSync(dirname(UNPACKED_SSHD), { recursive: true });
  const cwd = mkdtempSync(`${UNPACKED_SSHD}-`);
  const download = () => PACKAGES.map((name) => spawnSync("apt-get", ["download", name], { cwd }).status === 0);
  if (download().slice(0, -1).includes(false)) {
    spawnSync("apt-get", ["update", "-qq"]);
    download();
  }
  for (const file of readdirSync(cwd)) spawnSync("dpkg-deb", ["--extract", file, "root"], { cwd });
  if (existsSync(join(cwd, "root/usr/sbin/sshd"))) renameSync(join(cwd, "root"), UNPACKED_SSHD);
  rmSync(cwd, { recursive: true });
}
