// The canvas at its fullest, the cost of a snapshot, and a conversation full of visuals, in the real engines.
import { artboardSize, designUrl, VIEWPORTS } from "../src/shared/design";
import { RunningApp } from "../src/testing/app";
import { branchWithVisuals, prototype, showCanvas } from "../src/testing/designs";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openStoredSession } from "../src/testing/stored-session";
import { type Benchmark, compare, type Row } from "./measure";

/**
 * Multiplied by the number of viewports. The labels speak of 150 artboards, which is three for
 * each design.
 */
const DESIGNS = 50;
const VISUALS = 100;
/**
 * The wheel gestures below turn round at frame 120, so each goes out for half of the frames and
 * back for the other half.
 */
const FRAMES = 240;

const CARD = `<article style="padding: 24px; border: 1px solid var(--border); border-radius: 8px">
  <h2>Tea from the hills</h2><p>${"Picked in spring and dried slowly. ".repeat(4)}</p></article>`;
const PAGE = `<body style="font: 16px var(--font)"><header style="height: 96px; background: var(--accent)"></header>
  <main style="display: grid; grid-template-columns: repeat(auto-fill, minmax(300px, 1fr)); gap: 24px">${CARD.repeat(9)}</main>`;

/**
 * Gives `use` an application of its own and closes it even if `use` fails. The canvas and the two
 * conversations thus do not share a page.
 */
async function withApp<Value>(use: (app: RunningApp) => Promise<Value>): Promise<Value> {
  const app = await RunningApp.launch({ settings: { compaction: { enabled: false } } });
  try {
    return await use(app);
  } finally {
    await app.close();
  }
}

/** The processor time of the page's main thread, which a busy machine changes far less than the rate of frames. */
async function workMs({ page }: RunningApp): Promise<number> {
  const { metrics } = await page.send<{ metrics: { name: string; value: number }[] }>("Performance.getMetrics");
  // The engine reports seconds, and the result is in milliseconds. A missing metric gives NaN,
  // which shows in the row, where 0 would pass for a page without work.
  return 1000 * (metrics.find(({ name }) => name === "ThreadTime")?.value ?? Number.NaN);
}

/** Runs the statement, which may use `frame`, once in each frame. */
async function animate(app: RunningApp, statement: string): Promise<{ fps: number; work: string }> {
  const { page } = app;
  // `workMs` does not enable the metrics itself, so this has to come before its first call.
  await page.send("Performance.enable");
  const before = await workMs(app);
  // Both ends are times of frames, so the span holds exactly 240 intervals: 4,000 ms give 60 fps.
  const ms = await page.evaluate<number>(`(async () => {
    const start = await new Promise(requestAnimationFrame);
    let last;
    for (let frame = 0; frame < ${FRAMES}; frame++) {
      ${statement};
      last = await new Promise(requestAnimationFrame);
    }
    return last - start;
  })()`);
  // The thread's time is a running total. 480 ms more of it after 240 frames is 2.0 ms a frame.
  return { fps: (1000 * FRAMES) / ms, work: `${(((await workMs(app)) - before) / FRAMES).toFixed(1)} ms a frame` };
}

/** Over the first artboard, which stays in sight however many there are. */
function wheel(fields: string): string {
  // Looked up again in each frame, since the artboard moves and grows under the gesture. The point
  // lies 20 px inside its corner.
  const place = `document.querySelector(".artboard").getBoundingClientRect()`;
  const event = `new WheelEvent("wheel", { clientX: place.x + 20, clientY: place.y + 20, cancelable: true, ${fields} })`;
  // The braces keep `place` local to the statement, which `animate` puts inside its loop. `fields`
  // may use that loop's `frame`.
  return `{ const place = ${place}; document.querySelector(".canvas").dispatchEvent(${event}) }`;
}

async function loadedFiles({ page }: RunningApp): Promise<number> {
  // The engine lists what the page has loaded so far, so the same call gives a different answer
  // before and after the canvas opens.
  const names = await page.evaluate<string[]>(`performance.getEntriesByType("resource").map(({ name }) => name)`);
  return names.filter((name) => /Design|VisualCard|SandboxFrame/.test(name)).length;
}

async function canvas(app: RunningApp): Promise<Row[]> {
  // Must come before `showCanvas`, which brings in the canvas's files. The detail of the first row
  // counts again afterwards.
  const atStart = await loadedFiles(app);
  // The index added at the end makes the content of each page different.
  const designs = Array.from({ length: DESIGNS }, (_, index) => prototype(`page-${index}`, PAGE + index, VIEWPORTS));
  const { sessionId } = await showCanvas(app, designs);
  // Panning is measured only once each artboard has its image, or the drawing of images would
  // count as the cost of moving. Drawing them all may take minutes, hence the long limit.
  await app.page.waitFor(
    `document.querySelectorAll(".artboard img").length === ${DESIGNS * VIEWPORTS.length}`,
    600_000,
  );
  const row = async (what: string, fields: string): Promise<Row> => {
    const { fps, work } = await animate(app, wheel(fields));
    return { what: `${what}, 150 artboards`, value: fps, unit: "fps", aim: { atLeast: 55 }, detail: work };
  };
  const rows: Row[] = [
    {
      what: "its files that load at the start",
      value: atStart,
      unit: "files",
      aim: { atMost: 0 },
      detail: `of ${await loadedFiles(app)}`,
    },
    await row("panning at 5 %", "deltaY: frame < 120 ? 8 : -8"),
    await row("zooming from 5 % to 100 % and back", "ctrlKey: true, deltaY: frame < 120 ? -17 : 17"),
  ];
  // One large step with the control key zooms in far enough for live pages to replace images. The
  // wait makes sure that one has loaded before the panning starts.
  await app.page.evaluate(wheel("ctrlKey: true, deltaY: -1200"));
  await app.page.see(".artboard iframe[data-loaded]");
  rows.push(await row("panning at 30 %, from live pages", "deltaY: frame < 120 ? 20 : -20"));
  await app.request("panel.toggle", { sessionId });
  return [...rows, await snapshots(app, sessionId)];
}

async function snapshots(app: RunningApp, sessionId: string): Promise<Row> {
  const { token } = (await app.session(sessionId)).designs;
  const board = { kind: "viewport", viewport: "desktop", design: "page-0" } as const;
  // Each call takes the next design, so no snapshot is asked for twice. The designs end at
  // `page-49`, which limits this to 50 calls.
  let next = 0;
  const ours = () => app.request("design.snapshot", { sessionId, design: `page-${next++}`, board, theme: "dark" });
  // The least that a snapshot can consist of: a new drawing of the board's size, one load, one
  // capture. Destroying it keeps the drawings from piling up over the rounds.
  async function bare(): Promise<void> {
    const drawing = app.shell.createDrawing({ size: artboardSize(board), scale: 0.25 });
    await drawing.page.load(designUrl(token, board, "dark", ""));
    await drawing.page.capture();
    drawing.destroy();
  }
  return compare("a snapshot, against the engine's load and capture", ours, bare, 1.5);
}

/**
 * Scrolls back from the end, 60 px a frame, so 240 frames cover up to 14,400 px. The wait for the
 * button comes first, so that loading the history does not mix with the scrolling.
 */
function scrolling(entries: Parameters<typeof openStoredSession>[1]) {
  return withApp(async (app) => {
    await openStoredSession(app, entries);
    await app.page.see(".session-title [aria-label=Panel]:enabled");
    return animate(app, `document.querySelector(".conversation-scroller").scrollTop -= 60`);
  });
}

async function visuals(): Promise<Row> {
  // As many turns as there are visuals, each answered with eight short paragraphs, so the plain
  // conversation also has plenty to scroll through.
  const turns = Array.from({ length: VISUALS }, () => [asked("Explain"), answered("Picked in spring.\n\n".repeat(8))]);
  // The first application is closed before the second starts, so the two do not compete for the
  // processor.
  const without = await scrolling(branchOf(...turns.flat()));
  const among = await scrolling(branchWithVisuals(Array(VISUALS).fill(CARD)));
  const detail = `${among.fps.toFixed(0)} fps (${among.work}) against ${without.fps.toFixed(0)} (${without.work})`;
  return {
    what: "scrolling past 100 visuals, against none",
    value: among.fps / without.fps,
    unit: "×",
    aim: { atLeast: 0.95 },
    detail,
  };
}

export default (async () => [...(await withApp(canvas)), await visuals()]) satisfies Benchmark;
