/*
 * Runs pages in a live shell against small local sites, and checks what an app is told of them and
 * what a site is kept from. `showSite` gives the page, a driver's hold on its tab, and `events`,
 * the list in which the page's browse events gather. Several tests empty that list first, so that
 * only what follows is compared. What the engine does in its own time is polled for; after a
 * settled `load` the outcome can be checked at once. App and profile belong to the whole file, not
 * to one test.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sharedApp } from "../testing/sample-app";
import { sampleSite, showSite } from "../testing/sample-site";
import { processesWith } from "../testing/system";

const app = sharedApp();
const { shell, driver } = app;
const profile = shell.profile("persist:browser");
// The test of what a site can reach counts on this: `clipboard-write` is the one of its five
// permissions that is granted.
profile.allowPermissions(["clipboard-sanitized-write"]);

test("loads, titles, steps and failures are told in order, with the history up to date", async () => {
  const { site } = await sampleSite({ "/broken": (response) => response.destroy() });
  const { page, tab, events } = await showSite(app, `${site}/one`);
  // Takes the events out as it reads them, so each call sees only what came since the last. `{
  // kind: "leaving", byPage: false }` becomes "leaving false".
  const told = () => events.splice(0).map((event) => Object.values(event).join(" ").replace(site, ""));
  // Sorted, so this settles which events come but not their order; the failing load at the end is
  // compared in order.
  expect(told().toSorted()).toEqual(["leaving false", "loaded", "loading", "navigated /one", "title /one"]);
  page.dropEarlierHistory();
  const ways: unknown[] = [];
  // Reads the history from within the event: a navigation told before its history had been read
  // would push the neighbours of the page before. The prefix takes in `navigated-within` too.
  page.onBrowse(
    ({ kind }) => kind.startsWith("navigated") && ways.push([page.historyAddress(-1), page.canGoForward()]),
  );

  await page.load(`${site}/two`);
  // `pushState` changes the address without a new document, which must still be told and still add
  // a step to the history.
  await tab.evaluate("document.title = 'Renamed', history.pushState(0, '', '/three')");
  await expect.poll(() => [page.title, page.address, ways.length]).toEqual(["Renamed", `${site}/three`, 2]);
  page.back();
  // One row for each arrival: at /two, with /one behind it; at /three, with /two behind it; then
  // back at /two, with /one behind it and /three ahead.
  await expect
    .poll(() => ways)
    .toEqual([
      [`${site}/one`, false],
      [`${site}/two`, false],
      [`${site}/one`, true],
    ]);

  // The step back has to be over before the list is emptied, or its last events would count
  // towards the load below.
  await expect.poll(() => events.at(-1)?.kind).toBe("loaded");
  told();
  await expect(page.load(`${site}/broken`)).rejects.toThrow("ERR_EMPTY_RESPONSE");
  // No poll is needed, as `load` settles only after the listeners have heard everything. The last
  // word of the failure is `aborted`: an error page stands there now.
  expect(told()).toEqual(["leaving false", "loading", "failed /broken ERR_EMPTY_RESPONSE false", "loaded"]);
});

test("the guard hears what the page starts and every redirect; what it refuses is never asked for", async () => {
  const { site, asked } = await sampleSite({
    "/turn": (response) => response.writeHead(302, { Location: "/no" }).end(),
  });
  const { page, tab, events } = await showSite(app, site);
  const heard: string[] = [];
  page.on("navigation", ({ address, redirect, refuse }) => {
    heard.push(`${address.replace(site, "")} ${redirect}`);
    if (address.endsWith("/no")) refuse();
  });
  events.length = 0;
  await tab.evaluate("void (location = '/no')");
  // Neither "leaving" nor "failed" is told: to the app, a refused navigation of the page's own
  // never left.
  await expect.poll(() => events.map(({ kind }) => kind)).toEqual(["loading", "loaded"]);
  // The app's own load is not put to the guard, but the redirect it meets is, and refusing that
  // makes the load fail.
  await expect(page.load(`${site}/turn`)).rejects.toThrow("ERR_ABORTED");
  await tab.evaluate("void (location = '/yes')");
  await expect.poll(() => page.title).toBe("/yes");
  page.back();
  await expect.poll(() => page.title).toBe("/");
  // The load of /turn and the step back are missing, since the app asked for them; `true` marks
  // the redirect.
  expect(heard).toEqual(["/no false", "/no true", "/yes false"]);
  expect(asked).not.toContain("/no");
});

test("the guard holds where a service worker would answer without any request", async () => {
  const { site, other } = await sampleSite({
    "/worker": (response) =>
      response
        .writeHead(200, { "Content-Type": "text/javascript" })
        .end(
          `onfetch = (event) => event.respondWith(new Response("<title>offline</title>", { headers: { "Content-Type": "text/html" } }))`,
        ),
  });
  const { page, tab, events } = await showSite(app, other);
  await tab.evaluate(
    "navigator.serviceWorker.register('/worker', { scope: '/kept' }).then((made) => void (self.made = made))",
  );
  // Only an active worker answers for its scope, so a load before this could go to the server
  // instead.
  await tab.waitFor("made.active?.state === 'activated'");
  await page.load(`${other}/kept`);
  expect(page.title).toBe("offline");
  await page.load(site);
  // Refuses everything from here on. The way back to the old address still works, because the
  // navigator marks it as wanted and so does not ask.
  page.on("navigation", ({ refuse }) => refuse());
  events.length = 0;
  await tab.evaluate(`void (location = "${other}/kept")`);
  // The worker may deliver its page before the refusal takes hold; the view must then return to
  // where it was. The emptied list keeps an older "loaded" from passing for this one.
  await expect.poll(() => [events.at(-1)?.kind, page.address]).toEqual(["loaded", `${site}/`]);
});

test("no window opens: one address is told for each click, and none without", async () => {
  // The script at the end tries twenty windows and twenty clicks of its own while nobody has
  // clicked; none of them may be told.
  const { site, asked } = await sampleSite({
    "/": `<a href="/new-target" target="_blank">target</a> <a id="plain" href="/new-plain">plain</a>
      <button onclick="for (let n = 0; n < 20; n++) document.title = window.open('/new-script')">script</button><iframe name=inner></iframe>
      <script>for (let n = 0; n < 20; n++) open("/new-unasked"), plain.dispatchEvent(new MouseEvent("click", { ctrlKey: true }))</script>`,
  });
  const { page, tab } = await showSite(app, site);
  const opened: string[] = [];
  page.on("new-window", ({ address }) => opened.push(address.replace(`${site}/new-`, "")));
  await tab.click({ text: "target" });
  await tab.click({ text: "plain" }, { modifiers: ["Control"] });
  await tab.click({ text: "script" });
  // With `asUser` a script of the app's counts as a click, so the first link is told a second
  // time.
  await page.evaluateIsolated(7, "document.links[0].click()", { asUser: true });
  // Twenty calls of `open` in one click on the button give a single "script".
  await expect.poll(() => opened).toEqual(["target", "plain", "script", "target"]);
  // The title is what `window.open` returned to the button's script, null turned to text. Opening
  // into a frame or into the page itself makes no window and must go on working.
  expect(
    await tab.evaluate("[document.title, open('/in', 'inner') === frames[0], open('#', '_self') === self]"),
  ).toEqual(["null", true, true]);
  expect(asked.filter((path) => path.startsWith("/new"))).toEqual([]);
  // A script may close a window it did not open only while the history has a single entry. With
  // the earlier ones dropped, `close` is put to the test, and the page must still answer half a
  // second later.
  page.dropEarlierHistory();
  await tab.evaluate("new Promise((later) => (setTimeout(close, 200), setTimeout(later, 700)))");
});

test("a site reaches neither the bridge, the app's addresses, a file, nor the worlds of the shell and the app", async () => {
  shell.answerScheme("sample-visual", () => ({ status: 200, headers: {}, body: "secret" }));
  const { site } = await sampleSite();
  const { page, tab } = await showSite(app, site);
  await page.evaluateIsolated(7, "self.kept = document.title");
  // The world keeps its globals from one call to the next, yet sees nothing of the shell's own
  // world.
  expect(await page.evaluateIsolated(7, "[kept, typeof tellShell]")).toEqual(["/", "undefined"]);
  expect(await tab.evaluate("['app', 'kept', 'tellShell', 'shellChoose'].filter((name) => name in self)")).toEqual([]);
  expect(await tab.evaluate("navigator.userAgent")).not.toMatch(/headless|sample/i);
  const states =
    await tab.evaluate(`Promise.all(["clipboard-write", "clipboard-read", "geolocation", "camera", "notifications"]
    .map(async (name) => (await navigator.permissions.query({ name })).state))`);
  expect(states).toEqual(["granted", "denied", "denied", "denied", "denied"]);

  // Even the app cannot take a view to these addresses: to the engine of the views the names do
  // not exist.
  for (const address of [`${shell.appPrefix}index.html`, "https://a.sample-visual.invalid/"])
    await expect(page.load(address)).rejects.toThrow("ERR_NAME_NOT_RESOLVED");
  const file = `file://${app.folder}/bridge.js`;
  await expect(page.load(file)).rejects.toThrow("no web address");
  const session = await page.attachDebugger("1.3");
  // A debugger's command goes round the check in `load`, so here the engine itself has to refuse
  // the file.
  expect(await session.send("Page.navigate", { url: file })).toMatchObject({ errorText: "net::ERR_ACCESS_DENIED" });
});

test("a debugger hears the page, and its viewport holds over the bounds until it is cleared", async () => {
  const { site } = await sampleSite();
  const { view, page, tab } = await showSite(app, site);
  const session = await page.attachDebugger("1.3");
  const methods: string[] = [];
  session.onEvent((method) => methods.push(method));
  await session.send("Runtime.enable");
  await tab.evaluate("console.log('line')");
  await expect.poll(() => methods).toContain("Runtime.consoleAPICalled");
  await expect(session.send("No.such")).rejects.toThrow(/^'No.such' wasn't found/);

  await session.send("Emulation.setDeviceMetricsOverride", {
    width: 390,
    height: 800,
    deviceScaleFactor: 0,
    mobile: false,
  });
  // The new bounds are remembered under the debugger's 390 by 800, and their width of 500 shows
  // once that is cleared.
  view.setBounds({ x: 0, y: 0, width: 500, height: 400 });
  await tab.waitFor("innerWidth === 390 && innerHeight === 800");
  await session.send("Emulation.clearDeviceMetricsOverride");
  await tab.waitFor("innerWidth === 500");
});

test("a download goes where the user says, one for each click; a cancelled one stops and leaves nothing", async () => {
  let stopped = false;
  const headers = { "Content-Disposition": 'attachment; filename="notes.txt"' };
  const { site } = await sampleSite({
    "/": `<a href="/file" download>file</a> <a href="/endless">endless</a>`,
    "/file": (response) => response.writeHead(200, headers).end("downloaded"),
    "/endless": (response) =>
      response
        .on("close", () => (stopped = true))
        .writeHead(200, headers)
        .write("x".repeat(100_000)),
  });
  profile.askWhereToSave((name) => join(app.folder, name));
  const { window, tab, overlay } = await showSite(app, site);
  await tab.click({ text: "file" });
  // The name offered is the one from the site's `Content-Disposition` header.
  await expect.poll(() => overlay.text("input.name")).toBe("notes.txt");
  await driver.answer(window, "kept.txt");
  await expect.poll(() => existsSync(join(app.folder, "kept.txt"))).toBe(true);
  expect(readFileSync(join(app.folder, "kept.txt"), "utf8")).toBe("downloaded");

  await tab.click({ text: "endless" });
  // The answer null cancels. As this response never ends by itself, its "close" shows that the
  // transfer was cut.
  await driver.answer(window, null);
  await expect.poll(() => stopped).toBe(true);
  stopped = false;
  // Started by script with no new click, so it must be stopped without a question to the user.
  await tab.evaluate("void (location = '/endless')");
  await expect.poll(() => stopped).toBe(true);
  expect(await overlay.texts("dialog")).toEqual([]);
  // The cancelled downloads had begun to arrive, so their partial files have to be removed as
  // well.
  await expect.poll(() => readdirSync(join(shell.dataFolder, "browser", "Unfinished downloads"))).toEqual([]);
});

test("the profile tells and clears what the sites have stored", async () => {
  const { site } = await sampleSite({
    "/": `<script>document.cookie = "name=value"; localStorage.kept = 1</script><script src="/large"></script>`,
    "/large": (response) => response.writeHead(200, { "Cache-Control": "max-age=999" }).end(`//${"x".repeat(900_000)}`),
  });
  const { tab } = await showSite(app, site);
  expect(await profile.cookies()).toEqual([{ domain: "127.0.0.1" }]);
  // The large script is one long comment: valid to run, and with its `max-age` fit to be kept in
  // the cache.
  await expect.poll(() => profile.cacheSize()).toBeGreaterThan(900_000);
  await profile.clearStorage();
  await profile.clearCache();
  // Asked in the page that is still open, so clearing must reach a living document and not just
  // what is on disk.
  expect([await profile.cookies(), await tab.evaluate("localStorage.length")]).toEqual([[], 0]);
  await expect.poll(() => profile.cacheSize()).toBeLessThan(900_000);
});

test("a page that loops or never ends loading can be left, and stops no other of its site", async () => {
  const { site, asked } = await sampleSite({ "/never": () => {} });
  const { page, tab } = await showSite(app, site);
  const other = await showSite(app, site);
  const session = await page.attachDebugger("1.3");
  // From its first tick this blocks the page's thread for good, so nothing that waits for the
  // page's scripts would get an answer.
  await tab.evaluate("void setInterval(() => { for (;;); })");
  expect(await other.page.evaluateIsolated(1, "document.title")).toBe("/");
  await page.load(`${site}/free`);
  // The debugger was attached before the loop began, and must still serve the page that took its
  // place.
  expect(await session.send("Runtime.evaluate", { expression: "document.title" })).toMatchObject({
    result: { value: "/free" },
  });

  const never = page.load(`${site}/never`).catch(String);
  // Only once the server has been asked is the navigation truly under way, which is the state that
  // the next load has to break off.
  await expect.poll(() => asked).toContain("/never");
  await page.load(`${site}/after`);
  expect([await never, page.title]).toEqual([expect.stringContaining("ERR_ABORTED"), "/after"]);
});

test.runIf(process.platform === "linux").each([
  ["page crashes", "The page has crashed.", "the page crashed"],
  ["engine is killed", "The browser has stopped.", "the browser ended"],
])("when its %s a view says so, and a reload brings it back", async (what, description, reason) => {
  const { site } = await sampleSite({ "/": `<body style="background: blue">` });
  const { page, tab, overlay, events, colourAt } = await showSite(app, site);
  const session = await page.attachDebugger("1.3");
  const reasons: string[] = [];
  session.onDetached((why) => reasons.push(why));
  // Red exists only in the living document while the server sends blue, so blue at the end proves
  // a fresh load.
  await tab.evaluate("document.body.style.background = 'red'");
  await expect.poll(() => colourAt(9, 9)).toBe("255,0,0");
  // Never settles by itself; it has to fail with the page rather than leave its caller waiting.
  const awaited = page.evaluateIsolated(1, "new Promise(() => {})").catch(() => "failed");

  const parts = processesWith("--type=");
  // The engine's child processes carry `--type=` on their command line; what is left after taking
  // them out is its main process.
  const engine = processesWith(`--user-data-dir=${shell.dataFolder}/browser`).filter((id) => !parts.includes(id));
  if (what === "page crashes") session.send("Page.crash").catch(() => {});
  else for (const id of engine) process.kill(id, "SIGKILL");
  await overlay.see({ text: new RegExp(description) });
  expect(events).toContainEqual({ kind: "failed", address: `${site}/`, description, aborted: false });
  expect([reasons, await awaited]).toEqual([[reason], "failed"]);

  await overlay.click(".view");
  // After a crash the tab is still there and is reloaded; after the engine's end a new tab is
  // opened for the remembered address.
  await overlay.press("F5");
  await expect.poll(() => colourAt(9, 9)).toBe("0,0,255");
  await overlay.gone({ text: new RegExp(description) });
});
