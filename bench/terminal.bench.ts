// How long a window waits for the answer to a request while a terminal on its screen prints a flood.
import { RunningApp } from "../src/testing/app";
import { type Benchmark, median, percentile } from "./measure";

const MEGABYTES = 100;
const LINE = String.raw`\e[32mok\e[0m compiled src/main/terminal-service/service.ts and its 12 imports in 34 ms`;
const FLOOD = `yes "$(printf '${LINE}')" | head -c ${MEGABYTES}000000; echo; echo flood' 'over\r`;
const ROWS = `document.querySelector(".xterm-rows")?.textContent`;

/** Runs in the page: one request after the other, until the flood's end is on the screen and its scrollback has followed. */
const ROUND_TRIPS = `(async () => {
  const times = [];
  for (let after = 0; after < 25; ) {
    if (after > 0 || /flood\\sover/.test(${ROWS})) after++;
    const start = performance.now();
    await tolvan.request("app.info", {});
    times.push(performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  return times;
})()`;

const benchmark: Benchmark = async () => {
  const app = await RunningApp.launch();
  try {
    const sessionId = await app.createSession((await app.addProject()).workspaceId);
    const { tabId } = await app.request("terminal.open", { sessionId, shell: null });
    const { page } = app;
    await page.click(".sidebar-session");
    await page.waitFor(`/[$#]/.test(${ROWS})`);

    const start = performance.now();
    await app.request("terminal.write", { sessionId, tabId, data: FLOOD });
    const times = await page.evaluate<number[]>(ROUND_TRIPS);
    const seconds = (performance.now() - start) / 1_000;
    const detail = `${times.length} requests, median ${median(times).toFixed(1)}, 99 % within ${percentile(times, 0.99).toFixed(1)}`;
    return [
      {
        what: `Slowest request of a window whose terminal prints ${MEGABYTES} MB`,
        value: Math.max(...times),
        unit: "ms",
        aim: { atMost: 50 },
        detail,
      },
      { what: "Terminal output shown", value: MEGABYTES / seconds, unit: "MB/s" },
    ];
  } finally {
    await app.close();
  }
};

export default benchmark;
