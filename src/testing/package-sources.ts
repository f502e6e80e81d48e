// Places on loopback from which the real npm and git fetch packages.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, createServer as createSocketServer, type Server } from "node:net";
import { basename, dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { tempFolder, writeFiles } from "./folders";
import { stubEnv, type TestRepository, tempRepository } from "./git";
import type { Files } from "./write-files";

export interface TestRegistry {
  /** What points npm here. This process has it set already. */
  readonly env: Record<string, string>;
  /** The version published last is the latest. `manifest` adds fields to its package.json. */
  publish(name: string, version: string, files: Files, manifest?: object): void;
}

async function listen(server: Server): Promise<string> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** An npm registry for the running test. */
export async function startRegistry(): Promise<TestRegistry> {
  const bodies = new Map<string, string | Buffer>();
  const versions = new Map<string, object>();
  const server = createServer(({ url = "" }, response) => {
    const body = bodies.get(decodeURIComponent(url));
    response.writeHead(body ? 200 : 404).end(body ?? "{}");
  });
  const origin = `http://${await listen(server)}`;
  const env = {
    npm_config_registry: origin,
    npm_config_cache: tempFolder(),
    npm_config_noproxy: "127.0.0.1",
    npm_config_offline: "false",
    npm_config_ignore_scripts: "false",
  };
  for (const [name, value] of Object.entries(env)) stubEnv(name, value);

  function publish(name: string, version: string, files: Files, extra = {}): void {
    const manifest = { name, version, ...extra };
    const work = tempFolder();
    writeFiles(join(work, "package"), { ...files, "package.json": JSON.stringify(manifest) });
    const tarball = `/${name}/-/${version}.tgz`;
    bodies.set(tarball, execFileSync("tar", ["-cz", "-C", work, "package"]));
    versions.set(name, { ...versions.get(name), [version]: { ...manifest, dist: { tarball: origin + tarball } } });
    bodies.set(`/${name}`, JSON.stringify({ name, "dist-tags": { latest: version }, versions: versions.get(name) }));
  }
  return { env, publish };
}

/** A repository with these files, behind `git daemon` for the running test. */
export async function serveRepository(files: Files): Promise<TestRepository & { url: string; stop(): Promise<void> }> {
  const repository = tempRepository(files);
  const { root } = repository;
  // One daemon for each connection: a listening one cannot be told to take any free port.
  const server = createSocketServer((socket) => {
    const args = ["daemon", "--inetd", "--export-all", `--base-path=${dirname(root)}`, root];
    const daemon = spawn("git", args, { stdio: ["pipe", "pipe", "ignore"] });
    socket.on("error", () => daemon.kill()).pipe(daemon.stdin.on("error", () => {}));
    daemon.stdout.pipe(socket);
  });
  const url = `git://${await listen(server)}/${basename(root)}`;
  return { ...repository, url, stop: async () => void (await once(server.close(), "close")) };
}
