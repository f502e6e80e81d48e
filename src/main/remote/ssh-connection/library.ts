// The SSH client, which loads with the first connection.
import { createRequire } from "node:module";
import type * as Ssh2 from "ssh2";

interface SftpSession {
  push(this: SftpSession, data: Buffer | null): void;
}

const heardAt = new WeakMap<object, number>();

/** When the session's server last sent anything, by `performance.now()`. */
export function lastHeard(sftp: Ssh2.SFTPWrapper): number {
  return heardAt.get(sftp) ?? 0;
}

/**
 * The server starts SFTP through the account's shell, so what a login script prints comes ahead of the first packet.
 * The client takes that for a packet's length, and has no hook before it. A packet begins with a zero byte; text has none.
 */
function watchSftpInput(): void {
  const { SFTP }: { SFTP: { prototype: SftpSession } } = createRequire(import.meta.url)("ssh2/lib/protocol/SFTP.js");
  const { push } = SFTP.prototype;
  SFTP.prototype.push = function (data) {
    if (data === null) return push.call(this, data);
    const start = heardAt.has(this) ? 0 : data.indexOf(0);
    if (start === -1) return;
    heardAt.set(this, performance.now());
    push.call(this, data.subarray(start));
  };
}

let loading: Promise<typeof Ssh2> | undefined;

export function sshLibrary(): Promise<typeof Ssh2> {
  loading ??= import("ssh2").then((library) => {
    watchSftpInput();
    return library.default;
  });
  return loading;
}
