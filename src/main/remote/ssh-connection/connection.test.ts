/*
 * Runs whole connections against servers on the local machine: `sshd` where keys, jumps and drops
 * matter, and servers scripted in the test where the sign-in must go a certain way. The answers
 * handed to `testConnection` stand in for the user and are used up in order, while `asked` records
 * the questions. Where a test gives no answer, the question stays open in `prompts` for the test
 * to handle.
 */
import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { createServer, type Server } from "node:net";
import { join } from "node:path";
import ssh2 from "ssh2";
import { expect, onTestFinished, vi } from "vitest";
import type { PromptAnswer } from "../../../shared/servers";
import { tempFolder } from "../../../testing/folders";
import {
  endpointOf,
  listening,
  serverAsking,
  sshTest,
  testConnection,
  testMachine,
  testSshd,
} from "../../../testing/remote";
import { makeKey, SSH_USER } from "../../../testing/sshd";
import { runChecked } from "../machine";

const ACCEPT: PromptAnswer = { kind: "accept" };
const secret = (value: string): PromptAnswer => ({ kind: "secret", value });

sshTest("goes through two jump hosts, asks hop by hop, and is told when any of them goes", async () => {
  const [first, second, target] = await Promise.all([testSshd(), testSshd(), testSshd()]);
  const keyFile = join(tempFolder(), "locked");
  target.authorize(makeKey(keyFile, { passphrase: "open sesame" }));
  // The missing key file and agent must not stop the sign-in. The second hop is known already, so
  // only the other two need an accept. Four answers serve the first connection; the fifth is left
  // for one made after a cut.
  const { machine, connection, asked, knownHosts } = testConnection(
    { ...endpointOf(target), identityFiles: ["/no/such/key", keyFile], agent: "/no/such/agent" },
    {
      jumps: [endpointOf(first), endpointOf(second)],
      known: second.knownHost,
      answers: [ACCEPT, ACCEPT, secret("wrong"), secret("open sesame"), secret("open sesame")],
    },
  );
  // Both uses start before there is a link and must share one attempt, or the four questions below
  // would be asked twice.
  expect(await Promise.all([machine.home(), machine.home()])).toEqual([target.home, target.home]);
  expect(asked).toMatchObject([
    { kind: "host-key", host: `127.0.0.1:${first.port}`, isJump: true, keyType: "ssh-ed25519" },
    { kind: "host-key", host: `127.0.0.1:${target.port}`, isJump: false },
    { kind: "passphrase", host: `127.0.0.1:${target.port}`, keyFile, retry: false },
    { kind: "passphrase", retry: true },
  ]);
  expect(readFileSync(knownHosts, "utf8")).toBe(second.knownHost + first.knownHost + target.knownHost);

  // After the target is cut, `home` connects anew through both jumps, so the second round can cut
  // the first jump instead.
  for (const hop of [target, first]) {
    await machine.home();
    hop.cut();
    await expect.poll(() => connection.state).toMatchObject({ kind: "disconnected", reason: expect.any(String) });
  }
});

sshTest(
  "refuses a changed or revoked host key and an unreadable file without asking, and offers a known type first",
  async () => {
    const [sshd, other] = await Promise.all([testSshd(), testSshd()]);
    const name = `[127.0.0.1]:${sshd.port}`;
    const connect = (known: string) => testConnection(endpointOf(sshd), { known }).connection.connect();
    await expect(connect(`#\n${name} ${other.hostKeys.ed25519}`)).rejects.toThrow(
      /^The host key of 127.0.0.1 has changed \(ssh-ed25519 SHA256:.*line 2 holds another key/,
    );
    await expect(connect(`${name} ${other.hostKeys.ecdsa}`)).rejects.toThrow("has changed (ecdsa-sha2-nistp256");
    await expect(connect(`@revoked * ${sshd.hostKeys.ed25519}`)).rejects.toThrow("is revoked in known_hosts.");
    // Only the ECDSA key is on record, so this connects without a question just because that type
    // is asked for first.
    await connect(`${name} ${sshd.hostKeys.ecdsa}`);

    const unreadable = testConnection(endpointOf(sshd), {});
    // A folder at the path of known_hosts makes reading it fail, unlike a file that is merely
    // absent.
    mkdirSync(unreadable.knownHosts, { recursive: true });
    await expect(unreadable.connection.connect()).rejects.toThrow(
      "could not be read, so the host key cannot be checked",
    );

    const declined = testConnection(endpointOf(sshd), { answers: [{ kind: "cancel" }, { kind: "cancel" }] });
    // A refusal is not remembered: the second try asks again, and neither writes the file.
    for (let tries = 0; tries < 2; tries++) await expect(declined.connection.connect()).rejects.toThrow("Cancelled.");
    expect([declined.asked.length, existsSync(declined.knownHosts)]).toEqual([2, false]);
  },
);

sshTest(
  "signs in with the agent's key for the host, and keeps the connection over a new exchange of keys",
  async () => {
    // The 500,000 bytes read below pass the 64K limit several times, so keys are exchanged during
    // the transfer. With three tries, the agent's three strangers, added before the right key,
    // would use them all up if offered first.
    const sshd = await testSshd({ config: ["RekeyLimit 64K", "MaxAuthTries 3"], roundTripMs: 100 });
    // Only the public half lies here, so signing is left to the agent.
    const folder = tempFolder({ "id.pub": readFileSync(`${sshd.keyFile}.pub`, "utf8") });
    const agent = join(folder, "agent");
    const program = spawn("ssh-agent", ["-D", "-a", agent]);
    onTestFinished(() => void program.kill());
    const strangers = ["a", "b", "c"].map((name) => join(folder, name));
    for (const file of strangers) makeKey(file);
    const added = [...strangers, sshd.keyFile];
    // Adding keys fails until the agent has made its socket, hence the polling.
    await expect
      .poll(() => spawnSync("ssh-add", added, { env: { ...process.env, SSH_AUTH_SOCK: agent } }).status)
      .toBe(0);
    const endpoint = { ...endpointOf({ port: sshd.port }), agent, identityFiles: [join(folder, "id")] };
    const { machine, asked } = testConnection(endpoint, { answers: [ACCEPT] });
    expect(await runChecked(machine, "head -c 500000 /dev/zero", "/")).toHaveLength(500_000);
    expect(asked).toHaveLength(1);
    // The agent still holds the right key, but with `identitiesOnly` it offers just the key of
    // file c, which the server does not take.
    const onlyStranger = { ...endpoint, identityFiles: strangers.slice(2), identitiesOnly: true };
    await expect(testConnection(onlyStranger, { known: sshd.knownHost }).connection.connect()).rejects.toThrow(
      "took none of the keys",
    );
  },
);

sshTest("parts with a server that shows another host key at a later exchange of keys", async () => {
  const folder = tempFolder();
  const [key, other] = ["a", "b"].map((name) => {
    makeKey(join(folder, name));
    return ssh2.utils.parseKey(readFileSync(join(folder, name)));
  });
  // The types know only keys that are yet to be read.
  const hostKeys = [{ key: key as unknown as Buffer, passphrase: "" }];
  const server = new ssh2.Server({ hostKeys }, (client) => {
    client.on("authentication", (context) => context.accept()).on("error", () => {});
    client.on("ready", () => {
      // The server holds this same key object, so overwriting it in place changes the host key
      // that the next exchange shows.
      Object.assign(key ?? {}, other);
      client.rekey();
    });
  });
  const endpoint = endpointOf(await listening(server as unknown as Server));
  const { connection } = testConnection(endpoint, { answers: [ACCEPT] });
  await connection.connect();
  await expect
    .poll(() => connection.state)
    .toMatchObject({ kind: "disconnected", reason: expect.stringContaining("Host denied") });
});

sshTest("asks three times for a password, and for no passphrase that is of no use", async () => {
  const endpoint = await serverAsking((context) =>
    context.method === "password" && context.password === "right" ? context.accept() : context.reject(["password"]),
  );
  // The passphrase would open a key that is of no use here, as the server takes passwords only.
  // The certificate file is there just to be named in the error.
  const keyFile = join(tempFolder({ "locked-cert.pub": "" }), "locked");
  makeKey(keyFile, { passphrase: "unasked" });
  const tries = (...passwords: string[]) =>
    testConnection({ ...endpoint, identityFiles: [keyFile] }, { answers: [ACCEPT, ...passwords.map(secret)] });

  const wrong = tries("a", "b", "c");
  await expect(wrong.connection.connect()).rejects.toThrow(
    `${SSH_USER}@127.0.0.1 could not sign in: the server took none of the keys or answers. Tolvan cannot use the certificate ${keyFile}-cert.pub.`,
  );
  // The first question is about the host key; of the three for a password, all but the first are
  // retries.
  expect(wrong.asked.slice(1)).toMatchObject([false, true, true].map((retry) => ({ kind: "password", retry })));
  await tries("a", "right").connection.connect();
});

sshTest("passes the server's own questions on, with the time for the answer not counted", async () => {
  const endpoint = await serverAsking((context) => {
    if (context.method !== "keyboard-interactive") return context.reject(["keyboard-interactive"]);
    context.prompt(
      [
        { prompt: "Code:", echo: true },
        { prompt: "PIN:", echo: false },
      ],
      "Two steps",
      "Look at your phone.",
      (answers) => (answers.join() === "1,2" ? context.accept() : context.reject()),
    );
  });
  // `setImmediate` stays real, so the loop below can let the network run while the timeouts stand
  // still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { connection, prompts, asked } = testConnection(endpoint, { answers: [ACCEPT] });
  const connecting = connection.connect();
  while (asked.length < 2) await new Promise(setImmediate);
  vi.advanceTimersByTime(50_000);

  const { id = "", ask } = prompts.list()[0] ?? {};
  expect(ask).toMatchObject({ name: "Two steps", questions: [{ text: "Code:", echo: true }, { echo: false }] });
  // One value for two questions is refused, and the prompt stays open for the full answer.
  expect(() => prompts.answer(id, { kind: "answers", values: ["1"] })).toThrow(
    "Answer each of the server's questions.",
  );
  prompts.answer(id, { kind: "answers", values: ["1", "2"] });
  expect(() => prompts.answer(id, { kind: "cancel" })).toThrow("already answered or has closed");
  await connecting;
});

sshTest("withdraws its question when it is disconnected, or the server gives up waiting", async () => {
  const sshd = await testSshd();
  const { connection, prompts } = testConnection(endpointOf(sshd), {});
  // The same connection serves both rounds, so it must be able to start again after a disconnect.
  // A server that goes during the attempt leaves it failed, not disconnected.
  for (const [end, kind] of [
    [() => connection.disconnect(), "disconnected"],
    [sshd.cut, "failed"],
  ] as const) {
    const connecting = connection.connect();
    await expect.poll(() => prompts.list()).toMatchObject([{ isOpen: true }]);
    const [{ id = "" } = {}] = prompts.list();
    end();
    await expect(connecting).rejects.toThrow(kind === "failed" ? "127.0.0.1 closed the connection." : "Disconnected.");
    // Only the user closes what they may be typing into.
    expect([prompts.list(), connection.state.kind]).toMatchObject([[{ id, isOpen: false }], kind]);
    expect(() => prompts.answer(id, { kind: "secret", value: "late" })).toThrow("already answered or has closed");
    prompts.answer(id, { kind: "cancel" });
    expect(prompts.list()).toEqual([]);
  }
});

sshTest("says why a host is not reached, and lets uses fail at once for a growing time", async () => {
  // This server accepts the socket and reads, but never sends a greeting, so only the time limit
  // can end the attempt.
  const mute = endpointOf(await listening(createServer((socket) => socket.resume())));
  await expect(testConnection(mute, { connectTimeoutMs: 50 }).connection.connect()).rejects.toThrow(
    "127.0.0.1 did not answer in time.",
  );
  // A port that was just closed may be given to another test.
  const closed = endpointOf({ port: 1 });
  const sshd = await testSshd();
  const jumped = testConnection(closed, { jumps: [endpointOf(sshd)], known: sshd.knownHost });
  await expect(jumped.connection.connect()).rejects.toThrow(`:${closed.port} through the jump host: `);

  const behindCommand = testConnection({ ...closed, notFollowed: ["ProxyCommand"] }, {});
  await expect(behindCommand.connection.connect()).rejects.toThrow(
    /ECONNREFUSED \S+\. Tolvan does not support these settings of the SSH configuration: ProxyCommand\.$/,
  );

  // Only the date is faked: sockets and timers run on, while the waiting time stands still until
  // it is moved below.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { connection } = testConnection(closed, {});
  // Each failed `connect` doubles the wait up to 30, where 32 would follow 16. `connect` tries
  // even during the wait; `link` fails without trying and adds the seconds left.
  for (const seconds of [1, 2, 4, 8, 16, 30, 30]) {
    await expect(connection.connect()).rejects.toThrow(/^Could not reach 127.0.0.1:\d+: connect ECONNREFUSED \S+$/);
    await expect(connection.link()).rejects.toThrow(` Trying again in ${seconds} s.`);
  }
  // By their keys they are told in the interface's language.
  await expect(connection.link()).rejects.toMatchObject({
    sentences: [{ key: "ssh.refused" }, { key: "ssh.waiting" }],
  });
  // Once the wait is over, `link` tries for real, so its error names no further wait.
  vi.setSystemTime(Date.now() + 30_000);
  await expect(connection.link()).rejects.toThrow(/ECONNREFUSED \S+$/);
});

sshTest("notices a link that has gone silent, and connects again at the next use", async () => {
  const { sshd, machine } = await testMachine({ keepaliveIntervalMs: 3_000 });
  await machine.home();
  sshd.silence();
  // A use under way is rejected when the keepalive gives up, instead of hanging.
  await expect(machine.home()).rejects.toThrow("Keepalive timeout");
  // A lost link starts no waiting time, so the very next use may connect.
  expect(await machine.home()).toBe(sshd.home);
});
