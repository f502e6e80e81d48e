// The keys that an SSH agent holds, offered as `ssh` does: those of the host's key files first, since a server hangs up
// after a few that it does not take.
import { readRegularFile } from "@tolvan-ai/base";
import type { BaseAgent, ParsedKey, SignCallback } from "ssh2";
import type { Endpoint } from "./endpoint";
import { sshLibrary } from "./library";

const MAX_PUBLIC_KEY_BYTES = 64 * 1024;

function nameOf(key: ParsedKey): string {
  return key.getPublicSSH().toString("base64");
}

/** The public half of a key file. The user may have that half alone, as for a key that never leaves its agent. */
async function publicHalf(keyFile: string): Promise<string | undefined> {
  const { parseKey } = (await sshLibrary()).utils;
  for (const file of [`${keyFile}.pub`, keyFile]) {
    const bytes = await readRegularFile(file, MAX_PUBLIC_KEY_BYTES).catch(() => undefined);
    const key = bytes && parseKey(bytes);
    if (key && !(key instanceof Error)) return nameOf(key);
  }
  return undefined;
}

export interface AgentKeys {
  readonly agent: BaseAgent;
  /** Whether the agent has offered a key file's key, and could sign with it. */
  hasOffered(keyFile: string): boolean;
}

export async function agentKeys(path: string, { identityFiles, identitiesOnly }: Endpoint): Promise<AgentKeys> {
  const client = (await sshLibrary()).createAgent(path);
  const halves = await Promise.all(identityFiles.map(publicHalf));
  /** Their public halves. */
  const offered = new Set<string>();

  const agent: BaseAgent = Object.assign(Object.create(client), {
    getIdentities(done: (error?: Error | null, keys?: ParsedKey[]) => void) {
      client.getIdentities((error, keys) => {
        const held = new Map(((keys ?? []) as ParsedKey[]).map((key) => [nameOf(key), key]));
        const listed = halves.flatMap((half = "") => (held.has(half) ? half : []));
        const names = new Set([...listed, ...(identitiesOnly ? [] : held.keys())]);
        for (const name of names) offered.add(name);
        done(
          error,
          [...names].flatMap((name) => held.get(name) ?? []),
        );
      });
    },
    sign(key: ParsedKey, data: Buffer, options: object, done: SignCallback) {
      client.sign(key, data, options, (error, signature) => {
        if (error) offered.delete(nameOf(key));
        done(error, signature);
      });
    },
  });
  return { agent, hasOffered: (keyFile) => offered.has(halves[identityFiles.indexOf(keyFile)] ?? "") };
}
