// Long replies of each shape, streamed into the real engine: what the page spends on their end against their beginning.
import { RunningApp } from "../src/testing/app";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openStoredSession } from "../src/testing/stored-session";
import { type Benchmark, type Row, ratioRow } from "./measure";

const TOKENS_PER_SECOND = 1000;
const TOKENS = 8000;
const UPDATE_MS = 8;

interface Shape {
  /**
   * Sent once, ahead of the repeated part. It can open a block that stays open to the end, such as
   * a code fence.
   */
  readonly head: string;
  readonly part: string;
}

const SHAPES: Record<string, Shape> = {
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
  "nested list": { head: "1. Steps\n", part: "   - Each **attempt** now carries the `refund.id`, so it pays once\n" },
  "code in an item": {
    head: "1. Run\n   ```ts\n",
    part: "   await retry(3, () => gateway.pay({ key: refund.id }));\n",
  },
  quote: { head: "", part: "> Each **attempt** now carries the `refund.id`, so the gateway pays once.\n>\n" },
  "quote of one paragraph": { head: "", part: "> Each **attempt** now carries the `refund.id`, so it pays once.\n" },
  "raw HTML": {
    head: "<table>\n",
    part: '<tr><td class="file">refund.ts</td><td>each attempt carries the id</td></tr>\n',
  },
  "indented code": {
    head: "",
    part: "    export const paid = await retry(3, () => gateway.pay({ key: refund.id }));\n",
  },
  "one line of code": { head: "```json\n", part: '{"refund":120,"key":"each attempt carries the id"},' },
  "formulas and code": { head: "", part: "$$\nx^2 + \\frac{a}{b}\n$$\n\n```ts\nconst a = pay(1);\n```\n\n" },
};

/** The processor time that the page has used so far, and how often it was laid out. */
async function work(app: RunningApp): Promise<{ ms: number; layouts: number }> {
  const { metrics } = (await app.page.send("Performance.getMetrics")) as { metrics: { name: string; value: number }[] };
  // A metric that is missing becomes NaN, which carries through to the row instead of passing for
  // a cost of zero.
  const metric = (wanted: string) => metrics.find(({ name }) => name === wanted)?.value ?? Number.NaN;
  // The engine counts TaskDuration in seconds, hence the factor.
  return { ms: metric("TaskDuration") * 1000, layouts: metric("LayoutCount") };
}

async function stream(app: RunningApp, sessionId: string, name: string, { head, part }: Shape): Promise<Row[]> {
  // A token is taken as four characters, so the text is cut to 32,000 characters and sent as 8,000
  // pieces. The s flag lets a piece hold line breaks, which would otherwise be dropped. As a part
  // is longer than four characters, repeating it 8,000 times is more than enough.
  const text = (head + part.repeat(TOKENS)).slice(0, TOKENS * 4).match(/.{1,4}/gs) ?? [];
  const marks: ReturnType<typeof work>[] = [];
  // Pieces 800, 2,400, 6,240 and 7,840. The early pair and the late pair both span 1,600 pieces,
  // so they compare equal amounts of new text.
  const marked = [0.1, 0.3, 0.78, 0.98].map((share) => Math.round(share * TOKENS));
  // The promise is stored at once, so the marks keep the order of the pieces whenever their
  // answers come.
  const onPiece = (index: number) => marked.includes(index) && marks.push(work(app));
  app.server.reply({ text, tokensPerSecond: TOKENS_PER_SECOND, onPiece });
  await app.request("session.prompt", { sessionId, text: name, images: [] });
  // Both conditions count: the marks must all be taken, and the session must be idle before the
  // next shape is sent to it.
  while (marks.length < marked.length || (await app.session(sessionId)).running) {
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  const taken = await Promise.all(marks);
  // Takes the first two marks of what it is given: the whole list gives the early figure, and the
  // list from its third mark gives the late one. Time is shared among the layouts between the
  // marks, so 320 ms over 100 layouts is 3.2 ms an update. At least one layout is assumed, which
  // avoids a division by zero.
  const perUpdate = ([from, to]: typeof taken) =>
    from && to ? (to.ms - from.ms) / Math.max(1, to.layouts - from.layouts) : Number.NaN;
  const late = perUpdate(taken.slice(2));
  return [
    { what: `${name} at 1,000 tokens/s: a late update`, value: late, unit: "ms", aim: { atMost: UPDATE_MS } },
    ratioRow(`${name}: an update late against early`, late, perUpdate(taken), 2),
  ];
}

const benchmark: Benchmark = async () => {
  const app = await RunningApp.launch();
  try {
    const { sessionId } = await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")));
    // Has to come before the first reading. Thread ticks count the time a thread ran, not the time
    // it waited.
    await app.page.send("Performance.enable", { timeDomain: "threadTicks" });
    const rows: Row[] = [];
    // One after another in the same session, as two replies at once would mix their costs.
    for (const [name, shape] of Object.entries(SHAPES)) rows.push(...(await stream(app, sessionId, name, shape)));
    return rows;
  } finally {
    await app.close();
  }
};

export default benchmark;
