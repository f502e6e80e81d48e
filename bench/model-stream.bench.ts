// What the way from a provider to a subscriber adds, and what a model runtime costs to make.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ModelRuntime } from "@tolvan-ai/ai";
import { type ReplyScript, type ScriptedApi, startModelServer, toolCall } from "@tolvan-ai/ai/testing";
import { type Benchmark, median, medianMs, type Row, ratioRow } from "./measure";

async function measure(api: ScriptedApi, agentDir: string): Promise<Row[]> {
  const server = await startModelServer();
  const runtime = await ModelRuntime.create(server.install(agentDir, { api }));
  const model = runtime.getModel("scripted", "scripted-1");
  if (!model) throw new Error("The scripted model is missing.");

  // Sends one request and notes when each event with a delta arrives; events without one are left
  // out. The reply has to be set before the stream is opened.
  async function deltaTimes(reply: ReplyScript): Promise<number[]> {
    server.reply(reply);
    const times: number[] = [];
    const stream = model && runtime.stream(model, { messages: [{ role: "user", content: "Go", timestamp: 0 }] });
    for await (const event of stream ?? []) if (event.delta) times.push(performance.now());
    return times;
  }

  const waits: number[] = [];
  for (let run = 0; run < 30; run++) {
    let sent = 0;
    // Runs in this same process, so its clock can be subtracted from the reader's.
    const onPiece = () => {
      sent = performance.now();
    };
    // Takes the first delta alone. If none came, the wait is NaN and not a small number.
    const [received = Number.NaN] = await deltaTimes({ text: "Hello", onPiece });
    waits.push(received - sent);
  }

  // A line is 24 characters, so 12,500 lines make 300 KB and 1,250 make 30 KB.
  const write = (lines: number) =>
    toolCall("write", { path: "a.ts", content: 'const line = "of code";\n'.repeat(lines) });
  // Spreads the time of the whole reply over its deltas. If a delta cost the same however much
  // came before it, long and short would agree. If each delta went through all the text so far
  // again, the long write would come out near ten times as dear.
  const perDelta = async (lines: number) => {
    const start = performance.now();
    const { length } = await deltaTimes(write(lines));
    return (performance.now() - start) / length;
  };
  const [long, short]: [number[], number[]] = [[], []];
  // In turns, so that a busy machine and the compiler's warming up weigh on both alike.
  for (let run = 0; run < 7; run++) {
    long.push(await perDelta(12_500));
    short.push(await perDelta(1_250));
  }
  // Closed before the next API is measured, which starts a server of its own.
  await server.close();
  return [
    {
      what: `${api}: first token, from the server's write to the stream's reader`,
      value: median(waits),
      unit: "ms",
      aim: { atMost: 5 },
    },
    ratioRow(`${api}: a delta of a 300 KB write against one of 30 KB`, median(long), median(short), 1.5),
  ];
}

/**
 * The three APIs are measured in turn, not at once, so that they do not take processor time from
 * one another.
 */
const benchmark: Benchmark = async () => {
  const agentDir = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  try {
    const rows = [
      ...(await measure("openai-completions", agentDir)),
      ...(await measure("openai-responses", agentDir)),
      ...(await measure("anthropic-messages", agentDir)),
    ];
    const paths = { authPath: join(agentDir, "auth.json"), modelsPath: join(agentDir, "models.json") };
    // A built-in provider with a key, so that what is known of its models is worked out too.
    writeFileSync(paths.authPath, JSON.stringify({ anthropic: { type: "api_key", key: "k" } }));
    // A new runtime is made for each of the 30 runs, so the figure holds the cost of making it as
    // well as of listing.
    const value = await medianMs(30, async () => (await ModelRuntime.create(paths)).getAvailableSnapshot());
    return [...rows, { what: "making a model runtime and listing its models", value, unit: "ms", aim: { atMost: 3 } }];
  } finally {
    rmSync(agentDir, { recursive: true, force: true });
  }
};

export default benchmark;
