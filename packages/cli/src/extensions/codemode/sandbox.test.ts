/*
 * Runs scripts in the sandbox with no session around it, against a small host that records what is
 * printed and called. The tests cover the order and grouping of calls, what a script can reach,
 * the limits, and stopping. The sandbox reports a script's end as a value: undefined for success,
 * otherwise a sentence, so the tests compare failures and do not catch errors.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { runScript, SCRIPT_LIMITS, type ScriptHost, type ScriptLimits } from "./sandbox";

/**
 * The fake host answers each call with its own arguments as JSON, and marks the tool "broken" as
 * failed. Each batch holds the names handed over together. Members in own replace these defaults,
 * and limits replace single values of the usual ones.
 */
async function run(code: string, limits: Partial<ScriptLimits> = {}, own: Partial<ScriptHost> = {}) {
  const printed: string[] = [];
  const batches: string[][] = [];
  const host: ScriptHost = {
    signal: new AbortController().signal,
    print: (text) => printed.push(text),
    async call(calls) {
      batches.push(calls.map(({ name }) => name));
      return calls.map(({ name, json }) => ({ text: json, isError: name === "broken" }));
    },
    ...own,
  };
  const failure = await runScript(code, host, { ...SCRIPT_LIMITS, ...limits });
  return { failure, printed, batches };
}

test("a script awaits its calls, some at a time, catches a failed one, and its last calls need no await", async () => {
  // With two calls at once, three calls make batches of two and one. The call of "last" is not
  // awaited, yet it must be made before the script counts as ended.
  const code = `const all = await Promise.all([1, 2, 3].map((n) => tools.a({ n })));
    console.log("all", all.map((text) => JSON.parse(text).n));
    try { await tools.broken({ why: "汉" }); } catch (error) { console.log(error.message); }
    tools.last();
    return { done: true };`;
  expect(await run(code, { callsAtOnce: 2 })).toEqual({
    failure: undefined,
    printed: ["all [1,2,3]", '{"why":"汉"}', '{"done":true}'],
    batches: [["a", "a"], ["a"], ["broken"], ["last"]],
  });
});

test("a text keeps its NUL characters on the way in and out", async () => {
  const { printed } = await run("return await tools.a()", {}, { call: async () => [{ text: "a\0b", isError: false }] });
  expect(printed).toEqual(["a\0b"]);
});

test("a script reaches nothing of this computer", async () => {
  // The constructor of a function builds new functions from text, and those run in the global
  // scope, so this gets at the real global object. The one line "[]" shows that no listed name
  // exists there and that neither import succeeded.
  const { printed } = await run(`const outside = console.log.constructor("return globalThis")();
    console.log(["process", "require", "fetch", "std", "os", "WebAssembly"].filter((name) => name in outside));
    for (const name of ["node:fs", "os"]) await import(name).then(() => console.log(name), () => {});`);
  expect(printed).toEqual(["[]"]);
});

// Each row gives a script, the limits that it changes and a part of the expected sentence. Several
// catch errors in an endless loop, so a limit must end the script for good and not merely throw
// into it. 200 ms is told as 0.2 seconds, and 2 ** 25 bytes as 32 MB.
test.each<[string, Partial<ScriptLimits>, string]>([
  ["\nlet = = 1", {}, "SyntaxError at line 2"],
  ["await tools.a();\n\nnull.x", {}, "TypeError at line 3"],
  ["await tools.a();\nawait tools.broken();\nreturn 1", {}, "Error at line 2: {}"],
  ["for (;;) try { for (;;); } catch {}", { timeMs: 200 }, "computed for more than 0.2 seconds"],
  ["/^(a+)+$/.test('a'.repeat(60) + '!')", { timeMs: 200 }, "computed for more than"],
  ["const all = []; for (;;) all.push(new Uint8Array(1e6));", { memoryBytes: 2 ** 25 }, "more than 32 MB"],
  ["let all = {}; for (;;) all = { all };", { memoryBytes: 2 ** 25 }, "more than 32 MB"],
  ["throw { code: 7 }", {}, 'threw {"code":7}'],
  ["throw undefined", {}, "threw undefined"],
  ["throw { toJSON: () => null.x, toString: () => '[ [ ] ]' }", {}, "threw [ [ ] ]"],
  ["const f = () => f() + 1; f();", {}, "stack overflow"],
  ["for (;;) try { console.log(''); } catch {}", { sentCharacters: 10_000 }, "printed or sent too much"],
  ["for (;;) try { await tools.a(); } catch {}", { calls: 3 }, "more than 3 tool calls"],
  ["await new Promise(() => {})", {}, "will never happen"],
])("%j ends with a sentence", async (code, limits, sentence) => {
  expect((await run(code, limits)).failure).toContain(sentence);
});

test("waiting for a call is not the script's time, and a stop ends a script that spins", async () => {
  const stop = new AbortController();
  // The answer takes 2100 ms against a limit of 2000, so the run passes only if waiting is left
  // out of the count.
  const slow = { call: () => sleep(2100, [{ text: "", isError: false }]) };
  const [waited, stopped] = await Promise.all([
    run("await tools.a()", { timeMs: 2000 }, slow),
    run("console.log(1); for (;;);", {}, { signal: stop.signal, print: () => stop.abort() }),
  ]);
  expect([waited.failure, stopped.failure]).toEqual([undefined, "The script was stopped."]);
});
