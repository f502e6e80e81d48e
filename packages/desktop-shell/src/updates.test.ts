/*
 * Runs FeedClient against a feed served on this machine, from the check through the download to
 * the start of the installer. The published installer is a shell script that writes its arguments
 * and one variable into a file, which shows whether and how it ran. The table of failures spoils
 * the feed after publishing, and each row must leave the update folder empty. One test swaps fetch
 * and the clock instead, and the last compares versions alone.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startFeed } from "./testing/feed";
import { FeedClient, isNewer } from "./updates";

type Feed = Awaited<ReturnType<typeof startFeed>>;

async function clientOfRelease() {
  const feed = await startFeed();
  const root = mkdtempSync(join(tmpdir(), "shell-updates-"));
  onTestFinished(() => {
    feed.close();
    rmSync(root, { recursive: true });
  });
  const [folder, ran] = [join(root, "updates"), join(root, "ran")];
  feed.publish({ version: "1.10.0", notes: "Faster." }, `#!/bin/sh\necho "with: $*$SET_SINCE" > ${ran}\n`);
  // In plain text order 1.10.0 would come before 1.9.0, so finding this release needs a comparison
  // by number.
  const client = new FeedClient({ ...feed, fetch }, { version: "1.9.0", folder, quit: vi.fn() });
  return { feed, client, folder, ran };
}

test("a checked download is installed at an ordinary quit too, without a restart", async () => {
  const { client, ran } = await clientOfRelease();
  expect(await client.check()).toEqual({ version: "1.10.0", notes: "Faster.", date: "2027-01-02" });
  const progress = vi.fn();
  await client.download(progress);
  expect(progress).toHaveBeenLastCalledWith(100);
  // Set after updates.ts was loaded and copied the environment, so the script must not see it.
  vi.stubEnv("SET_SINCE", "by the app, for its programs");
  onTestFinished(() => void vi.unstubAllEnvs());
  await client.startInstaller();
  // startInstaller resolves once the process has spawned, when the script may not have written
  // yet.
  await expect.poll(() => existsSync(ran) && readFileSync(ran, "utf8")).toBe("with: \n");
});

test("an installer that was swapped after its download is not started", async () => {
  const { client, folder } = await clientOfRelease();
  await client.check();
  await client.download(() => {});
  // Still a script that could run, at the same path, so only the hash taken again at the start
  // refuses it.
  writeFileSync(join(folder, "installer"), "#!/bin/sh\n");
  await expect(client.startInstaller()).rejects.toThrow("has changed since it was downloaded");
});

test("a feed that drips is given up", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const drip: typeof fetch = async (_, init) => {
    const pull = async (stream: ReadableStreamDefaultController) => {
      // A byte every 10 seconds never leaves the feed silent for a minute, so only the limit of 60
      // seconds on the whole read ends it.
      await new Promise((resolve) => setTimeout(resolve, 10_000));
      init?.signal?.throwIfAborted();
      stream.enqueue(new Uint8Array(1));
    };
    return new Response(new ReadableStream({ pull }));
  };
  const feed = { address: "https://feed.invalid", publicKey: "", fetch: drip };
  // The catch is attached before the clock moves, or the rejection would go unhandled while the
  // timers run.
  const outcome = new FeedClient(feed, { version: "1.0.0", folder: "", quit: vi.fn() }).check().catch(String);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await outcome).toContain("it took too long");
});

const changed = (name: string, change: (text: string) => string) => (feed: Feed) =>
  feed.files.set(name, change(String(feed.files.get(name))));

// The changed installers still pass the check, since the signature covers latest.json alone. They
// fail in the download, by size or hash.
test.each<[string, (feed: Feed) => unknown, RegExp]>([
  ["cannot be reached", (feed) => feed.close(), /Could not get latest.json from 127.*ECONNREFUSED/],
  ["is unsigned", (feed) => feed.files.delete("latest.json.sig"), /latest.json.sig .* 404/],
  ["was changed after signing", changed("latest.json", (text) => text.replace("1.10", "9.10")), /signature is wrong/],
  ["has a page for a signature", changed("latest.json.sig", () => "<html>"), /signature is wrong/],
  ["has no end", changed("latest.json", (text) => text.repeat(20_000)), /too large/],
  ["signs nonsense", (feed) => feed.publish({ version: "next" }, ""), /describes no release/],
  ["names a file elsewhere", (feed) => feed.publish({ version: "2.0.0" }, "x", { name: "../x" }), /no installer/],
  ["serves other bytes", changed("installer", (text) => text.replace("with", "evil")), /not the file/],
  ["serves more bytes", changed("installer", (text) => `${text}evil`), /not the file/],
  ["serves fewer bytes", changed("installer", (text) => text.slice(0, -1)), /not the file/],
])("a feed that %s leaves nothing to run", async (_, spoil, sentence) => {
  const { feed, client, folder } = await clientOfRelease();
  spoil(feed);
  await expect(client.check().then(() => client.download(() => {}))).rejects.toThrow(sentence);
  await client.startInstaller();
  expect(existsSync(folder) ? readdirSync(folder) : []).toEqual([]);
});

test("only a later version counts, so that an old signed release cannot be played again", () => {
  const rising = ["0.9.9", "0.10.0-beta.2", "0.10.0-beta.10", "0.10.0", "0.10.1", "1.0.0"];
  for (const [place, version] of rising.entries()) {
    // "0.10.0" at place 3 must outrank just the three before it, and not itself.
    expect(rising.filter((running) => isNewer(version, running))).toEqual(rising.slice(0, place));
  }
});
