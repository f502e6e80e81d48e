// The built program is killed at random moments of its work. TOLVAN_KILLS=100 makes a long trial of it.
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { DATA, processesWith } from "../src/testing/faults";
import { writeFiles } from "../src/testing/folders";
import { openApp } from "../src/testing/open-app";
import { runProgram } from "../src/testing/program";

const KILLS = Number(process.env["TOLVAN_KILLS"] ?? 3);
const LONGEST_WORK_MS = 1500;
/**
 * The closing dot is part of the match. A line cut off by the kill does not count, and
 * message-1-1. cannot be found inside message-1-12.
 */
const MESSAGE = /message-\d+-\d+\./g;

/** Opens a session with a busy terminal, then sends messages without end and prints each one that was confirmed. */
const driver = (workspaceId: string, lingering: string) => `
  import { writeSync } from "node:fs";
  import { setTimeout as sleep } from "node:timers/promises";
  const { shell } = await import(${JSON.stringify(join(ROOT, "dist", "main", "index.js"))});
  const [window] = shell.windows();
  await new Promise((ready) => window.on("ready", ready));
  async function request(...call) {
    const script = "tolvan.request(..." + JSON.stringify(call) + ")";
    const answer = await new Promise((done) => window.later(({ session }) => done(session.evaluate(script))));
    if (answer.kind === "error") throw new Error(answer.message);
    return answer.value;
  }
  const start = { location: { kind: "local" }, model: null, approval: { tier: "yolo", plan: false } };
  const { sessionId } = await request("session.create", { workspaceId: "${workspaceId}", ...start });
  const { tabId } = await request("terminal.open", { sessionId, shell: null });
  await request("terminal.write", { sessionId, tabId, data: ${JSON.stringify(`(${lingering})\r`)} });
  for (let count = 0; ; count++) {
    const text = "message-" + process.env.ROUND + "-" + count + ".";
    await request(count % 3 ? "session.followUp" : "session.prompt", { sessionId, text, images: [] });
    writeSync(1, text + "\\n");
    await sleep(Math.random() * 80);
  }`;

/**
 * Collects the messages from all files with this ending, at any depth, and keeps duplicates. The
 * folder must exist, as reading a missing one throws; the test creates both with .keep files,
 * since a kill may come before the program has made them.
 */
function messagesIn(folder: string, ending: string): string[] {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(ending));
  return files.flatMap((name) => readFileSync(join(folder, name), "utf8").match(MESSAGE) ?? []);
}

test.runIf(process.platform === "linux")(
  "killed at any moment, it loses no confirmed message and leaves no process",
  { timeout: 60_000 * (KILLS + 1) },
  async () => {
    // The driver imports the built main program from dist, so the build has to come first.
    execFileSync(process.execPath, [join(ROOT, "scripts", "build.js")]);
    const app = await openApp();
    const { home, agentDir, server } = app;
    const { workspaceId } = await app.addProject();
    // This first run only sets up the home folder and its project. It must have ended before the
    // driver opens the same folder.
    await app.quit();
    // Under this name it is found again, like the browser's processes.
    const lingering = `exec -a ${home}/lingering sleep 300`;
    // A server that starts and never answers, so each round also has a child process that is stuck
    // in its start.
    const silentServer = { command: "bash", args: ["-c", lingering] };
    // The extension delays about one message in five by 150 ms, which gives a kill more chances to
    // fall between the sending of a message and its storage.
    writeFiles(home, {
      "drive.mjs": driver(workspaceId, lingering),
      ".tolvan/agent/mcp.json": JSON.stringify({ mcpServers: { silentServer } }),
      ".tolvan/agent/extensions/slow.js": `export default (api) =>
        api.on("input", () => new Promise((done) => setTimeout(done, Math.random() < 0.2 ? 150 : 0, { action: "continue" })));`,
      [`${DATA}/drafts/.keep`]: "",
      ".tolvan/agent/sessions/.keep": "",
    });
    // The ignored TERM is inherited by the sleeping process, so a polite request does not end it.
    // It runs in the background with its output in a file, and the call itself returns after 0.1
    // seconds.
    const command = `(trap "" TERM; ${lingering}) > log 2>&1 & sleep 0.1`;
    server.respond(() => (Math.random() < 0.3 ? toolCall("bash", { command }) : { text: "Done.", delayMs: 30 }));

    const confirmed: string[] = [];
    for (let round = 1; round <= KILLS; round++) {
      const program = runProgram(join(home, "drive.mjs"), home, { ROUND: String(round) });
      // Every fifth kill falls into the start.
      if (round % 5 !== 0) await expect.poll(() => program.output, { timeout: 50_000 }).toContain("message-");
      await sleep(Math.random() * LONGEST_WORK_MS);
      // SIGKILL cannot be caught, so the program has no chance to save or tidy up.
      program.child.kill("SIGKILL");
      await program.ended;

      // The driver prints a message only after its request was answered, so the output lists what
      // was confirmed. The list grows over all rounds, which means a later start may not lose an
      // earlier message either.
      confirmed.push(...(program.output.match(MESSAGE) ?? []));
      const stored = new Set(messagesIn(join(agentDir, "sessions"), ".jsonl"));
      const kept = new Set(messagesIn(join(home, DATA, "drafts"), ".json"));
      // A message may be in a session or back among the drafts. One that was stored but never
      // printed is no failure, as the kill may have come between the two.
      expect(confirmed.filter((text) => !stored.has(text) && !kept.has(text))).toEqual([]);
      // Processes take a moment to go, hence the poll. The lingering ones carry the home folder in
      // their name and are found by it.
      await expect.poll(() => processesWith(`${home}/`)).toEqual([]);
      if (round < KILLS) continue;
      // Found in both places: this is counted for the report and does not fail the trial.
      const twice = confirmed.filter((text) => stored.has(text) && kept.has(text));
      console.log(
        `${KILLS} kills: ${confirmed.length} messages, ${kept.size} back in a box, ${twice.length} also sent.`,
      );
    }
  },
);
