// What the browse engine keeps between starts, and what it allows the sites.
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { BLANK, type Engine, type Session } from "../engine";
import { logAs } from "../failures";
import type { Profile } from "../types";

const CACHES = ["Cache", "Code Cache"];

interface ProfileOptions {
  folder(): string;
  /** Starts it where need be. */
  engine(): Promise<Engine>;
  running(): Engine | undefined;
}

/** Files come and go while the engine runs. */
async function sizeOf(folder: string): Promise<number> {
  // The names come back relative to `folder` at any depth, so `join` below gives a full path. A
  // folder that is absent or cannot be read counts as empty, hence as 0 bytes.
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  let bytes = 0;
  for (const name of names) {
    // A file deleted since the listing gives `undefined` and is skipped, so one that vanishes does
    // not fail the whole sum.
    const found = await stat(join(folder, name)).catch(() => undefined);
    if (found?.isFile()) bytes += found.size;
  }
  return bytes;
}

export class BrowserProfile implements Profile {
  propose: ((suggestedName: string) => string) | undefined;
  private permissions: string[] = [];

  constructor(private readonly options: ProfileOptions) {}

  allowPermissions(names: readonly string[]): void {
    // Replaces the earlier list, in the engine's spelling: "clipboard-sanitized-write" becomes
    // "clipboardSanitizedWrite". With no engine running the names are just kept for a later
    // `grant`; none is started for them.
    this.permissions = names.map((name) => name.replace(/-(.)/g, (_dash, letter: string) => letter.toUpperCase()));
    const engine = this.options.running();
    if (engine) this.grant(engine).catch(logAs("Failed to set the browser's permissions"));
  }

  askWhereToSave(propose: (suggestedName: string) => string): void {
    this.propose = propose;
  }

  async cookies(): Promise<{ domain: string }[]> {
    // Without a folder there can be no cookies, so the engine is not started merely to say so.
    if (await this.isUnused()) return [];
    const { cookies } = await (await this.options.engine()).browser.send("Storage.getCookies");
    return cookies.map(({ domain }) => ({ domain }));
  }

  async cacheSize(): Promise<number> {
    const sizes = await Promise.all(CACHES.map((name) => sizeOf(join(this.options.folder(), "Default", name))));
    // `reduce` has no start value and would throw on an empty list, so `CACHES` must keep at least
    // one name.
    return sizes.reduce((sum, size) => sum + size);
  }

  clearStorage(): Promise<void> {
    return this.inPage((page) => page.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" }));
  }

  clearCache(): Promise<void> {
    return this.inPage((page) => page.send("Network.clearBrowserCache"));
  }

  /** The engine refuses all that are not named. */
  async grant({ browser }: Engine): Promise<void> {
    await browser.send("Browser.grantPermissions", { permissions: this.permissions });
  }

  private async isUnused(): Promise<boolean> {
    // Whatever makes `stat` fail counts as unused, not just a missing folder.
    return (await stat(this.options.folder()).catch(() => undefined)) === undefined;
  }

  /** The browser's own session refuses these commands, and a site's page may hang. */
  private async inPage(work: (page: Session) => Promise<unknown>): Promise<void> {
    if (await this.isUnused()) return;
    const engine = await this.options.engine();
    const { session } = await engine.openWindow({ url: BLANK }, () => {});
    // The page is closed when `work` fails too, and that failure still reaches the caller.
    await work(session).finally(() => engine.browser.tell("Target.closeTarget", { targetId: session.target.targetId }));
  }
}
