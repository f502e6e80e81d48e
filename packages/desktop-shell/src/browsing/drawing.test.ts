/*
 * Draws, captures and prints pages served from a scheme of the tests' own, and tries a presenting
 * window. The scheme's handler looks up the last part of an address in `pages`, so a test loads a
 * page by name and can add one before loading it. The tests share one app, and the first must stay
 * first: it expects that no browse engine has been started yet.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { sharedApp } from "../testing/sample-app";
import { sampleSite } from "../testing/sample-site";

const { shell, driver, open } = sharedApp();
const pages: Record<string, string> = {
  long: `<body style="margin: 0; height: 3000px"><script src="script"></script>`,
  deck: `<style>@page { size: 1920px 1080px; margin: 0 } body { margin: 0 } section { height: 1080px }</style>
    <section>1</section><section>2</section><section>3</section>`,
  loop: "<script>onload = () => setTimeout(() => { for (;;); })</script>",
  styled: `<script>onload = () => document.head.append(Object.assign(document.createElement("link"), { rel: "stylesheet", href: "style" }))</script>`,
  busy: `<audio src="sound"></audio><script>new Worker(URL.createObjectURL(new Blob()))</script>`,
  slide: "<script>heard = []; onkeydown = (event) => heard.push(event.key + event.isTrusted)</script>",
};
const WAV_HEAD = "UklGRiQSegBXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YQASegA=";
shell.answerScheme("sample-visual", (address) => {
  const name = address.split("/").at(-1) ?? "";
  if (name === "script") return { status: 200, headers: {}, body: "linked = true" };
  const sound = () => Buffer.concat([Buffer.from(WAV_HEAD, "base64"), Buffer.alloc(8_000_000)]);
  if (name === "sound") return { status: 200, headers: { "Content-Type": "audio/wav" }, body: sound() };
  const style = { status: 200, headers: { "Content-Type": "text/css" }, body: "body { height: 3000px }" };
  // Comes half a second late, so that a drawing which did not wait for it would be caught without
  // the height of 3000.
  if (name === "style") return new Promise((resolve) => setTimeout(resolve, 500, style));
  // The sandbox lets scripts run but, without "allow-same-origin", gives the document an opaque
  // origin.
  const headers = { "Content-Type": "text/html", "Content-Security-Policy": "sandbox allow-scripts" };
  return { status: 200, headers, body: `<!doctype html>${pages[name]}` };
});

async function draw(name: string, scale = 1) {
  const drawing = shell.createDrawing({ size: { width: 800, height: 600 }, scale });
  // Registered before the load, so a drawing whose load fails is destroyed too.
  onTestFinished(() => drawing.destroy());
  await drawing.page.load(`sample-visual://design/${name}`);
  return drawing;
}

/**
 * A PNG file holds its width at byte 16 and its height at byte 20, both as big-endian 32-bit
 * numbers.
 */
const pngSize = (png: Uint8Array) => [16, 20].map((at) => Buffer.from(png).readUInt32BE(at));
/**
 * Gives one "width height" in points for each page box found, or null when there is none. Latin-1
 * turns every byte into one character, so the binary parts do no harm to the search.
 */
const pdfPages = (pdf: Uint8Array) =>
  Buffer.from(pdf)
    .toString("latin1")
    .match(/(?<=\/MediaBox \[0 0 )[\d. ]+/g);

test("the browse engine starts with the first drawing, which is measured, resized, captured and printed", async () => {
  await open();
  // Setting permissions and reading cookies must not start the engine: its folder is still absent
  // afterwards.
  shell.profile("persist:browser").allowPermissions([]);
  expect(await shell.profile("persist:browser").cookies()).toEqual([]);
  expect(existsSync(join(shell.dataFolder, "browser"))).toBe(false);

  const drawing = await draw("long", 0.5);
  const { page } = drawing;
  expect(await page.evaluate("[linked, document.body.scrollHeight, document.body.clientWidth]")).toEqual([
    true,
    3000,
    800,
  ]);
  drawing.setSize({ width: 800, height: 3000 });
  await page.settled();
  // At a scale of 0.5, 800 by 3000 becomes 400 by 1500.
  expect(pngSize(await page.capture())).toEqual([400, 1500]);
  // The size is in inches and a PDF counts 72 points to the inch: 10 by 32 gives 720 by 2304.
  expect(pdfPages(await page.pdf({ page: { width: 10, height: 32 } }))).toEqual(["720 2304"]);
  await page.load("sample-visual://design/deck");
  // The page's own CSS size counts here. At 96 pixels to the inch, 1920 by 1080 pixels are 1440 by
  // 810 points, once for each of the three sections.
  expect(pdfPages(await page.pdf({ page: "css" }))).toEqual(Array(3).fill("1440 810"));
});

test("what a page asks for after its load is there once the drawing has settled", async () => {
  const { page } = await draw("styled");
  await page.settled();
  expect(await page.evaluate("document.body.offsetHeight")).toBe(3000);
});

test("a page that holds a sound and lets a worker run settles before its time is over", async () => {
  const { page } = await draw("busy");
  // The faked clock stands still, so a time limit measured by it cannot run out: `settled` has to
  // return because the page is found quiet.
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  await page.settled();
});

test("a drawing reaches neither the network nor the app's pages, and stays where its guard says", async () => {
  const { site, asked } = await sampleSite();
  // Added here because the site's address is known only once it runs.
  pages["escape"] = `<img src="${site}/image"><iframe src="${site}/frame"></iframe><p>stays</p>
    <script>location = "${site}/away"</script>`;
  const { page } = await draw("escape");
  const tried: string[] = [];
  // `push` returns the new length, which is at least 1, so `refuse` is called every time.
  page.on("navigation", ({ address, refuse }) => tried.push(address) && refuse());
  const fetched = (address: string) =>
    page.evaluate(`fetch("${address}", { mode: "no-cors" }).then(() => true, () => false)`);
  // In "no-cors" mode a missing CORS header does not make a fetch fail, so false means that the
  // request itself was stopped.
  expect([await fetched(site), await fetched(`${shell.appPrefix}index.html`)]).toEqual([false, false]);
  // `void` keeps the assigned address from becoming the result of the evaluation.
  await page.evaluate("void (location = 'deck')");
  await expect.poll(() => tried).toEqual(["sample-visual://design/deck"]);
  // The page is still the first one, and neither its image, its frame nor its jump to "/away" has
  // reached the site.
  expect([await page.evaluate("document.querySelector('p').innerText"), asked]).toEqual(["stays", []]);
  await expect(page.load(site)).rejects.toThrow("not the app's own");
});

test("one that loops for ever fails by itself, and the next is drawn", async () => {
  const looping = await draw("loop");
  // Polled because the loop begins in a timer after the load, so an early capture may still
  // succeed. `String` turns the failure into text to match.
  await expect.poll(() => looping.page.capture().catch(String)).toMatch("did not answer");
  // Still unanswered when the drawing is destroyed, which must reject it rather than leave it
  // pending.
  const awaited = looping.page.evaluate("0");
  looping.destroy();
  await expect(awaited).rejects.toThrow();
  expect(pngSize(await (await draw("deck")).page.capture())).toEqual([800, 600]);
});

test("a presenting window fills its screen, is not among the app's, and shows the app its keys first", async () => {
  await open();
  const [screen] = shell.screens();
  if (!screen) throw new Error("There is no screen.");
  const wish = { title: "Deck", size: screen.bounds, background: "#000000", fullScreen: screen, auxiliary: true };
  const window = shell.createWindow({ ...wish, menuBar: "on-call" });
  // Arrow keys are kept from the page, while Escape closes the window.
  window.page.on("key", ({ key, type, keep }) => {
    if (key.startsWith("Arrow")) keep();
    if (key === "Escape" && type === "down") window.close();
  });
  await window.page.load("sample-visual://design/slide");
  window.show();
  expect([shell.windows().includes(window), driver.auxiliaryWindows()]).toEqual([false, [window]]);
  const page = driver.page(window);
  await page.waitFor("innerWidth === 1600 && innerHeight === 1000");
  await page.press("a", "ArrowRight", "a", "b");
  // The arrow is missing and the letters around it arrive in order, as trusted events.
  await expect.poll(() => page.evaluate("heard")).toEqual(["atrue", "atrue", "btrue"]);

  // With the page stuck in a loop, Escape can work only if the app gets the key without waiting
  // for the page.
  await page.evaluate("void setTimeout(() => { for (;;); })");
  await page.press("Escape");
  await expect.poll(() => window.isDestroyed()).toBe(true);
});
