// The SSH client, which loads with the first connection.
import { createRequire } from "node:module";
import type * as Ssh2 from "ssh2";

interface SftpSession {
  push(this: SftpSession, data: Buffer | null): void;
}

/**
 * The server starts SFTP through the account's shell, so what a login script prints comes ahead of the first packet.
 * The client takes that for a packet's length, and has no hook before it. A packet begins with a zero byte; text has none.
 */
function skipLoginText(): void {
  const { SFTP }: { SFTP: { prototype: SftpSession } } = createRequire(import.meta.url)("ssh2/lib/protocol/SFTP.js");
  const { push } = SFTP.prototype;
  const begun = new WeakSet<SftpSession>();
  SFTP.prototype.push = function (data) {
    if (data === null || begun.has(this)) return push.call(this, data);
    if (!data.includes(0)) return;
    begun.add(this);
    push.call(this, data.subarray(data.indexOf(0)));
  };
}

let loading: Promise<typeof Ssh2> | undefined;

export function sshLibrary(): Promise<typeof Ssh2> {
  loading ??= import("ssh2").then((library) => {
    skipLoginText();
    return library.default;
  });
  return loading;
}
