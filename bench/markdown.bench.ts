// Long replies of each shape, streamed into the real engine: what the page spends on their end against their beginning.
import { RunningApp } from "../src/testing/app";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openStoredSession } from "../src/testing/stored-session";
import { type Benchmark, type Row, ratioRow } from "./measure";

const TOKENS_PER_SECOND = 1000;
const TOKENS = 8000;

const SHAPES = {
  prose: {
    head: "",
    part: "Each **attempt** now carries the `refund.id`, so the [gateway](https://example.com) pays once.\n\n",
  },
  code: { head: "```ts\n", part: "export const paid = await retry(3, () => gateway.pay({ key: refund.id }));\n" },
  list: { head: "", part: "1. Each **attempt** now carries the `refund.id`, so the gateway pays once\n" },
  table: {
    head: "| File | Lines | Note |\n| --- | --: | --- |\n",
    part: "| `refund.ts` | 120 | each attempt carries the id |\n",
  },
};

/** The processor time that the page has used so far, and how often it was laid out. */
async function work(app: RunningApp): Promise<{ ms: number; layouts: number }> {
  const { metrics } = (await app.page.send("Performance.getMetrics")) as { metrics: { name: string; value: number }[] };
  const metric = (wanted: string) => metrics.find(({ name }) => name === wanted)?.value ?? Number.NaN;
  return { ms: metric("TaskDuration") * 1000, layouts: metric("LayoutCount") };
}

async function stream(app: RunningApp, sessionId: string, name: keyof typeof SHAPES): Promise<Row> {
  const { head, part } = SHAPES[name];
  const text = (head + part.repeat(TOKENS)).slice(0, TOKENS * 4).match(/.{1,4}/gs) ?? [];
  const marks: ReturnType<typeof work>[] = [];
  const marked = [0.1, 0.3, 0.78, 0.98].map((share) => Math.round(share * TOKENS));
  const onPiece = (index: number) => marked.includes(index) && marks.push(work(app));
  app.server.reply({ text, tokensPerSecond: TOKENS_PER_SECOND, onPiece });
  await app.request("session.prompt", { sessionId, text: name, images: [] });
  while (marks.length < marked.length || (await app.session(sessionId)).running) {
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  const taken = await Promise.all(marks);
  const perUpdate = ([from, to]: typeof taken) =>
    from && to ? (to.ms - from.ms) / (to.layouts - from.layouts) : Number.NaN;
  return ratioRow(
    `${name} at 1,000 tokens/s: an update late against early`,
    perUpdate(taken.slice(2)),
    perUpdate(taken),
    2,
  );
}

const benchmark: Benchmark = async () => {
  const app = await RunningApp.launch();
  try {
    const { sessionId } = await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
    await app.page.send("Performance.enable", { timeDomain: "threadTicks" });
    const rows: Row[] = [];
    for (const name of ["prose", "code", "list", "table"] as const) rows.push(await stream(app, sessionId, name));
    return rows;
  } finally {
    await app.close();
  }
};

export default benchmark;
