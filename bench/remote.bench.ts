// Working on a server that is 50 ms away, against OpenSSH's own client over an open master connection.
import { execFile, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { runChecked } from "../src/main/remote/machine";
import { MachinePrompts } from "../src/main/remote/machine-prompts";
import { SshConnection } from "../src/main/remote/ssh-connection";
import { SshMachine } from "../src/main/remote/ssh-machine";
import { SSH_USER, startSshd } from "../src/testing/sshd";
import { type Benchmark, compare, medianMs } from "./measure";

/**
 * Also the unit in which the listing is told.
 */
const ROUND_TRIP_MS = 50;
const FILE_BYTES = 10_000_000;
const ENTRIES = 1_000;

const benchmark: Benchmark = async () => {
  const sshd = await startSshd({ roundTripMs: ROUND_TRIP_MS });
  const { home, port, keyFile } = sshd;
  const [knownHosts, control, file, folder] = [
    join(home, "known_hosts"),
    join(home, "control"),
    join(home, "large"),
    join(home, "many"),
  ];
  // Both clients read the server's key from this file, so neither has to ask whether to accept it.
  writeFileSync(knownHosts, sshd.knownHost);
  // Random bytes do not compress, so a client that compresses gains nothing by it.
  writeFileSync(file, randomBytes(FILE_BYTES));
  mkdirSync(folder);
  for (let entry = 0; entry < ENTRIES; entry++) writeFileSync(join(folder, `file-${entry}`), "");

  const target = { host: "127.0.0.1", port, user: SSH_USER, identityFiles: [keyFile], agent: null };
  const prompts = new MachinePrompts(() => {}, 0);
  const route = () => ({ jumps: [], target });
  const machine = new SshMachine(
    new SshConnection({ serverId: "", name: () => "", route, knownHosts, prompts, onState() {} }),
  );
  const settings = { Port: port, IdentityFile: keyFile, UserKnownHostsFile: knownHosts, ControlPath: control };
  // With -F none the settings of the user's own ssh configuration stay out. The rest become
  // arguments such as -oPort=2200, which ssh and sftp both accept.
  const options = ["-F", "none", ...Object.entries(settings).map(([name, value]) => `-o${name}=${value}`)];
  // Opens the shared connection and runs no command on it. Later ssh and sftp calls find it
  // through the same ControlPath and skip their own handshake.
  const master = spawn("ssh", [...options, "-MN", target.host], { stdio: "inherit" });
  const theirs = (program: string, ...args: string[]) => promisify(execFile)(program, [...options, ...args]);
  try {
    // A first use before any clock starts, so that what it alone costs is in none of the rows.
    await machine.facts();
    // The socket's file shows that the master is ready. The check of the exit code ends the wait
    // if ssh has failed.
    while (!existsSync(control) && master.exitCode === null) await sleep(ROUND_TRIP_MS);
    const command = () => runChecked(machine, "uname", home);
    // The limit equals the size of the file, so the whole file fits.
    const read = () => machine.readFile(file, FILE_BYTES);
    // The listing is divided by the delay: 500 ms would be 10 round trips. Its limit is 1,000 / 20
    // = 50, so a client that waits for an answer per entry is far over it.
    return [
      await compare("a command, against ssh", command, () => theirs("ssh", "-n", target.host, "uname"), 1.2),
      await compare(
        "reading 10 MB, against sftp",
        read,
        () => theirs("sftp", `${target.host}:${file}`, `${file}.copy`),
        1.3,
      ),
      {
        what: "listing 1,000 entries",
        value: (await medianMs(3, () => machine.list(folder))) / ROUND_TRIP_MS,
        unit: "round trips",
        aim: { atMost: ENTRIES / 20 },
      },
    ];
  } finally {
    // The master stays in the foreground, so it would outlive the benchmark if it were not ended
    // here.
    master.kill();
    machine.close();
    sshd.close();
  }
};

export default benchmark;
