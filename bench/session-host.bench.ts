// A session costs the same per event however long it is, opens at the speed of its file, and does not slow others.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type ModelServer, startModelServer } from "@tolvan-ai/ai/testing";
import { SessionManager } from "@tolvan-ai/cli";
import { type HostedSession, SessionHost } from "../src/main/session/session-host";
import { applySessionEvent, itemCount } from "../src/shared/session";
import { translate } from "../src/shared/strings";
import { answered } from "../src/testing/entries";
import { followStream } from "../src/testing/stream-follower";
import { longBranch } from "./long-session";
import { type Benchmark, compare, median, type Row, ratioRow, timeMs } from "./measure";

const WORKSPACE = "bench";
const ROUNDS = 9;
/**
 * The labels of the rows below spell out this count and that of the replies in words, so whoever
 * changes one here must change the label too.
 */
const EVENTS = 20_000;
const REPLIES = 500;

/**
 * Writes the session's file directly, a header line and then one line of JSON per entry, named
 * after the header's id, so that storing even 50,000 entries does not go through the host.
 */
function storedSession(folder: string, entries: number): string {
  const header = SessionManager.create(folder).getHeader();
  const file = join(folder, `${header.id}.jsonl`);
  writeFileSync(file, [header, ...longBranch(entries)].map((line) => `${JSON.stringify(line)}\n`).join(""));
  return file;
}

/** In the main process and in a window together, each with its own snapshot. */
async function publishing(host: SessionHost, folder: string): Promise<Row> {
  async function streamer(items: number) {
    const session = host.session(await host.create(WORKSPACE, folder));
    // Asks the snapshot itself how many items there are, so the loop ends only because each notice
    // brings that count closer to `items`.
    while (itemCount(session.snapshot.items) < items) session.notice("info", "An earlier row.");
    const item = { kind: "text", id: "reply", text: "" } as const;
    session.publish({ kind: "item_added", item });
    const window = followStream(session.stream, applySessionEvent);
    return () => {
      // Sends the item with its empty text again before the deltas, so that runs start alike:
      // 20,000 times "word " adds 100,000 characters in each of them.
      session.publish({ kind: "item_changed", item });
      for (let event = 0; event < EVENTS; event++) session.publish({ kind: "text_delta", id: item.id, delta: "word " });
      // The follower gathers the events it has seen; emptied here, the list does not grow from one
      // run to the next.
      window.events.length = 0;
    };
  }
  // Both streamers are ready before `compare` gets them, so filling a session with 20,000 rows is
  // no part of what is timed.
  return compare(
    "publish 20,000 events among 20,000 items, against 100",
    await streamer(20_000),
    await streamer(100),
    1.2,
  );
}

async function opening(host: SessionHost, folder: string): Promise<Row> {
  const file = storedSession(folder, 20_000);
  const parse = () =>
    readFileSync(file, "utf8")
      .trimEnd()
      .split("\n")
      .map((line) => JSON.parse(line));
  const [openMs, parseMs]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    openMs.push(await timeMs(() => host.open(file, WORKSPACE)));
    // Closing stays outside the timed call. It takes the last session of the list for the one just
    // opened, which holds because `opening` runs before the benchmarks that leave their sessions
    // in the host.
    await host.close(host.list().at(-1)?.id ?? "");
    parseMs.push(await timeMs(parse));
  }
  return ratioRow(
    "open 20,000 entries to their snapshot, against parsing the file",
    median(openMs),
    median(parseMs),
    2,
  );
}

/** What is added up after each reply: context, cost and cache. */
async function counting(host: SessionHost, folder: string): Promise<Row> {
  async function counter(entries: number) {
    // Storing and opening happen before the function is handed out, so its runs consist of
    // appending and adding up alone.
    const { agent, model } = host.session(await host.open(storedSession(folder, entries), WORKSPACE));
    return () => {
      for (let reply = 0; reply < REPLIES; reply++) {
        agent.sessionManager.append({ type: "message", message: answered("Done.") });
        model.publishUsage();
      }
    };
  }
  return compare("count 500 replies after 50,000 entries, against 100", await counter(50_000), await counter(100), 1.5);
}

/** Each reply streams at the pace of a fast model; the model server shares this process. */
async function together(host: SessionHost, folder: string, server: ModelServer): Promise<Row> {
  // The pace of the model, not the machine, sets how long one reply takes. Ten at once should
  // therefore last about as long as one, and what goes beyond that is the application's own work.
  server.respond(() => ({ text: "word ".repeat(100), tokensPerSecond: 200 }));
  const sessions: HostedSession[] = [];
  while (sessions.length < 10) sessions.push(host.session(await host.create(WORKSPACE, folder)));
  for (const { stream } of sessions) followStream(stream, applySessionEvent);
  const run = (count: number) => Promise.all(sessions.slice(0, count).map(({ agent }) => agent.prompt("Go on.")));
  return compare(
    "a reply in ten sessions at once, against one",
    () => run(10),
    () => run(1),
    1.2,
  );
}

const benchmark: Benchmark = async () => {
  const folder = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  const server = await startModelServer();
  // Set before the host exists and before any session is created, and equal to the folder into
  // which the server installs itself, so that both sides look in the same place.
  process.env["TOLVAN_CODING_AGENT_DIR"] = join(folder, "agent");
  server.install(join(folder, "agent"));
  const host = new SessionHost({
    t: (key, values) => translate("en", key, values),
    trusted: () => true,
    files: { treeStatus: async () => null, search: async () => [] },
    // Reads the list at every change, as a listener would, so that this cost is part of the
    // timings.
    onChange: () => host.list(),
    onUnseenRun() {},
    onDecision() {},
  });
  try {
    // Each element is awaited before the next begins, so no benchmark runs beside another.
    return [
      await opening(host, folder),
      await publishing(host, folder),
      await counting(host, folder),
      await together(host, folder, server),
    ];
  } finally {
    await host.dispose();
    await server.close();
    rmSync(folder, { recursive: true, force: true });
  }
};

export default benchmark;
