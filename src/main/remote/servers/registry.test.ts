/*
 * Tests the list of servers from the import of aliases to live connections. Each test builds its
 * own registry over a temporary home folder, whose SSH configuration it rewrites midway to show
 * that the file is read afresh. The first two tests need no server: they check what is stored and
 * which route comes out. The last one runs against two real SSH daemons and follows a single
 * handle through a rename, a move and a removal.
 */
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ServerSpec } from "../../../shared/servers";
import { type Translate, translate } from "../../../shared/strings";
import { tempFolder, writeFiles } from "../../../testing/folders";
import { isAlive } from "../../../testing/processes";
import { sshTest, testSshd } from "../../../testing/remote";
import { SSH_USER, type Sshd } from "../../../testing/sshd";
import { DesktopStore } from "../../frame/store";
import { Servers } from ".";

/**
 * The agent is a fixed name, so the agent of whoever runs the tests cannot show up in a route. A
 * prompt runs out after 1 ms, which makes an unanswered question fail at once. The texts are
 * Chinese, so a translated error can be told from the English one that is thrown.
 */
function registry(files: Record<string, string>) {
  const home = tempFolder();
  const sshDir = join(home, ".ssh");
  writeFiles(sshDir, files);
  const store = DesktopStore.open(join(home, "state.json"));
  const t: Translate = (key, values) => translate("zh-CN", key, values);
  const servers = new Servers({ store, home, sshDir, agent: "/agent", promptTimeoutMs: 1, t, onChange() {} });
  onTestFinished(() => servers.dispose());
  return { servers, home, sshDir };
}

function specOf({ port, keyFile }: Sshd): ServerSpec {
  return { kind: "host", host: "127.0.0.1", port, user: null, identityFile: keyFile };
}

test("imports each alias once, and only those that the configuration names", async () => {
  // "app-*" is a pattern and names no single host, so it can be neither offered nor imported. "%h"
  // stands for the alias: web becomes web.lan.
  const { servers, sshDir } = registry({ config: "Host web db app-*\n User ada\n HostName %h.lan" });
  servers.add(" Data ", { kind: "alias", alias: "db" });
  // db is missing here because it was added by hand under the name Data.
  expect(servers.importable().hosts).toEqual([{ alias: "web", address: "ada@web.lan:22" }]);
  expect(() => servers.importAliases(["web", "app-1"])).toThrow(`app-1 is not a Host of ${sshDir}/config.`);
  // The repeated web and the db that is there already are passed over without an error, so one
  // server is added.
  servers.importAliases(["web", "web", "db"]);
  const [data, web] = servers.view().servers;
  expect(servers.view().servers.map(({ name }) => name)).toEqual(["Data", "web"]);
  expect(() => servers.update(web?.id ?? "", "web", { kind: "alias", alias: "db" })).toThrow("db is added already.");

  // The alias goes away while its server stays stored: connecting fails, and the view shows no
  // address.
  writeFiles(sshDir, { config: "Host web" });
  await expect(servers.connect(data?.id ?? "")).rejects.toThrow("db is no longer a Host of");
  expect(servers.view().servers[0]).toMatchObject({ address: null, state: { kind: "failed" } });

  // The open quote makes the file impossible to parse. Importing tells of it, but the view still
  // lists both servers.
  writeFiles(sshDir, { config: 'Host "web' });
  expect(() => servers.importable()).toThrow(`${sshDir}/config: `);
  expect(servers.view().servers).toHaveLength(2);
});

test("a typed host takes from the configuration what the user left open", () => {
  const { servers, home, sshDir } = registry({
    config: `Host db\n HostName db-vm\n Port 2222\n User deploy\n ProxyJump gate,ada@inner:2\n IdentityAgent ~/agent
      Host gate\n IdentityFile /gate\n IdentitiesOnly yes\n ProxyJump never\nHost inner\n Port 3\n IdentitiesOnly yes`,
  });
  // The typed port 2200 beats 2222 and the typed key is the only one, while the open user becomes
  // deploy. The host stays db as typed and does not turn into db-vm. For inner the port 2 of the
  // jump beats its own 3, and its IdentitiesOnly falls away since it names no key.
  expect(servers.route({ kind: "host", host: "db", port: 2200, user: null, identityFile: "~/key" })).toEqual({
    target: { host: "db", port: 2200, user: "deploy", identityFiles: [`${home}/key`], agent: `${home}/agent` },
    jumps: [
      {
        host: "gate",
        port: 22,
        user: SSH_USER,
        identityFiles: ["/gate"],
        agent: "/agent",
        identitiesOnly: true,
        notFollowed: [expect.stringContaining("the ProxyJump of a jump host")],
      },
      {
        host: "inner",
        port: 2,
        user: "ada",
        identityFiles: expect.arrayContaining([`${sshDir}/id_ed25519`]),
        agent: "/agent",
      },
    ],
  });
});

sshTest("a handle follows its server to a new address, and fails once the server is removed", async () => {
  const [first, second] = await Promise.all([testSshd(), testSshd()]);
  const { servers, sshDir } = registry({});
  const id = servers.add("atlas", specOf(first));
  // The host's key is not known yet, and nobody answers the question about it. Once known_hosts
  // has both keys, the same server connects without one.
  await expect(servers.connect(id)).rejects.toThrow("Nobody answered in time.");
  writeFiles(sshDir, { known_hosts: first.knownHost + second.knownHost });
  expect(await servers.test(id)).toMatchObject({ home: first.home });
  // Only the name changes, so the connection stays. The earlier failure is still shown, in the
  // language of the view.
  servers.update(id, "office", specOf(first));
  expect(servers.view().servers).toMatchObject([
    { state: { kind: "connected" }, lastError: "没有及时得到你的回答，连接已取消。" },
  ]);

  const machine = servers.handle(id);
  let pid = 0;
  const onData = (chunk: Buffer) => {
    pid = Number(chunk);
  };
  // The output of `sleep` goes elsewhere, so the command can end while its process stays behind.
  // The daemon runs on this computer, which is why the test can check and kill the process by its
  // id.
  await machine.run("sleep 100 >/dev/null 2>&1 & echo $!", { cwd: "/", onData, onLeftBehind() {} });
  onTestFinished(() => void process.kill(pid));
  servers.update(id, "office", specOf(second));
  // The changed address closes the old connection without ending what was left running there; the
  // same handle then answers from the second server.
  await expect.poll(first.openSockets).toBe(0);
  expect(isAlive(pid)).toBe(true);
  expect(await machine.home()).toBe(second.home);
  writeFiles(second.home, { "a.txt": "", "z/x": "", "B/x": "" });
  // Folders come first, so a.txt is last although its name sorts before the others.
  expect((await servers.listDir(id, null)).entries.map(({ name }) => name)).toEqual(["B", "z", "a.txt"]);
  expect((await servers.listDir(id, "~/z")).path).toBe(`${second.home}/z`);
  await expect(servers.listDir(id, "~/a.txt")).rejects.toThrow(`${second.home}/a.txt is not a folder.`);
  servers.remove(id);
  await expect(machine.home()).rejects.toThrow(`No server ${id}.`);
});
