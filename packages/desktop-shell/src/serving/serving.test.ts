/*
 * Checks how pages, schemes and their policies reach the engine, and what a page can do to leave
 * the app. The policy tests work on plain strings; the others open real pages and look at them
 * from inside. Most of those share one shell and its folder, so a handler set with answerScheme
 * replaces the one an earlier test set for the same scheme. The development server test needs
 * other options and makes an app of its own.
 */
import { once } from "node:events";
import { symlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { engineAddress } from "../addresses";
import { PNG, sampleApp, sharedApp } from "../testing/sample-app";
import { enginePolicy, withEnginePolicy } from "./policies";

/**
 * secret.txt lies beside the served pages folder, not in it. frame.html writes each message from
 * its sandboxed frame into its own body, which lets a test wait for the frame's result with
 * page.see.
 */
const { shell, folder, open } = sharedApp({
  "secret.txt": "secret",
  "pages/frame.html": `<meta http-equiv="Content-Security-Policy" content="frame-src sample-visual:">
    <script>onmessage = ({ data }) => (document.body.textContent = data)</script>
    <iframe sandbox="allow-scripts" src="${engineAddress("sample-visual://design/token/page.html")}"></iframe>`,
  "pages/links.html": `<a href="https://example.com/plain" onclick="event.stopPropagation()">plain</a>
    <a href="https://example.com/apart" target="_blank">apart</a>
    <a href="mailto:a@example.com">mail</a>
    <a href="https://example.com/own" onclick="event.preventDefault()">own</a>
    <a href="index.html">inside</a>
    <a href="#there">down</a>
    <p id="there" style="margin-top: 3000px">there`,
});

// A bare scheme becomes a wildcard host, and one with a host keeps its path. In the last row the
// longer name is matched whole and is not registered, and the https address is consumed as one
// source, so the scheme's name at its end is not touched.
test.each([
  ["frame-src blob: sample-visual:; img-src data:", "frame-src blob: https://*.sample-visual.invalid; img-src data:"],
  ["img-src sample-visual://design/t/ https:", "img-src https://design.sample-visual.invalid/t/ https:"],
  ["img-src not-sample-visual: https://a/sample-visual:", "img-src not-sample-visual: https://a/sample-visual:"],
])("the policy %s", (written, served) => {
  expect(enginePolicy(written, ["sample-visual"])).toBe(served);
});

test("the policies of a document are found behind 200,000 tags that never end", () => {
  // The pattern for a tag stops at the next "<", so each unfinished tag is given up after a few
  // characters. If it could run on, each of the 200,000 starts would scan the rest of the
  // document.
  const document = `${"<meta name=a ".repeat(200_000)}<meta http-equiv=Content-Security-Policy content="img-src own:">`;
  expect(withEnginePolicy(document, ["own"]).endsWith(' content="img-src https://*.own.invalid">')).toBe(true);
});

test("a sandboxed frame of a scheme gets its document and what its policy allows", async () => {
  const asked: string[] = [];
  shell.answerScheme("sample-visual", (address) => {
    asked.push(address);
    if (address.includes(".png")) return { status: 200, headers: { "Content-Type": "image/png" }, body: PNG };
    return {
      status: 200,
      headers: { "Content-Type": "text/html", "Content-Security-Policy": "img-src sample-visual://design/token/" },
      body: `<img src="a.png?v=1"><img src="../other/b.png">
        <script>onload = () => parent.postMessage("Width " + document.images[0].naturalWidth, "*")</script>`,
    };
  });
  // A width of 1 proves that the image was decoded, not merely requested.
  await (await open("frame.html")).page.see({ text: "Width 1" });
  // b.png resolves to design/other/, outside the path the policy allows, so the engine never asks
  // for it. The handler sees the app's form of the addresses, query included.
  expect(asked).toEqual(["sample-visual://design/token/page.html", "sample-visual://design/token/a.png?v=1"]);
});

test("a page that asks for many files at once is answered a few at a time", async () => {
  // Counts the handlers now running and the highest number reached; the pause in the handler makes
  // requests overlap long enough to be counted.
  let [underWay, most] = [0, 0];
  const images = Array.from({ length: 20 }, (_, index) => `<img src="${index}.png">`).join("");
  shell.answerScheme("sample-visual", async (address) => {
    most = Math.max(most, ++underWay);
    await pause(50);
    underWay--;
    if (address.endsWith(".png")) return { status: 200, headers: { "Content-Type": "image/png" }, body: PNG };
    const body = `${images}<script>onload = () => parent.postMessage("All there", "*")</script>`;
    return { status: 200, headers: { "Content-Type": "text/html" }, body };
  });
  await (await open("frame.html")).page.see({ text: "All there" });
  // The site deals a frame's requests out to four queues in turn, so 20 images can keep at most
  // four handlers busy. The engine may ask for fewer at once, hence no exact number.
  expect(most).toBeLessThanOrEqual(4);
});

test("nothing outside the pages' folder is served", async () => {
  // The link itself lies inside the served folder, so only resolving it shows that it leads out.
  symlinkSync(join(folder, "secret.txt"), join(folder, "pages", "link.txt"));
  const { page } = await open();
  // The slash is encoded because fetch would resolve a plain "../" before sending. %E0 is not
  // valid UTF-8 and a%00 holds a null byte, so both fail on the way to a file; index.html shows
  // that fetching works at all.
  const paths = ["index.html", "..%2Fsecret.txt", "link.txt", "%E0", "a%00"];
  const statuses = `Promise.all(${JSON.stringify(paths)}.map(async (path) => (await fetch(path)).status))`;
  expect(await page.evaluate(statuses)).toEqual([200, 404, 404, 404, 404]);
});

test("links, scripts and dropped files are told or stopped, and the page stays", async () => {
  const { window, page } = await open("links.html#view");
  const heard: string[] = [];
  window.page.on("new-window", ({ address }) => heard.push(`new-window ${address}`));
  // Only the app's own addresses are refused here. The outside ones are merely recorded, and must
  // still not replace the page.
  const stopRefusing = window.page.on("navigation", ({ address, refuse }) => {
    heard.push(`navigation ${address}`);
    if (address.startsWith(shell.appPrefix)) refuse();
  });
  // A global lives as long as its document, so finding it at the end proves that nothing reloaded
  // or replaced the page.
  await page.evaluate("mark = 'same page'");

  await page.dropFiles({ text: "plain" }, [join(folder, "secret.txt")]);
  for (const text of ["plain", "apart", "mail", "own", "inside"]) await page.click({ text });
  await page.click({ text: "plain" }, { button: "middle" });
  await page.click({ text: "down" });
  await page.evaluate("open('https://example.com/opened'); location.href = 'https://example.com/script'");
  // Sorted, because the order in which the events arrive is not what is tested. The list also
  // shows what stays silent: the dropped file, the link whose click the page handles itself, and
  // the jump within the page.
  await expect
    .poll(() => heard.toSorted())
    .toEqual([
      `navigation ${shell.appPrefix}index.html`,
      "navigation https://example.com/plain",
      "navigation https://example.com/script",
      "navigation mailto:a@example.com",
      "new-window https://example.com/apart",
      "new-window https://example.com/opened",
      "new-window https://example.com/plain",
    ]);
  // The click on "down" scrolled the page, yet the address keeps its earlier fragment.
  expect(await page.evaluate("[mark, location.hash, scrollY > 0]")).toEqual(["same page", "#view", true]);

  // With the listener gone the same link works, so it was the refusal that held the page before.
  stopRefusing();
  await page.click({ text: "inside" });
  await page.see({ text: "Hello" });
});

test("a development server's pages are the app's own; a redirect cannot lead away", async () => {
  const server = createServer(({ url }, response) => {
    const away = url === "/away" && { Location: "https://example.com/" };
    response.writeHead(away ? 302 : 200, away || { "Content-Type": "text/html" }).end("<p>From the server");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const app = sampleApp({}, { pages: { address } });
  expect(app.shell.appPrefix).toBe(`${address}/`);

  const { window, page } = await app.open("");
  const redirects: string[] = [];
  // The request for /away is within the app's prefix and may start; only the address it is
  // redirected to is collected.
  window.page.on("navigation", ({ address, redirect }) => redirect && redirects.push(address));
  await page.evaluate("location.href = '/away'");
  await expect.poll(() => redirects).toEqual(["https://example.com/"]);
  await page.see({ text: "From the server" });
});
