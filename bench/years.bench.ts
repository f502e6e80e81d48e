// Who keeps years of long conversations pays for those that they look at, not for those that are stored.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import type { SessionEntry } from "@tolvan-ai/cli";
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { RunningApp } from "../src/testing/app";
import { answered, asked, branchOf } from "../src/testing/entries";
import { storeSession } from "../src/testing/stored-session";
import { longBranch } from "./long-session";
import { type Benchmark, heapMegabytes, type Row, ratioRow } from "./measure";

const MEGABYTE = 2 ** 20;
const LOOKED_AT = { few: 4, many: 16, megabytes: 20 };
const WORDS = { few: 1, many: 100, megabytes: 8 };
/** Eight entries of `longBranch` make nine items. */
const ENTRIES = { short: 900, long: 14_300 };
const RETURNS = 9;

/** From its own first message, by which one sees that the whole history is there, to its name in the sidebar. */
function conversation(name: string, count: number): SessionEntry[] {
  // The first entry keeps its id and gets another message, so the entries after it still hang on
  // it by their parent. With a count of zero there is no first entry, and the conversation is its
  // name alone.
  const [first, ...others] = longBranch(count);
  const start: SessionEntry[] = first ? [{ ...first, type: "message", message: asked(`Start of ${name}`) }] : [];
  // Ties the name to the last entry, so that it belongs to the same branch as the messages.
  const place = { id: "name", parentId: others.at(-1)?.id ?? null, timestamp: new Date().toISOString() };
  return [...start, ...others, { type: "session_info", name, ...place }];
}

async function launchWith(conversations: Readonly<Record<string, number>>): Promise<RunningApp> {
  const app = await RunningApp.launch();
  const folder = join(app.home, "project");
  mkdirSync(folder);
  // The sessions are stored before the project is added, so they are there when the application
  // first reads the project's folder.
  const ids = Object.entries(conversations).map(([name, count]) => storeSession(folder, conversation(name, count)));
  await app.addProject();
  // The sidebar shows all that are pinned.
  for (const sessionId of ids) await app.request("session.flags", { sessionId, flags: { pinned: true } });
  return app;
}

async function look({ page }: RunningApp, name: string): Promise<void> {
  await page.click({ text: name, within: ".sidebar-session" });
  // Loading a long history may take a while, so the wait lasts up to two minutes before the look
  // counts as failed.
  await page.see({ label: `Go to your message: Start of ${name}` }, 120_000);
}

async function lookingAtMany(): Promise<Row> {
  const { few, many, megabytes } = LOOKED_AT;
  // The average length of an entry, from a sample of 800, turns megabytes into a number of
  // entries: at 512 characters each, 20 MB would be 40,960.
  const entryBytes = JSON.stringify(longBranch(800)).length / 800;
  // Counting from 10 gives all names two digits. With `conversation 1` beside `conversation 10`,
  // one name would be part of another, and a click by text could hit the wrong row.
  const names = Array.from({ length: many }, (_, index) => `conversation ${index + 10}`);
  const app = await launchWith(Object.fromEntries(names.map((name) => [name, (megabytes * MEGABYTE) / entryBytes])));
  try {
    for (const name of names.slice(0, few)) await look(app, name);
    const before = await heapMegabytes();
    // The twelve further conversations are 240 MB in storage. An application that kept each one it
    // had shown could hardly stay within the aim of 100.
    for (const name of names.slice(few)) await look(app, name);
    const after = await heapMegabytes();
    return {
      what: `heap after a look at ${many} conversations of ${megabytes} MB, over that after ${few}`,
      value: after - before,
      unit: "MB",
      aim: { atMost: 100 },
      detail: `${after.toFixed(0)} MB against ${before.toFixed(0)} MB`,
    };
  } finally {
    await app.close();
  }
}

async function startingWithMany(): Promise<Row> {
  const { few, many, megabytes } = WORDS;
  // The phrase has 11 characters and the session 100 messages, 50 questions and 50 answers: 7,626
  // repeats make 83,886 characters a message and about 8 MB in all.
  const text = "some words ".repeat((megabytes * MEGABYTE) / 11 / 100);
  const words = branchOf(...Array.from({ length: 50 }, () => [asked(text), answered(text)]).flat());
  const app = await RunningApp.launch();
  try {
    const { folder } = await app.addProject();
    async function heapWith(count: number): Promise<number> {
      const listed = async () => (await app.snapshot<WorkspacesSnapshot>("workspaces")).sessions.length;
      // Adds only what is lacking: one session for the first measurement, 99 more for the second.
      // The loop counts by itself and so does not rely on the running application noticing the new
      // files.
      for (let stored = await listed(); stored < count; stored++) storeSession(folder, words);
      // The heap is to be that of a fresh start, without what the application gathered before. It
      // is read only once the list is complete, as a start still under way would look too small.
      await app.restart();
      while ((await listed()) < count) await sleep(100);
      return heapMegabytes();
    }
    const before = await heapWith(few);
    const after = await heapWith(many);
    return {
      what: `heap of a start with ${many * megabytes} MB of stored words, over that with ${few * megabytes}`,
      value: after - before,
      unit: "MB",
      aim: { atMost: 150 },
      detail: `${after.toFixed(0)} MB against ${before.toFixed(0)} MB`,
    };
  } finally {
    await app.close();
  }
}

/** How long the main process answers nobody at a time while a conversation comes back to the screen. */
async function comingBack(): Promise<Row> {
  const app = await launchWith(ENTRIES);
  try {
    async function longestHold(name: keyof typeof ENTRIES): Promise<number> {
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      await look(app, name);
      delay.disable();
      return delay.max / 1e6;
    }
    const holds = { short: [] as number[], long: [] as number[] };
    // Ten rounds give nine holds for each name. The two names take turns, so each look leaves one
    // conversation and comes back to the other.
    for (let round = 0; round <= RETURNS; round++) {
      for (const name of ["short", "long"] as const) {
        const hold = await longestHold(name);
        // The first look reads the file.
        if (round > 0) holds[name].push(hold);
      }
    }
    // At nine items to eight entries, 14,300 entries are 16,087 items and 900 are 1,012, which the
    // label rounds.
    const what = "longest hold of the main process as 16,000 items come back, against 1,000";
    // Whatever else the machine does only adds to a hold.
    return ratioRow(what, Math.min(...holds.long), Math.min(...holds.short), 3);
  } finally {
    await app.close();
  }
}

/**
 * One after the other, each with its application closed before the next starts: heap and event
 * loop are read in this process, where a second application would count as well.
 */
export default (async () => [await lookingAtMany(), await startingWithMany(), await comingBack()]) satisfies Benchmark;
