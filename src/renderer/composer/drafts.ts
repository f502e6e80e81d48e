// What was typed and attached but not sent yet, for each session and (under the key null) for the new-session page.
import { withoutFiles } from "@tolvan-ai/cli/attached-files";
import { useCallback, useSyncExternalStore } from "react";
import type { WrittenMessage } from "../../shared/session";
import { type Attachment, attachAgain } from "./attachments";

export interface Draft {
  readonly text: string;
  readonly attachments: readonly Attachment[];
}

export type DraftKey = string | null;
type Listeners = Map<DraftKey, Set<() => void>>;

const EMPTY: Draft = { text: "", attachments: [] };
const drafts = new Map<DraftKey, Draft>();
const draftListeners: Listeners = new Map();
const mentionListeners: Listeners = new Map();
let onChange: ((key: DraftKey, draft: Draft, before: Draft) => void) | undefined;

/** One listener for all drafts. */
export function onDraftChange(listener: typeof onChange): void {
  onChange = listener;
}

export function draftOf(key: DraftKey): Draft {
  return drafts.get(key) ?? EMPTY;
}

export function updateDraft(key: DraftKey, change: (draft: Draft) => Draft): void {
  const present = draftOf(key);
  const next = change(present);
  if (next === present) return;
  if (next.text === "" && next.attachments.length === 0) drafts.delete(key);
  else drafts.set(key, next);
  onChange?.(key, next, present);
  tell(draftListeners, key);
}

export function clearDraft(key: DraftKey): void {
  updateDraft(key, () => EMPTY);
}

/** Puts a message that was sent once into the box again, unless the user has typed there. */
export function leaveDraft(sessionId: string, { text, attachments }: WrittenMessage): void {
  if (text === null || draftOf(sessionId).text.trim() !== "") return;
  updateDraft(sessionId, (draft) => ({ text, attachments: [...attachAgain(attachments), ...draft.attachments] }));
}

/** What the session's box holds already stays in front: its first message may have been refused and be back there. */
export function moveDraft(from: DraftKey, sessionId: string): void {
  const present = draftOf(sessionId);
  updateDraft(sessionId, () => draftOf(from));
  restoreDraft(sessionId, present);
  clearDraft(from);
}

export function useDraft(key: DraftKey): Draft {
  const subscribe = useCallback((listener: () => void) => listen(draftListeners, key, listener), [key]);
  return useSyncExternalStore(subscribe, () => draftOf(key));
}

/** Appends a file mention. A lone "@" gets no blank after it, so that the completion opens at the caret. */
export function mention(sessionId: string, text: string): void {
  updateDraft(sessionId, (draft) => {
    const before = /\S$/.test(draft.text) ? " " : "";
    return { ...draft, text: `${draft.text}${before}${text}${text === "@" ? "" : " "}` };
  });
  tell(mentionListeners, sessionId);
}

export function focusMessageBox(sessionId: string): void {
  tell(mentionListeners, sessionId);
}

/** Puts messages that were taken off the queue before what the draft holds by now; the keyboard returns to the box. */
export function takeBack(key: DraftKey, messages: readonly WrittenMessage[]): void {
  const words = messages.map(({ text }) => text ?? "");
  const attached = attachAgain(messages.flatMap(({ attachments }) => attachments));
  if (messages.length > 0) {
    updateDraft(key, ({ text, attachments }) => ({
      text: [...words, text].filter((part) => part.trim()).join("\n\n"),
      attachments: attached.length > 0 ? [...attached, ...attachments] : attachments,
    }));
  }
  tell(mentionListeners, key);
}

/** Brings back a message that was not sent, before what the user has begun since. */
export function restoreDraft(key: DraftKey, unsent: Draft): void {
  updateDraft(key, ({ text, attachments }) => ({
    text: [unsent.text, text].filter(Boolean).join("\n\n"),
    attachments: unsent.attachments.length > 0 ? [...unsent.attachments, ...attachments] : attachments,
  }));
}

let lastSent: { readonly message: string; readonly draft: Draft } | undefined;

/** Empties the box. The draft is kept until the next one goes, for the agent may refuse its message a moment later. */
export function sendDraft(key: DraftKey, draft: Draft, message: string): void {
  lastSent = { message, draft };
  clearDraft(key);
}

/** A message that the agent refused: as it was written, with its attachments, when it was the last one sent. */
export function takeRefused(sessionId: string, message: string): void {
  if (lastSent?.message === message) restoreDraft(sessionId, lastSent.draft);
  else takeBack(sessionId, [withoutImages(message)]);
}

/** Of a message only the text is left, and it must not name an image that it does not carry. */
function withoutImages(message: string): WrittenMessage {
  const { text, files } = withoutFiles(message);
  const attachments = files.flatMap(({ name, text }) =>
    text === undefined ? [] : { kind: "file" as const, name, text },
  );
  return { text: text.trim(), attachments };
}

/** Hears of text that the user sent to the box from elsewhere. Gives the function that stops listening. */
export function onMention(key: DraftKey, listener: () => void): () => void {
  return listen(mentionListeners, key, listener);
}

function listen(listeners: Listeners, key: DraftKey, listener: () => void): () => void {
  const own = listeners.get(key) ?? new Set();
  listeners.set(key, own.add(listener));
  return () => {
    if (own.delete(listener) && own.size === 0) listeners.delete(key);
  };
}

function tell(listeners: Listeners, key: DraftKey): void {
  for (const listener of listeners.get(key) ?? []) listener();
}
