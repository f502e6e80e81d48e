// Lists the sessions of a folder. A file is read again only when its size or time changed.
import { lstat, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { comparablePath, MAX_FILE_BYTES, readRegularFile, TaskQueue, tryParseJson, whyUnread } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import type { SessionEntry, SessionHeader, SessionListItem } from "./entries";
import { LINE_FEED, lineBlocks } from "./read";
import { isEntry, isHeader } from "./schema";
import { titleWords } from "./text";

const FILES_AT_ONCE = 8;
/** How the line of a tool result begins. */
const RESULT_START =
  /^\{"type":"message","id":"[^"]*","parentId":(?:"[^"]*"|null),"timestamp":"[^"]*","message":\{"role":"toolResult"/;
const RESULT_START_BYTES = 250;

/** What all sessions together may have of their words in memory, about 100 MB. The newest come first. */
const KEPT_CHARACTERS = 50_000_000;

interface FileState {
  readonly path: string;
  readonly size: number;
  readonly mtimeMs: number;
}

interface Known extends FileState {
  /** Absent for a file that is no session, or cannot be read. */
  readonly item: SessionListItem | undefined;
  /** Why it could not be read. The next listing tries again. */
  readonly failure?: Error;
  /** What the user and the agent said. Read again when it is wanted and not here. */
  text: string | undefined;
}

const knownByFolder = new Map<string, Map<string, Known>>();
/** Several readers that each go on after one step would hold the event loop for all their steps. */
const steps = new TaskQueue();

/** What the list shows of a session, gathered entry by entry. */
interface Tally {
  name: string;
  firstMessage: string;
  messageCount: number;
  readonly texts: string[];
}

function addEntry(tally: Tally, entry: SessionEntry): void {
  if (entry.type === "session_info") tally.name = entry.name;
  tally.firstMessage ||= titleWords(entry);
  if (entry.type !== "message") return;
  const { message } = entry;
  if (String(message.role) !== "system") tally.messageCount++;
  if (message.role === "user" || message.role === "assistant") tally.texts.push(textOf(message.content));
}

/** Only counts the tool results: most bytes of a session are theirs, and to read them all would delay every start. */
function withoutResults(block: Buffer, tally: Tally): Buffer {
  const kept: Buffer[] = [];
  for (let start = 0; start < block.length; ) {
    const lineEnd = block.indexOf(LINE_FEED, start);
    const end = lineEnd < 0 ? block.length : lineEnd + 1;
    const isResult = RESULT_START.test(block.toString("latin1", start, Math.min(end, start + RESULT_START_BYTES)));
    if (isResult) tally.messageCount++;
    else kept.push(block.subarray(start, end));
    start = end;
  }
  return Buffer.concat(kept);
}

interface Summary {
  readonly item: Omit<SessionListItem, "allMessagesText">;
  readonly text: string;
}

async function summarize({ path, mtimeMs }: FileState): Promise<Summary | undefined> {
  let header: SessionHeader | undefined;
  const tally: Tally = { name: "", firstMessage: "", messageCount: 0, texts: [] };
  const bytes = await readRegularFile(path, MAX_FILE_BYTES);
  for (const lines of lineBlocks(bytes, (block) => withoutResults(block, tally))) {
    const values = lines.filter((line) => line.trim() !== "").map(tryParseJson);
    if (!header && values.length > 0) {
      const [first] = values;
      if (!isHeader(first)) return undefined;
      header = first;
    }
    for (const entry of values.filter(isEntry)) addEntry(tally, entry);
    await steps.run(() => setImmediate());
  }
  if (!header) return undefined;
  const { name, firstMessage, messageCount, texts } = tally;
  const { id, cwd } = header;
  const item = { id, path, cwd, ...(name && { name }), firstMessage, modified: new Date(mtimeMs), messageCount };
  return { item, text: texts.filter((text) => text !== "").join("\n") };
}

async function sessionFiles(folder: string): Promise<string[]> {
  try {
    return (await readdir(folder)).filter((name) => name.endsWith(".jsonl")).map((name) => join(folder, name));
  } catch (error) {
    const failure = whyUnread(folder, error);
    if (failure) throw failure;
    return [];
  }
}

/** Undefined for a file that went away meanwhile. A link that leads nowhere has a state, and its reading says why. */
async function stateOf(path: string): Promise<FileState | undefined> {
  const facts = await stat(path).catch(() => lstat(path).catch(() => undefined));
  return facts && { path, size: facts.size, mtimeMs: facts.mtimeMs };
}

/** Undefined for a file that went away. One that cannot be read neither hides the others nor loses what was known of it. */
async function look(file: FileState, earlier?: Known): Promise<Known | undefined> {
  try {
    const summary = await summarize(file);
    const allMessagesText = async () => known.text ?? (await look(file))?.text ?? "";
    const known: Known = { ...file, item: summary && { ...summary.item, allMessagesText }, text: summary?.text };
    return known;
  } catch (error) {
    const failure = whyUnread(file.path, error);
    return failure && { ...file, item: earlier?.item, text: earlier?.text, failure };
  }
}

function dropOldTexts(): void {
  let kept = 0;
  const files = [...knownByFolder.values()].flatMap((known) => [...known.values()]);
  for (const file of files.sort(newestFirst)) {
    kept += file.text?.length ?? 0;
    if (kept > KEPT_CHARACTERS) file.text = undefined;
  }
}

const newestFirst = (a: FileState, b: FileState) => b.mtimeMs - a.mtimeMs || (a.path < b.path ? 1 : -1);

/**
 * Of the folders listed so far, the files that no list shows: with the failure that kept one from being read, or
 * without one where the first line is no session's.
 */
export function unlistedSessionFiles(): { readonly path: string; readonly failure?: Error }[] {
  const files = [...knownByFolder.values()].flatMap((known) => [...known.values()]);
  return files.filter(({ item, size, failure }) => !item && (size > 0 || failure));
}

/** Lists the sessions that are stored in `folder`, of whatever project. Newest first. */
export async function listAllSessions(folder: string): Promise<SessionListItem[]> {
  const before = knownByFolder.get(folder);
  const states = await Promise.all((await sessionFiles(folder)).map(stateOf));
  const files = states.flatMap((file) => file ?? []).sort(newestFirst);
  const known = new Map<string, Known>();
  const waiting = files.values();
  let keptHere = 0;
  let hasNews = false;
  const reader = async () => {
    for (const file of waiting) {
      const earlier = before?.get(file.path);
      const isSame = earlier?.size === file.size && earlier.mtimeMs === file.mtimeMs && !earlier.failure;
      const found = isSame ? earlier : await look(file, earlier);
      if (!found) continue;
      known.set(file.path, found);
      hasNews ||= !isSame;
      keptHere += found.text?.length ?? 0;
      if (keptHere > KEPT_CHARACTERS) found.text = undefined;
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, reader));
  knownByFolder.set(folder, known);
  if (hasNews) dropOldTexts();
  return [...known.values()].sort(newestFirst).flatMap(({ item }) => item ?? []);
}

/** Lists the sessions of one project after another, and reads a folder that several of them share only once. */
export function sessionLister(): (cwd: string, folder: string) => Promise<SessionListItem[]> {
  const byFolder = new Map<string, Promise<{ items: SessionListItem[]; places: ReadonlyMap<string, string> }>>();
  async function read(folder: string) {
    const items = await listAllSessions(folder);
    // Comparing asks the disk, and thousands of sessions share a few folders.
    const places = new Map([...new Set(items.map(({ cwd }) => cwd))].map((cwd) => [cwd, comparablePath(cwd)]));
    return { items, places };
  }
  return async (cwd, folder) => {
    const reading = byFolder.get(folder) ?? read(folder);
    byFolder.set(folder, reading);
    const { items, places } = await reading;
    const wanted = comparablePath(cwd);
    return items.filter((item) => places.get(item.cwd) === wanted);
  };
}
