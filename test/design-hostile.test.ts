// Designs and visuals that misbehave, in the real engines.
import { once } from "node:events";
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { BOX } from "../src/testing/composer";
import { branchWithDesigns, branchWithVisuals, pngSize, prototype } from "../src/testing/designs";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { openStoredSession } from "../src/testing/stored-session";

// Every frame and every drawing starts a process.
vi.setConfig({ testTimeout: 240_000 });

/**
 * Spread into both `design.snapshot` and `design.export`, so snapshots and exported files show the
 * same board and can be compared by size. `as const` keeps the literal types, which a plain object
 * would widen to `string`.
 */
const PHONE = { board: { kind: "viewport", viewport: "phone" }, theme: "light" } as const;
/**
 * Each tick sets the height to twice the measured one plus 9, so it goes 0, 9, 27, 63 and on
 * without end. A frame that simply followed its content would never stop growing.
 */
const GROWING = `<div id="d"></div><script>setInterval(() => (d.style.height = d.offsetHeight * 2 + 9 + "px"))</script>`;

/**
 * Counts TCP connections rather than requests, so an attempt that never gets as far as HTTP, such
 * as the `turn:` one over TCP, shows up too. Port 0 lets the system pick a free port, and the
 * count is handed out as a function because callers need its value at the end, not at the start.
 */
async function listener() {
  let connections = 0;
  const server = createServer((_request, response) => response.end()).on("connection", () => connections++);
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  // `address()` may give a string or null as well as an object. As `typeof null` is also "object",
  // the `?.` is needed besides the type check.
  const place = server.address();
  return { site: `http://127.0.0.1:${typeof place === "object" && place?.port}`, connections: () => connections };
}

async function snapshotSize(app: RunningApp, sessionId: string, design: string): Promise<number[]> {
  const address = await app.request("design.snapshot", { sessionId, design, ...PHONE });
  // The picture arrives as a data URL. The slice still begins with the comma, which Node's base64
  // decoder skips as a character outside its alphabet.
  return pngSize(Buffer.from(address.slice(address.indexOf(",")), "base64"));
}

test("a design reaches only its folder's files, and its forged messages move nothing", async () => {
  allowErrors(/Framing .* violates/);
  const app = await openApp();
  const { page } = app;
  const { site, connections } = await listener();
  // Each entry of `tries` resolves to something truthy only if its way out worked; a rejection
  // becomes an empty list, which `flat()` removes. The result is thrown from a timeout so that it
  // is an uncaught error of the page and not a rejected promise. The forged messages claim a
  // strong zoom and a picked element, which would show as a lower zoom figure and an open comment.
  const intruder = `<img src="${site}/image"><link rel="stylesheet" href="${site}/style"><script>
    const tries = {
      inside: () => fetch("files/inside.txt"),
      climbing: () => fetch("files/..%2Fsecret.txt"),
      linked: () => fetch("files/link.txt"),
      network: () => fetch("${site}/fetch"),
      app: () => fetch("${app.shell.appPrefix}index.html"),
      bridge: async () => ({ ok: window.tolvan ?? window.shellPort ?? top.tolvan }),
      top: async () => ({ ok: (top.location = "${site}/top") }),
      popup: async () => ({ ok: open("${site}/popup") }),
    };
    const call = new RTCPeerConnection({
      iceServers: [{ urls: "${site.replace("http://", "turn:")}?transport=tcp", username: "secret", credential: "x" }],
    });
    call.createDataChannel("out");
    call.setLocalDescription().catch(() => {});
    const forge = (message) => parent.postMessage({ tag: "tolvan-design", ...message }, "*");
    forge({ kind: "wheel", proof: name, zooms: true, deltaY: 900 });
    dispatchEvent(new WheelEvent("wheel", { ctrlKey: true, deltaY: 900 }));
    forge({ kind: "picked", element: { selector: "p", html: "", box: {} } });
    Promise.all(Object.entries(tries).map(([name, act]) => act().then(({ ok }) => (ok ? name : []), () => [])))
      .then((worked) => setTimeout(() => { throw new Error("Worked: " + worked.flat()); }));
  </script>`;
  // Tries two ways of leaving without any `fetch`: a clicked link that wants a new window, and a
  // navigation of the frame itself.
  const leaving = `<a id="a" href="${site}/link" target="_blank"></a><script>a.click(); location = "${site}/away"</script>`;
  const designs = [prototype("intruder", intruder), prototype("leaving", leaving)];
  const { sessionId, folder } = await openStoredSession(app, branchWithDesigns(designs), { "inside.txt": "ours" });
  writeFileSync(join(app.home, "secret.txt"), "secret");
  // The link lies inside the folder but its target does not, so a check of the requested path
  // alone would let `files/link.txt` through.
  symlinkSync(join(app.home, "secret.txt"), join(folder, "link.txt"));
  await app.request("panel.open", { sessionId, pane: "design" });

  // The error is thrown only when all the tries have settled, so seeing it means that the checks
  // below do not run too early.
  await page.see({ text: "script error" });
  // The pattern ends right after "inside", so one more name in the list fails the test. That
  // `inside` is there proves that the page's script ran and that reading the folder works.
  expect(await page.evaluate(`document.querySelector(".artboard .ui-badge").dataset.tip`)).toMatch(/Worked: inside$/);
  expect(Number.parseInt(await page.text({ label: /Zoom to 100%$/ }), 10)).toBeGreaterThan(25);
  expect(await page.texts(".comments")).toEqual([]);
  // Snapshots run the same pages by another path than the panel. Taking them before the count is
  // read makes the zero below cover both.
  for (const { name } of designs) await snapshotSize(app, sessionId, name);
  expect([connections(), app.driver.openedAddresses()]).toEqual([0, []]);
});

// The loop starts in a timeout after `load`, so the page finishes loading and only then stops
// responding. The other designs are drawn afterwards in the same app, which shows that the stuck
// one does not block later drawings.
test("a design that loops fails its own drawings and leaves no file; the next is drawn, cut off at the limits", async () => {
  const app = await openApp();
  const looping = prototype("looping", "<script>onload = () => setTimeout(() => { for (;;); })</script>");
  const tall = prototype("tall", `<div style="height: 12000px; background: linear-gradient(red, blue)"></div>`);
  // What opens an imported sheet must not count as a child.
  const second = prototype("second", `<link rel="stylesheet" href="files/a.css"><p></p>`);
  const files = { "a.css": `@import "b.css"; p:nth-child(2) { margin: 0; height: 2000px }`, "b.css": "p {}" };
  const { sessionId } = await openStoredSession(app, branchWithDesigns([looping, tall, second]), files);
  async function exportPng(design: string) {
    // Not awaited here, because the save dialog has to be answered while the request is still
    // open. `catch(String)` is attached at once and turns a failure into text that the test can
    // match.
    const done = app.request("design.export", { sessionId, design, format: "png", ...PHONE }).catch(String);
    await app.driver.answer(app.window, join(app.home, `${design}.png`));
    return done;
  }
  expect(await exportPng("looping")).toMatch("did not answer");
  // Looks for the name anywhere in a file name, so a partly written file with an added prefix or
  // suffix would be found as well.
  expect(readdirSync(app.home).filter((name) => name.includes("looping"))).toEqual([]);
  // A quarter of 390 is 97.5, and a precision of -0.1 allows a distance of about 0.63, so both 97
  // and 98 pass. At that scale the height of 1000 stands for 4000 page pixels, not 12000.
  expect(await snapshotSize(app, sessionId, "tall")).toEqual([expect.closeTo(97.5, -0.1), 1000]);
  // The sheet's 2000 pixels make 500 at a quarter scale. The rule asks for the second child, so an
  // element added beside the link would leave the paragraph unmatched and the height wrong.
  expect(await snapshotSize(app, sessionId, "second")).toEqual([expect.closeTo(97.5, -0.1), 500]);
  await exportPng("tall");
  // The size fits a page cut at 10000 pixels and scaled by 1.6384 to reach 16384, since 390 ×
  // 1.6384 is about 639. The full 12000 pixels would have given a width of about 532.
  expect(pngSize(readFileSync(join(app.home, "tall.png")))).toEqual([639, 16_384]);
});

test("style sheets that import one another in a circle are not opened for ever", async () => {
  const app = await openApp();
  // Waits a second after `load` before counting, so that links which keep being added have time to
  // pile up. Two sheets need few links; a count with two digits cannot match the pattern below.
  const counting = `<link rel="stylesheet" href="files/a.css"><script>
    onload = () => setTimeout(() => { throw "Links: " + document.querySelectorAll("link").length }, 1000)</script>`;
  const files = { "a.css": `@import "b.css"`, "b.css": `@import "a.css"` };
  const { sessionId } = await openStoredSession(app, branchWithDesigns([prototype("circle", counting)]), files);
  await app.request("panel.open", { sessionId, pane: "design" });
  await app.page.see({ text: "script error" });
  expect(await app.page.evaluate(`document.querySelector(".artboard .ui-badge").dataset.tip`)).toMatch(/Links: [1-3]$/);
});

test("a visual that loops, grows or grabs the keyboard leaves the window and the other visuals working", async () => {
  const app = await openApp();
  const grabbing = `<input id="field" style="height: 18px; box-sizing: border-box; display: block"><script>
    addEventListener("message", () => { focus(); field.focus(); throw new Error("Tried") })</script>`;
  await openStoredSession(app, branchWithVisuals([GROWING, "<script>for (;;);</script>", grabbing]));
  const frames = `[...document.querySelectorAll("iframe")]`;
  // The growing page is held at 720 and the one whose script never returns stands at 160, while
  // the third still gets a height of its own. Polling gives the growth time to reach its limit.
  await expect.poll(() => app.page.evaluate(`${frames}.map((frame) => frame.offsetHeight)`)).toEqual([720, 160, 50]);
  // The text box must have the focus before the message is sent, or there would be nothing for the
  // visual to take away.
  await app.page.click(BOX);
  await app.page.evaluate(`${frames}[2].contentWindow.postMessage("now", "*")`);
  // The error is thrown after both `focus()` calls, so typing starts only once the attempt has
  // been made.
  await app.page.see({ text: /Tried$/ });
  await app.page.type("Mine");
  await expect.poll(() => app.page.text(BOX)).toBe("Mine");
});

test("a visual that floods the window with messages is stopped, and one that only throws all the time is not", async () => {
  const app = await openApp();
  const flooding = `<script>setInterval(() => { for (let n = 0; n < 200; n++) parent.postMessage(n, "*") })</script>`;
  // The errors come from one unbroken chain of 5000 microtasks. Each throw reads `left` after it
  // was lowered, so 4999 say "Again" and the final one, at 0, says "Last".
  const throwing = `<script>let left = 5000; (function tick() {
    queueMicrotask(() => { throw new Error(left ? "Again" : "Last") });
    if (--left) queueMicrotask(tick);
  })()</script>`;
  await openStoredSession(app, branchWithVisuals([flooding, throwing]));
  await app.page.see({ text: /^The page was stopped/ }, 40_000);
  // Seeing the final error shows that the throwing page got to the end of its chain and was not
  // cut short.
  await app.page.see({ text: /Last$/ });
  // Titles count from 1 in the order given above, so the flooding page's frame is gone and the
  // throwing one is still there.
  expect(await app.page.evaluate(`[...document.querySelectorAll("iframe")].map(({ title }) => title)`)).toEqual([
    "Visual 2",
  ]);
});
