// What the built-in extensions cost a session that does not use them, and what a large MCP server costs a request.
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { builtInExtensions } from "@tolvan-ai/cli";
import { startRig } from "@tolvan-ai/cli/testing";
import { RunningApp } from "../src/testing/app";
import { type Benchmark, median, type Row, ratioRow, timeMs } from "./measure";

const TOOLS = 500;
const INLINE_BUDGET = 3000;
const CHARACTERS_PER_TOKEN = 4;
/**
 * Resolved from the working directory, so the benchmark has to be started in the repository's
 * root.
 */
const SERVER = join(process.cwd(), "packages/cli/src/extensions/mcp/fixtures/tools-server.js");

/**
 * A leading minus turns an extension off. The list comes from the package itself, so a new
 * built-in extension is covered without a change here.
 */
const ALL_OFF = { extensions: builtInExtensions.map(({ name }) => `-builtin:${name}`) };

/** The two take turns, so that a busy moment of the machine hits both. */
async function onAgainstOff(what: string, rounds: number, time: (on: boolean) => Promise<number>): Promise<Row> {
  const [onMs, offMs]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    onMs.push(await time(true));
    offMs.push(await time(false));
  }
  // Medians, so that a few slow rounds do not move the ratio. 110 ms against 100 ms just meets the
  // aim.
  return ratioRow(`${what}, built-in extensions on against off`, median(onMs), median(offMs), 1.1);
}

/** From the page's request to its answer. */
async function inTheApplication(): Promise<Row> {
  const app = await RunningApp.launch();
  try {
    const { workspaceId } = await app.addProject();
    return await onAgainstOff("Making a session in the application", 60, async (on) => {
      // The settings are put in place before each session is made, and outside the measured time,
      // since the two kinds take turns in one application.
      app.server.install(app.agentDir, { settings: on ? { extensions: [] } : ALL_OFF });
      const start = performance.now();
      const sessionId = await app.createSession(workspaceId);
      const ms = performance.now() - start;
      // Also outside the time. It keeps 120 sessions from gathering and slowing the later rounds.
      await app.request("session.delete", { sessionId });
      return ms;
    });
  } finally {
    await app.close();
  }
}

/** Shows what the extensions add, which the rest of the application hides in its noise. */
async function inThePackage(): Promise<Row> {
  const rigs = { on: await startRig(), off: await startRig({ settings: ALL_OFF }) };
  // Takes the aim out of the row: this figure informs, and only the one for the whole application
  // can miss its target.
  const { aim: _ofTheWhole, ...row } = await onAgainstOff("Making only the agent's part of it", 300, async (on) => {
    const rig = on ? rigs.on : rigs.off;
    // Ends the previous runtime before the clock starts, so only the opening is measured.
    await rig.runtime.dispose();
    return timeMs(() => rig.open());
  });
  await Promise.all([rigs.on.close(), rigs.off.close()]);
  return row;
}

async function requestLength(mcpServers: object): Promise<number> {
  const rig = await startRig({ agentFiles: { "mcp.json": JSON.stringify({ mcpServers }) } });
  // Servers connect in the background. A prompt sent too early would go out without their tools,
  // and the growth would look like nothing.
  while (rig.user.status("mcp")?.includes("connecting")) await sleep(20);
  // A connected server leaves no status behind, so one that remains after connecting tells of a
  // failure.
  if (rig.user.status("mcp")) throw new Error(`The server did not start: ${rig.user.notices.at(-1)?.message}`);
  rig.server.reply("Hello.");
  await rig.session.prompt("Hi");
  await rig.close();
  // The first request holds the system prompt, the tools and "Hi". Its length is in characters,
  // not bytes.
  return JSON.stringify(rig.server.requests[0]?.body).length;
}

async function requestGrowth(): Promise<Row> {
  const many = { command: process.execPath, args: [SERVER, "stdio"], env: { MORE_TOOLS: String(TOOLS) } };
  // The same request without a server is subtracted, which leaves only what the tools add. 12,000
  // characters more would count as 3,000 tokens, the most that the aim allows.
  const characters = (await requestLength({ many })) - (await requestLength({}));
  const what = `Growth of a request with ${TOOLS} MCP tools`;
  return { what, value: characters / CHARACTERS_PER_TOKEN, unit: "tokens", aim: { atMost: INLINE_BUDGET } };
}

/**
 * The awaits run one after the other, so no measurement disturbs the next.
 */
export default (async () => [
  await inTheApplication(),
  await inThePackage(),
  await requestGrowth(),
]) satisfies Benchmark;
