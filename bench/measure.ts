// What a benchmark is: a file "<name>.bench.ts" in this folder whose default export gives its rows of the table.
import { setTimeout as sleep } from "node:timers/promises";

export interface Row {
  readonly what: string;
  readonly value: number;
  readonly unit: string;
  readonly aim?: { readonly atMost: number } | { readonly atLeast: number };
  /** The figures behind a ratio. */
  readonly detail?: string;
}

export type Benchmark = () => Promise<Row[]>;

export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export function median(values: readonly number[]): number {
  return percentile(values, 0.5);
}

export async function timeMs(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export async function medianMs(runs: number, work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await timeMs(work));
  return median(times);
}

/** Of this process, once all that nothing holds any more is gone. */
export async function heapMegabytes(): Promise<number> {
  for (let round = 0; round < 3; round++) {
    await sleep(200);
    globalThis.gc?.();
  }
  return process.memoryUsage().heapUsed / 2 ** 20;
}

/** A row that compares our time with a baseline measured in the same run. */
export function ratioRow(what: string, oursMs: number, baselineMs: number, atMost: number): Row {
  const detail = `${oursMs.toPrecision(3)} ms against ${baselineMs.toPrecision(3)} ms`;
  return { what, value: oursMs / baselineMs, unit: "×", aim: { atMost }, detail };
}

const COMPARED_ROUNDS = 9;

/** The two take turns, so that a busy moment of the machine hits both. */
export async function compare(
  what: string,
  ours: () => unknown,
  baseline: () => unknown,
  atMost: number,
): Promise<Row> {
  const [oursMs, baselineMs]: [number[], number[]] = [[], []];
  for (let round = 0; round < COMPARED_ROUNDS; round++) {
    oursMs.push(await timeMs(ours));
    baselineMs.push(await timeMs(baseline));
  }
  return ratioRow(what, median(oursMs), median(baselineMs), atMost);
}
