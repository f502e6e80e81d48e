// Watching a very large project, and completing a path in it.
import { setTimeout as pause } from "node:timers/promises";
import { FileIndex } from "../src/main/files/file-index";
import { watchFolder } from "../src/main/files/file-watch";
import { withLargeFolder } from "./large-folder";
import { type Benchmark, medianMs, type Row } from "./measure";

/** Long, since the wake-up that ends the wait counts too, and takes milliseconds on a virtual machine. */
const IDLE_SECONDS = 10;

async function idleMsPerSecond(): Promise<number> {
  const before = process.cpuUsage();
  await pause(IDLE_SECONDS * 1_000);
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1_000 / IDLE_SECONDS;
}

async function watching(root: string): Promise<Row[]> {
  const start = performance.now();
  const watch = watchFolder(
    root,
    () => {},
    console.error,
    () => false,
  );
  await watch.ready;
  const startMs = performance.now() - start;
  globalThis.gc?.();
  // What a watch does at rest shows in each spell; clearing up the start's garbage only in some.
  const idle = Math.min(await idleMsPerSecond(), await idleMsPerSecond(), await idleMsPerSecond());
  watch.close();
  return [
    { what: "Watching 100,000 files starts", value: startMs, unit: "ms", aim: { atMost: 1_000 } },
    { what: "Processor time of the idle watch", value: idle, unit: "ms/s", aim: { atMost: 1 } },
  ];
}

async function completing(root: string, paths: readonly string[]): Promise<Row> {
  const index = new FileIndex();
  // A walk stops far earlier, so the index is handed the whole list.
  const complete = (query: string) => index.complete(root, query, 12, async () => paths);
  await complete("");
  const times: number[] = [];
  for (const query of ["", "s", "package-7", "source-999", "e-12", "nothing"]) {
    times.push(await medianMs(15, () => complete(query)));
  }
  return {
    what: "Completing among 100,000 paths, slowest query",
    value: Math.max(...times),
    unit: "ms",
    aim: { atMost: 10 },
  };
}

const benchmark: Benchmark = () =>
  withLargeFolder(100_000, async (root, paths) => [...(await watching(root)), await completing(root, paths)]);

export default benchmark;
