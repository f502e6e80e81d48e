// With thousands of stored sessions, a run's start or end costs what it costs with a few, and a search holds nobody up.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { startModelServer } from "@tolvan-ai/ai/testing";
import { SessionManager } from "@tolvan-ai/cli";
import { FileIndex } from "../src/main/files/file-index";
import { DesktopStore } from "../src/main/frame/store";
import { SessionCatalog } from "../src/main/projects/session-catalog";
import { SessionDirectory } from "../src/main/projects/sessions";
import { saveWorkspace } from "../src/main/projects/workspaces";
import { SessionHost } from "../src/main/session/session-host";
import { ProjectTrust } from "../src/main/settings/project-trust";
import { type Translate, translate } from "../src/shared/strings";
import { applyWorkspacesEvent } from "../src/shared/workspaces";
import { followStream } from "../src/testing/stream-follower";
import { longBranch } from "./long-session";
import { type Benchmark, compare, type Row, timeMs } from "./measure";

/**
 * With 67 stored sessions each, 30 projects hold 2,010, which the labels call 2,000; with one each
 * they hold the 30 of the comparison.
 */
const PROJECTS = 30;
const RUNNING = 10;

/**
 * Gives `count` sessions the same entries, turned into text once, under a header of their own. The
 * files are written past the session manager, so their folder has to be made first.
 */
function storeSessions(folder: string, count: number): void {
  const entries = longBranch(60).map((entry) => `${JSON.stringify(entry)}\n`);
  const sessionDir = SessionManager.create(folder).getSessionDir();
  mkdirSync(sessionDir, { recursive: true });
  for (let made = 0; made < count; made++) {
    const header = SessionManager.create(folder, sessionDir).getHeader();
    writeFileSync(join(sessionDir, `${header.id}.jsonl`), `${JSON.stringify(header)}\n${entries.join("")}`);
  }
}

/**
 * Builds one complete set of store, host and directory under `root`, while the agent's folder is
 * shared between the sets. The two desks thus differ in the number of stored sessions, and in
 * nothing else that is passed in.
 */
async function desk(root: string, agentDir: string, storedEach: number) {
  const trust = new ProjectTrust(agentDir);
  const store = DesktopStore.open(join(root, "state.json"));
  const t: Translate = (key, values) => translate("en", key, values);
  const host = new SessionHost({
    t,
    trusted: (folder) => trust.trusted(folder),
    files: { treeStatus: async () => null, search: async () => [] },
    // `directory` is declared further down. That works because the first change can come only from
    // `host.create` in the loop, by which time the constant has its value.
    onChange: () => directory.stream.publishOpen(),
    onUnseenRun() {},
    onDecision() {},
  });
  const services = { store, host, catalog: new SessionCatalog(), files: new FileIndex() };
  const directory: SessionDirectory = new SessionDirectory({ ...services, trash: async () => {}, t });
  for (let project = 0; project < PROJECTS; project++) {
    const folder = join(root, `project-${project}`);
    mkdirSync(folder, { recursive: true });
    storeSessions(folder, storedEach);
    const { id } = saveWorkspace(store, folder, { name: "Project", icon: "P", color: "#112233" });
    // The first ten projects also get a live session each, beside the stored ones; these are what
    // `run` prompts.
    if (project < RUNNING) await host.create(id, folder);
  }
  followStream(directory.stream, applyWorkspacesEvent);
  // Prompts all live sessions at once and ends when the last has its answer, so one slow run shows
  // in the total.
  const run = () => Promise.all(host.list().map(({ id }) => host.session(id).agent.prompt("Go on.")));
  return { host, directory, run };
}

/**
 * Reports the longest single delay of the event loop, not the duration of the work, which goes
 * into the detail only. Work that takes seconds but yields often passes; one block of 60 ms does
 * not.
 */
async function longestHold(what: string, work: () => Promise<unknown>): Promise<Row> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const totalMs = await timeMs(work);
  delay.disable();
  // The histogram counts in nanoseconds: a maximum of 50,000,000 is 50 ms, just within the aim.
  return { what, value: delay.max / 1e6, unit: "ms", aim: { atMost: 50 }, detail: `${totalMs.toFixed(0)} ms in all` };
}

const benchmark: Benchmark = async () => {
  const root = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  const agentDir = join(root, "agent");
  const server = await startModelServer();
  // Has to come before the desks are built, as storing their sessions already asks the session
  // manager for a folder.
  process.env["TOLVAN_CODING_AGENT_DIR"] = agentDir;
  server.install(agentDir);
  server.respond(() => "Done.");
  const [few, many] = [await desk(join(root, "few"), agentDir, 1), await desk(join(root, "many"), agentDir, 67)];
  try {
    await few.directory.refresh();
    // The order matters: the first row is also the refresh of the larger desk, so the search and
    // the runs after it find its sessions listed. The smaller desk had its refresh above, untimed,
    // to be in the same state for the comparison.
    return [
      await longestHold("longest hold while listing 2,000 sessions", () => many.directory.refresh()),
      await longestHold("longest hold while searching them in vain", () => many.directory.search("absent word", null)),
      await compare("ten runs beside 2,000 stored sessions, against 30", many.run, few.run, 1.3),
    ];
  } finally {
    await Promise.all([few.host.dispose(), many.host.dispose()]);
    await server.close();
    rmSync(root, { recursive: true, force: true });
  }
};

export default benchmark;
