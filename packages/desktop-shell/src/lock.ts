// One process for each data folder. The lock is a socket: it cannot outlive its process, and a second start can knock.
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { resolve } from "node:path";
import { errorCode, realPath, withFileLock } from "@tolvan-ai/base";
import { logAs } from "./failures";

/** What a visitor says ends with a line break: a pipe of Windows cannot be closed by half. */
const SECOND_START = "second start\n";
const NOTHING = "\n";
/** The answer of a process that is quitting. It then holds the line until it has ended. */
const WAIT = "wait";

interface Holder {
  /** Whoever knocks meanwhile waits for the end of this process. */
  isQuitting(): boolean;
  onSecondStart(): void;
}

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
  return knock(socket, NOTHING);
}

/**
 * Makes this process the app's only instance. Gives the function that releases the lock, or nothing when another
 * process holds it; that one is told. One that is quitting is waited for.
 */
export async function takeLock(
  socket: string,
  { isQuitting, onSecondStart }: Holder,
): Promise<(() => void) | undefined> {
  const waiting = new Set<Socket>();
  const server = createServer((visitor) => {
    let words = "";
    visitor.on("error", logAs("Failed to hear a second start"));
    visitor.on("data", (piece) => {
      words += piece;
      if (!words.endsWith("\n")) return;
      if (isQuitting()) {
        waiting.add(visitor);
        visitor.write(WAIT);
        return;
      }
      if (words === SECOND_START) onSecondStart();
      visitor.end();
    });
  });
  const take = async () => {
    while (!(await listen(server, socket))) {
      if (await knock(socket, SECOND_START)) return undefined;
      rmSync(socket, { force: true }); // left over by a process that was killed
    }
    return () => {
      server.close();
      for (const visitor of waiting) visitor.destroy();
    };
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

/** Whether a process holds the lock. One that is quitting answers by its end. */
function knock(socket: string, words: string): Promise<boolean> {
  return new Promise((settle, fail) => {
    let goesOn = true;
    const visit = connect(socket, () => visit.write(words));
    visit.on("data", () => {
      goesOn = false;
    });
    visit.on("close", () => settle(goesOn));
    visit.on("error", (error) =>
      ["ECONNREFUSED", "ECONNRESET", "ENOENT", "EPIPE"].includes(String(errorCode(error)))
        ? settle(false)
        : fail(error),
    );
  });
}
