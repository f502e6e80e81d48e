// A session of 20,000 items in the real engine: opening it, scrolling it, typing while it streams, and its memory.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { itemCount } from "../src/shared/session";
import { RunningApp } from "../src/testing/app";
import { storeSession } from "../src/testing/stored-session";
import { longBranch } from "./long-session";
import { type Benchmark, median, percentile, type Row } from "./measure";

/** Eight entries of `longBranch` make nine items. */
const LONG_ENTRIES = 17_800;
/**
 * 400 × 9 / 8 = 450 items, the number that the rows name. The long session comes to 20,025 in the
 * same way.
 */
const SHORT_ENTRIES = 400;
/**
 * Over six seconds this makes 1,800 pieces. The label of the typing row repeats the number 300 as
 * text, so the two change together.
 */
const TOKENS_PER_SECOND = 300;
const STREAM_SECONDS = 6;
const SCROLL_FRAMES = 240;
/**
 * At 60 frames a second this is the 7,200 px a second in the row's label.
 */
const SCROLL_PIXELS = 120;
/** Takes the long session whole. */
const LARGE_MODEL = { id: "scripted-1", contextWindow: 10_000_000 };

const BOX = `document.querySelector(".conversation-scroller")`;
/**
 * A frame's callback runs before that frame is painted. The timeout set inside it runs as a later
 * task, which leaves the engine room to paint first.
 */
const PAINTED = "new Promise((done) => requestAnimationFrame(() => setTimeout(done)))";

/**
 * The name is an entry of its own at the end of the branch, with the last entry as its parent, or
 * null if the branch is empty. `showMs` finds the session in the sidebar by this name.
 */
function storeNamed(folder: string, name: string, entries: number): string {
  const branch = longBranch(entries);
  const place = { id: "name", parentId: branch.at(-1)?.id ?? null, timestamp: new Date().toISOString() };
  return storeSession(folder, [...branch, { type: "session_info", name, ...place }]);
}

/** From the click on its row in the sidebar until its last reply is on the screen. Ends when its whole history is there. */
async function showMs({ page }: RunningApp, name: string): Promise<number> {
  await page.see({ text: name, within: ".sidebar-session" }, 60_000);
  // Click, clock and checks all run in the page, so the driver's messages are not counted. The
  // title is checked along with the reply, since a reply of the session shown before could still
  // be there.
  const ms = await page.evaluate<number>(`(async () => {
    const start = performance.now();
    [...document.querySelectorAll(".sidebar-session")].find((row) => row.innerText.includes("${name}")).click();
    const shown = () => document.querySelector("h1")?.textContent === "${name}" && document.querySelector(".item-reply p");
    while (!shown()) await new Promise(requestAnimationFrame);
    await ${PAINTED};
    return performance.now() - start;
  })()`);
  // This wait is outside the measured time. It keeps the next step from starting while history is
  // still loading.
  await page.see(".session-title [aria-label=Panel]:enabled");
  return ms;
}

async function scrolling({ page }: RunningApp): Promise<Row[]> {
  // The left side of the sum is read before `last` is assigned anew, so each gap is the new time
  // less the old one: 100 and then 116.7 give 16.7 ms.
  const gaps = await page.evaluate<number[]>(`(async () => {
    const gaps = [];
    for (let last = await new Promise(requestAnimationFrame); gaps.length < ${SCROLL_FRAMES}; ) {
      ${BOX}.scrollTop -= ${SCROLL_PIXELS};
      gaps.push(-last + (last = await new Promise(requestAnimationFrame)));
    }
    return gaps;
  })()`);
  // 240 gaps that add up to 4,000 ms give 60 fps. The sum has no starting value, so there must be
  // at least one gap.
  const value = (1000 * gaps.length) / gaps.reduce((sum, gap) => sum + gap);
  const detail = `the slowest frame took ${Math.max(...gaps).toFixed(0)} ms`;
  return [{ what: "scrolling back at 7,200 px a second", value, unit: "fps", aim: { atLeast: 58 }, detail }];
}

async function finding({ page }: RunningApp): Promise<Row> {
  await page.press("Control+F");
  // The observer starts once the key for the find box has been sent, so it sees the search rather
  // than the opening. The engine reports only tasks of 50 ms or more, hence `longest` stays 0 when
  // none was that long.
  await page.evaluate(`window.longest = 0; new PerformanceObserver((tasks) => {
    longest = Math.max(longest, ...tasks.getEntries().map(({ duration }) => duration));
  }).observe({ type: "longtask" })`);
  await page.insertText("nowhere");
  await page.see({ text: "No results" });
  await page.press("Escape");
  const value = await page.evaluate<number>("longest");
  return { what: "find in all of it (0 is under 50 ms)", value, unit: "ms" };
}

/** From a key's arrival in the engine until the page has handled it and laid itself out. */
async function typing(app: RunningApp, sessionId: string, size: string): Promise<Row[]> {
  const { page } = app;
  const pieces = TOKENS_PER_SECOND * STREAM_SECONDS;
  // Every sixtieth piece closes a paragraph with a bold word, so the stream has Markdown to render
  // and does not grow as one endless paragraph.
  const text = Array.from({ length: pieces }, (_, index) => (index % 60 === 59 ? "**end**.\n\n" : "word "));
  // Counted in this process as the scripted server writes, so the loop below knows how far the
  // stream is without asking the page.
  let streamed = 0;
  app.server.reply({ text, tokensPerSecond: TOKENS_PER_SECOND, onPiece: () => streamed++, usage: { input: 1 } });
  await page.click("textarea");
  // Empties the box of any draft, so that both sessions start typing from nothing.
  await page.press("Control+A", "Backspace");
  // Scrolls to the end, where the reply will grow. An event's `timeStamp` and `performance.now()`
  // share one clock, so their difference is the delay. Reading `offsetHeight` first forces the
  // layout into that time. The handlers are assigned, not added, so a second call replaces those
  // of the first and starts with an empty `keys`.
  await page.evaluate(`window.keys = []; ${BOX}.scrollTop = 1e9;
    document.onkeydown = ({ timeStamp }) => { window.pressedAt = timeStamp; };
    window.oninput = () => queueMicrotask(() => keys.push((document.body.offsetHeight, performance.now() - pressedAt)))`);
  await app.request("session.prompt", { sessionId, text: "Go on", images: [] });
  await page.see({ text: /^word word/, selector: "p" }, 120_000);
  // Both baselines are taken once the first words are on the screen, so the work of sending the
  // prompt and starting the run stays out of the figure.
  const before = await metrics(app);
  const first = streamed;
  // Stops half a second of tokens early, at 1,650 of 1,800, so that the last keys still meet a
  // running stream.
  while (streamed < pieces - TOKENS_PER_SECOND / 2) {
    await page.press("a");
    // With this pause at most 25 keys a second are pressed.
    await new Promise((done) => setTimeout(done, 40));
  }
  // `TaskDuration` is a running total in seconds, so only the difference of two readings means
  // anything. The factor makes it milliseconds.
  const busy = (((await metrics(app))["TaskDuration"] ?? 0) - (before["TaskDuration"] ?? 0)) * 1000;
  const keys = await page.evaluate<number[]>("keys");
  // The run must be over before the caller shows another session or queues another reply.
  await page.gone({ label: "Stop" });
  const detail = `median ${median(keys).toFixed(1)} ms of ${keys.length} keys`;
  return [
    {
      what: `a key while 300 tokens a second stream into ${size}, p95`,
      value: percentile(keys, 0.95),
      unit: "ms",
      aim: { atMost: 16 },
      detail,
    },
    { what: `the page's work for one token and its keys, in ${size}`, value: busy / (streamed - first), unit: "ms" },
  ];
}

async function metrics({ page }: RunningApp): Promise<Record<string, number>> {
  // The engine gives its metrics only after this domain is enabled.
  await page.send("Performance.enable");
  const { metrics } = await page.send<{ metrics: { name: string; value: number }[] }>("Performance.getMetrics");
  return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
}

async function memory(app: RunningApp): Promise<{ nodes: number; megabytes: number }> {
  // Without this, garbage not yet cleared would count as memory in use, and the two sessions could
  // not be compared.
  await app.page.send("HeapProfiler.collectGarbage");
  const { Nodes = 0, JSHeapUsedSize = 0 } = await metrics(app);
  return { nodes: Nodes, megabytes: JSHeapUsedSize / 2 ** 20 };
}

export default (async () => {
  // With compaction off, the session is not summarised on the way, so the prompt goes out with its
  // full history.
  const app = await RunningApp.launch({ models: [LARGE_MODEL], settings: { compaction: { enabled: false } } });
  try {
    const folder = join(app.home, "project");
    mkdirSync(folder);
    // Both sessions are on disk before the project is added, so they are there when the
    // application first looks at the folder.
    const [short, long] = [storeNamed(folder, "Short", SHORT_ENTRIES), storeNamed(folder, "Long", LONG_ENTRIES)];
    await app.addProject();

    // The short session comes first: its memory is the baseline, and it must be read before the
    // long one has ever been in the page.
    await showMs(app, "Short");
    const few = await memory(app);
    // Only this first showing counts as opening from the file. The five rounds below come back to
    // a session that has been open before.
    const fromFile = await showMs(app, "Long");
    const again: number[] = [];
    // Going to the short session in between makes each showing of the long one a real switch.
    for (let round = 0; round < 5; round++) {
      await showMs(app, "Short");
      again.push(await showMs(app, "Long"));
    }
    const scrolled = await scrolling(app);
    // Taken after scrolling, so items that came into view on the way back and were kept in the
    // page would raise the number of nodes.
    const many = await memory(app);
    // The awaits in this list run from top to bottom. Finding and typing come last, after the
    // memory has been read, so they cannot change its figures.
    const rows: Row[] = [
      {
        what: "open 20,000 items from their file to the last screen",
        value: fromFile,
        unit: "ms",
        aim: { atMost: 500 },
        detail: `${itemCount((await app.session(long)).items)} items`,
      },
      { what: "come back to them", value: median(again), unit: "ms", aim: { atMost: 500 } },
      ...scrolled,
      {
        what: "nodes of the page after that, against 450 items",
        value: many.nodes / few.nodes,
        unit: "×",
        aim: { atMost: 2 },
        detail: `${many.nodes} against ${few.nodes}`,
      },
      {
        what: "the page's heap",
        value: many.megabytes,
        unit: "MB",
        detail: `${few.megabytes.toFixed(1)} MB with 450 items`,
      },
      await finding(app),
      ...(await typing(app, long, "20,000 items")),
    ];
    await showMs(app, "Short");
    return [...rows, ...(await typing(app, short, "450 items"))];
  } finally {
    await app.close();
  }
}) satisfies Benchmark;
