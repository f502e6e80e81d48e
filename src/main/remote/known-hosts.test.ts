/*
 * Checks the reading, judging and adding of host keys with keys made for each test, and runs only
 * under sshTest. The first test takes `ssh-keygen` as its reference and compares line numbers for
 * a grid of hosts and ports. The second feeds small files through knownKeys into checkHostKey, and
 * the third reads back the exact text and file modes that addHostKey leaves.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect } from "vitest";
import { tempFolder } from "../../testing/folders";
import { sshTest } from "../../testing/remote";
import { makeKey } from "../../testing/sshd";
import { addHostKey, checkHostKey, knownKeys } from "./known-hosts";

function setUp() {
  const folder = tempFolder();
  const key = makeKey(join(folder, "key"));
  // The second field of a public key line is the key in base64; decoded, it is the form that
  // checkHostKey and addHostKey take.
  const blob = Buffer.from(key.split(" ")[1] ?? "", "base64");
  return { folder, key, blob, file: join(folder, "known_hosts") };
}

sshTest("finds the lines that ssh-keygen finds, also hashed ones", async () => {
  const { file, key } = setUp();
  writeFileSync(file, `[hashed]:2222 ${key}\nhashed ${key}\n`);
  // Hashing comes before the plain lines are appended, as `-H` would hash those names as well.
  execFileSync("ssh-keygen", ["-H", "-f", file], { stdio: "ignore" });
  const fields = [
    "# web",
    "web",
    "[web]:2222",
    "!old-db,*-db",
    "WEB-DB,other",
    "we?",
    "@revoked web",
    "[*]:22??",
    "*b*-d*",
  ];
  // The carriage returns and trailing comments must not disturb the parsing, and the leading line
  // break shifts the numbers that both sides have to agree on.
  writeFileSync(file, fields.map((hosts) => `\n${hosts} ${key} a comment\r`).join(""), { flag: "a" });

  for (const host of ["web", "we", "old-db", "web-db", "hashed", "nobody"]) {
    for (const port of [22, 2222]) {
      const found = spawnSync("ssh-keygen", ["-f", file, "-F", port === 22 ? host : `[${host}]:${port}`]).stdout;
      const lines = [...String(found).matchAll(/found: line (\d+)/g)].map(([, line]) => Number(line));
      // Host and port stand on both sides so that a failure names the pair it belongs to.
      expect([host, port, (await knownKeys(file, host, port)).map(({ line }) => line)]).toEqual([host, port, lines]);
    }
  }
});

sshTest("tells a known key from a changed, a revoked and an unknown one", async () => {
  const { folder, file, key, blob } = setUp();
  const other = makeKey(join(folder, "other"));
  const fingerprint = String(execFileSync("ssh-keygen", ["-lf", join(folder, "key.pub")])).split(" ")[1];
  for (const [text, check] of [
    [`web ${other}\nweb ${key}\n@revoked web ${other}`, { kind: "known" }],
    [`# note\n\nweb ${other}`, { kind: "changed", line: 3, keyType: "ssh-ed25519", fingerprint }],
    [`web ${key}\n@revoked * ${key}`, { kind: "revoked" }],
    [`@revoked web ssh-rsa AAAA\n@cert-authority web ${key}`, { kind: "unknown", hidesKnownKey: false }],
    ["w* ssh-rsa AAAA", { kind: "unknown", hidesKnownKey: true }],
  ] as const) {
    writeFileSync(file, text);
    expect(checkHostKey(await knownKeys(file, "web", 22), blob)).toMatchObject(check);
  }
});

sshTest("adds a key on a line of its own, privately, and no line that a server made up", async () => {
  const { folder, key, blob } = setUp();
  const file = join(folder, "new", "known_hosts");
  await addHostKey(file, "Web", 22, blob);
  writeFileSync(file, "# unfinished", { flag: "a" });
  await addHostKey(file, "db", 2222, blob);
  // The length prefix 5 makes "a\n* b" the key type. Written out, it would start a second line
  // whose pattern `*` covers all hosts.
  await expect(addHostKey(file, "db", 22, Buffer.from("\0\0\0\x05a\n* b"))).rejects.toThrow("malformed");
  // The unfinished note gets its line break before the new entry, "Web" is stored in lower case,
  // and the refused key left nothing behind.
  expect(readFileSync(file, "utf8")).toBe(`web ${key}\n# unfinished\n[db]:2222 ${key}\n`);
  expect([dirname(file), file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
});
