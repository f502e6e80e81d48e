// Real git against a proxy that refuses everything: what counts is that it was asked.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { stubEnv, tempRepository } from "../../testing/git";
import { checkoutPullRequest } from "./git";
import { GitService } from "./git-service";
import { runToolThrough } from "./tool-runner";

test("a push and the fetch of a pull request go through the user's proxy", async () => {
  // A client asks an HTTP proxy for the full address, so an entry that starts with the host shows
  // that the request came this way.
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    response.writeHead(403).end();
  });
  // Port 0 lets the system choose, so the port is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const httpProxy = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The push gets the proxy from its runner below; `checkoutPullRequest` is handed just a folder
  // and a number.
  stubEnv("TOLVAN_CODING_AGENT_DIR", tempFolder({ "settings.json": JSON.stringify({ httpProxy }) }));
  const repo = tempRepository({});
  repo.git("remote", "add", "origin", "http://forge.invalid/app");

  await new GitService(runToolThrough(() => httpProxy)).push(repo.root);
  await expect(checkoutPullRequest(repo.root, "7")).rejects.toThrow("403");
  // `git-receive-pack` is what a push asks for, `git-upload-pack` what a fetch does.
  expect(asked).toEqual([
    "http://forge.invalid/app/info/refs?service=git-receive-pack",
    "http://forge.invalid/app/info/refs?service=git-upload-pack",
  ]);
});
