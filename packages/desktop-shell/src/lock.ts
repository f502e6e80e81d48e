// One process for each data folder. The lock is a socket: it cannot outlive its process, and a second start can knock.
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { resolve } from "node:path";
import { errorCode, realPath, withFileLock } from "@tolvan-ai/base";
import { logAs } from "./failures";

const SECOND_START = "second start";

/**
 * The name of a data folder's lock. Short, as a socket's path must be, and the same for every spelling of the folder.
 */
export function lockName(app: string, folder: string): string {
  return `${app}-${createHash("sha256")
    .update(realPath(resolve(folder)))
    .digest("hex")
    .slice(0, 16)}`;
}

export function isLocked(socket: string): Promise<boolean> {
  return knock(socket, "");
}

/**
 * Makes this process the app's only instance. Gives the function that releases the lock, or nothing when another
 * process holds it; that one is told.
 */
export async function takeLock(socket: string, onSecondStart: () => void): Promise<(() => void) | undefined> {
  const server = createServer((visitor) => {
    visitor.on("error", logAs("Failed to hear a second start"));
    visitor.once("data", onSecondStart);
  });
  const take = async () => {
    while (!(await listen(server, socket))) {
      if (await knock(socket, SECOND_START)) return undefined;
      rmSync(socket, { force: true }); // left over by a process that was killed
    }
    return () => void server.close();
  };
  // Of two starts that both find a left-over, the later would remove the other's new socket. A pipe leaves none.
  return process.platform === "win32" ? take() : withFileLock(socket, take);
}

function listen(server: Server, socket: string): Promise<boolean> {
  return new Promise((settle, fail) => {
    server.once("error", (error) => (errorCode(error) === "EADDRINUSE" ? settle(false) : fail(error)));
    server.listen(socket, () => settle(true));
  });
}

function knock(socket: string, words: string): Promise<boolean> {
  return new Promise((settle, fail) => {
    const visit = connect(socket, () => visit.end(words, () => settle(true)).unref());
    visit.on("error", (error) =>
      ["ECONNREFUSED", "ENOENT"].includes(String(errorCode(error))) ? settle(false) : fail(error),
    );
  });
}
