/** JSON files that several programs share: changed under a lock, replaced in one step, never overwritten when broken. */
import { randomBytes } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { TaskQueues } from "./task-queues";
import { errorCode, errorMessage, isRecord } from "./values";

type JsonObject = Record<string, unknown>;

/** A lock left by a program that died is taken over after this time. */
const STALE_MS = 10_000;
const LOCK_WAIT_MS = 30_000;
const LOCK_POLL_MS = 20;

/** The changes of a file begun in this process wait in line; only other programs are polled for. */
const changes = new TaskQueues();

/** A missing or empty file counts as an empty object. */
export function readJsonObject(path: string): JsonObject {
  const text = readText(path);
  if (text.trim() === "") return {};
  const value = parse(path, text);
  if (!isRecord(value)) throw new Error(`${path} is not a JSON object.`);
  return value;
}

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR") return "";
    throw new Error(`${path} could not be read: ${errorMessage(error)}`);
  }
}

function parse(path: string, text: string): unknown {
  try {
    return parseJson(text);
  } catch (error) {
    throw new Error(`${path} is ${errorMessage(error)}.`);
  }
}

/** Ignores a byte-order mark. Its failure names only the line: the parser's own quotes text, which may be a key. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\ufeff/, ""));
  } catch (error) {
    const position = /at position (\d+)/.exec(errorMessage(error))?.[1];
    const line = position === undefined ? "" : ` (line ${text.slice(0, Number(position)).split("\n").length})`;
    throw new Error(`not valid JSON${line}`);
  }
}

/** A reader sees the old text or the new. A link stays a link and a file keeps its permissions; a new one is private. */
export function writeFileAtomicSync(path: string, text: string): void {
  const exists = existsSync(path);
  const target = exists ? realpathSync(path) : path;
  const temporary = `${target}.${randomBytes(6).toString("hex")}.tmp`;
  mkdirSync(dirname(target), { recursive: true });
  try {
    writeFileSync(temporary, text, { mode: exists ? statSync(target).mode & 0o777 : 0o600 });
    renameSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw new Error(`${path} could not be written: ${errorMessage(error)}`);
  }
}

/** Reads the file under its lock, lets `change` edit the object in place, and writes it when it differs. */
export function updateJsonFile<Result>(
  path: string,
  change: (content: JsonObject) => Result | Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  return changes.run(path, async () => {
    const release = await lock(path, signal);
    try {
      const { content, save } = openForChange(path);
      const result = await change(content);
      save();
      return result;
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
    if (JSON.stringify(content) !== before) writeFileAtomicSync(path, `${JSON.stringify(content, null, 2)}\n`);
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

function tryLock(path: string, deadline: number): (() => void) | undefined {
  const lockfile: typeof import("proper-lockfile") = createRequire(import.meta.url)("proper-lockfile");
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
