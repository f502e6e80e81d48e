// Whatever a user does in whatever order, the events keep their order and no message is lost.
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { contextTooLong, type Reply, rateLimited, toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { AgentSessionEvent } from "../api/events";
import { textOf } from "../api/messages";
import type { AgentSession } from "../session";
import { SessionManager } from "../session-manager";
import { testRig } from "../testing/in-tests";

/**
 * Starts randomly chosen session operations without waiting for the one before, then checks that
 * nothing went missing. One picker per seed chooses the operations, the pauses and the main
 * conversation's replies, while watchOrder collects faults from the events. Prompts that resolved
 * go to accepted and texts handed back by clearQueue to takenBack. After disposal, the stored user
 * messages and takenBack together must equal accepted.
 */
const STEPS = 80;
const SEEDS = [2, 9, 13, 15, 17, 20];
const REFUSALS =
  /^(Wait for the agent|There is nothing to|The conversation (is already|could not)|The session is closed)/;

const REPLIES: Reply[] = [
  "Done.",
  "Done.",
  { text: "One word after another.", tokensPerSecond: 1000 },
  { text: "That was a lot.", usage: { input: 199_000 } },
  toolCall("write", { path: "a.txt", content: "a" }),
  toolCall("read", { path: "a.txt" }),
  toolCall("agent", { description: "Look", prompt: "Look around." }),
  toolCall("agent", { description: "Look", prompt: "Look around.", run_in_background: false }),
  toolCall("update_goal", { status: "complete", evidence: "It is done." }),
  rateLimited(0),
  contextTooLong(),
];

/**
 * A multiplicative generator: seed 2 gives state 15,838, then 764,516,098, which picks index 13 of
 * 15 items. A seed of 0 would keep the state at 0. An empty list yields undefined, because the
 * index is NaN, so callers must allow for it.
 */
function picker(seed: number) {
  let state = seed * 7919;
  return <Item>(items: readonly Item[]): Item | undefined => {
    state = (state * 48_271) % 2_147_483_647;
    return items[state % items.length];
  };
}

/** Each pair opens and closes in turn; a retry may be announced several times before its one end. */
const PAIRS = [
  ["agent_start", "agent_settled"],
  ["compaction_start", "compaction_end"],
  ["auto_retry_start", "auto_retry_end"],
] as const;

function watchOrder(session: AgentSession, faults: string[]): () => string[] {
  const open = new Set<string>();
  // push returns the new length, so the result is truthy even after a fault, and a doubled start
  // still enters the open set.
  const check = (holds: boolean, event: AgentSessionEvent, what: string) =>
    holds || faults.push(`${event.type}: ${what}`);
  const checkPairs = (event: AgentSessionEvent) => {
    for (const [start, end] of PAIRS) {
      if (event.type === start)
        check(start === "auto_retry_start" || !open.has(start), event, "twice") && open.add(start);
      // A retry may end twice: as a success when its reply begins to stream, then as a failure
      // when that reply breaks off.
      if (event.type === end) check(open.delete(start) || end === "auto_retry_end", event, "without a start");
    }
  };
  session.subscribe((event) => {
    // Runs first, so that agent_settled has already removed agent_start when the check below
    // expects an empty set.
    checkPairs(event);
    if (event.type === "agent_start") check(!session.isCompacting, event, "while summarizing");
    if (event.type === "turn_start") check(open.has("agent_start") && !session.isCompacting, event, "out of turn");
    if (event.type === "compaction_end") check(!session.isCompacting, event, "still compacting");
    if (event.type === "agent_settled") check(!session.isStreaming && open.size === 0, event, `open: ${[...open]}`);
    // Call ids share the set with the pairs. The toolResult message closes a call, not the end of
    // its execution, so a call without a result is still open when the run settles.
    if (event.type === "tool_execution_start" && !event.parentToolCallId) open.add(event.toolCallId);
    if (event.type === "message_end" && event.message.role === "toolResult") open.delete(event.message.toolCallId);
  });
  return () => [...open];
}

test.for(SEEDS)("random operations, seed %i", async (seed) => {
  const pick = picker(seed);
  const rig = await testRig({ settings: { compaction: { keepRecentTokens: 20 } } });
  const { session } = rig;
  const faults: string[] = [];
  const stillOpen = watchOrder(session, faults);
  const accepted: string[] = [];
  const takenBack: string[] = [];
  const takeBack = () => {
    const { steering, followUp } = session.clearQueue();
    takenBack.push(...[...steering, ...followUp].map(({ text }) => text));
  };
  rig.server.respond(({ tools, firstText }) =>
    tools.length === 0 || firstText === "Look around." ? "So." : pick(REPLIES),
  );

  // A prompt that rejects never reaches accepted, so a refused message that was stored all the
  // same fails the final comparison.
  const send = (streamingBehavior: "steer" | "followUp") => async (step: number) => {
    await session.prompt(`message ${step}`, { streamingBehavior });
    accepted.push(`message ${step}`);
  };
  const move = (summarize: boolean) => () => {
    const entry = pick(session.sessionManager.getEntries());
    return entry && session.navigateTree(entry.id, { summarize });
  };
  const operations: ((step: number) => unknown)[] = [
    ...[send("steer"), send("steer"), send("followUp"), send("followUp"), move(true), move(false), takeBack],
    () => session.abort(),
    () => session.abortRetry(),
    () => session.abortCompaction(),
    () => session.compact(),
    () => session.reload(),
    () => session.prompt("/goal Finish"),
    () => session.undoTurn(pick(session.getTurnFileChanges())?.turnId ?? ""),
    () => session.sendCustomMessage({ customType: "note", content: "Note", display: true }, { triggerTurn: true }),
  ];
  const started: Promise<unknown>[] = [];
  // Being async, this turns a synchronous throw into a rejection that the loop's catch can sort.
  const start = async (step: number) => pick(operations)?.(step);
  const refused = (error: Error) => REFUSALS.test(error.message) || faults.push(error.message);
  for (let step = 0; step < STEPS; step++) {
    // Closing begins at step 75, so the last five operations meet a session that is being
    // disposed.
    if (step === STEPS - 5) started.push(session.dispose());
    started.push(start(step).catch(refused));
    await pick([async () => {}, setImmediate, () => sleep(2), () => sleep(8)])?.();
  }
  await session.dispose();
  const entries = session.sessionManager.getEntries();
  await Promise.all(started);
  // What still waits once the operations have settled counts as given back, not as lost.
  takeBack();

  const stored = entries.flatMap((entry) => (entry.type === "message" ? [entry.message] : []));
  const sent = stored.flatMap((message) => (message.role === "user" ? [textOf(message.content)] : []));
  const failures = stored.flatMap((message) => (message.role === "assistant" && message.errorMessage) || []);
  expect([...faults, ...stillOpen(), ...rig.extensionErrors]).toEqual([]);
  // Sorting ignores order but keeps counts: a message both stored and given back appears twice
  // against once in accepted.
  expect([...sent, ...takenBack].sort()).toEqual(accepted.sort());
  expect(failures.filter((text) => !/Rate limit|too long|stopped/.test(text))).toEqual([]);
  if (session.sessionFile) expect(SessionManager.open(session.sessionFile).getEntries()).toEqual(entries);
});
