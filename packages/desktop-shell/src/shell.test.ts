/*
 * Runs whole apps against a real browser to check starting, crashing, locking and quitting. Each
 * sampleApp has its own folder, which also serves to find its processes; tests about two starts
 * point both apps at one data folder. Small shell scripts take the place of system programs where
 * a test must see how they are called. What happens in another process is polled for, while the
 * quit events are checked straight after the call. Tests that depend on process signals, sockets
 * or scripts run only on Linux.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { isProgram } from "@tolvan-ai/base";
import { allowErrors } from "@tolvan-ai/base/testing";
import { describe, expect, test, vi } from "vitest";
import { launch, launchFlags } from "./engine/launch";
import { lockName } from "./lock";
import { currentPlatform } from "./platform";
import { socketFolder } from "./platform/linux/user";
import { sampleApp } from "./testing/sample-app";
import { sampleSite, showSite } from "./testing/sample-site";
import { installed, processesWith } from "./testing/system";
import { settlesWithin } from "./time-limit";

const linux = process.platform === "linux";

/**
 * Gives the scripts below a real browser to hand over to: the one named in the environment, or
 * else the first candidate that is a program.
 */
function browser(): string | undefined {
  const setting = { name: "", title: "", appId: "", environment: process.env, command: [] };
  return process.env["TOLVAN_BROWSER"] || currentPlatform(setting).browsers().find(isProgram);
}

describe("the engine", () => {
  test.runIf(linux && installed("ss"))(
    "listens on no port, keeps storage over a quit, and leaves no process",
    async () => {
      const first = sampleApp();
      await first.shell.ready();
      expect(first.shell.facts.engine).toMatch(/^\w+\/\d+\./);
      expect(first.shell.screens().map(({ bounds }) => bounds)).toEqual([{ x: 0, y: 0, width: 1600, height: 1000 }]);
      await (await first.open()).page.evaluate("localStorage.draft = 'kept'");

      const processes = processesWith(first.folder);
      const sockets = execFileSync("ss", ["-Hltnp"], { encoding: "utf8" });
      // Without this, an empty list of processes would let the next check pass without testing
      // anything.
      expect(processes).not.toEqual([]);
      // The comma ends the number, so process 12 is not found in "pid=123,".
      expect(processes.filter((id) => sockets.includes(`pid=${id},`))).toEqual([]);

      first.shell.quit();
      expect(await first.ended).toBe(0);
      // The engine's processes may outlast the app's own end by a moment, so they are polled for.
      await expect.poll(() => processesWith(first.folder)).toEqual([]);

      // A second app with a folder of its own is pointed at the first one's data, which is free by
      // now because the first has ended.
      const second = sampleApp({}, { arguments: ["--user-data-dir", first.shell.dataFolder] });
      expect(await (await second.open()).page.evaluate("localStorage.draft")).toBe("kept");
    },
  );

  test.runIf(linux)("leaves to the user's own browser what the system takes it for that for", async () => {
    // With several arguments the script is being started as the engine and becomes the real
    // browser. With a single one it is being asked to open an address as the user's browser, and
    // notes it in a file beside itself.
    const script = `#!/bin/sh\n[ $# -gt 1 ] && exec "${browser()}" "$@"\necho "$1" >> "$0.visits"`;
    const { folder } = sampleApp({ browser: script, "browser.visits": "" });
    const standIn = join(folder, "browser");
    chmodSync(standIn, 0o700);
    // The first sampleApp only provides the folder: the script's path must exist before it can go
    // into this app's environment.
    const app = sampleApp({}, { environment: { TOLVAN_BROWSER: standIn } });
    const activated = vi.fn();
    app.shell.on("activated", activated);

    const { site } = await sampleSite({ "/": `<a href="/opened" rel="noreferrer">link</a>` });
    const { view, tab } = await showSite(app, site);
    // The window of the site has no opener either.
    const opened = new Promise((resolve) => view.page.on("new-window", resolve));
    await tab.click("a", { modifiers: ["Control"] });
    await opened;
    const engine = app.shell.browsing.viewOf(view).page.tab?.engine;
    // Made without an opener, as when the system passes something to the running engine: one real
    // address, and one empty new tab.
    for (const url of [`${site}/linked`, "chrome://newtab/"])
      await engine?.browser.send("Target.createTarget", { url });
    // Only /linked is there. The link that was clicked in the site went to the view's new-window
    // event instead.
    await expect.poll(() => readFileSync(`${standIn}.visits`, "utf8")).toBe(`${site}/linked\n`);
    // The empty tab holds nothing to pass on, so it counts as the app being activated, once.
    await expect.poll(() => activated).toHaveBeenCalledOnce();
  });

  test("gives up its sandbox only for root", () => {
    // launchFlags only computes a list, so the root case can be tested without being root.
    const options = { programs: [], profile: "/p", title: "Sample", display: true, environment: {} };
    expect(launchFlags(options, false)).not.toContain("--no-sandbox");
    expect(launchFlags(options, true)).toContain("--no-sandbox");
  });

  test("stays the process that holds the pipe when an administrator starts it on Windows", () => {
    const options = { programs: [], profile: "/p", title: "Sample", display: true, environment: {} };
    // The third argument names the platform, which lets this Windows rule be checked on other
    // systems.
    expect(launchFlags(options, false, "win32")).toContain("--do-not-de-elevate");
  });

  test.runIf(linux)("starts no mail program for a site", async () => {
    // Both mail programs here fail. The browser script can therefore exit with 0 only if launch
    // has put other programs of the same names ahead of these in the PATH.
    const { folder } = sampleApp({
      browser: "#!/bin/sh\nxdg-email mailto:a@example.com && xdg-open news:a",
      "xdg-email": "#!/bin/sh\nexit 1",
      "xdg-open": "#!/bin/sh\nexit 2",
    });
    for (const name of ["browser", "xdg-email", "xdg-open"]) chmodSync(join(folder, name), 0o700);
    const environment = { PATH: folder, TOLVAN_BROWSER: join(folder, "browser") };
    const { child } = launch({
      programs: [],
      profile: join(folder, "p"),
      title: "Sample",
      display: false,
      environment,
    });
    // The pair is exit code and signal. An exit of 1 would point to xdg-email, 2 to xdg-open.
    expect(await once(child, "exit")).toEqual([0, null]);
  });

  // Three different failures, each with its own sentence: no browser found, a named one that
  // cannot be started, and one that starts but ends at once, as /bin/false does.
  test.runIf(linux).each([
    [{ PATH: "/nowhere", TOLVAN_BROWSER: "" }, /install Chromium/],
    [{ TOLVAN_BROWSER: "/nowhere/browser" }, /\/nowhere\/browser cannot be started/],
    [{ TOLVAN_BROWSER: "/bin/false" }, /ended while it started.*sample\/engine/],
  ])("that cannot start says why: %j", async (environment, sentence) => {
    await expect(sampleApp({}, { environment }).shell.ready()).rejects.toThrow(sentence);
  });

  test.runIf(linux)("keeps a snap's files where it may touch them, also behind Ubuntu's script", async () => {
    // The inner script acts like a confined snap: it refuses any argument whose value is a hidden
    // path directly under the home folder. The outer one only forwards to it, so the path given to
    // the app does not itself show that a snap is behind it.
    const { folder: home } = sampleApp({
      "snap/bin/chromium": `#!/bin/sh
for value; do case "$value" in *="$HOME"/.*) exit 1;; esac; done
exec "${browser()}" "$@"`,
      chromium: `#!/bin/sh\nexec "$HOME/snap/bin/chromium" "$@"`,
    });
    for (const name of ["snap/bin/chromium", "chromium"]) chmodSync(join(home, name), 0o700);
    const environment = { HOME: home, TOLVAN_BROWSER: join(home, "chromium") };
    const app = sampleApp({}, { environment });
    const { site } = await sampleSite({ "/": "<p>Here" });
    const { tab } = await showSite(app, site);
    await tab.see({ text: "Here" });
    expect(readdirSync(join(home, "snap/chromium/common"))).toHaveLength(2);
    // The usual data folder was not even created; the files went under the snap's common folder
    // instead.
    expect(existsSync(app.shell.dataFolder)).toBe(false);
  });

  test.runIf(linux)("closes its windows when it dies and starts again at need, but not for ever", async () => {
    // These errors are the expected result of killing the engine, so they must not fail the test.
    allowErrors(/^The browser that draws the windows has ended|^Failed to open a window .*has ended 3 times/);
    const { shell, folder, open } = sampleApp();
    for (let round = 0; round < 3; round++) {
      const { window } = await open();
      // Chromium's child processes carry a --type= argument and the main one does not. Leaving the
      // children out kills just the main process, as a crash would.
      const parts = processesWith("--type=");
      for (const id of processesWith(`--user-data-dir=${folder}`)) if (!parts.includes(id)) process.kill(id, "SIGKILL");
      await expect.poll(() => window.isDestroyed()).toBe(true);
    }
    // Each of the three rounds opened a window after a new start; the third death uses up the
    // limit, so the fourth opening fails.
    await expect(open()).rejects.toThrow("Sample failed to start");
    expect(shell.windows()).toEqual([]);
  });
});

describe("the lock", () => {
  test("refuses a second start on the same folder, however spelled, and tells the first", async () => {
    const first = sampleApp();
    const told = vi.fn();
    first.shell.on("second-start", told);
    const second = sampleApp();
    // Asking does not take the lock, so the first app can still get it on the next line.
    expect(await second.shell.isTaken(first.shell.dataFolder)).toBe(false);
    expect(await first.shell.takeLock()).toBe(true);

    // The second app reaches the same folder through a link, so comparing the paths as written
    // would miss the clash.
    symlinkSync(first.shell.dataFolder, join(second.folder, "link"));
    second.shell.dataFolder = join(second.folder, "link");
    expect(await second.shell.isTaken(second.shell.dataFolder)).toBe(true);
    // The holder does not count its own lock as taken.
    expect(await first.shell.isTaken(first.shell.dataFolder)).toBe(false);
    expect(await second.shell.takeLock()).toBe(false);
    // Once, although the second app asked twice: isTaken only looks, and takeLock is what tells
    // the holder.
    await expect.poll(() => told).toHaveBeenCalledOnce();

    first.shell.exit(0);
    expect(await second.shell.isTaken(first.shell.dataFolder)).toBe(false);
  });

  test.runIf(linux)("goes from a process that is quitting to the start that comes meanwhile", async () => {
    const [{ shell: first, ended }, { shell: second }] = [sampleApp(), sampleApp()];
    second.dataFolder = first.dataFolder;
    const told = vi.fn();
    first.on("second-start", told);
    expect(await first.takeLock()).toBe(true);
    const letEnd = first.on("about-to-quit", ({ cancel }) => cancel()); // as while the sessions stop
    first.quit();

    // Not awaited: the start has to be waiting while the first app is still on its way out.
    const taken = second.takeLock();
    expect(await settlesWithin(300, taken)).toBe(false);
    // The cancelled quit is over, so after the listener is removed a new one has to be asked for.
    letEnd();
    first.quit();
    expect([await ended, await taken]).toEqual([0, true]);
    // A start that arrives during a quit waits for the lock; the app that is leaving is not told
    // of it.
    expect(told).not.toHaveBeenCalled();
  });

  test.runIf(linux)("that a killed process left behind is taken over, by one of two starts", async () => {
    const [{ shell }, { shell: rival }] = [sampleApp(), sampleApp()];
    rival.dataFolder = shell.dataFolder;
    const socket = join(socketFolder({}, "sample"), `${lockName("sample", shell.dataFolder)}.sock`);
    // SIGKILL gives the process no chance to remove its socket file, so the file remains with
    // nobody listening.
    const script = `net.createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))`;
    expect(spawnSync(process.execPath, ["-e", script, socket]).signal).toBe("SIGKILL");
    // Both find the dead socket at the same time, and exactly one may win; two holders would share
    // one data folder.
    expect(await Promise.all([shell.takeLock(), rival.takeLock()])).toEqual([true, false]);
  });
});

test("a quit can be held at both of its stages, and starts from the first each time", async () => {
  const { shell, open, ended } = sampleApp();
  const { window } = await open();
  const heard: string[] = [];
  let holdAt = "quit-asked";
  // push returns the new length, which is never zero, so the chain records the event and goes on
  // to cancel only at the stage named by holdAt.
  for (const event of ["quit-asked", "about-to-quit"] as const)
    shell.on(event, ({ cancel }) => heard.push(event) && holdAt === event && cancel());
  shell.on("no-window-left", () => heard.push("no-window-left"));
  for (const event of ["closing", "closed"] as const) window.on(event, () => heard.push(event));

  shell.quit();
  // splice(0) returns what was heard and empties the list, so each step is compared on its own.
  // Held at the first stage, the quit has not touched the window.
  expect(heard.splice(0)).toEqual(["quit-asked"]);
  holdAt = "about-to-quit";
  shell.quit();
  // The second quit begins again with quit-asked. Windows close between the two stages, so holding
  // the later one leaves the app running without any, and no-window-left is not reported during a
  // quit.
  expect(heard.splice(0)).toEqual(["quit-asked", "closing", "closed", "about-to-quit"]);

  (await open()).window.close();
  // The recorders for closing and closed belong to the first window, so only the shell's own event
  // is heard.
  expect(heard.splice(0)).toEqual(["no-window-left"]);
  holdAt = "";
  shell.quit();
  // A further quit while one is under way adds no events.
  shell.quit();
  expect(heard).toEqual(["quit-asked", "about-to-quit"]);
  expect(await ended).toBe(0);
});
