// Session files stay quick as they grow, and as their number does.
import { promises as files, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { emptyUsage } from "@tolvan-ai/ai";
import { SessionManager, type SessionMessage } from "@tolvan-ai/cli";
import { type Benchmark, compare, type Row, timeMs } from "./measure";

/**
 * Repeats a round of three: a question, an answer that calls a tool, and the tool's result. Index
 * 4 makes the call c4, and index 5 the result that names c4, so calls and results pair up.
 */
function message(index: number): SessionMessage {
  const text = (repeats: number) => ({
    type: "text" as const,
    text: `A line of the conversation, ${index}.\n`.repeat(repeats),
  });
  if (index % 3 === 0) return { role: "user", content: [text(3)], timestamp: index };
  if (index % 3 === 2) {
    return {
      role: "toolResult",
      toolCallId: `c${index - 1}`,
      toolName: "read",
      content: [text(25)],
      isError: false,
      timestamp: index,
    };
  }
  const call = { type: "toolCall" as const, id: `c${index}`, name: "read", arguments: { path: "src/index.ts" } };
  const origin = { api: "openai-completions", provider: "bench", model: "bench" };
  return {
    role: "assistant",
    content: [text(6), call],
    ...origin,
    usage: emptyUsage(),
    stopReason: "toolUse",
    timestamp: index,
  };
}

/**
 * Messages count from 0 at every call, so both sessions of the append comparison get the same 300.
 */
function grow(session: SessionManager, entries: number): SessionManager {
  for (let index = 0; index < entries; index++) session.append({ type: "message", message: message(index) });
  return session;
}

async function longSession(folder: string): Promise<Row[]> {
  const file = grow(SessionManager.create(folder, folder), 50_000).getSessionFile() ?? "";
  // The least that any reader of the file has to do: read it and parse each line. The limit of 1.5
  // leaves half of that for building the branch.
  const parseLines = () =>
    readFileSync(file, "utf8")
      .trimEnd()
      .split("\n")
      .map((line) => JSON.parse(line));
  const opening = await compare(
    "open 50,000 entries, against parsing the lines",
    () => SessionManager.open(file).getBranch(),
    parseLines,
    1.5,
  );
  // Both sessions live through all nine rounds. The new one therefore grows to 2,700 entries,
  // while the long one goes from 50,000 to 52,700.
  const [long, short] = [SessionManager.open(file), SessionManager.create(folder, folder)];
  return [
    opening,
    await compare(
      "append to 50,000 entries, against a new session",
      () => grow(long, 300),
      () => grow(short, 300),
      1.5,
    ),
  ];
}

/**
 * Counts the calls of the promise-based open while the work runs, by putting a counting proxy in
 * its place.
 */
async function countReads(work: () => Promise<unknown>): Promise<number> {
  const { open } = files;
  let reads = 0;
  files.open = new Proxy(open, {
    apply(target, self, args) {
      reads++;
      return Reflect.apply(target, self, args);
    },
  });
  // Assigning to the module object does not reach code that imported open by name; this carries
  // the change over to such imports.
  syncBuiltinESMExports();
  await work();
  // Put back before anything else is timed, and synced again for the same reason.
  files.open = open;
  syncBuiltinESMExports();
  // A count of zero would meet the limit of one file, so a counter that sees nothing has to fail
  // loudly.
  if (reads === 0) throw new Error("No read was seen: session files are no longer opened in the way that is counted.");
  return reads;
}

async function manySessions(folder: string): Promise<Row[]> {
  const sessions = Array.from({ length: 1000 }, () => grow(SessionManager.create(folder, folder), 30));
  const list = () => SessionManager.list(folder, folder);
  // The order of the steps matters: this listing is the first, the counted one meets a single
  // changed file, and the one timed last meets no change at all.
  const firstMs = await timeMs(list);
  sessions[500]?.appendSessionInfo("Changed");
  const reads = await countReads(list);
  return [
    { what: "list 1,000 sessions the first time", value: firstMs, unit: "ms" },
    { what: "list them again", value: await timeMs(list), unit: "ms" },
    { what: "files read to list them after one changed", value: reads, unit: "files", aim: { atMost: 1 } },
  ];
}

const benchmark: Benchmark = async () => {
  const rows: Row[] = [];
  for (const measure of [longSession, manySessions]) {
    // A folder for each measurement, so that the session of 50,000 entries is not among the 1,000
    // that are listed.
    const folder = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
    try {
      rows.push(...(await measure(folder)));
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
  return rows;
};

export default benchmark;
