// No text that a stranger wrote may hold the application: each reader gets its worst one once and four times as long.
// Who writes a reader adds a line, to READERS or, if only the page reads it, to SHOWN.
import { setTimeout as sleep } from "node:timers/promises";
import { readableJson } from "@tolvan-ai/base";
import { truncateHead } from "@tolvan-ai/cli";
import { RunMeter } from "../src/main/conversation/run-usage";
import { replayBranch } from "../src/main/design/designs/replay";
import { localGitFiles, safeGitOptions } from "../src/main/git/git-service";
import { TerminalScreen } from "../src/main/terminal/terminal-screen";
import { completed } from "../src/renderer/content/Markdown/half-written";
import { outline } from "../src/renderer/transcript/plan-outline";
import { RunningApp } from "../src/testing/app";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openStoredSession } from "../src/testing/stored-session";
import { writeFiles } from "../src/testing/write-files";
import { type Benchmark, type Row, ratioRow } from "./measure";

const ROUNDS = 3;
const MOST_TIMES = 6;
/** What the first text takes at the least: below it, the ratio would tell of the machine. */
const LEAST_MS = 10;

/** What it reads, the text in either length, and the reader. */
type Reader<Place> = readonly [
  what: string,
  text: (times: number) => string,
  read: (text: string, place: Place) => unknown,
];

const READERS: readonly Reader<void>[] = [
  ["terminal: resets", (times) => "\x1bc".repeat(1_000 * times), readTerminal],
  ["terminal: rows that scroll", (times) => "\x1b[99999S".repeat(1_000 * times), readTerminal],
  ["terminal: marks on one letter", (times) => `a${"\u0301".repeat(50_000 * times)}`, readTerminal],
  ["terminal: links", (times) => "\x1b]8;;http://a\x07a\x1b]8;;\x07\n\x1b[M".repeat(2_000 * times), readTerminal],
  ["result of a tool: short lines", (times) => "\n".repeat(2_000_000 * times), (text) => truncateHead(text)],
  ["result of a tool: levels", nestedJson, (text) => readableJson(JSON.parse(text))],
  ["repository: a filter's name", (times) => filterNamed("a".repeat(20_000 * times)), readGitSettings],
  ["repository: filters", (times) => repeated(20_000 * times, (at) => filterNamed(`f${at}`)), readGitSettings],
  ["session: models", (times) => repeated(10_000 * times, replyOfModel), countRequests],
  ["session: designs", (times) => repeated(8_000 * times, designNamed), (text) => replayBranch(entriesIn(text))],
  ["plan: marks of code", (times) => `${"`".repeat(20_000 * times)} \``, outline],
  ["reply that streams: closing brackets", (times) => `${"\\]".repeat(10_000 * times)}x\nx`, completed],
];

interface Window {
  readonly app: RunningApp;
  readonly sessionId: string;
  readonly folder: string;
}

const SHOWN: readonly Reader<Window>[] = [
  ["reply: marks on one letter", (times) => `a${"\u0301".repeat(40_000 * times)}`, showReply],
  ["message: words without blanks", (times) => "ภาษาไทย".repeat(10_000 * times), showAsked],
  ["reply: words without blanks", (times) => "ภาษาไทย".repeat(10_000 * times), showReply],
  ["reply: a formula", (times) => `$${"x_1^2+".repeat(800 * times)}x$`, showReply],
  ["file: a line of many signs", (times) => ">".repeat(200_000 * times), showFile(".md")],
];

function nestedJson(times: number): string {
  return `${"[".repeat(200 * times)}${"1,".repeat(20_000 * times)}1${"]".repeat(200 * times)}`;
}

const repeated = (count: number, part: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => part(at)).join("");
const entriesIn = (text: string) =>
  text
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
const filterNamed = (name: string) => `local\0filter.${name}.clean\ncat\0`;

function readGitSettings(text: string): Promise<string[]> {
  const git = async (_: unknown, { args }: { readonly args: readonly string[] }) =>
    ({ kind: "ok", stdout: args.includes("config") ? text : "", stderr: "" }) as const;
  return safeGitOptions(git, localGitFiles, "/");
}

function replyOfModel(at: number): string {
  return `${JSON.stringify(answered("Hello.", { model: `m${at}` }))}\n`;
}

function countRequests(text: string): void {
  const meter = new RunMeter();
  for (const reply of entriesIn(text)) meter.answer(reply, null);
}

/** The first is what the user asked, as only its turn counts the designs. */
function designNamed(at: number): string {
  const args = { name: `d${at}`, title: "D", kind: "prototype", html: "x" };
  const call = { type: "custom", customType: "tolvan.design-call", data: { name: "design_write", args } };
  return `${JSON.stringify(at === 0 ? { type: "message", message: asked("Draw"), id: "e0" } : call)}\n`;
}

async function readTerminal(text: string): Promise<void> {
  const screen = new TerminalScreen(100, 30);
  screen.write(text, () => {});
  await screen.settled();
  screen.dispose();
}

async function showAsked(text: string, window: Window): Promise<void> {
  await runOnce(text, "Done.", window);
}

async function showReply(text: string, window: Window): Promise<void> {
  await runOnce("Go on", text, window);
}

async function runOnce(text: string, reply: string, { app, sessionId }: Window): Promise<void> {
  app.server.reply(reply);
  await app.request("session.prompt", { sessionId, text, images: [] });
  while ((await app.session(sessionId)).running) await sleep(100);
}

function showFile(ending: string): Reader<Window>[2] {
  let count = 0;
  return async (text, { app, sessionId, folder }) => {
    const path = `${++count}${ending}`;
    writeFiles(folder, { [path]: text });
    await app.request("files.open", { sessionId, path, lines: null });
    await app.page.waitFor(`document.querySelector(".file-viewer-bar bdi")?.textContent === "${path}"`);
    await app.page.waitFor(`document.querySelector(".file-viewer [data-waiting]") === null`);
  };
}

async function processMs(read: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  await read();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1_000;
}

/** The page's own time, until it has drawn what came and rests. */
async function pageMs({ app }: Window, show: () => unknown): Promise<number> {
  async function spent(): Promise<number> {
    const { metrics } = (await app.page.send("Performance.getMetrics")) as {
      metrics: { name: string; value: number }[];
    };
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1_000;
  }
  const before = await spent();
  await show();
  await app.page.evaluate("new Promise((rest) => requestAnimationFrame(() => requestIdleCallback(rest)))");
  return (await spent()) - before;
}

async function compareLengths(what: string, measure: (times: number) => Promise<number>): Promise<Row> {
  let [once, longer] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round++) {
    once = Math.min(once, await measure(1));
    longer = Math.min(longer, await measure(4));
  }
  return ratioRow(`Four times the ${what}`, longer, Math.max(once, LEAST_MS), MOST_TIMES);
}

const benchmark: Benchmark = async () => {
  const rows: Row[] = [];
  for (const [what, text, read] of READERS) {
    rows.push(await compareLengths(what, (times) => processMs(() => read(text(times)))));
  }
  const app = await RunningApp.launch();
  try {
    const window = { app, ...(await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")))) };
    await app.page.send("Performance.enable", { timeDomain: "threadTicks" });
    for (const [what, text, show] of SHOWN) {
      rows.push(await compareLengths(what, (times) => pageMs(window, () => show(text(times), window))));
    }
    return rows;
  } finally {
    await app.close();
  }
};

export default benchmark;
