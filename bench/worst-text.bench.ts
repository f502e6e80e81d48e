// No text that a stranger wrote may hold the application: each reader gets its worst one once and four times as long.
// Who writes a reader adds a line, to READERS or, if only the page reads it, to SHOWN.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { ModelRuntime } from "@tolvan-ai/ai";
import { startModelServer } from "@tolvan-ai/ai/testing";
import { inEnglish, readableJson } from "@tolvan-ai/base";
import {
  approvalDiffWith,
  exportHtml,
  parseFrontmatter,
  readMcpServers,
  SessionManager,
  splitUserMessage,
  truncateHead,
} from "@tolvan-ai/cli";
import { withEnginePolicy } from "desktop-shell/testing";
import { readsAs } from "../src/main/browser/page-agent";
import { RunMeter } from "../src/main/conversation/run-usage";
import { replayBranch } from "../src/main/design/designs/replay";
import { parsePatch, parseStatus, showHunks } from "../src/main/git/git-output";
import { localGitFiles, safeGitOptions } from "../src/main/git/git-service";
import { matchesPatterns } from "../src/main/remote/host-patterns";
import { concreteAliases, readSshConfig, resolveHost } from "../src/main/remote/ssh-config";
import { reportFiles } from "../src/main/support/bug-report";
import { TerminalScreen } from "../src/main/terminal/terminal-screen";
import { completed } from "../src/renderer/content/Markdown/half-written";
import { outline } from "../src/renderer/transcript/plan-outline";
import { RunningApp } from "../src/testing/app";
import { answered, asked, branchOf, call, customEntry } from "../src/testing/entries";
import { openStoredSession } from "../src/testing/stored-session";
import { writeFiles } from "../src/testing/write-files";
import { type Benchmark, type Row, ratioRow } from "./measure";

const ROUNDS = 3;
/**
 * At a steady cost per character, four times the text takes four times as long; at a cost that
 * grows with the square, sixteen times. Six lies between the two and leaves room for noise.
 */
const MOST_TIMES = 6;
/** What the first text takes at the least: below it, the ratio would tell of the machine. */
const LEAST_MS = 10;

/** What it reads, the text in either length, and the reader. */
type Reader<Place> = readonly [
  what: string,
  text: (times: number) => string,
  read: (text: string, place: Place) => unknown,
];

/**
 * A reader or text named directly in this table must be a function declaration, since the table is
 * built before the lines below it have run. The helpers that are constants, such as `repeated`,
 * work because they are reached only inside arrows that are called later.
 */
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
  ["session: calls with one id", (times) => repeated(2_000 * times, callWithOneId), askModel],
  ["session to import: a long path", (times) => sessionOfFiles("/.a/b".repeat(50_000 * times)), importSession],
  ["session to import: changed files", (times) => sessionOfFiles(...countedTo(1_000 * times)), importSession],
  ["session to export: brackets", (times) => "[a](".repeat(20_000 * times), exportReply],
  ["message: files without an end", (times) => '<file name="a">\n'.repeat(50_000 * times), splitUserMessage],
  ["skill: fields that hold each other", (times) => `---\n${"? ".repeat(70 * times)}\n---\n`, failToReadSkill],
  ["file to edit: equal lines", (times) => "a\n".repeat(50_000 * times), failToEdit],
  ["page of a design: tags", (times) => "<meta name=a ".repeat(100_000 * times), (text) => withEnginePolicy(text, [])],
  ["name of a button: digits", (times) => "1:00".repeat(50_000 * times), (text) => readsAs(text, text)],
  ["repository: changed files", (times) => repeated(20_000 * times, (at) => `? f${at}\0`), parseStatus],
  ["repository: a patch", (times) => "@@ -1 +1 @@\n+a\n".repeat(10_000 * times), readPatch],
  ["host: stars", (times) => `${"*a".repeat(500 * times)}b`, (text) => matchesPatterns([text], "a".repeat(5_000))],
  ["hosts of the SSH configuration", (times) => repeated(5_000 * times, (at) => `Host h${at}\nUser a\n`), readHosts],
  [
    "servers of the MCP configuration",
    (times) => JSON.stringify({ mcpServers: serversTo(2_000 * times) }),
    readServers,
  ],
  ["bug report: sources", (times) => "git:".repeat(50_000 * times), reportCrash],
  ["bug report: an address", (times) => `http://a?${"key=a&".repeat(5_000 * times)}`, reportCrash],
  ["plan: marks of code", (times) => `${"`".repeat(20_000 * times)} \``, outline],
  ["reply that streams: closing brackets", (times) => `${"\\]".repeat(10_000 * times)}x\nx`, completed],
];

/**
 * What a reader needs to show its text in the page. This `folder` belongs to the opened session,
 * and `showFile` writes there what it then opens by a relative path; it is not the temporary
 * folder of this module.
 */
interface Window {
  readonly app: RunningApp;
  readonly sessionId: string;
  readonly folder: string;
}

/**
 * These are measured by the page's time instead of this process's, through `pageMs`. `showFile` is
 * called while the table is built, so its counter lasts for all rounds of its row.
 */
const SHOWN: readonly Reader<Window>[] = [
  ["reply: marks on one letter", (times) => `a${"\u0301".repeat(40_000 * times)}`, showReply],
  ["message: words without blanks", (times) => "ภาษาไทย".repeat(10_000 * times), showAsked],
  ["reply: words without blanks", (times) => "ภาษาไทย".repeat(10_000 * times), showReply],
  ["reply: a formula", (times) => `$${"x_1^2+".repeat(800 * times)}x$`, showReply],
  ["reply: rows of a table", (times) => `|a|\n|-|\n${"|a|\n".repeat(2_000 * times)}`, showReply],
  ["file: a line of many signs", (times) => ">".repeat(200_000 * times), showFile(".md")],
];

/**
 * Both depth and length grow: once is 20,001 numbers within 200 arrays, four times is 80,001
 * within 800. A printer that indents each number by its depth would thus write about sixteen times
 * as much, which is why `readableJson` gets this text.
 */
function nestedJson(times: number): string {
  return `${"[".repeat(200 * times)}${"1,".repeat(20_000 * times)}1${"]".repeat(200 * times)}`;
}

const repeated = (count: number, part: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => part(at)).join("");
/**
 * The reverse of the makers of lines below. `trimEnd` takes off the last newline, as otherwise the
 * split would end in an empty string, on which `JSON.parse` throws.
 */
const entriesIn = (text: string) =>
  text
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
/**
 * The form in which `git config` lists settings with `--show-scope -z`: scope and entry each end
 * in a NUL, and a newline parts the key from its value.
 */
const filterNamed = (name: string) => `local\0filter.${name}.clean\ncat\0`;

/**
 * Plays git without starting it: a command with `config` among its arguments gets the text, and
 * any other succeeds with no output. The time measured is thus that of reading the settings.
 */
function readGitSettings(text: string): Promise<string[]> {
  const git = async (_: unknown, { args }: { readonly args: readonly string[] }) =>
    ({ kind: "ok", stdout: args.includes("config") ? text : "", stderr: "" }) as const;
  return safeGitOptions(git, localGitFiles, "/");
}

/** Where readers find the texts that they want in a file. */
const folder = mkdtempSync(join(tmpdir(), "tolvan-bench-"));

/**
 * Texts without a name of their own share one file, each overwriting the last. That is sound only
 * because the readers run one after the other, never two at once.
 */
function fileOf(text: string, name = "text"): string {
  writeFileSync(join(folder, name), text);
  return join(folder, name);
}

const countedTo = (count: number) => Array.from({ length: count }, (_, at) => `${folder}/f${at}`);
/**
 * Uses `countedTo` for its length alone: two servers become the keys `s0` and `s1`, each with the
 * same command.
 */
const serversTo = (count: number) => Object.fromEntries(countedTo(count).map((_, at) => [`s${at}`, { command: "a" }]));

/**
 * Each line holds an answer with the same call in it, so whoever matches calls by id meets one id
 * 2,000 times, or 8,000 in the longer text.
 */
const callWithOneId = () => `${JSON.stringify(answered([call("c", "read")]))}\n`;

/**
 * Server and runtime are made anew for each text. Their start is counted in the measured time, for
 * either length alike, so it lowers the ratio a little but cannot raise it.
 */
async function askModel(text: string): Promise<void> {
  const server = await startModelServer();
  const runtime = await ModelRuntime.create(server.install(folder));
  const model = runtime.getModel("scripted", "scripted-1");
  server.reply("Done.");
  if (model) await runtime.complete(model, { messages: entriesIn(text) });
  await server.close();
}

/**
 * Makes a stored session in which one turn lists `paths` as changed. The paths are only names:
 * nothing is written at them, and both versions of each are `missing`. One very long path and a
 * thousand short ones go through the same code.
 */
function sessionOfFiles(...paths: string[]): string {
  const version = { kind: "missing" };
  const files = paths.map((path) => ({ path, before: version, after: version, additions: 0, deletions: 0 }));
  const header = { type: "session", version: 1, id: "s", timestamp: "", cwd: folder };
  const entries = branchOf(asked("Go"), customEntry("tolvan.turn-files", { turnId: "e0", snapshotDir: "/", files }));
  return [header, ...entries].map((line) => `${JSON.stringify(line)}\n`).join("");
}

function importSession(text: string): Promise<unknown> {
  return SessionManager.importFrom(fileOf(text), folder, folder);
}

/**
 * The session lives in memory, so the exported page is the one file written, at the same path each
 * time.
 */
function exportReply(text: string): Promise<void> {
  return exportHtml(
    SessionManager.inMemory(folder, undefined, branchOf(answered(text))),
    join(folder, "page"),
    inEnglish,
  );
}

/**
 * Each `? ` opens a YAML mapping inside the key of the one before, so the two texts are 70 and 280
 * levels deep. Being refused is a fine outcome; what counts is the time until then.
 */
function failToReadSkill(text: string): void {
  try {
    parseFrontmatter(text);
  } catch {
    // The fault is told at once, in place of reading for minutes.
  }
}

function failToEdit(text: string): Promise<unknown> {
  // The text to replace is the whole file and one letter more, so it agrees with the file to its
  // very end and yet cannot be found in it. The refusal that follows is swallowed, as only its
  // time matters.
  const edits = [{ oldText: `${text}b`, newText: "" }];
  return approvalDiffWith("edit", { path: "a", edits }, async () => Buffer.from(text)).catch(() => {});
}

function readPatch(text: string): unknown {
  return showHunks(parsePatch(text).hunks, 2_000);
}

/**
 * Resolves the last alias only, the one with all other blocks before it. Resolving every alias
 * against every block would grow with the square of their number through this loop alone.
 */
function readHosts(text: string): unknown {
  const { config } = readSshConfig(fileOf(text), folder, folder);
  return concreteAliases(config)
    .slice(-1)
    .map((alias) => resolveHost(config, alias, folder, "a"));
}

/**
 * The file needs this very name, because `readMcpServers` is told the folder and not the file.
 */
function readServers(text: string): unknown {
  fileOf(text, "mcp.json");
  return readMcpServers(folder, null);
}

/**
 * Everything but the message of the crash is empty, so that the time depends on that one text.
 */
function reportCrash(message: string): unknown {
  const draft = { id: "", createdAt: "", hint: null, conversation: "none", summary: null } as const;
  const about = { app: { version: "", shell: "" }, session: null, globalSettings: {}, secrets: [] };
  return reportFiles({ ...draft, ...about, crashes: [{ timestamp: "", message }] });
}

function replyOfModel(at: number): string {
  return `${JSON.stringify(answered("Hello.", { model: `m${at}` }))}\n`;
}

/**
 * One meter takes all replies, each from a model of another name. Whatever it keeps per model
 * grows to 10,000 entries, or to 40,000 in the longer text.
 */
function countRequests(text: string): void {
  const meter = new RunMeter();
  for (const reply of entriesIn(text)) meter.answer(reply, null);
}

/** The first is what the user asked, as only its turn counts the designs. */
function designNamed(at: number): string {
  // The number in the name makes each call write a design of its own instead of a new version of
  // one.
  const args = { name: `d${at}`, title: "D", kind: "prototype", html: "x" };
  const call = { type: "custom", customType: "tolvan.design-call", data: { name: "design_write", args } };
  return `${JSON.stringify(at === 0 ? { type: "message", message: asked("Draw"), id: "e0" } : call)}\n`;
}

async function readTerminal(text: string): Promise<void> {
  const screen = new TerminalScreen(100, 30);
  screen.write(text, () => {});
  // Writing returns before the screen has taken in the text. Without this wait the measurement
  // would end early, and the rest of the work would fall to the next reader.
  await screen.settled();
  screen.dispose();
}

async function showAsked(text: string, window: Window): Promise<void> {
  await runOnce(text, "Done.", window);
}

async function showReply(text: string, window: Window): Promise<void> {
  await runOnce("Go on", text, window);
}

/**
 * Queues the reply before the prompt, so that the model has it when asked, and then looks every
 * 100 ms whether the run is over. All texts join the same session, one turn for each measurement.
 * That the page has drawn them is not known here; `pageMs` waits for it.
 */
async function runOnce(text: string, reply: string, { app, sessionId }: Window): Promise<void> {
  app.server.reply(reply);
  await app.request("session.prompt", { sessionId, text, images: [] });
  while ((await app.session(sessionId)).running) await sleep(100);
}

function showFile(ending: string): Reader<Window>[2] {
  let count = 0;
  return async (text, { app, sessionId, folder }) => {
    // A new name for each call, so that no file is already open: `1.md` and `2.md` are the short
    // and the long text of the first round, `5.md` and `6.md` those of the last.
    const path = `${++count}${ending}`;
    writeFiles(folder, { [path]: text });
    await app.request("files.open", { sessionId, path, lines: null });
    // The name has to be awaited first. Until it shows, a missing sign of waiting could still
    // belong to the file before, or to there being no viewer yet.
    await app.page.waitFor(`document.querySelector(".file-viewer-bar bdi")?.textContent === "${path}"`);
    await app.page.waitFor(`document.querySelector(".file-viewer [data-waiting]") === null`);
  };
}

/**
 * Takes the processor time of the whole process, so pauses and waiting for timers cost nothing,
 * while work on its other threads counts. Building the text happens inside `read` and is included.
 * The collection beforehand takes place only if Node exposes `gc`.
 */
async function processMs(read: () => unknown): Promise<number> {
  // What the text before has left is not this one's fault.
  globalThis.gc?.();
  const before = process.cpuUsage();
  await read();
  // Given the earlier reading, it returns the difference in microseconds: 8,000 of user and 2,000
  // of system time make 10 ms.
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1_000;
}

/** The page's own time, until it has drawn what came and rests. */
async function pageMs({ app }: Window, show: () => unknown): Promise<number> {
  async function spent(): Promise<number> {
    const { metrics } = (await app.page.send("Performance.getMetrics")) as {
      metrics: { name: string; value: number }[];
    };
    // The metric is a running total in seconds, so only the difference of two readings means
    // anything. Were it absent, `NaN` would pass through the subtraction and the minimum into the
    // row, where a zero would look like a good result.
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1_000;
  }
  const before = await spent();
  await show();
  // A frame and then an idle moment: without them the second reading could come before the page
  // has laid out and painted the text, which is the costly part.
  await app.page.evaluate("new Promise((rest) => requestAnimationFrame(() => requestIdleCallback(rest)))");
  return (await spent()) - before;
}

/**
 * Keeps the fastest of three rounds for each length, since other work on the machine can only add
 * time. The lengths take turns, so a slow spell is likely to touch both.
 */
async function compareLengths(what: string, measure: (times: number) => Promise<number>): Promise<Row> {
  let [once, longer] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round++) {
    once = Math.min(once, await measure(1));
    longer = Math.min(longer, await measure(4));
  }
  // The floor works on the shorter time only: 2 ms against 30 counts as 10 against 30, a ratio of
  // 3, while 20 against 130 gives 6.5 and misses the aim.
  return ratioRow(`Four times the ${what}`, longer, Math.max(once, LEAST_MS), MOST_TIMES);
}

const benchmark: Benchmark = async () => {
  const rows: Row[] = [];
  for (const [what, text, read] of READERS) {
    rows.push(await compareLengths(what, (times) => processMs(() => read(text(times)))));
  }
  // Launched only after the first table is through, so that nothing the application does in the
  // background lands in the processor time of those readers.
  const app = await RunningApp.launch();
  try {
    const window = { app, ...(await openStoredSession(app, branchOf(asked("Hello"), answered("Hello.")))) };
    // Durations are then counted in the thread's processor time instead of by the clock. This must
    // precede the first `pageMs`, which reads the metrics that it turns on.
    await app.page.send("Performance.enable", { timeDomain: "threadTicks" });
    for (const [what, text, show] of SHOWN) {
      rows.push(await compareLengths(what, (times) => pageMs(window, () => show(text(times), window))));
    }
    return rows;
  } finally {
    await app.close();
    rmSync(folder, { recursive: true });
  }
};

export default benchmark;
