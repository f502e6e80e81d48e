// Whole sessions against a provider that refuses what real ones refuse.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type RecordedRequest, type ScriptedApi, toolCall } from "@tolvan-ai/ai/testing";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { Rig } from "../testing";
import { conversationOf, resultTexts, sessionFileOf, testRig } from "../testing/in-tests";

// Runs sessions against a scripted server that records requests and keeps a list of refusals. The
// suite repeated for each API changes mode, date, rules, tools and model between prompts, and work
// checks after its prompt that nothing was refused. The single tests after it cover model choice,
// compaction and broken arguments. Faked dates and environment variables are undone after each
// test, since they would leak into the next.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const MODELS: [ScriptedApi, string, string][] = [
  ["anthropic-messages", "claude-sonnet-5-6", "claude-opus-5-6"],
  ["openai-responses", "gpt-6.2-sol", "gpt-6.3-astra"],
  ["openai-completions", "deepseek-flash", "kimi-k3"],
];
const MCP_SERVER = fileURLToPath(new URL("../extensions/mcp/fixtures/tools-server.js", import.meta.url));
const read = toolCall("read", { path: "a.txt" });

/** One message, answered with thinking before each call and before the last words. */
async function work(rig: Rig, message: string, ...calls: object[]): Promise<void> {
  const replies = [...calls, { text: "Done." }];
  // Two calls make three replies, steps 0 to 2, and the closing "Done." ends the run. The reply is
  // spread last, so thinking of its own would win over the generated one.
  rig.server.reply(...replies.map((reply, step) => ({ thinking: `About ${message}, step ${step}.`, ...reply })));
  await rig.session.prompt(message);
  expect([rig.server.refusals, conversationOf(rig).at(-1)]).toEqual([[], "assistant: Done."]);
}

/** What a provider's cache compares, as one text that a longer request goes on from. */
function promptOf({ body }: RecordedRequest): string {
  // Absent fields become null and keep their place. Closing quotes and brackets are cut so that a
  // prefix can match: ["S",null,null,[{"c":"x"}]] ends at "x, and the same request with a second
  // message still begins with that text.
  const parts = [body["system"], body["instructions"], body["tools"], body["messages"] ?? body["input"]];
  return JSON.stringify(parts, (key, value) => (key === "cache_control" ? undefined : value)).replace(/["\]}]+$/, "");
}

describe.each(MODELS)("%s", (api, id, otherId) => {
  const start = () =>
    testRig({
      api,
      models: [id, otherId].map((id) => ({ id, reasoning: true, contextWindow: 200_000 })),
      files: { "a.txt": "A", "AGENTS.md": "Use tabs." },
      settings: { defaultThinkingLevel: "high", compaction: { keepRecentTokens: 60 } },
    });
  const plan = toolCall("exit_plan_mode", { plan: "# Read it" });

  test("through plan mode, midnight and a reopening, each request begins with the whole one before", async () => {
    // Only Date is faked, so real timers keep running. The clock starts ten minutes before
    // midnight and is later set to one minute past it.
    vi.useFakeTimers({ toFake: ["Date"], now: new Date(2030, 0, 1, 23, 50), shouldAdvanceTime: true });
    const rig = await start();
    rig.user.onPlan = () => ({ kind: "approve", mode: "default", goal: false });
    await work(rig, "Look", read);
    rig.session.setApprovalMode("plan");
    await work(rig, "Plan", read, plan, read);
    // The mode changes while a reply streams, and the day while the next one does.
    const changing = { ...read, onPiece: () => rig.session.setApprovalMode("plan") };
    await work(rig, "On", changing, { ...read, onPiece: () => vi.setSystemTime(new Date(2030, 0, 2, 0, 1)) });
    await rig.open(sessionFileOf(rig));
    await work(rig, "Again");

    const prompts = rig.server.requests.map(promptOf);
    // Each prompt is held against the one before; the first is held against an empty string and
    // passes. A filter leaves the offending prompts in the failure output.
    expect(prompts.filter((prompt, index) => !prompt.startsWith(prompts[index - 1] ?? ""))).toEqual([]);
    const notes = [...(prompts.at(-1) ?? "").matchAll(/<system-note>([A-Z][^.]*)/g)].map(([, note]) => note);
    // One note for each change, in order. The reopening adds none and repeats none.
    expect(notes).toEqual([
      "Plan mode is on",
      "Plan mode is off: you may change things again",
      "Plan mode is on",
      "The date is now Wed Jan 02 2030",
    ]);
    const replies = rig.server.requests.at(-1)?.messages.filter(({ role }) => role === "assistant");
    // Thinking must stay on every earlier assistant message, also after the session was read back
    // from its file.
    expect(replies?.filter(({ thinking }) => !thinking)).toEqual([]);
  });

  test("a session with thinking outlasts every change of what stands before it", async () => {
    const rig = await start();
    const { server } = rig;
    rig.user.onPlan = () => ({ kind: "approve", mode: "default", goal: false });
    await work(rig, "Look", read, read);
    await work(rig, "/plan Think first", read, plan, read);

    // The rules file changes what stands before the existing messages, and work then fails if the
    // server refuses the old thinking behind the new rules.
    writeFileSync(join(rig.cwd, "AGENTS.md"), "Use spaces.");
    await rig.session.reload();
    await work(rig, "With new rules", read);
    expect(server.requests.at(-1)?.system).toContain("Use spaces.");

    const late = { command: process.execPath, args: [MCP_SERVER, "stdio"], exposure: "direct" };
    writeFileSync(join(rig.agentDir, "mcp.json"), JSON.stringify({ mcpServers: { late } }));
    await rig.session.reload();
    // The reload may resolve before the server's tools are there, so the test polls before calling
    // one. That call makes a further tool appear, which changes the tool list in mid-session.
    await expect.poll(() => rig.session.getActiveToolNames()).toContain("mcp__late__grow");
    await work(rig, "Let a tool come", toolCall("mcp__late__grow"), read);
    await expect.poll(() => rig.session.getActiveToolNames()).toContain("mcp__late__grown");

    // This prompt has to resolve although its request fails. It does not go through work, which
    // would expect "Done." as the last words.
    server.reply({ thinking: "Half a thought", error: { status: 400 } });
    await rig.session.prompt("This fails");
    await work(rig, "After the failure", read);

    // Switches away and back, so each model meets thinking that the other one produced.
    for (const next of [otherId, id]) {
      const model = rig.session.modelRuntime.getModel("scripted", next);
      expect.assert(model);
      await rig.session.setModel(model);
      await work(rig, `With ${next}`, read);
    }

    rig.session.setApprovalMode("plan");
    await work(rig, "Before the compaction", read);
    server.reply("The gist.");
    await rig.session.compact();
    await work(rig, "After the compaction", read);
    const last = JSON.stringify(server.requests.at(-1)?.messages);
    // The summary comes first, then the note that plan mode is on, then the newest turn:
    // compaction must not lose the mode. The next check wants the recent message kept word for
    // word.
    expect(last).toMatch(/The gist\..*Plan mode is on.*About After the compaction/);
    expect(last).toContain("Before the compaction");
  });
});

test("a key in the environment alone gives the provider's current model", async () => {
  const rig = await testRig({ signedIn: false, models: [{ id: "claude-opus-7" }, { id: "claude-sonnet-7" }] });
  vi.stubEnv("ANTHROPIC_API_KEY", rig.server.apiKey);
  // A first message waits only so long for the list.
  const timeout = vi.spyOn(AbortSignal, "timeout").mockImplementation(() => new AbortController().signal);
  // The replaced timeout never fires, so a slow model list cannot be cut off. The afterEach above
  // does not restore this spy.
  onTestFinished(() => timeout.mockRestore());
  const anthropic = { baseUrl: rig.server.baseUrl("anthropic-messages") };
  writeFileSync(join(rig.agentDir, "models.json"), JSON.stringify({ providers: { anthropic } }));
  await rig.open();
  await work(rig, "Hello");
  expect(rig.server.requests).toMatchObject([{ model: "claude-sonnet-7", body: { output_config: { effort: "low" } } }]);
  // Reopening must bring back the same model and thinking level from the session file.
  await rig.open(sessionFileOf(rig));
  expect([rig.session.model?.id, rig.session.thinkingLevel]).toEqual(["claude-sonnet-7", "low"]);
});

test("where the output counts against the window, a long session compacts before it is refused", async () => {
  const models = [{ id: "m", contextWindow: 131_072, maxTokens: 32_768 }];
  const rig = await testRig({ models });
  rig.server.respond(({ tools }) => (tools.length > 0 ? "Done." : "The gist."));
  // At four characters to a token, each prompt adds 10,000, so thirteen make 130,000. That fits
  // the window of 131,072 but not the 98,304 left once 32,768 are set aside for output.
  for (let turn = 0; turn < 13; turn++) await rig.session.prompt("word".repeat(10_000));
  // Exactly one compaction is expected, started by the threshold and not by a refused request.
  expect([rig.server.refusals, rig.eventsOf("compaction_start")]).toMatchObject([[], [{ reason: "threshold" }]]);
});

test("a summary that was cut off replaces nothing", async () => {
  const rig = await testRig();
  await work(rig, "Hello");
  rig.server.reply({ text: "## Goal\nThe user wan", truncated: true });
  // The truncated summary must reject the call and also leave no compaction entry in the branch.
  await expect(rig.session.compact()).rejects.toThrow("cut off");
  expect(rig.session.sessionManager.getBranch().map(({ type }) => type)).not.toContain("compaction");
});

test("arguments that are not JSON are reported as that, with the place", async () => {
  const rig = await testRig();
  // In the first call the string closes after "echo ", so parsing stops at the h, index 19. The
  // second simply ends inside its string, and no position is asked for there.
  await work(rig, "Run it", toolCall("bash", '{"command": "echo "hi""}'), toolCall("bash", '{"command": "ls'));
  expect(resultTexts(rig)).toEqual([
    expect.stringMatching(/not a valid JSON object.* position 19.*after: \{"command": "echo "$/),
    expect.stringMatching(/not a valid JSON object.*after: \{"command": "ls$/),
  ]);
});
