// Runs one script in QuickJS, which has no files, no network and no timers: only what is handed to it here.
// The thread ends with the script, so nothing is freed but what would pile up.
import { once } from "node:events";
import { parentPort, workerData } from "node:worker_threads";
import { newQuickJSWASMModuleFromVariant, newVariant, RELEASE_SYNC } from "quickjs-emscripten";

const PAGE_BYTES = 65_536;
/** What the engine's build asks for. */
const INITIAL_PAGES = 256;
const STACK_BYTES = 256 * 1024;
/** So that a flood of empty lines reaches the limit too. */
const LEAST_MESSAGE_CHARACTERS = 100;

/** @type {{ code: string, limits: import("./sandbox").ScriptLimits }} */
const { code, limits } = workerData;
if (!parentPort) throw new Error("This is a worker's script.");
const port = parentPort;

// A symbol, "then" and "toJSON" are what the language itself asks an object for. Texts cross as JSON, for the
// engine's bridge ends one at its first NUL.
const PRELUDE = `(print, call, main) => {
  const { parse, stringify } = JSON;
  const show = (value) => typeof value === "string" || value instanceof Error ? String(value) : stringify(value) ?? String(value);
  const log = (...values) => print(stringify("" + values.map(show).join(" ")));
  globalThis.console = { log, info: log, warn: log, error: log, debug: log };
  globalThis.tools = new Proxy({}, {
    get: (_, name) => typeof name !== "string" || name === "then" || name === "toJSON"
      ? undefined
      : (args = {}) => call(name, stringify(args)).then(parse),
  });
  return main().then((value) => { if (value !== undefined) log(value); });
}`;

// The engine's own limit counts wrongly in WebAssembly; that of its memory holds whatever is allocated.
const wasmMemory = new WebAssembly.Memory({ initial: INITIAL_PAGES, maximum: limits.memoryBytes / PAGE_BYTES });
const engine = await newQuickJSWASMModuleFromVariant(newVariant(RELEASE_SYNC, { wasmMemory }));
const vm = engine.newRuntime({ maxStackSizeBytes: STACK_BYTES }).newContext();

/** @type {{ call: import("./sandbox").ScriptCall, promise: import("quickjs-emscripten").QuickJSDeferredPromise }[]} */
const waiting = [];
let [sentCharacters, callCount] = [0, 0];

/** @param {import("./sandbox").WorkerMessage} message */
function send(message) {
  port.postMessage(message);
}

/**
 * Ends the thread, which a script cannot catch.
 * @param {string} [failure]
 */
function end(failure) {
  send({ kind: "end", failure });
  return process.exit();
}

/** @param {import("quickjs-emscripten").QuickJSHandle} handle */
function take(handle) {
  const text = vm.getString(handle);
  sentCharacters += Math.max(text.length, LEAST_MESSAGE_CHARACTERS);
  if (sentCharacters > limits.sentCharacters) end("The script printed or sent too much.");
  return text;
}

const stringify = vm.getProp(vm.getProp(vm.global, "JSON"), "stringify");

/**
 * Only texts leave the engine. Its `dump` would parse them, into more objects than this process has room for.
 * @param {import("quickjs-emscripten").QuickJSHandle} thrown
 */
function describe(thrown) {
  const text = vm.getString(thrown);
  // Without memory, the engine cannot even make its error.
  if (["", "null", "InternalError: out of memory"].includes(text)) {
    return `The script needed more than ${limits.memoryBytes / 1024 ** 2} MB of memory.`;
  }
  if (vm.typeof(vm.getProp(thrown, "message")) !== "string") {
    const json = vm.callFunction(stringify, vm.undefined, thrown);
    return `The script threw ${json.error ? text : vm.getString(json.value)}`.slice(0, 2000);
  }
  const [name, message, stack] = ["name", "message", "stack"].map((key) => vm.getString(vm.getProp(thrown, key)));
  const line = /script:(\d+)/.exec(stack ?? "")?.[1];
  return `${name}${line ? ` at line ${line}` : ""}: ${message}`.slice(0, 2000);
}

/** @param {{ error?: import("quickjs-emscripten").QuickJSHandle | undefined, value?: import("quickjs-emscripten").QuickJSHandle }} result */
const unwrap = ({ error, value }) => (error ? end(describe(error)) : (value ?? vm.undefined));

const print = vm.newFunction("print", (text) => send({ kind: "print", text: JSON.parse(take(text)) }));
const call = vm.newFunction("call", (name, json) => {
  if (++callCount > limits.calls) end(`The script made more than ${limits.calls} tool calls.`);
  const promise = vm.newPromise();
  waiting.push({ call: { name: take(name), json: take(json) }, promise });
  return promise.handle;
});

async function answerSome() {
  const asked = waiting.splice(0, limits.callsAtOnce);
  send({ kind: "calls", calls: asked.map((each) => each.call) });
  const [answers] = await once(port, "message");
  for (const [index, { promise }] of asked.entries()) {
    /** @type {import("./sandbox").ScriptAnswer} */
    const { text, isError } = answers[index];
    if (isError) vm.newError(text).consume(promise.reject);
    else vm.newString(JSON.stringify(text)).consume(promise.resolve);
  }
}

send({ kind: "started" });
// On the script's own first line, so that an error's line number is true.
const main = unwrap(vm.evalCode(`(async () => {${code}\n})`, "script"));
const done = unwrap(vm.callFunction(unwrap(vm.evalCode(PRELUDE, "prelude")), vm.undefined, print, call, main));
for (;;) {
  const jobs = vm.runtime.executePendingJobs();
  if (jobs.error) end(describe(jobs.error));
  const state = vm.getPromiseState(done);
  if (state.type === "rejected") end(describe(state.error));
  // Calls that the script did not await are still meant to happen.
  if (waiting.length > 0) await answerSome();
  else end(state.type === "pending" ? "The script waits for something that will never happen." : undefined);
}
