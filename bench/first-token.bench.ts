// From the moment the model server writes a reply's first token to the moment a session's subscriber has it.
import { setTimeout as sleep } from "node:timers/promises";
import { createHold, type ScriptedApi } from "@tolvan-ai/ai/testing";
import { type Rig, startRig } from "@tolvan-ai/cli/testing";
import { type Benchmark, median, percentile, type Row } from "./measure";

const RUNS = 40;
const AIM = { atMost: 5 };

async function firstTokenMs({ server, session }: Rig): Promise<number> {
  let [writtenAt, heardAt] = [0, 0];
  const unsubscribe = session.subscribe((event) => {
    if (event.type === "message_update" && event.assistantMessageEvent.delta) heardAt ||= performance.now();
  });
  // The server shares this thread, so it is kept from writing on while the token travels.
  const hold = createHold();
  const onPiece = () => {
    writtenAt ||= performance.now();
  };
  server.reply({ text: ["First", " second"], delayMs: 5, onPiece, hold, holdAfter: 1 });
  const run = session.prompt("Say something.");
  while (heardAt === 0) await sleep(10);
  hold.release();
  await run;
  unsubscribe();
  return heardAt - writtenAt;
}

async function measure(api: ScriptedApi): Promise<Row> {
  const rig = await startRig({ api });
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) times.push(await firstTokenMs(rig));
  await rig.close();
  const detail = `95th percentile ${percentile(times, 0.95).toFixed(1)} ms, first of all ${times[0]?.toFixed(1)} ms`;
  return { what: `First token, server to subscriber (${api})`, value: median(times), unit: "ms", aim: AIM, detail };
}

export default (async () => [
  await measure("openai-completions"),
  await measure("openai-responses"),
  await measure("anthropic-messages"),
]) satisfies Benchmark;
