// A port for a server that a test has another program start.
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:net";

/** None of those that the system itself gives out: another program could get it before that server listens. */
export async function freePort(): Promise<number> {
  const port = randomInt(20_000, 32_000);
  const server = createServer().listen(port);
  const isFree = await once(server, "listening").then(
    () => true,
    () => false,
  );
  server.close();
  return isFree ? port : freePort();
}
