/*
 * Writes an open and a locked PKCS#8 key to a folder and parses both through `openKeyFile`.
 */
import { generateKeyPairSync } from "node:crypto";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../testing/folders";
import { openKeyFile } from "./key-file";

const PASSPHRASE = "open sesame";

test("reads a key as OpenSSL writes it, and says when it needs another passphrase", async () => {
  const lock = { cipher: "aes-256-cbc", passphrase: PASSPHRASE };
  const format = { type: "pkcs8", format: "pem" } as const;
  // Each key type takes its own branch of the conversion: EC becomes SEC1, RSA becomes PKCS#1.
  const curve = generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey;
  const rsa = generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey;
  const folder = tempFolder({
    open: curve.export(format).toString(),
    locked: rsa.export({ ...format, ...lock }).toString(),
  });
  const [open, locked] = await Promise.all(["open", "locked"].map((name) => openKeyFile(join(folder, name))));
  expect(open?.()).toMatchObject({ type: "ecdsa-sha2-nistp256" });
  // A missing passphrase is tried as an empty one. The wording matters: sign-in asks the user only
  // while the message contains "passphrase".
  expect([locked?.(), locked?.("wrong")]).toEqual([0, 1].map(() => new Error("The passphrase does not open it.")));
  expect(locked?.(PASSPHRASE)).toMatchObject({ type: "ssh-rsa" });
});
