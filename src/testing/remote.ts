// A real SSH server for the running test, and a machine on it.
import { readFileSync } from "node:fs";
import type { AddressInfo, Server } from "node:net";
import { join } from "node:path";
import ssh2, { type AuthContext, type Session } from "ssh2";
import { onTestFinished, test } from "vitest";
import { MachinePrompts } from "../main/remote/machine-prompts";
import { type Endpoint, SshConnection, type SshConnectionOptions } from "../main/remote/ssh-connection";
import { SshMachine } from "../main/remote/ssh-machine";
import type { MachineAsk, PromptAnswer } from "../shared/servers";
import { tempFolder } from "./folders";
import { HAS_SSHD, HAS_TERMINALS, makeKey, SSH_USER, type Sshd, type SshdOptions, startSshd } from "./sshd";

const LACKS_SERVER = !HAS_SSHD && process.env["CI"] !== "true";

/** Skipped where there is no such server, except in CI, where that is a failure. */
export const sshTest = test.skipIf(LACKS_SERVER);
/** For one that opens a terminal on it. */
export const sshTerminalTest = test.skipIf(LACKS_SERVER || !HAS_TERMINALS);

export async function testSshd(options?: SshdOptions): Promise<Sshd> {
  const sshd = await startSshd(options);
  onTestFinished(() => sshd.close());
  return sshd;
}

export function endpointOf({ port, keyFile }: { port: number; keyFile?: string }): Endpoint {
  return { host: "127.0.0.1", port, user: SSH_USER, identityFiles: keyFile ? [keyFile] : [], agent: null };
}

export async function listening(server: Pick<Server, "listen" | "close" | "address">): Promise<{ port: number }> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return server.address() as AddressInfo;
}

/** OpenSSH's server would check a password against this computer's accounts, and does not lie about files. */
export async function serverAsking(authenticate: (context: AuthContext) => void, serve?: (session: Session) => void) {
  const keyFile = join(tempFolder(), "host");
  makeKey(keyFile);
  const server = new ssh2.Server({ hostKeys: [readFileSync(keyFile)] }, (client) => {
    client.on("authentication", authenticate).on("error", () => {});
    if (serve) client.on("session", (accept) => serve(accept()));
  });
  return endpointOf(await listening(server as unknown as Server));
}

export interface TestConnectionOptions extends Pick<SshConnectionOptions, "connectTimeoutMs" | "keepaliveIntervalMs"> {
  readonly jumps?: readonly Endpoint[];
  /** The text of the known hosts file. */
  readonly known?: string;
  /** For the questions in turn. One beyond them stays open. */
  readonly answers?: readonly PromptAnswer[];
}

export function testConnection(target: Endpoint, { jumps = [], known, answers = [], ...rest }: TestConnectionOptions) {
  const knownHosts = join(tempFolder(known === undefined ? {} : { "ssh/known_hosts": known }), "ssh", "known_hosts");
  const asked: MachineAsk[] = [];
  const prompts: MachinePrompts = new MachinePrompts(() => {
    const [prompt] = prompts.list();
    const answer = prompt?.isOpen && answers[asked.push(prompt.ask) - 1];
    if (answer) prompts.answer(prompt.id, answer);
  }, 60_000);
  const route = () => ({ jumps, target });
  const connection = new SshConnection({
    serverId: "s",
    name: () => "atlas",
    route,
    knownHosts,
    prompts,
    onState() {},
    ...rest,
  });
  onTestFinished(() => connection.disconnect());
  return { connection, knownHosts, asked, prompts, machine: new SshMachine(connection) };
}

export async function testMachine(options: SshdOptions & TestConnectionOptions = {}) {
  const sshd = await testSshd(options);
  return { sshd, home: sshd.home, ...testConnection(endpointOf(sshd), { known: sshd.knownHost, ...options }) };
}
