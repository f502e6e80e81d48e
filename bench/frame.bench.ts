// The frame: its start and memory against a bare window of the same engine, a request's round trip, and a busy stream.
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ROOT, RunningApp } from "../src/testing/app";
import { homeEnvironment, SET_UP } from "../src/testing/home";
import { writeFiles } from "../src/testing/write-files";
import { type Benchmark, median, type Row, ratioRow } from "./measure";

/**
 * Pairs that count. One more is started and thrown away.
 */
const STARTS = 7;
/**
 * Gives the work of starting time to settle before the memory is read.
 */
const REST_MS = 10_000;
const EVENTS_PER_SECOND = 1000;
const STREAM_SECONDS = 3;

/**
 * Like `THE_APP`, this must leave a variable called `shell`, which the script in `onceUsable` goes
 * on to use. The page comes from the home folder, where `againstBareWindow` has written an
 * `index.html`.
 */
const BARE_WINDOW = `
  const { createShell } = await import("desktop-shell");
  const shell = createShell({
    name: "bare", title: "Bare", appId: "bare", version: "0", installed: false, appFolder: ".", resourcesFolder: ".",
    icon: (await import("node:fs")).readFileSync("resources/icons/app.png"), pages: { folder: process.env.HOME }, schemes: [],
  });
  await shell.takeLock();
  await shell.ready();
  const window = shell.createWindow({ title: "Bare", size: { width: 1440, height: 900 }, background: "#ffffff" });
  window.on("ready", () => window.show());
  window.page.load(shell.appPrefix + "index.html");`;

/**
 * Imports the built application relative to the working directory, so it measures what was last
 * built into `dist`.
 */
const THE_APP = `const { shell } = await import("./dist/main/index.js");`;

/** The proportional set size of the process and all below it: a page that several share counts once. */
const MEGABYTES_AT_REST = String.raw`await (async () => {
  const { readdirSync, readFileSync } = await import("node:fs");
  await new Promise((resolve) => setTimeout(resolve, ${REST_MS}));
  // A thread may end between being listed and being read.
  const read = (file) => { try { return readFileSync(file, "utf8"); } catch { return ""; } };
  const kilobytes = (folder) => readdirSync(folder + "/task")
    .flatMap((thread) => read(folder + "/task/" + thread + "/children").match(/\d+/g) ?? [])
    .reduce((sum, child) => sum + kilobytes("/proc/" + child), Number(/^Pss: +(\d+)/m.exec(readFileSync(folder + "/smaps_rollup", "utf8"))[1]));
  return kilobytes("/proc/self") / 1024;
})()`;

/** Starts the program in a new process, and gives what `report` prints there once the window has drawn a message box. */
function onceUsable(program: string, home: string, report: string): number {
  // Program and measurement form one module in one process. `performance.now()` counts from the
  // start of that process, so a report of it includes the loading of Node and all imports.
  const script = `${program}
    const { driveShell } = await import("desktop-shell/testing");
    const page = driveShell(shell).page(shell.windows()[0]);
    await page.waitFor("document.querySelector('textarea') !== null");
    await page.evaluate("new Promise(requestAnimationFrame)");
    console.log("measured", ${report});
    shell.quit();`;
  // Returns only when the process has ended, so two programs never run side by side here.
  const output = execFileSync(process.execPath, ["--input-type=module", "-e", script], {
    cwd: ROOT,
    env: homeEnvironment(home),
  });
  // The word "measured" finds the figure among anything else the program prints. Without it the
  // result is NaN.
  return Number(/measured (\S+)/.exec(output.toString())?.[1]);
}

function startUp(home: string): Row {
  const startMs = (program: string) => onceUsable(program, home, "performance.now()");
  // The first pair makes the engine's profiles.
  const pairs = Array.from({ length: STARTS + 1 }, () => ({
    app: startMs(THE_APP),
    bare: startMs(BARE_WINDOW),
  })).slice(1);
  const [app, bare] = [median(pairs.map(({ app }) => app)), median(pairs.map(({ bare }) => bare))];
  return ratioRow("start to a usable window, against a bare window", app, bare, 1.25);
}

/** Another browser of the same installation takes over shares of both sides' pages, and so raises the ratio. */
function memoryAtRest(home: string): Row {
  // One run of each is enough for the ratio here, and each takes at least the ten seconds of rest.
  const [app, bare] = [onceUsable(THE_APP, home, MEGABYTES_AT_REST), onceUsable(BARE_WINDOW, home, MEGABYTES_AT_REST)];
  return {
    what: "memory of all processes at rest, against a bare window",
    value: app / bare,
    unit: "×",
    aim: { atMost: 1.25 },
    detail: `${app.toFixed(0)} MB against ${bare.toFixed(0)} MB, proportional set size`,
  };
}

function againstBareWindow(): Row[] {
  const home = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  try {
    // The text box gives the bare window the same sign of being usable that the application is
    // waited for.
    writeFiles(home, { ...SET_UP, "index.html": "<!doctype html><textarea></textarea>" });
    // The memory is read from `/proc`, which only Linux has in this form. Elsewhere the row is
    // left out.
    return [startUp(home), ...(process.platform === "linux" ? [memoryAtRest(home)] : [])];
  } finally {
    // Removing the folder may fail while an ended program's files are still held, so it is tried
    // again a few times.
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function roundTrip(app: RunningApp): Promise<Row> {
  // The requests go one at a time, and the loop runs in the page, so the driver adds nothing. 250
  // ms for all 1,000 are 0.25 ms each.
  const value = await app.page.evaluate<number>(`(async () => {
    const start = performance.now();
    for (let count = 0; count < 1000; count++) await tolvan.request("app.info", {});
    return (performance.now() - start) / 1000;
  })()`);
  return { what: "a request's round trip", value, unit: "ms" };
}

/** A reply that streams into the session on screen: every piece is one event. */
async function busyStream(app: RunningApp): Promise<Row[]> {
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  // This first short exchange gives the session a title to click, so that it is on the screen when
  // the measured stream begins.
  app.server.reply("Ready.");
  await app.request("session.prompt", { sessionId, text: "Stream", images: [] });
  await app.page.click({ text: "Stream" });
  await app.page.see({ text: "Ready." });

  // Three seconds of stream, 3,000 pieces, with a paragraph ending at every sixtieth.
  const pieces = EVENTS_PER_SECOND * STREAM_SECONDS;
  const text = Array.from({ length: pieces }, (_, index) => (index % 60 === 59 ? "end.\n\n" : "word "));
  app.server.reply({ text, tokensPerSecond: EVENTS_PER_SECOND });
  // The page subscribes before it sends the prompt, so no event is missed. Clock and frame counter
  // start at the first piece of text, which leaves out the wait for the reply. A `run` event
  // before that is ignored, as `start` is still unset; the first one after it ends the count.
  // 3,000 events in 3.1 seconds give 968 a second.
  const { events, frames } = await app.page.evaluate<{
    events: number;
    frames: number;
  }>(`new Promise(async (resolve) => {
    let start, events = 0, frames = 0;
    const count = () => (frames++, requestAnimationFrame(count));
    await tolvan.subscribe("session", "${sessionId}", ({ event }) => {
      if (event?.kind === "text_delta" && events++ === 0) (start = performance.now()), count();
      const seconds = (performance.now() - start) / 1000;
      if (start && event.kind === "run") resolve({ events: events / seconds, frames: frames / seconds });
    });
    tolvan.request("session.prompt", { sessionId: "${sessionId}", text: "Go", images: [] });
  })`);
  return [
    { what: "stream events that reach the page, of 1,000 a second", value: events, unit: "/s", aim: { atLeast: 950 } },
    { what: "the page's frame rate meanwhile", value: frames, unit: "fps", aim: { atLeast: 55 } },
  ];
}

export default (async () => {
  // Comes before the launch, so that the application does not run beside the measured processes
  // and share memory pages with them.
  const rows = againstBareWindow();
  const app = await RunningApp.launch();
  try {
    return [...rows, await roundTrip(app), ...(await busyStream(app))];
  } finally {
    await app.close();
  }
}) satisfies Benchmark;
