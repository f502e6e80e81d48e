/*
 * Writes small configurations to a temporary folder and holds the answers of `resolveHost` against
 * those of the installed `ssh`, asked with `-G` about the same file and names. What `ssh` prints
 * is the expected value, so a new row in the table needs no result written by hand. The remaining
 * tests state their results themselves: for commands that must not run, files that include each
 * other, and the splitting of a jump.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { sshTest } from "../../testing/remote";
import { SSH_USER } from "../../testing/sshd";
import { concreteAliases, parseJump, readSshConfig, resolveHost } from "./ssh-config";

/** "DIR" in a text stands for the folder. */
function configIn(files: Record<string, string>) {
  const folder = tempFolder();
  writeFiles(
    folder,
    Object.fromEntries(Object.entries(files).map(([name, text]) => [name, text.replaceAll("DIR", folder)])),
  );
  const file = join(folder, "config");
  // The folder is both the SSH folder and the home, so a relative `Include more` is found beside
  // the config.
  return { folder, file, ...readSshConfig(file, folder, folder) };
}

/**
 * Each row is tried with web, web1, web2 and db. In the first, web keeps User top, which stands
 * above its section, takes port 2 before the 3 of `Host *`, and becomes web.lan; the other names
 * match only `Host *` and get port 3.
 */
const CONFIGURATIONS: [string, Record<string, string>][] = [
  ["the first value wins", { config: "User top\nHost web\n Port 2\n User no\nHost *\n Port 3\n HostName %h.lan" }],
  ["patterns", { config: "Host web? !web2\n User one\nHost *b\n Port 9\nHost w* !web\n ProxyJump a,b@c:22" }],
  [
    "spellings",
    { config: 'host=web "db"\r\n hostname = "10.0.0.1" # note\r\n\tPORT=7\n identitiesonly YES\n User "a b"' },
  ],
  [
    "quotes",
    {
      config: `Host 'web' "db" # 'note
 User 'a "b"'
 HostName a#b
 IdentityFile '/k/a b'
 IdentityFile /k/it\\'s\\ c\\d
 IdentityFile "/k/it's"`,
    },
  ],
  // Versions of ssh differ on a "ProxyJump none" before a ProxyCommand.
  [
    "ProxyCommand",
    {
      config:
        'Host web\n ProxyCommand none\nHost web1\n ProxyJump ssh://ada@a:22\nHost w*\n ProxyJump gate\nHost *\n ProxyCommand nc "%h" %p',
    },
  ],
  ["keys add up", { config: 'Host web\n IdentityFile "/k/a b"\nHost *\n IdentityFile /k/c\n ProxyJump none' }],
  [
    "Match",
    {
      config:
        "Host web\n hostname %h.lan\n user ada\nMatch host *.lan user ada\n Port 4\nMatch !host db,web?\n Port 5\n" +
        "Match originalhost=db\n User dba\nMatch all\n User rest",
    },
  ],
  ["Match final", { config: "Host web\n HostName real\nMatch final host real\n Port 6\nHost real\n User late" }],
  [
    "Include",
    {
      config: "Include DIR/d/* DIR/none\nHost web\n Include DIR/inner\n Port 8\nHost *\n User rest",
      "d/b": "Host db\n Port 2",
      "d/a": "Host db\n Port 1",
      "d/.hidden": "Port 99",
      inner: "User deploy",
    },
  ],
];

sshTest.each(CONFIGURATIONS)("resolves hosts as ssh does: %s", (_, files) => {
  const { config, file, folder } = configIn(files);
  for (const name of ["web", "web1", "web2", "db"]) {
    const lines = execFileSync("ssh", ["-G", "-T", "-F", file, name], { encoding: "utf8" }).split("\n");
    // The blank after the keyword keeps `user` from also matching longer keywords such as
    // `userknownhostsfile`.
    const all = (keyword: string) =>
      lines.flatMap((line) => (line.startsWith(`${keyword} `) ? line.slice(keyword.length + 1) : []));
    const ours = resolveHost(config, name, folder, SSH_USER);
    // `ssh` lists its default keys when no file is set, so the `~/.ssh/id_` ones are left out
    // before the comparison.
    expect({ name, ...ours, user: ours.user ?? SSH_USER }).toEqual({
      name,
      host: all("hostname")[0],
      port: Number(all("port")[0]),
      user: all("user")[0],
      identityFiles: all("identityfile").filter((key) => !key.startsWith("~/.ssh/id_")),
      identitiesOnly: all("identitiesonly")[0] === "yes",
      identityAgent: null,
      jumps: all("proxyjump")[0]?.split(",") ?? [],
      notFollowed: all("proxycommand").map(() => "ProxyCommand (ProxyJump works)"),
    });
  }
});

test("runs nothing, fills tokens, and takes a bad port for the usual one", () => {
  const { config, folder } = configIn({
    config:
      'Match exec "touch DIR/ran"\n User no\nHost web\n CanonicalizeHostName yes\n CanonicalDomains a b\n HostName %h-vm\n' +
      ' User deploy\n Port 70000\n CertificateFile /c\n ProxyJump gate-%r\n LocalCommand echo "\n IdentityFile ~/.ssh/%h_%r_%u_%%h_%p',
  });
  // 70000 is above 65535, so 22 is used. `%h` is web in HostName but web-vm in IdentityFile, `%%h`
  // becomes a plain `%h`, and the unknown `%p` stays.
  expect(resolveHost(config, "web", "/home/me", "me")).toMatchObject({
    host: "web-vm",
    port: 22,
    user: "deploy",
    identityFiles: ["/home/me/.ssh/web-vm_deploy_me_%h_%p"],
    jumps: ["gate-deploy"],
    notFollowed: ["CertificateFile", `"Match exec touch ${folder}/ran"`],
  });
  expect(existsSync(join(folder, "ran"))).toBe(false);
});

test("lists the aliases of included files too, and ends files that include each other", () => {
  // Three files that each include all three would come to over 14 million reads at the sixteenth
  // level. The first branch to get there stops the others, hence the single error.
  const { config, errors } = configIn({
    config: `Host web-* db${" ".repeat(500_000)}# note\n Include more\nHost db last`,
    more: "Host inner\n Include loop/*",
    "loop/a": "Include loop/*",
    "loop/b": "Include loop/*",
    "loop/c": "Include loop/*",
  });
  expect(concreteAliases(config)).toEqual(["db", "inner", "last"]);
  expect(errors).toEqual(["Include nested more than 16 levels deep: loop/*"]);
  // No config is written here, so a missing file counts as an empty one.
  expect(configIn({})).toMatchObject({ config: [], errors: [] });
});

// Without brackets, the colons of an IPv6 address are not taken for a port. The last @ ends the
// user, so a user name may hold one itself.
test.each([
  ["alice@[fe80::1]:2222", { user: "alice", host: "fe80::1", port: 2222 }],
  ["fe80::1", { user: null, host: "fe80::1", port: null }],
  ["a@b@bastion:22", { user: "a@b", host: "bastion", port: 22 }],
])("splits the jump %s", (hop, parts) => expect(parseJump(hop)).toEqual(parts));
