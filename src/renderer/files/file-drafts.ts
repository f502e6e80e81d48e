// The edits of this window that are not saved yet. The tab strip reads them, so the editor's code is not loaded here.
import type { EditorState, Text } from "@codemirror/state";
import { useMemo, useSyncExternalStore } from "react";
import type { KeptEdits } from "../../shared/ipc";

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
/** Replaced when a draft comes or goes. */
let editedKeys: readonly string[] = [];
/** While a save is on its way the disk is about to change, so going back to `saved` is an edit too. */
const saving = new Set<string>();
const listeners = new Set<() => void>();
const adopted = new Map<string, string[]>();
let onChange: ((sessionId: string, path: string) => void) | undefined;

export function keyOf(sessionId: string, path: string): string {
  return `${sessionId}\n${path}`;
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell(): void {
  for (const listener of listeners) listener();
}

/** Listeners hear of a draft that comes, goes or gets another base; never of a keystroke inside one. */
function put(sessionId: string, path: string, draft: FileDraft | undefined): void {
  const key = keyOf(sessionId, path);
  const before = drafts.get(key)?.base;
  if (draft) drafts.set(key, draft);
  else drafts.delete(key);
  onChange?.(sessionId, path);
  if (draft?.base === before) return;
  if (!draft || before === undefined) editedKeys = [...drafts.keys()];
  tell();
}

export function draftOf(sessionId: string, path: string): FileDraft | undefined {
  return drafts.get(keyOf(sessionId, path));
}

/** Keeps the draft for as long as it differs from the disk. */
export function keepDraft(sessionId: string, path: string, draft: FileDraft): void {
  const key = keyOf(sessionId, path);
  put(sessionId, path, saving.has(key) || !draft.state.doc.eq(draft.saved) ? draft : undefined);
}

export function dropDraft(sessionId: string, path: string): void {
  put(sessionId, path, undefined);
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
  tell();
  try {
    hash = await write(sent.state.doc.sliceString(0, undefined, sent.lineBreak), sent.base);
  } finally {
    saving.delete(key);
    const now = drafts.get(key);
    if (now) keepDraft(sessionId, path, hash === null ? now : { ...now, saved: sent.state.doc, base: hash });
    tell();
  }
}

/** One listener for every change of any draft, keystrokes too. */
export function onEdits(listener: typeof onChange): void {
  onChange = listener;
}

/** The draft as it travels between windows and to the disk. */
export function editsOf(sessionId: string, path: string): KeptEdits | null {
  const draft = draftOf(sessionId, path);
  if (!draft) return null;
  return {
    text: draft.state.doc.toString(),
    saved: draft.saved.toString(),
    base: draft.base,
    lineBreak: draft.lineBreak,
  };
}

/** Takes over the edits of a window that has gone; this window's own come first. */
export async function adoptEdits(sessionId: string, path: string, { text, saved, ...rest }: KeptEdits): Promise<void> {
  const { EditorState, Text } = await import("@codemirror/state");
  if (draftOf(sessionId, path)) return;
  const read = (whole: string) => Text.of(whole.split("\n"));
  put(sessionId, path, { state: EditorState.create({ doc: read(text) }), saved: read(saved), ...rest });
  noteAdopted(sessionId, path);
}

/** Hands unsaved edits to a session that goes on under a new id, which closes its files' tabs. */
export function moveEdits(from: string, to: string): void {
  const prefix = keyOf(from, "");
  for (const [key, draft] of [...drafts]) {
    const path = key.slice(prefix.length);
    if (!key.startsWith(prefix) || draftOf(to, path)) continue;
    put(to, path, draft);
    dropDraft(from, path);
    noteAdopted(to, path);
  }
}

function noteAdopted(sessionId: string, path: string): void {
  adopted.set(sessionId, [...(adopted.get(sessionId) ?? []), path]);
}

/** The session's files whose edits were taken over and still stand. Told once. */
export function takeAdopted(sessionId: string): string[] {
  const paths = adopted.get(sessionId) ?? [];
  adopted.delete(sessionId);
  return paths.filter((path) => draftOf(sessionId, path));
}

/** The hash that the file's unsaved edits started from; null without any. */
export function useDraftBase(sessionId: string, path: string): string | null {
  return useSyncExternalStore(subscribe, () => draftOf(sessionId, path)?.base ?? null);
}

/** Whether a save is on its way, also one that began before the caller showed. */
export function useSaving(sessionId: string, path: string): boolean {
  return useSyncExternalStore(subscribe, () => saving.has(keyOf(sessionId, path)));
}

/** The session's files with unsaved edits. */
export function useEditedPaths(sessionId: string): readonly string[] {
  const keys = useSyncExternalStore(subscribe, () => editedKeys);
  return useMemo(() => {
    const prefix = keyOf(sessionId, "");
    return keys.filter((key) => key.startsWith(prefix)).map((key) => key.slice(prefix.length));
  }, [keys, sessionId]);
}
