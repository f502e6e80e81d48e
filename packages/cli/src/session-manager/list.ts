// Lists the sessions of a folder. A file is read again only when its size or time changed.
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { comparablePath, errorCode, MAX_FILE_BYTES, readRegularFile, tryParseJson } from "@tolvan-ai/base";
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

interface Known {
  readonly size: number;
  readonly mtimeMs: number;
  /** Absent for a file that is no session. */
  readonly item: SessionListItem | undefined;
}

const knownByFolder = new Map<string, Map<string, Known>>();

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

async function summarize(path: string, modified: Date): Promise<SessionListItem | undefined> {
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
    await setImmediate();
  }
  if (!header) return undefined;
  const { name, firstMessage, messageCount, texts } = tally;
  const allMessagesText = texts.filter((text) => text !== "").join("\n");
  const { id, cwd } = header;
  return { id, path, cwd, ...(name && { name }), firstMessage, modified, messageCount, allMessagesText };
}

async function sessionFiles(folder: string): Promise<string[]> {
  try {
    return (await readdir(folder)).filter((name) => name.endsWith(".jsonl")).map((name) => join(folder, name));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}

/** Undefined for a file that went away or cannot be read: it must not hide the others. */
async function look(path: string, before: Known | undefined): Promise<Known | undefined> {
  try {
    const { size, mtime, mtimeMs } = await stat(path);
    if (before?.size === size && before.mtimeMs === mtimeMs) return before;
    return { size, mtimeMs, item: await summarize(path, mtime) };
  } catch {
    return undefined;
  }
}

/** Of the folders listed so far: the files whose first line is no session's, and which no list shows therefore. */
export function damagedSessionFiles(): string[] {
  const files = [...knownByFolder.values()].flatMap((known) => [...known]);
  return files.filter(([, { item, size }]) => !item && size > 0).map(([path]) => path);
}

/** Lists the sessions that are stored in `folder`, of whatever project. Newest first. */
export async function listAllSessions(folder: string): Promise<SessionListItem[]> {
  const waiting = (await sessionFiles(folder)).values();
  const before = knownByFolder.get(folder);
  const known = new Map<string, Known>();
  const reader = async () => {
    for (const path of waiting) {
      const file = await look(path, before?.get(path));
      if (file) known.set(path, file);
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, reader));
  knownByFolder.set(folder, known);

  return [...known.values()]
    .flatMap(({ item }) => item ?? [])
    .sort((a, b) => b.modified.getTime() - a.modified.getTime() || (a.path < b.path ? 1 : -1));
}

export async function listSessions(cwd: string, folder: string): Promise<SessionListItem[]> {
  const items = await listAllSessions(folder);
  const wanted = comparablePath(cwd);
  const ours = new Set([...new Set(items.map((item) => item.cwd))].filter((each) => comparablePath(each) === wanted));
  return items.filter((item) => ours.has(item.cwd));
}
