// A page view: its frames while a page scrolls, the time from a key to its letter, and its cost while hidden.
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createShell, type Shell } from "desktop-shell";
import { driveShell, type PageDriver } from "desktop-shell/testing";
import { ROOT } from "../src/testing/app";
import { writeFiles } from "../src/testing/write-files";
import { type Benchmark, median, percentile, type Row } from "./measure";

/**
 * How long the page scrolls, and also how long each share of processor time is measured.
 */
const SECONDS = 3;
const KEYS = 30;
/** Longer than a tab stays awake after its load. */
const ASLEEP_MS = 4000;
/**
 * The unit of the times in /proc on Linux; one tick is 10 ms.
 */
const TICKS_PER_SECOND = 100;

/**
 * The caret is transparent because its blinking would draw frames that could be taken for a typed
 * letter. The keyframes stay unused until the last measurement turns a heading.
 */
const ARTICLE = `<!doctype html><meta charset="utf-8"><style>@keyframes turn { to { rotate: 1turn } }</style>
  <body style="font: 16px/1.5 sans-serif"><input style="caret-color: transparent">
  ${"<h2>A heading</h2><p>Some words that fill a line, and then another one, as the paragraphs of any article do.</p>".repeat(400)}`;

/** In the shell's world of the window: notes when each frame is handed to the screen, and when each key came. */
const WATCH = `void (() => {
  const show = CanvasRenderingContext2D.prototype.putImageData;
  self.drawn = [];
  CanvasRenderingContext2D.prototype.putImageData = function (...frame) {
    show.apply(this, frame);
    drawn.push(Date.now());
  };
})()`;

async function frames(shell: Shell, site: PageDriver, layer: PageDriver): Promise<Row[]> {
  // Emptied in place, as the watcher goes on pushing to this same array.
  await layer.evaluate("drawn.length = 0");
  const spent = processorClock(shell);
  // Scrolls 8 pixels a frame and counts the page's own frames, to set beside those that reached
  // the window. It ends at the top again, where the input for the keys is.
  const own = await site.evaluate<number>(`(async () => {
    let count = 0;
    for (const end = performance.now() + ${SECONDS * 1000}; performance.now() < end; count++) {
      scrollBy(0, 8);
      await new Promise(requestAnimationFrame);
    }
    scrollTo(0, 0);
    return count;
  })()`);
  const drawn = await layer.evaluate<number>("drawn.length");
  const detail = `the page itself drew ${Math.round(own / SECONDS)}`;
  return [
    { what: "page view: frames of a scrolling page", value: drawn / SECONDS, unit: "/s", aim: { atLeast: 55 }, detail },
    { what: "page view: processor time for a frame", ...spent(drawn) },
  ];
}

async function keys(shell: Shell, site: PageDriver, layer: PageDriver): Promise<Row[]> {
  await site.click("input");
  const spent = processorClock(shell);
  const delays: number[] = [];
  for (let key = 0; key < KEYS; key++) {
    // Lets the frames of the key before run out, so that they are not counted for this one.
    await sleep(150);
    await layer.evaluate("drawn.length = 0");
    // Wall time, because the frame is stamped in another process, where performance.now() has
    // another origin.
    const pressed = Date.now();
    // Letter and Backspace alternate, so the field goes between empty and one letter and each key
    // changes the picture.
    await layer.press(key % 2 ? "Backspace" : "w");
    await layer.waitFor("drawn.length > 0");
    // The first frame after the key is the one that counts, even if more follow.
    delays.push((await layer.evaluate<number>("drawn[0]")) - pressed);
  }
  const detail = `nine in ten within ${percentile(delays, 0.9)} ms`;
  return [
    { what: "page view: from a key to its letter", value: median(delays), unit: "ms", aim: { atMost: 50 }, detail },
    { what: "page view: processor time for a key", ...spent(KEYS) },
  ];
}

/** Of all processes of the engine with that profile. */
function processorTicks(profile: string): number {
  // Entries of /proc that are no process have no cmdline, so reading them throws and they add
  // nothing.
  const ticksOf = (id: string) => {
    try {
      if (!readFileSync(`/proc/${id}/cmdline`, "utf8").includes(profile)) return 0;
      // The process name stands in brackets and may hold spaces, so the split starts behind it.
      // Index 0 is then the third field of the file, and 11 and 12 are the fourteenth and
      // fifteenth: user and system time.
      const fields = readFileSync(`/proc/${id}/stat`, "utf8").split(") ")[1]?.split(" ") ?? [];
      return Number(fields[11]) + Number(fields[12]);
    } catch {
      return 0; // no process, or one that has ended
    }
  };
  // Elsewhere this is 0, and the figures then hold the main process alone.
  return process.platform === "linux" ? readdirSync("/proc").reduce((sum, id) => sum + ticksOf(id), 0) : 0;
}

/** Unlike the time on the wall, this hardly depends on what else the machine does. It tells the share of one of `count`. */
function processorClock({ dataFolder }: Shell) {
  const engines = () => {
    // The site's profile lies inside the data folder, so a search for the data folder finds both
    // engines. The window's share is what is left after taking off the site's.
    const [site = 0, both = 0] = [join(dataFolder, "browser"), dataFolder].map(processorTicks);
    return { site, window: both - site };
  };
  // The clock starts as processorClock is called, so call it right before the work and the
  // function it returns right after.
  const before = engines();
  const ownBefore = process.cpuUsage();
  return (count: number) => {
    const { user, system } = process.cpuUsage(ownBefore);
    const after = engines();
    // 30 ticks over 60 frames are 300 ms, or 5 ms a frame.
    const of = (engine: keyof typeof after) => ((after[engine] - before[engine]) * 1000) / TICKS_PER_SECOND / count;
    // cpuUsage counts in microseconds, the rows in milliseconds.
    const main = (user + system) / 1000 / count;
    const detail = `site ${of("site").toFixed(1)}, main process ${main.toFixed(1)}, window ${of("window").toFixed(1)}`;
    return { value: of("site") + main + of("window"), unit: "ms", detail };
  };
}

async function hidden(shell: Shell, site: PageDriver, hide: () => void): Promise<Row> {
  const share = async () => {
    const before = processorTicks(join(shell.dataFolder, "browser"));
    await sleep(SECONDS * 1000);
    // Percent of one core: 3 ticks in 3 seconds are 30 ms of 3,000, or 1 %.
    return (100 * (processorTicks(join(shell.dataFolder, "browser")) - before)) / TICKS_PER_SECOND / SECONDS;
  };
  // Gives the page endless work. A still page would cost little even in view, and the figure would
  // then say nothing about hiding.
  await site.evaluate("document.querySelector('h2').style.animation = 'turn 1s linear infinite'");
  const shown = await share();
  hide();
  // The time before the page falls asleep is left out of the measurement.
  await sleep(ASLEEP_MS);
  const what = "page view: processor time of a hidden, animated page";
  return { what, value: await share(), unit: "%", aim: { atMost: 2 }, detail: `${Math.round(shown)} % while shown` };
}

const benchmark: Benchmark = async () => {
  const home = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  writeFiles(home, { "index.html": "<!doctype html>" });
  const server = createServer((_request, response) => response.setHeader("Content-Type", "text/html").end(ARTICLE));
  // Port 0 lets the system choose a free one, which is read from the server's address once it
  // listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const place = server.address();
  let ended = () => {};
  const shell = createShell({
    ...{ name: "bench", title: "Bench", appId: "bench", version: "0", installed: false, schemes: [] },
    ...{ appFolder: home, resourcesFolder: home, pages: { folder: home }, arguments: [`--user-data-dir=${home}`] },
    icon: readFileSync(join(ROOT, "resources/icons/app.png")),
    // The shell needs its callback now, but the promise it settles is made at the very end. The
    // variable in between lets the function be swapped.
    end: () => ended(),
  });
  const window = shell.createWindow({ title: "Bench", size: { width: 1440, height: 900 }, background: "#ffffff" });
  await window.page.load(`${shell.appPrefix}index.html`);
  window.show();
  const view = shell.createView({ profile: "persist:bench" });
  view.setBounds({ x: 700, y: 80, width: 720, height: 780 });
  window.attach(view);
  await view.page.load(`http://127.0.0.1:${typeof place === "object" ? place?.port : ""}/`);
  const driver = driveShell(shell);
  const [site, layer] = await Promise.all([driver.view(window), driver.overlay(window)]);
  // Must come before the measurements, which read the array that this sets up.
  await layer.evaluate(WATCH);
  await sleep(2000); // both engines have work of their own after a start

  const rows = [...(await frames(shell, site, layer)), ...(await keys(shell, site, layer))];
  // Comes last, as it detaches the view that the other two measure. Without /proc both shares
  // would be 0 and the limit would be met by nothing.
  if (process.platform === "linux") rows.push(await hidden(shell, site, () => window.detach(view)));
  // Waits until the shell has ended before the folder with its data is removed.
  await new Promise<void>((resolve) => {
    ended = resolve;
    shell.quit();
  });
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  return rows;
};

export default benchmark;
