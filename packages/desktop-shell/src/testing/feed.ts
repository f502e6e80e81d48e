// An update feed on this computer, with a key of its own.
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/** A file that is a promise is served once it has settled. */
type Files = Map<string, string | Promise<string>>;

export async function startFeed() {
  const keys = generateKeyPairSync("ed25519");
  const files: Files = new Map();
  const server = createServer((request, response) => {
    const file = files.get(request.url?.replace("/releases/", "") ?? "");
    void Promise.resolve(file).then((text) => response.writeHead(text === undefined ? 404 : 200).end(text));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`,
    publicKey: String(keys.publicKey.export({ type: "spki", format: "pem" })),
    files,
    /** Signs a release whose installer for this computer is served as "installer". */
    publish(release: { version: string; notes?: unknown }, installer: string, file: object = {}): void {
      const { platform, arch } = process;
      const sha512 = createHash("sha512").update(installer).digest("base64");
      const ours = { platform, arch, name: "installer", size: Buffer.byteLength(installer), sha512, ...file };
      const text = JSON.stringify({ date: "2027-01-02", ...release, files: [ours] });
      files.set("latest.json", text);
      files.set("latest.json.sig", sign(null, Buffer.from(text), keys.privateKey).toString("base64"));
      files.set("installer", installer);
    },
    close(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}
