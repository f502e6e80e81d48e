// Private keys as the user has them on disk.
import { createPrivateKey } from "node:crypto";
import { errorMessage, readRegularFile } from "@tolvan-ai/base";
import type { ParsedKey } from "ssh2";
import { sshLibrary } from "./library";

const MAX_KEY_BYTES = 1024 * 1024;
/** How OpenSSL writes a key. The client reads only its older forms. */
const PKCS8 = /^-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/m;

function fromPkcs8(bytes: Buffer, isLocked: boolean, passphrase = ""): string | Error {
  try {
    const key = createPrivateKey({ key: bytes, passphrase });
    return key.export({ format: "pem", type: key.asymmetricKeyType === "ec" ? "sec1" : "pkcs1" }).toString();
  } catch (error) {
    return new Error(isLocked ? "The passphrase does not open it." : errorMessage(error));
  }
}

/** Gives a function that parses the file's key; its error speaks of a passphrase where one is missing or wrong. */
export async function openKeyFile(file: string): Promise<((passphrase?: string) => ParsedKey | Error) | undefined> {
  const bytes = await readRegularFile(file, MAX_KEY_BYTES).catch(() => undefined);
  if (!bytes) return undefined;
  const { parseKey } = (await sshLibrary()).utils;
  const [pkcs8, locked] = PKCS8.exec(bytes.toString("latin1")) ?? [];
  return (passphrase) => {
    if (!pkcs8) return parseKey(bytes, passphrase);
    const key = fromPkcs8(bytes, locked !== undefined, passphrase);
    return key instanceof Error ? key : parseKey(key);
  };
}
