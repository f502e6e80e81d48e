// OpenSSH's own server on loopback, for the account that runs the tests but with a home folder and keys of its own.
// Benchmarks use it too, so nothing here imports the test runner.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import { UNPACKED_SSHD } from "../../scripts/lib/sshd.js";

function findFile(...paths: string[]): string | undefined {
  return [UNPACKED_SSHD, "/"].flatMap((root) => paths.map((path) => join(root, path))).find(existsSync);
}

const SSHD = findFile("usr/sbin/sshd");
const SFTP_SERVER = findFile(
  "usr/lib/openssh/sftp-server",
  "usr/libexec/openssh/sftp-server",
  "usr/libexec/sftp-server",
);

export const HAS_SSHD = Boolean(SSHD && SFTP_SERVER);
export const SSH_USER = userInfo().username;
/** Without root's rights the server opens none where the system, as in some containers, does not give them to "tty". */
export const HAS_TERMINALS =
  process.getuid?.() === 0 ||
  process.platform !== "linux" ||
  / devpts \S*gid=/.test(readFileSync("/proc/mounts", "utf8"));

/** Makes the key file, and gives the line of its public half. */
export function makeKey(file: string, { type = "ed25519", passphrase = "" } = {}): string {
  execFileSync("ssh-keygen", ["-q", "-a", "1", "-C", "", "-t", type, "-N", passphrase, "-f", file]);
  return readFileSync(`${file}.pub`, "utf8").trim();
}

export interface SshdOptions {
  /** Lines of sshd_config, which win over ours. */
  readonly config?: readonly string[];
  readonly sftp?: boolean;
  /** Those that its SFTP server denies, such as "open,write". */
  readonly refusedRequests?: string;
  /** The account's. A server of the system takes the real one. */
  readonly shell?: string;
  /** Folders ahead of the system's on the account's path. */
  readonly path?: readonly string[];
  /** What the way there and back takes. */
  readonly roundTripMs?: number;
  /** What each direction carries. */
  readonly bytesPerSecond?: number;
}

export type Sshd = Awaited<ReturnType<typeof startSshd>>;

function configLines(folder: string, home: string, options: SshdOptions): string[] {
  const { config = [], sftp = true, refusedRequests, path = [] } = options;
  // Newer servers are several programs, which are not where they were built for.
  const parts = Object.entries({ SshdSessionPath: "sshd-session", SshdAuthPath: "sshd-auth" })
    .map(([keyword, name]) => [keyword, join(UNPACKED_SSHD, "usr/lib/openssh", name)] as const)
    .flatMap(([keyword, file]) => (existsSync(file) ? [`${keyword} ${file}`] : []));
  return [
    ...config,
    ...parts,
    ...["ed25519", "ecdsa"].map((type) => `HostKey ${join(folder, `host_${type}`)}`),
    `AuthorizedKeysFile ${join(folder, "authorized_keys")}`,
    ...["StrictModes", "UsePAM", "PasswordAuthentication", "KbdInteractiveAuthentication"].map((name) => `${name} no`),
    "PermitUserRC no",
    `SetEnv HOME=${home} PATH=${[...path, "/usr/local/bin", "/usr/bin", "/bin"].join(":")}`,
    ...(sftp ? [`Subsystem sftp ${SFTP_SERVER} -d ${home}${refusedRequests ? ` -P ${refusedRequests}` : ""}`] : []),
  ];
}

/** The unpacked server gets its libraries, and its accounts from a list that is made here. */
function serverEnvironment(folder: string, home: string, shell: string): NodeJS.ProcessEnv {
  const roots = ["usr/lib", "lib"].map((path) => join(UNPACKED_SSHD, path)).filter(existsSync);
  if (roots.length === 0) return {};
  const libraries = roots.flatMap((root) => readdirSync(root).map((name) => join(root, name)));
  const { uid, gid } = userInfo();
  const accounts = [`${SSH_USER}:*:${uid}:${gid}::${home}:${shell}`, "sshd:*:65534:65534::/:/bin/false"];
  writeFileSync(join(folder, "passwd"), `${accounts.join("\n")}\n`);
  return {
    LD_LIBRARY_PATH: libraries.join(":"),
    LD_PRELOAD: "libnss_wrapper.so",
    NSS_WRAPPER_PASSWD: join(folder, "passwd"),
    NSS_WRAPPER_GROUP: "/etc/group",
  };
}

async function listen(onSocket: (socket: Socket) => void, pauseOnConnect = false) {
  const server = createServer({ noDelay: true, pauseOnConnect }, onSocket).listen(0, "127.0.0.1");
  await once(server, "listening");
  return { server, port: (server.address() as AddressInfo).port };
}

/** Every connection passes a relay, which can be cut or fall silent. Each gets a server process, and none listens. */
export async function startSshd(options: SshdOptions = {}) {
  if (!SSHD) throw new Error("OpenSSH's server is missing; `npm test` fetches it on Debian and its kin.");
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-sshd-")));
  const [home, keyFile, configFile] = [join(folder, "home"), join(folder, "id_test"), join(folder, "sshd_config")];
  mkdirSync(home);
  const hostKeys = {
    ed25519: makeKey(join(folder, "host_ed25519")),
    ecdsa: makeKey(join(folder, "host_ecdsa"), { type: "ecdsa" }),
  };
  const authorize = (key: string) => writeFileSync(join(folder, "authorized_keys"), `${key}\n`, { flag: "a" });
  authorize(makeKey(keyFile));
  writeFileSync(configFile, configLines(folder, home, options).join("\n"));
  // Run by root, it insists on this empty folder.
  if (process.platform === "linux" && process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true });

  const env = serverEnvironment(folder, home, options.shell ?? "/bin/bash");
  const inner = await listen((socket) => {
    spawn(SSHD, ["-i", "-f", configFile, "-E", join(folder, "log")], { env, stdio: [socket, socket, "ignore"] });
    socket.destroy();
  }, true);

  const sockets = new Set<Socket>();
  const silent = new Set<Socket>();
  let bytesUntilCut = Number.POSITIVE_INFINITY;
  const cut = () => {
    bytesUntilCut = Number.POSITIVE_INFINITY;
    for (const socket of sockets) socket.destroy();
  };
  const later = (work: () => void) => (options.roundTripMs ? setTimeout(work, options.roundTripMs / 2) : work());
  function fill(from: Socket, bytes: number): void {
    if (!options.bytesPerSecond) return;
    from.pause();
    setTimeout(() => from.resume(), (bytes / options.bytesPerSecond) * 1000);
  }
  function pass(from: Socket, to: Socket): void {
    sockets.add(from);
    from.on("error", () => {});
    from.on("close", () => silent.has(from) || later(() => to.end()));
    from.on("data", (chunk) => {
      bytesUntilCut -= chunk.length;
      if (bytesUntilCut < 0) cut();
      else if (!silent.has(from)) later(() => to.write(chunk));
      fill(from, chunk.length);
    });
  }
  const relay = await listen((near) => {
    const far = connect({ host: "127.0.0.1", port: inner.port, noDelay: true });
    pass(near, far);
    pass(far, near);
  });

  return {
    port: relay.port,
    home,
    /** A key that it takes. */
    keyFile,
    hostKeys,
    /** Its line in a known hosts file. */
    knownHost: `[127.0.0.1]:${relay.port} ${hostKeys.ed25519}\n`,
    authorize,
    openSockets: () => [...sockets].filter(({ destroyed }) => !destroyed).length,
    cut,
    cutAfter(bytes: number): void {
      bytesUntilCut = bytes;
    },
    /** The open connections pass nothing any more, not even their end. */
    silence(): void {
      for (const socket of sockets) silent.add(socket);
    },
    close(): void {
      cut();
      relay.server.close();
      inner.server.close();
      discardFolder(folder);
    },
  };
}
