// What is deleted leaves the main process's memory.
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { RunningApp } from "../src/testing/app";
import { say } from "../src/testing/composer";
import { type Benchmark, heapMegabytes } from "./measure";

/**
 * The baseline is taken after ten sessions, so that what the first runs load once does not count
 * as growth.
 */
const FIRST = 10;
const ALL = 200;
/** So that each session that stays shows in the figure. */
const REPLY_WORDS = 10_000;

async function runShowAndDelete(app: RunningApp, number: number): Promise<void> {
  const { page, server } = app;
  await page.see(".home textarea");
  // The reply is about 50,000 characters. Its last piece carries the number, so the wait below
  // cannot be met by an earlier reply.
  server.reply({ text: [`${"word ".repeat(REPLY_WORDS)}\n\n`, `Reply ${number}.`] });
  await say(app, "Hello");
  await page.see({ text: `Reply ${number}.` });
  await page.see(".bar-send");
  // Asks for the sessions that exist now, as the id of the new one is not known here.
  for (const { id } of (await app.snapshot<WorkspacesSnapshot>("workspaces")).sessions) {
    await app.request("session.delete", { sessionId: id });
  }
  // The model server shares this process.
  Reflect.set(server.requests, "length", 0);
}

export default (async () => {
  const app = await RunningApp.launch();
  try {
    let early = 0;
    for (let number = 1; number <= ALL; number++) {
      await runShowAndDelete(app, number);
      if (number === FIRST) early = await heapMegabytes();
    }
    const late = await heapMegabytes();
    const what = `heap after ${ALL} sessions were run, shown and deleted, over that after ${FIRST}`;
    const detail = `${late.toFixed(1)} MB against ${early.toFixed(1)} MB`;
    // The value is a difference. If the 190 sessions in between kept their text even once, at a
    // byte a character, that alone would be about 9 MB, well over the limit.
    return [{ what, value: late - early, unit: "MB", aim: { atMost: 5 }, detail }];
  } finally {
    await app.close();
  }
}) satisfies Benchmark;
