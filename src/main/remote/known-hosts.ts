// The host keys that the user trusts, in the file that the user's own `ssh` keeps.
import { createHash, createHmac } from "node:crypto";
import { appendFile, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { errorMessage, readStoredText } from "@tolvan-ai/base";
import { matchesPatterns } from "./host-patterns";

/** A line of the file that speaks of one host. */
export interface KnownKey {
  readonly line: number;
  readonly revoked: boolean;
  readonly type: string;
  readonly base64: string;
}

interface ShownKey {
  readonly keyType: string;
  readonly fingerprint: string;
}

export type HostKeyCheck =
  | { readonly kind: "known" }
  | ({ readonly kind: "changed"; readonly line: number } & ShownKey)
  | ({ readonly kind: "revoked" } & ShownKey)
  | ({ readonly kind: "unknown"; readonly hidesKnownKey: boolean } & ShownKey);

/** In lower case, as `ssh` hashes it. */
function hostKeyName(host: string, port: number): string {
  return (port === 22 ? host : `[${host}]:${port}`).toLowerCase();
}

function keyType(key: Buffer): string {
  return key.length < 4 ? "" : key.toString("latin1", 4, 4 + key.readUInt32BE());
}

function fingerprint(key: Buffer): string {
  return `SHA256:${createHash("sha256").update(key).digest("base64").replace(/=+$/, "")}`;
}

function matchesHost(field: string, name: string): boolean {
  if (!field.startsWith("|1|")) return matchesPatterns(field.split(","), name);
  const [salt, hash] = field.slice(3).split("|");
  return (
    Boolean(salt) &&
    createHmac("sha1", Buffer.from(salt ?? "", "base64"))
      .update(name)
      .digest("base64") === hash
  );
}

/** A file that cannot be read is a failure: taken as empty, it would turn a changed key into a harmless question. */
async function readKnownHosts(file: string): Promise<string> {
  try {
    return (await readStoredText(file)) ?? "";
  } catch (error) {
    throw new Error(`${file} could not be read, so the host key cannot be checked: ${errorMessage(error)}`);
  }
}

export async function knownKeys(file: string, host: string, port: number): Promise<KnownKey[]> {
  const name = hostKeyName(host, port);
  return (await readKnownHosts(file)).split("\n").flatMap((text, index) => {
    const fields = text.trim().split(/\s+/);
    const marker = fields[0]?.startsWith("@") ? fields.shift() : undefined;
    const [hosts, type, base64] = fields;
    if (!hosts || !type || !base64 || hosts.startsWith("#") || marker === "@cert-authority") return [];
    return matchesHost(hosts, name) ? [{ line: index + 1, revoked: marker === "@revoked", type, base64 }] : [];
  });
}

/** A key of another type neither proves nor contradicts anything, but a host that has it and hides it is suspicious. */
export function checkHostKey(known: readonly KnownKey[], key: Buffer): HostKeyCheck {
  const shown = { keyType: keyType(key), fingerprint: fingerprint(key) };
  const isShown = ({ base64 }: KnownKey) => base64 === key.toString("base64");
  if (known.some((entry) => entry.revoked && isShown(entry))) return { kind: "revoked", ...shown };
  const trusted = known.filter(({ revoked }) => !revoked);
  const ofType = trusted.filter(({ type }) => type === shown.keyType);
  if (ofType.some(isShown)) return { kind: "known" };
  return ofType[0]
    ? { kind: "changed", ...shown, line: ofType[0].line }
    : { kind: "unknown", ...shown, hidesKnownKey: trusted.length > 0 };
}

export async function addHostKey(file: string, host: string, port: number, key: Buffer): Promise<void> {
  const entry = `${hostKeyName(host, port)} ${keyType(key)} ${key.toString("base64")}\n`;
  // The server chose the type, and has proved nothing yet when its key is added.
  if (!/^\S+ [\w@.-]+ \S+\n$/.test(entry)) throw new Error(`The host key of ${host} is malformed.`);
  const before = await readKnownHosts(file);
  try {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await appendFile(file, before === "" || before.endsWith("\n") ? entry : `\n${entry}`, { mode: 0o600 });
  } catch (error) {
    throw new Error(`The host key could not be added to ${file}: ${errorMessage(error)}`);
  }
}
