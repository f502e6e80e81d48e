// JSON files that several programs share: changed under a lock, replaced in one step, never overwritten when broken.
import { mkdirSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { errorCode, errorMessage, isRecord, parseJson, TaskQueues, UserError } from "./portable";
import { readStoredTextSync } from "./stored-text";
import { writeFileAtomicSync } from "./write-file";

type JsonObject = Record<string, unknown>;

/** A lock left by a program that died is taken over after this time. */
const STALE_MS = 10_000;
const LOCK_WAIT_MS = 30_000;
const LOCK_POLL_MS = 20;

/** The changes of a file begun in this process wait in line; only other programs are polled for. */
const changes = new TaskQueues();

/** The object in a small JSON file. A missing or empty file counts as an empty object. */
export function readJsonObject(path: string): JsonObject {
  const text = readStoredTextSync(path) ?? "";
  if (text.trim() === "") return {};
  const value = parseJson(text, path);
  if (!isRecord(value)) throw new UserError({ key: "failure.notJsonObject", values: { path } });
  return value;
}

function write(path: string, content: JsonObject): void {
  try {
    writeFileAtomicSync(path, `${JSON.stringify(content, null, 2)}\n`);
  } catch (error) {
    throw new Error(`${path} could not be written: ${errorMessage(error)}`, { cause: error });
  }
}

/** Reads the file under its lock, lets `change` edit the object in place, and writes it when it differs. */
export function updateJsonFile<Result>(
  path: string,
  change: (content: JsonObject) => Result | Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const update = async () => {
    const { content, save } = openForChange(path);
    const result = await change(content);
    save();
    return result;
  };
  return withFileLock(path, update, signal);
}

/** Does the work while no other, of this or another program, holds the path's lock. Nothing need be at the path. */
export function withFileLock<Result>(path: string, work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  return changes.run(path, async () => {
    const release = await lock(path, signal);
    try {
      return await work();
    } finally {
      release();
    }
  });
}

/** For files that this process never changes through `updateJsonFile`: it could not release that lock while waiting. */
export function updateJsonFileSync(path: string, change: (content: JsonObject) => void): void {
  const release = lockSync(path);
  try {
    const { content, save } = openForChange(path);
    change(content);
    save();
  } finally {
    release();
  }
}

function openForChange(path: string): { content: JsonObject; save(): void } {
  const content = readJsonObject(path);
  const before = JSON.stringify(content);
  const save = () => {
    if (JSON.stringify(content) !== before) write(path, content);
  };
  return { content, save };
}

async function lock(path: string, signal: AbortSignal | undefined): Promise<() => void> {
  for (const deadline = Date.now() + LOCK_WAIT_MS; ; await sleep(LOCK_POLL_MS)) {
    signal?.throwIfAborted();
    const release = tryLock(path, deadline);
    if (release) return release;
  }
}

function lockSync(path: string): () => void {
  const never = new Int32Array(new SharedArrayBuffer(4));
  for (const deadline = Date.now() + STALE_MS + 1000; ; Atomics.wait(never, 0, 0, LOCK_POLL_MS)) {
    const release = tryLock(path, deadline);
    if (release) return release;
  }
}

function outliveSizeLimit(): void {}

function tryLock(path: string, deadline: number): (() => void) | undefined {
  const lockfile: typeof import("proper-lockfile") = createRequire(import.meta.url)("proper-lockfile");
  // The library ends the process on this signal unless somebody else listens. Node has the write fail, and goes on.
  if (!process.listeners("SIGXFSZ").includes(outliveSizeLimit)) process.on("SIGXFSZ", outliveSizeLimit);
  let lost = false;
  // The library's default throws from a timer, which would end the application.
  const onCompromised = () => {
    lost = true;
  };
  try {
    mkdirSync(dirname(path), { recursive: true });
    const release = lockfile.lockSync(path, { realpath: false, stale: STALE_MS, onCompromised });
    return () => {
      if (!lost) release();
    };
  } catch (error) {
    if (errorCode(error) !== "ELOCKED") throw new Error(`${path} could not be written: ${errorMessage(error)}`);
    if (Date.now() > deadline) throw new Error(`${path} is locked by another program.`);
    return undefined;
  }
}
