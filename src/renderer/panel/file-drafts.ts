// The edits of this window that are not saved yet. The tab strip reads them, so the editor's code is not loaded here.
import type { EditorState, Text } from "@codemirror/state";
import { useSyncExternalStore } from "react";

export type LineBreak = "\n" | "\r\n";

export interface FileDraft {
  /** The document with its selections and its undo history. */
  readonly state: EditorState;
  /** The document on disk, as far as this window knows. */
  readonly saved: Text;
  /** The hash of the bytes that the edits started from. */
  readonly base: string;
  readonly lineBreak: LineBreak;
}

const drafts = new Map<string, FileDraft>();
/** While a save is on its way the disk is about to change, so going back to `saved` is an edit too. */
const saving = new Set<string>();
const listeners = new Set<() => void>();

export function keyOf(sessionId: string, path: string): string {
  return `${sessionId}\n${path}`;
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Listeners hear of a draft that comes, goes or gets another base; never of a keystroke inside one. */
function put(key: string, draft: FileDraft | undefined): void {
  const before = drafts.get(key)?.base;
  if (draft) drafts.set(key, draft);
  else drafts.delete(key);
  if (draft?.base === before) return;
  for (const listener of listeners) listener();
}

export function draftOf(sessionId: string, path: string): FileDraft | undefined {
  return drafts.get(keyOf(sessionId, path));
}

/** Keeps the draft for as long as it differs from the disk. */
export function keepDraft(sessionId: string, path: string, draft: FileDraft): void {
  const key = keyOf(sessionId, path);
  put(key, saving.has(key) || !draft.state.doc.eq(draft.saved) ? draft : undefined);
}

export function dropDraft(sessionId: string, path: string): void {
  put(keyOf(sessionId, path), undefined);
}

/**
 * Saves the draft as it stands; what is typed meanwhile stays a draft. `write` answers the file's new hash, or null
 * when it was refused, and runs to its end before the draft goes: the editor then shows what `write` took for the disk.
 */
export async function saveDraft(
  sessionId: string,
  path: string,
  write: (text: string, base: string) => Promise<string | null>,
): Promise<void> {
  const key = keyOf(sessionId, path);
  const sent = drafts.get(key);
  if (!sent || saving.has(key)) return;
  let hash: string | null = null;
  saving.add(key);
  try {
    hash = await write(sent.state.doc.sliceString(0, undefined, sent.lineBreak), sent.base);
  } finally {
    saving.delete(key);
    const now = drafts.get(key);
    if (now) keepDraft(sessionId, path, hash === null ? now : { ...now, saved: sent.state.doc, base: hash });
  }
}

/** A draft as it travels between windows. */
interface HandedDraft extends Pick<FileDraft, "base" | "lineBreak"> {
  readonly key: string;
  readonly lines: readonly string[];
  readonly savedLines: readonly string[];
}

/** A window that closes leaves its edits to those that stay: a panel's window goes with its last tab, unasked. */
export function handDraftsOn(): void {
  const windows = new BroadcastChannel("file-drafts");
  window.addEventListener("pagehide", () => {
    for (const [key, { state, saved, base, lineBreak }] of drafts) {
      const handed: HandedDraft = { key, lines: state.doc.toJSON(), savedLines: saved.toJSON(), base, lineBreak };
      windows.postMessage(handed);
    }
  });
  windows.addEventListener("message", ({ data }: MessageEvent<HandedDraft>) => {
    adopt(data).catch((error: unknown) => console.error("The edits of a closed window were not taken over", error));
  });
}

async function adopt({ key, lines, savedLines, base, lineBreak }: HandedDraft): Promise<void> {
  const { EditorState, Text } = await import("@codemirror/state");
  if (drafts.has(key)) return;
  put(key, { state: EditorState.create({ doc: Text.of(lines) }), saved: Text.of(savedLines), base, lineBreak });
}

/** The hash that the file's unsaved edits started from; null without any. */
export function useDraftBase(sessionId: string, path: string): string | null {
  return useSyncExternalStore(subscribe, () => draftOf(sessionId, path)?.base ?? null);
}
