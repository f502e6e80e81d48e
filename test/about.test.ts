/*
 * Drives the about page and the updates of a whole app, run from its sources or as installed. The
 * long test stages a local feed that has nothing newer at first, then an installer that was
 * tampered with, then the right one, and holds files back so that passing states can be seen. A
 * reply that stays unfinished keeps a run going, which is why installing has to ask. Its steps
 * build on each other, so their order matters.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { startFeed } from "desktop-shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { say } from "../src/testing/composer";
import { pressButton } from "../src/testing/keyboard";
import { openApp } from "../src/testing/open-app";

const ABOUT = "About & updates";
const inCard = (text: string | RegExp) => ({ text, within: "section[aria-label=Update]" });

test("a run from the sources tells what it runs, and offers no address that the maker does not have", async () => {
  const app = await openApp({ environment: { TOLVAN_OFFLINE: "yes" } });
  const { page } = app;
  expect(JSON.stringify(app.shell.menu)).not.toContain("Website");
  await app.driver.choose(app.window, "About Tolvan");
  await page.see({ text: /^\d[\d.]+ · agent core \d[\d.]+$/ });
  await page.see(inCard(/this build runs from source/));
  await page.see({ text: "Not checked in offline mode" });
  await page.see({ text: /^ripgrep \d.* · Tolvan's copy · fd is not needed$/ });
  await page.see({ text: /Plan mode, questions/ });
  expect(await page.texts("main [role=link]")).toEqual([]);
  await app.screenshots("about");

  await page.click({ label: "Open", nth: 1 });
  await expect.poll(() => app.driver.openedPaths()).toEqual([join(app.agentDir, "sessions")]);
  expect(existsSync(join(app.agentDir, "sessions"))).toBe(true);
});

test("an installed app takes an update through every state, and asks before it stops a run for it", async () => {
  const feed = await startFeed();
  onTestFinished(feed.close);
  // Published before the app opens, so that its first check finds nothing newer.
  feed.publish({ version: "0.0.1" }, "");
  const site = { en: "https://maker.invalid/en/", "zh-CN": "https://maker.invalid/" };
  const maker = { site, updates: { feeds: { [process.platform]: feed.address }, publicKey: feed.publicKey } };
  const app = await openApp({ installed: true, maker });
  const { page } = app;
  // Nobody keeps this hold to release it: after "Working" the reply stays open, and the run is
  // still active when the update wants to restart.
  app.server.reply({ text: ["Working", " on it."], hold: createHold(), holdAfter: 1 });
  await say(app, "Take your time");
  await page.see({ text: "Working" });
  await expect(app.request("update.install", {})).rejects.toThrow("No update is ready to install.");

  await page.press("CmdOrCtrl+,");
  await page.click({ text: ABOUT });
  await page.see(inCard(/^Tolvan is up to date/));
  await page.click({ text: "Privacy" });
  await expect.poll(() => app.driver.openedAddresses()).toEqual(["https://maker.invalid/en/privacy.html"]);

  const ran = join(app.home, "installed");
  // The installer leaves its arguments in `ran`, so that file shows both whether it ran and how it
  // was called.
  const installer = `#!/bin/sh\necho "$@" > ${ran}\n`;
  feed.publish({ version: "9.0.0", notes: [{ version: "9.0.0", note: "**Faster**." }] }, installer);
  // Swapped after publishing, so the feed still describes the original. "evil" is as long as
  // "echo", so comparing sizes alone would not notice.
  feed.files.set("installer", installer.replace("echo", "evil"));
  await pressButton(page, "Check now");
  await page.see(inCard("The update check failed: The download is not the file that the update feed promised."));

  // The default text is read at the call, before the entry is replaced by a promise that waits for
  // the release.
  const holdBack = (name: string, text = String(feed.files.get(name))) => {
    const hold = createHold();
    feed.files.set(
      name,
      hold.wait().then(() => text),
    );
    return hold;
  };
  // Both are held before the check starts, or "Checking" and "0%" could pass unseen. The
  // installer's text is given because the feed still holds the altered one.
  const [release, download] = [holdBack("latest.json"), holdBack("installer", installer)];
  await pressButton(page, "Check now");
  await page.see(inCard("Checking for updates…"));
  release.release();
  await page.see(inCard("Downloading 9.0.0… 0%"));
  await pressButton(page, "Release notes");
  download.release();
  await page.see(inCard("9.0.0 is ready to install."));
  await page.see(inCard("9.0.0: Faster."));
  await app.screenshots("about-update");

  // The first answer, 1, declines and the second, 0, agrees. After the first, one question was
  // asked and nothing has run.
  const question = vi.spyOn(app.shell.dialogs, "message").mockResolvedValueOnce(1).mockResolvedValueOnce(0);
  await app.request("update.install", {});
  expect([question.mock.calls.length, existsSync(ran)]).toEqual([1, false]);
  // The program may end before the key is let go.
  await Promise.allSettled([pressButton(page, "Restart to update")]);
  expect(await app.ended).toBe(0);
  expect(question).toHaveBeenCalledTimes(2);
  // Polled because the installer may still be writing after the app has ended.
  await expect.poll(() => existsSync(ran) && readFileSync(ran, "utf8")).toBe("--restart\n");
});

test.each([
  ["offline", { TOLVAN_OFFLINE: "1" }],
  ["platform", {}],
])("an installed app has no updates for the reason %s", async (reason, environment) => {
  const app = await openApp({ installed: true, environment });
  expect(await app.snapshot("update")).toEqual({ kind: "unavailable", reason });
});
