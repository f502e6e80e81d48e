// The client of an update feed: a folder with "latest.json", its Ed25519 signature, and the installers that it names.
import { createHash, verify } from "node:crypto";
import { once } from "node:events";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import {
  errorMessage,
  isRecord,
  readFileChunks,
  startIndependentProgram,
  tryParseJson,
  whenFree,
} from "@tolvan-ai/base";
import type { FoundUpdate, UpdateClient, UpdateFeed } from "./types";

const RELEASE_FILE = "latest.json";
const MAX_RELEASE_BYTES = 1024 * 1024;
/**
 * For a small file this limits the whole read, for an installer the wait for each next piece.
 */
const PATIENCE_MS = 60_000;
/** The app changes its own for the programs that it starts. The next run of the app finds its folders anew. */
const FIRST_ENVIRONMENT = { ...process.env };
/**
 * Captures the numbers and the pre-release label: "1.10.0-beta.2+7" gives "1.10.0" and "beta.2".
 * What follows the plus is matched but not captured, so it plays no part in comparisons.
 */
const VERSION = /^(\d+\.\d+\.\d+)(?:-([\w.-]+))?(?:\+[\w.-]+)?$/;

interface Installer {
  readonly name: string;
  readonly size: number;
  /** In base64. */
  readonly sha512: string;
}

interface ClientOptions {
  /** The one that runs. */
  readonly version: string;
  /** Is emptied before each download. */
  readonly folder: string;
  quit(): void;
}

/**
 * The steps build on each other: check() sets `offered`, download() needs it and sets
 * `downloaded`, and startInstaller() runs only what `downloaded` names. install() merely notes the
 * restart and asks the app to quit.
 */
export class FeedClient implements UpdateClient {
  private offered: Installer | undefined;
  private downloaded: { readonly file: string; readonly sha512: string } | undefined;
  private restart = false;

  constructor(
    private readonly feed: UpdateFeed,
    private readonly options: ClientOptions,
  ) {}

  async check(): Promise<FoundUpdate | null> {
    // Cleared first, so a check that fails or finds nothing newer leaves nothing to download. An
    // installer that was downloaded earlier stays ready.
    this.offered = undefined;
    const bytes = await this.read(RELEASE_FILE);
    const signature = Buffer.from(String(await this.read(`${RELEASE_FILE}.sig`)), "base64");
    // Checked over the raw bytes, before any of them is parsed. The algorithm is null because
    // Ed25519 brings its own hashing. A signature file that is not base64 decodes to wrong bytes
    // and fails here too.
    if (!verify(null, bytes, this.feed.publicKey, signature)) throw new Error("The update feed's signature is wrong.");
    const { files, ...found } = parseRelease(bytes.toString());
    if (!isNewer(found.version, this.options.version)) return null;
    this.offered = files.find(isOurInstaller);
    if (!this.offered) throw new Error(`Version ${found.version} has no installer for this computer.`);
    return found;
  }

  async download(progress: (percent: number) => void): Promise<void> {
    const { offered } = this;
    if (!offered) throw new Error("No update has been found.");
    const { folder } = this.options;
    // The folder is about to be emptied, so the old file must not be started any more, even if
    // this download fails.
    this.downloaded = undefined;
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    const file = join(folder, offered.name);
    // The final name appears only once size and hash have matched; until then the bytes lie under
    // this one.
    const unchecked = `${file}.part`;
    try {
      await this.save(offered, unchecked, progress);
      await whenFree(() => rename(unchecked, file));
    } finally {
      await rm(unchecked, { force: true });
    }
    this.downloaded = { file, sha512: offered.sha512 };
  }

  install(): void {
    // Set before quitting, because startInstaller() reads it when the app ends.
    this.restart = true;
    this.options.quit();
  }

  /** For the app's last moment: starts the installer, if one was downloaded. It may have lain there for days. */
  async startInstaller(): Promise<void> {
    if (!this.downloaded) return;
    const { file, sha512 } = this.downloaded;
    const hash = createHash("sha512");
    // Hashes the file again piece by piece, without holding a whole installer in memory.
    for await (const piece of readFileChunks(file)) hash.update(piece);
    if (hash.digest("base64") !== sha512) throw new Error(`${file} has changed since it was downloaded.`);
    // Waits until the process exists, so the app does not end too early. If it cannot be started,
    // its "error" event makes once() reject.
    await once(startIndependentProgram(file, this.restart ? ["--restart"] : [], { env: FIRST_ENVIRONMENT }), "spawn");
  }

  private async save({ name, size, sha512 }: Installer, path: string, progress: (percent: number) => void) {
    const hash = createHash("sha512");
    let received = 0;
    // "wx" fails if the file exists already, and the mode keeps it from being executable until its
    // hash has matched.
    const file = await open(path, "wx", 0o600);
    try {
      for await (const piece of this.pieces(name, "while it flows")) {
        received += piece.length;
        // Stops before writing anything beyond the promised size. With a size of 10 and two pieces
        // of 6 bytes, the first is written as 60 percent, the second makes 12 and ends the loop,
        // and the comparison below throws.
        if (received > size) break;
        hash.update(piece);
        await file.writeFile(piece);
        progress((received / size) * 100);
      }
      if (received !== size || hash.digest("base64") !== sha512) {
        throw new Error("The download is not the file that the update feed promised.");
      }
      await file.chmod(0o700);
    } finally {
      await file.close();
    }
  }

  private async read(name: string): Promise<Buffer> {
    const pieces: Uint8Array[] = [];
    let received = 0;
    for await (const piece of this.pieces(name, "in all")) {
      received += piece.length;
      if (received > MAX_RELEASE_BYTES) throw new Error(`The update feed's ${name} is too large.`);
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  }

  /** An installer may take as long as it needs. A small file that drips would hold up every later check. */
  private async *pieces(name: string, patience: "in all" | "while it flows"): AsyncGenerator<Uint8Array> {
    const address = new URL(name, this.feed.address.replace(/\/?$/, "/"));
    const stop = new AbortController();
    const timer = setTimeout(() => stop.abort(new Error("it took too long")), PATIENCE_MS).unref();
    try {
      const response = await this.feed.fetch(address, { signal: stop.signal });
      if (!response.ok || !response.body) throw new Error(`it answered ${response.status}`);
      for await (const piece of response.body) {
        if (patience === "while it flows") timer.refresh();
        yield piece;
      }
    } catch (error) {
      // fetch reports a network failure as a general error and keeps the real reason, such as
      // ECONNREFUSED, in its cause. Errors thrown by the consumer's loop do not pass through here.
      const reason = errorMessage((error instanceof Error && error.cause) || error) || errorMessage(error);
      throw new Error(`Could not get ${name} from ${address.host}: ${reason}.`);
    } finally {
      clearTimeout(timer);
      // Also reached when the consumer leaves its loop early, where it ends a response that is
      // still flowing.
      stop.abort();
    }
  }
}

function parseRelease(text: string): FoundUpdate & { readonly files: readonly unknown[] } {
  const release = tryParseJson(text);
  const { version, date, notes, files } = isRecord(release) ? release : {};
  if (typeof version !== "string" || !VERSION.test(version) || !Array.isArray(files)) {
    throw new Error(`The update feed's ${RELEASE_FILE} describes no release.`);
  }
  return { version, date: typeof date === "string" ? date : "", notes: notesOf(notes), files };
}

/**
 * Text is passed on as it is, a list keeps only its records, and anything else becomes null.
 */
function notesOf(notes: unknown): FoundUpdate["notes"] {
  if (!Array.isArray(notes)) return typeof notes === "string" ? notes : null;
  return notes
    .filter(isRecord)
    .map(({ version, note }) => ({ version: String(version), note: typeof note === "string" ? note : null }));
}

function isOurInstaller(file: unknown): file is Installer {
  if (!isRecord(file) || file["platform"] !== process.platform || file["arch"] !== process.arch) return false;
  const { name, size, sha512 } = file;
  // The name becomes part of an address and of a path.
  return (
    typeof name === "string" && /^\w[\w .+-]*$/.test(name) && typeof size === "number" && typeof sha512 === "string"
  );
}

/** A pre-release comes before the release of the same numbers. */
export function isNewer(version: string, running: string): boolean {
  // A running version that does not match the pattern yields empty numbers, so every well-formed
  // release counts as newer.
  const [, numbers = "", label] = VERSION.exec(version) ?? [];
  const [, ourNumbers = "", ourLabel] = VERSION.exec(running) ?? [];
  const after = (a: string, b: string) => a.localeCompare(b, "en", { numeric: true }) > 0;
  if (numbers !== ourNumbers) return after(numbers, ourNumbers);
  // With equal numbers only a running pre-release can be outdated: "beta.2" by "beta.10" or by the
  // release itself, but a release never by a pre-release.
  return ourLabel !== undefined && (label === undefined || after(label, ourLabel));
}
